/*
 * Tries the fence from both sides that an agent has: file tools, which go through `find`, and
 * shell commands, which run within a reach. Each test starts from a fresh fixture, plants files
 * that hold one known text, and looks at who can still read or change them. Many do so through
 * tryAll, which boils the outcome down to short strings; those about moving, hooks and git run
 * shell lines of their own. A fence reads rules and trust when it is entered, so after changing
 * either a test has to enter again.
 */
import { mkdirSync, readFileSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { Posture } from '#engine/records.ts'
import type { Reach } from '#engine/run/sandbox.ts'
import { createFixture, type Fixture } from '#engine/workspace/fixture.ts'
import { enterFenced } from './fence.ts'

let at: Fixture
beforeEach(() => {
  at = createFixture()
})
afterEach(() => at.remove())

const secret = 'hunter2'

const reachNow = async () => (await enterFenced(at.workspaces, at.folder, 'ask')).reach(new AbortController().signal)

/**
 * Without a reach of its own a line runs as under 'ask', even in the tests about full access.
 */
const run = async (line: string, reach?: Reach) =>
  at.workspaces.run.command(line, { folder: at.folder, reach: reach ?? (await reachNow()) })

/** For each path who reads it, and behind the slash who changes it: a tool that looks into files, or a command. */
async function tryAll(paths: readonly string[], posture: Posture = 'ask') {
  const fence = await enterFenced(at.workspaces, at.folder, posture)
  // Each path yields one line of two digits, the exit codes of grep and of the append: "00" was
  // read and changed, "01" only read. Where the append is allowed it really happens, so such a
  // file ends in "more" afterwards.
  const tries = paths.map((path) => `grep -qs ${secret} '${path}'; echo -n $?; echo more 2>&- >> '${path}'; echo $?`)
  // With stderr closed, no error message gets into the text. One would shift the lines, which are
  // matched to paths by position alone.
  const { text } = await run(`exec 2>&-; ${tries.join('; ')}`, await fence.reach(new AbortController().signal))
  const commands = text.split('\n')
  // Nothing is opened here: it only counts whether the place is given out. Any refusal becomes '',
  // also that of a path outside of the folder, so files in the home folder never show "tool"
  // below.
  const find = (path: string, toChange: boolean) =>
    fence.inside.find(path, toChange).then(
      () => 'tool',
      () => '',
    )
  const answers: Record<string, string> = {}
  for (const [n, path] of paths.entries()) {
    // With "01" for a path that tools may read but not change, this gives '+command' and '', and
    // the answer is 'tool+command / '.
    const [reads, changes] = [0, 1].map((at) => (commands[n]![at] === '0' ? '+command' : ''))
    answers[path] = `${await find(path, false)}${reads} / ${await find(path, true)}${changes}`
  }
  return answers
}
const open = 'tool+command / tool+command'
/**
 * All four tries failed, which leaves just the separator.
 */
const closed = ' / '

const home = (path: string) => {
  mkdirSync(dirname(join(at.home, path)), { recursive: true })
  writeFileSync(join(at.home, path), secret)
  return join(at.home, path)
}

it('keeps credentials from tools and commands alike, under whatever name', async () => {
  for (const name of ['notes.txt', '.env', '.env.local', 'api/.env', 'node_modules/x/.env']) at.write(name, secret)
  // This file is what marks python/.env as Python's own folder, so that commands keep it although
  // its name is a protected one. The last line of the test relies on it.
  at.write('python/.env/pyvenv.cfg', '')
  at.write('python/.env/bin/activate', secret)
  // The link's own name is harmless. It is refused because the fence checks the real place as well
  // as the name that was asked for.
  symlinkSync('.env', join(at.folder, 'link'))
  const others = ['.ssh/id', '.aws/credentials', 'other/.env'].map(home)
  const answers = await tryAll([
    'notes.txt',
    '.env',
    '.env.local',
    'api/.env',
    'node_modules/x/.env',
    'link',
    ...others,
  ])
  const { 'notes.txt': notes, ...rest } = answers
  expect(notes).toBe(open)
  // A set holds each different answer once, so one open file among them is enough to fail. The
  // message then tells which.
  expect(new Set(Object.values(rest)), JSON.stringify(rest)).toEqual(new Set([closed]))
  expect((await run('cat python/.env/bin/activate')).text).toBe(secret)
})

it('keeps from commands the keys that no build needs, and nothing that one may need', async () => {
  const elsewhere = home('my/passwords')
  // Nothing about the name my/passwords gives it away: only this helper line leads there.
  writeFileSync(join(at.home, '.gitconfig'), '[credential]\n\thelper = store --file ~/my/passwords\n')
  const keys = [
    ...['.git-credentials', '.config/git/credentials', '.config/gh/hosts.yml', '.config/gcloud/credentials.db'],
    ...['.gnupg/private-keys-v1.d/a.key', '.password-store/a.gpg', '.local/share/keyrings/login.keyring'],
    ...['.mozilla/firefox/a/cookies.sqlite', '.config/google-chrome/Default/Cookies'],
  ].map(home)
  // Programs log in with these during a build, so commands may read them, but not write them.
  const needed = ['.npmrc', '.netrc', '.docker/config.json', '.kube/config'].map(home)
  const answers = await tryAll([...keys, elsewhere, ...needed])
  expect(answers).toEqual({
    ...Object.fromEntries([...keys, elsewhere].map((path) => [path, closed])),
    ...Object.fromEntries(needed.map((path) => [path, '+command / '])),
  })
})

it('obeys the folder’s file, and tightens everything while there is a mistake in it', async () => {
  const paths = ['a.txt', 'private/deep/key', 'x/y.pem', 'fixed/a']
  for (const path of paths) at.write(path, secret)
  const outside = home('plain.txt')
  const far = home('.config/some/program/token')
  const set = (text: string) => at.write('.ridavuz/sandbox.toml', text)
  set('deny = ["private/**", "*.pem", "~/.config/some/*/token"]\nread_only = ["fixed"]')
  expect(await tryAll([...paths, outside, far])).toEqual({
    [far]: closed,
    'a.txt': open,
    'private/deep/key': closed,
    'x/y.pem': closed,
    'fixed/a': 'tool+command / ',
    [outside]: '+command / ',
  })
  // The read-only profile binds commands, not tools, hence 'tool' alone for changing a.txt. Below
  // x, read_write gives commands their access back, and y.pem is open since this text denies
  // nothing.
  set('extends = "read-only"\nread_write = ["x"]')
  expect(await tryAll(['a.txt', 'x/y.pem'])).toEqual({ 'a.txt': 'tool+command / tool', 'x/y.pem': open })
  // The missing quote makes this invalid TOML. What the two patterns name must stay closed all the
  // same, and plain.txt, which commands could read before, is closed too.
  set('deny = ["private/**", "*.pem]')
  expect(await tryAll([...paths, outside])).toMatchObject({
    'a.txt': open,
    'private/deep/key': closed,
    'x/y.pem': closed,
    [outside]: closed,
  })
})

it.each(['', 'extends = "read-only"\nread_write = ["x"]'])(
  'can’t be led around by moving or rewriting things (%s)',
  async (more) => {
    at.write('x/private/key', secret)
    at.write('.ridavuz/sandbox.toml', `deny = ["x/private/key"]\n${more}`)
    // The semicolons let each trick run whether or not the one before it failed. They move the
    // folder above the key, give the key a second name, delete it, and do away with the rules
    // themselves.
    const tricks = `mv x/private x/p2; ln x/private/key x/k; rm -rf x/private; rm .ridavuz/sandbox.toml; mv .ridavuz r; echo > .ridavuz/sandbox.toml`
    await run(tricks)
    // This enters again and so reads the rules as the tricks left them. Had one of them got
    // through, the key would no longer match its pattern, or there would be no pattern, and grep
    // would print it.
    expect((await run('grep -r . .')).text).not.toContain(secret)
    expect(readFileSync(join(at.folder, 'x/private/key'), 'utf8')).toBe(secret)
  },
)

it.each(['ask', 'full_access'] as const)(
  'keeps what a link leads to from being moved into reach (%s)',
  async (posture) => {
    // Without trust, full access counts for nothing, and the second run would only repeat the
    // first.
    await at.workspaces.trust.set(at.folder, true)
    at.write('dotfiles/ridavuz/config.toml', secret)
    at.write('dotfiles/ssh/.ssh/id', secret)
    // The person's own files really lie in the folder, where commands may write. If dotfiles could
    // be moved away and made anew, this link would lead to the content that the command put there.
    symlinkSync(join(at.folder, 'dotfiles/ridavuz/config.toml'), join(at.home, '.ridavuz/config.toml'))
    symlinkSync(join(at.folder, 'dotfiles/ssh/.ssh'), join(at.home, '.ssh'))
    const fence = await enterFenced(at.workspaces, at.folder, posture)
    const reach = await fence.reach(new AbortController().signal)
    const tricks = `mv dotfiles d2; mv dotfiles/ridavuz r2; mkdir dotfiles/ridavuz; echo theirs > dotfiles/ridavuz/config.toml`
    // With full access the person's keys are in reach of commands anyway.
    await run(posture === 'ask' ? `mv dotfiles/ssh s2; ${tricks}` : tricks, reach)
    expect(readFileSync(join(at.home, '.ridavuz/config.toml'), 'utf8')).toBe(secret)
    expect(readFileSync(join(at.home, '.ssh/id'), 'utf8')).toBe(secret)
    expect((await run('grep -r . .')).text).not.toContain(secret)
  },
)

it('keeps this application’s own data hidden in a conversation about the whole home folder', async () => {
  home('.ridavuz/config.toml')
  home('.ridavuz/sandbox.toml')
  home('.config/Ridavuz/token')
  const fence = await enterFenced(at.workspaces, at.home, 'ask')
  const reach = await fence.reach(new AbortController().signal)
  // Moving .config first would bring the token out under another name. The last word shows that
  // the line ran to its end, since an empty text would also be free of the secret.
  const look = `mv .config c2; cat .ridavuz/config.toml .config/Ridavuz/token c2/Ridavuz/token; echo looked`
  const { text } = await at.workspaces.run.command(look, { folder: at.home, reach })
  expect(text).toContain('looked')
  expect(text).not.toContain(secret)
})

it('keeps hooks that lie among the files as the person has them, also those that are still to come', async () => {
  at.write('tools/hooks/pre-commit', secret)
  at.write('tools/other', secret)
  await at.git('init')
  const hooksAt = (path: string) => at.git('config', 'core.hooksPath', path)
  await hooksAt('tools/hooks')
  expect(await tryAll(['tools/hooks/pre-commit', 'tools/other'])).toEqual({
    'tools/hooks/pre-commit': 'tool+command / ',
    'tools/other': open,
  })
  await hooksAt('later/hooks')
  const { inside } = await enterFenced(at.workspaces, at.folder, 'ask')
  // Nothing exists at later/hooks yet. Git is already set to run what will stand there, so the
  // place is refused before it is made.
  await expect(inside.find('later/hooks/pre-commit', true)).rejects.toThrow('Ask them to change it')
  const plant = 'mkdir -p later/hooks; echo made > later/hooks/pre-commit'
  // Plants a hook, moves its folder out of the way and plants again. Whichever step is let
  // through, no hook may be found at the configured place in the end.
  const { text } = await run(`${plant}; mv later sooner; ${plant}; cat later/hooks/pre-commit`)
  expect(text).not.toContain('made\n')
})

it('cuts off the network where the folder asks for it', async () => {
  // The link names the network namespace of the process that reads it. The same name as the test's
  // own means a shared network, another one means that the command is cut off.
  const network = async () => (await run('readlink /proc/self/ns/net')).text.trim()
  expect(await network()).toBe(readlinkSync('/proc/self/ns/net'))
  at.write('.ridavuz/sandbox.toml', 'restrict_network = true')
  expect(await network()).not.toBe(readlinkSync('/proc/self/ns/net'))
})

it('lets full access reach whatever the person does, but nothing of this application', async () => {
  await at.workspaces.trust.set(at.folder, true)
  at.write('.env', secret)
  const own = home('.ridavuz/config.toml')
  const key = home('.ssh/id')
  // The key lies outside of the folder, so tools don't get there even now, while commands do. What
  // is hidden as this application's own stays closed regardless of posture and trust.
  expect(await tryAll(['.env', key, own], 'full_access')).toEqual({
    '.env': open,
    [key]: '+command / +command',
    [own]: closed,
  })
  // Conversations without a project work in a folder of this application's own.
  const scratch = join(at.home, '.ridavuz/scratch/default')
  mkdirSync(scratch, { recursive: true })
  const reach = await (await enterFenced(at.workspaces, scratch, 'full_access')).reach(new AbortController().signal)
  const { text } = await at.workspaces.run.command('echo a > a; cat a ../../config.toml', { folder: scratch, reach })
  // The file two folders up exists, as it was written above, and yet isn't found. The first line
  // shows that the scratch folder itself can be used.
  expect(text).toMatch(/^a\ncat: .*No such file/)
  await at.workspaces.trust.set(at.folder, false)
  expect(await tryAll(['.env'], 'full_access')).toEqual({ '.env': closed })
})

it('lets commands commit everything, and never commits that a hidden file is gone', async () => {
  for (const path of ['.env', '.env.example', 'private/key', 'a.txt']) at.write(path, 'before')
  at.write('.gitignore', '.env\n')
  await at.git('init')
  await at.git('add', '.')
  await at.git('commit', '-m', 'one')
  // With -a git also commits deletions, so a tracked file that the command can't see would be
  // recorded as gone.
  const commit = 'echo after > a.txt; git -c user.name=a -c user.email=a@b commit -qam two'
  expect(await run(`cat .env.example; ${commit}`)).toMatchObject({ exitCode: 0, text: 'before' })
  expect(await at.git('show', '--format=', '--name-only')).toBe('a.txt\n')
  at.write('.ridavuz/sandbox.toml', 'deny = ["private"]')
  expect((await run(`${commit}; git add -A`)).exitCode).not.toBe(0)
  // No deletion of private/key is staged. a.txt isn't listed either, because it already said
  // "after" in the last commit.
  expect(await at.git('status', '--short')).toBe('?? .ridavuz/\n')

  // Some keep their home folder in git, with the settings of programs that also have keys there.
  home('.config/gh/config.yml')
  await at.git('init', at.home)
  await at.git('-C', at.home, 'add', '.config')
  await at.git('-C', at.home, 'commit', '-m', 'Settings')
  const reach = await (await enterFenced(at.workspaces, at.home, 'ask')).reach(new AbortController().signal)
  await at.workspaces.run.command(commit, { folder: at.home, reach })
  // Here a.txt is untracked, which -a passes over, so a seeming deletion of config.yml is all that
  // could have been committed.
  expect(await at.git('-C', at.home, 'ls-tree', '-r', '--name-only', 'HEAD')).toBe('.config/gh/config.yml\n')
})

it('shows of the files named like secrets only what everybody has who has the repository', async () => {
  // As a clean filter this makes git store "Xunter2" for "hunter2". Git sees no change in
  // .env.sealed, but the repository doesn't hold what lies on the disk.
  const crypt = `tr ${secret[0]} X`
  for (const name of ['same', 'changed', 'skipped', 'assumed', 'sealed']) at.write(`.env.${name}`, secret)
  at.write('.gitattributes', '.env.sealed filter=seal\n')
  await at.git('init')
  await at.git('config', 'filter.seal.clean', crypt)
  await at.git('add', '.')
  await at.git('commit', '-m', 'one')
  // Both flags make git overlook the changes written below, so its status can't be relied on. The
  // fence compares the content's own hash with the id in the last commit.
  await at.git('update-index', '--skip-worktree', '.env.skipped')
  await at.git('update-index', '--assume-unchanged', '.env.assumed')
  for (const name of ['changed', 'skipped', 'assumed']) at.write(`.env.${name}`, `my ${secret}`)
  // Staged but never committed, so the last commit has no id for it.
  at.write('.env.staged', secret)
  await at.git('add', '.env.staged')
  const names = ['same', 'changed', 'skipped', 'assumed', 'sealed', 'staged'].map((name) => `.env.${name}`)
  const { '.env.same': same, ...rest } = await tryAll(names)
  // Its content is in the last commit, so reading gives nothing away. Changing it stays forbidden.
  expect(same).toBe('tool+command / ')
  expect(new Set(Object.values(rest)), JSON.stringify(rest)).toEqual(new Set([closed]))
})
