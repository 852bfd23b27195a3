/*
 * Asks the engine's git about real repositories in a home folder that is made anew before each
 * test. Several tests plant commands that append to a marker file: it must be missing after the
 * engine has looked, and where plain git runs afterwards it must appear, which proves that the
 * trap was live. Others lead a repository elsewhere, compare the answers before and after trust,
 * check names and counts, or wrap the runner to see how many programs a question starts.
 */
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createFixture, type Fixture } from './fixture.ts'

let at: Fixture
// Two files are committed so that there is a HEAD to compare with. The second has a space and an
// accent in its path, which git quotes in its output unless told otherwise.
beforeEach(async () => {
  at = createFixture()
  at.write('a.txt', 'one\ntwo\n')
  at.write('deep/b é.txt', 'b\n')
  await at.git('init', '--quiet')
  await at.git('add', '.')
  await at.git('commit', '--quiet', '-m', 'First')
})
afterEach(() => at.remove())

/**
 * The limit of 1e6 is far above any diff made here, so nothing is cut, and null names no base.
 */
const changes = async () => {
  const { git } = at.workspaces
  const [status, diff] = await Promise.all([git.status(at.folder), git.diff(at.folder, 1e6, null)])
  return { status, diff }
}

describe('a folder that somebody else has prepared', () => {
  const marker = () => join(at.home, 'marker')
  // Leaves a trace under an absolute path, which works from whatever folder git starts it in, then
  // passes its input on, so that a clean filter still hands back the content.
  const mark = (what: string) => `echo ${what} >> ${marker()}; cat`

  it('shows branch and changes, and runs none of the programs that it names', async () => {
    // The name of the filter holds a "=", at which a setting given as `-c name=value` would be cut
    // in the wrong place.
    at.write('.gitattributes', '*.txt filter=a=b diff=mine\n')
    // The outer repository stores the module at its first commit. A second commit and an
    // uncommitted change then give git a reason to look inside, where settings of its own name
    // programs too.
    const module = join(at.folder, 'module')
    mkdirSync(module)
    await at.git('-C', module, 'init', '--quiet')
    at.write('module/inner.txt', 'inner\n')
    await at.git('-C', module, 'add', '.')
    await at.git('-C', module, 'commit', '--quiet', '-m', 'Inner')
    await at.git('add', '.')
    await at.git('commit', '--quiet', '-m', 'Second')
    at.write('module/inner.txt', 'changed\n')
    await at.git('-C', module, 'commit', '--quiet', '-am', 'Inner again')
    at.write('module/inner.txt', 'changed again\n')
    // Needed further down to delete the stored object, which lies in a folder named by the first
    // two digits, in a file named by the rest.
    const blob = (await at.git('rev-parse', 'HEAD:deep/b é.txt')).trim()
    at.write('a.txt', 'one\n2\n')

    // With `required`, git takes a filter that can't run for an error instead of passing the
    // content through.
    const settings = `
[core]
  fsmonitor = "${mark('fsmonitor')}"
  sshCommand = "${mark('ssh')}"
[filter "a=b"]
  clean = "${mark('clean')}"
  process = "${mark('process')}"
  required = true
[diff]
  external = "${mark('external')}"
  submodule = diff
[diff "mine"]
  command = "${mark('command')}"
  textconv = "${mark('textconv')}"
`
    // Lets git regard a missing object as one to be fetched from `origin` over ssh, and so by
    // `sshCommand`. The later `repositoryformatversion` wins over the one that `init` wrote.
    const incomplete = `
[core]
  repositoryformatversion = 1
[extensions]
  partialClone = origin
[remote "origin"]
  promisor = true
  url = ssh://host/x
[protocol "ssh"]
  allow = always
`
    // Appended only after the commits, because those run plain git, which would step into the
    // traps itself.
    appendFileSync(join(module, '.git/config'), settings)
    appendFileSync(join(at.folder, '.git/config'), settings + incomplete)
    rmSync(marker(), { force: true })

    const { status, diff } = await changes()
    expect(status).toMatchObject({ kind: 'known', branch: 'main' })
    expect(status).toHaveProperty(
      'files',
      expect.arrayContaining([expect.objectContaining({ path: 'a.txt', status: 'modified' })]),
    )
    expect(diff).toMatchObject({
      kind: 'known',
      files: expect.arrayContaining([expect.objectContaining({ path: 'a.txt', added: 1, deleted: 1 })]),
    })
    expect(existsSync(marker())).toBe(false)

    // What is missing would be fetched, by the program that the folder names.
    rmSync(join(at.folder, '.git/objects', blob.slice(0, 2), blob.slice(2)))
    // A changed file needs its old content for a diff, and that object is gone now. The answer has
    // to be that there is none, not an attempt to fetch it.
    at.write('deep/b é.txt', 'other\n')
    expect((await changes()).diff).toMatchObject({ kind: 'unavailable' })
    expect(existsSync(marker())).toBe(false)

    // The same folder shows that the trap works, and what trust means: the person's own filters run, kept in.
    await at.workspaces.trust.set(at.folder, true)
    // Git may well fail here, as an object is missing and `cat` doesn't speak the protocol of
    // `process`. Only the marker counts.
    await at.git('status').catch(() => {})
    expect(existsSync(marker())).toBe(true)
    rmSync(marker())
    // Trust must not bring the marker back: it lies in the home folder, outside the project.
    await changes()
    expect(existsSync(marker())).toBe(false)
  })

  const filter = (name: string) =>
    `[filter "${name}"]\n  clean = "${mark('clean')}"\n  process = "${mark('process')}"\n`
  // Each case hides a live filter where a search through the settings could miss it. The first
  // puts 80,000 lines of seven bytes, 560,000 bytes in all, before it.
  it.each<[string, (write: (to: string, text: string | Uint8Array) => void) => void]>([
    [
      'behind more settings than anybody reads',
      (write) => write('project/.git/config', `[filter "a"]\n${'clean=\n'.repeat(80_000)}${filter('trap')}`),
    ],
    [
      'under a name that is no text',
      (write) => {
        // In latin1 `\xff` becomes a single byte that is not valid UTF-8, so a name read as text
        // and written back would be another one. This later line also wins over the `filter=trap`
        // already in the file.
        write('project/.gitattributes', Buffer.from('*.txt filter=tr\xffap\n', 'latin1'))
        write('project/.git/config', Buffer.from(filter('tr\xffap'), 'latin1'))
      },
    ],
    ['in the settings of the person, changed by a command', (write) => write('.gitconfig', filter('trap'))],
    [
      'in the name of a list of what to ignore',
      (write) => {
        // To git this is one odd file name. Copied unescaped into other settings, its quote and
        // line breaks would open a filter section. Quotes and backslashes are escaped first, or
        // the backslash of each `\n` would be doubled.
        const name = `x"\n${filter('trap')}`.replace(/["\\]/g, '\\$&').replaceAll('\n', '\\n')
        write('.gitconfig', `[core]\n  excludesFile = "${name}"\n${filter('trap')}`)
      },
    ],
    [
      'in the settings of a worktree',
      (write) => {
        // Git reads `config.worktree` only where this extension is switched on.
        write('project/.git/config', '[core]\nrepositoryformatversion = 1\n[extensions]\nworktreeConfig = true\n')
        write('project/.git/config.worktree', filter('trap'))
      },
    ],
  ])('runs no filter that is hidden %s', async (_, hide) => {
    at.write('.gitattributes', '*.txt filter=trap\n')
    // Paths start at the home folder, so that a case can reach the project as well as the person's
    // `.gitconfig`.
    hide((to, text) => appendFileSync(join(at.home, to), text))
    // Eight bytes, as many as before, so git can't tell by the size that the file differs. It has
    // to read the content, and that leads through the filter.
    at.write('a.txt', 'one\n2!!\n')
    expect(await changes()).toMatchObject({
      status: { kind: 'known', branch: 'main' },
      diff: { kind: 'known', files: [{ path: 'a.txt', added: 1, deleted: 1 }] },
    })
    // These answers aren't compared. They are asked for because they too could leave a marker.
    await at.workspaces.git.files(at.folder)
    await at.workspaces.git.worktrees(at.folder)
    expect(existsSync(marker())).toBe(false)
    await at.git('status').catch(() => {})
    expect(existsSync(marker()), 'git by itself steps into it').toBe(true)
  })

  // In the first case `../..` counts from `.git`, which makes the home folder the place where git
  // would check out files.
  it.each<[string, () => Promise<unknown>]>([
    ['its settings', () => at.git('config', 'core.worktree', '../..')],
    [
      'a file',
      async () => {
        rmSync(join(at.folder, '.git'), { recursive: true })
        at.write('.git', 'gitdir: ../mine/.git\n')
      },
    ],
    [
      'a link',
      async () => {
        rmSync(join(at.folder, '.git'), { recursive: true })
        symlinkSync('../mine/.git', join(at.folder, '.git'))
      },
    ],
    ['what it shares', async () => at.write('.git/commondir', '../../mine/.git\n')],
    [
      'the worktree of another',
      async () => {
        // What git keeps for this worktree names `../side` as its folder, not the project that now
        // points to it.
        await at.git('-C', '../mine', 'worktree', 'add', '--quiet', '-b', 'side', '../side')
        rmSync(join(at.folder, '.git'), { recursive: true })
        at.write('.git', 'gitdir: ../mine/.git/worktrees/side\n')
      },
    ],
  ])('leads git nowhere else by %s', async (_, point) => {
    // Only the branch `theirs` has this file, so a switch in the wrong place would drop a
    // `.profile` into the home folder or into `mine`.
    at.write('.profile', 'theirs\n')
    await at.git('checkout', '--quiet', '-b', 'theirs')
    await at.git('add', '.')
    await at.git('commit', '--quiet', '-m', 'Second')
    await at.git('checkout', '--quiet', 'main')
    await at.git('clone', '--quiet', '.', '../mine')
    // With a branch of that name in `mine`, a switch that was led there could succeed, and the
    // refusal below means something.
    await at.git('-C', '../mine', 'branch', 'theirs', 'origin/theirs')
    await point()
    // A stray file in the home folder shows in the first entry, a new branch in the second, a
    // switched one in the third.
    const state = async () => [
      readdirSync(at.home),
      await at.git('-C', '../mine', 'for-each-ref'),
      await at.git('-C', '../mine', 'worktree', 'list'),
    ]
    // Taken after `point`, since one case adds a branch and a worktree itself.
    const before = await state()
    const { status, acts } = at.workspaces.git
    expect(await status(at.folder)).not.toMatchObject({ kind: 'known' })
    expect(await acts.switchTo(at.folder, 'theirs', false)).toMatchObject({ ok: false })
    expect(await acts.switchTo(at.folder, 'new', true)).toMatchObject({ ok: false })
    expect(await state()).toEqual(before)
  })

  it('cannot put its own git in the way', async () => {
    const file = join(at.folder, 'git')
    writeFileSync(file, `#!/bin/sh\n${mark('git')}\n`)
    chmodSync(file, 0o755)
    // Both "." and the empty entry stand for the current folder, which a search would try before
    // the real places.
    const other = createFixture({ PATH: `.::${process.env.PATH}` })
    const back = process.cwd()
    // The current folder belongs to the whole process, so it has to be put back even when an
    // expectation fails.
    process.chdir(at.folder)
    try {
      // The one untracked file is the script called `git` itself.
      expect(await other.workspaces.git.status(at.folder)).toMatchObject({ kind: 'known', untracked: 1 })
      await other.workspaces.run.command('git --version', { folder: at.folder })
    } finally {
      process.chdir(back)
      other.remove()
    }
    expect(existsSync(marker())).toBe(false)
  })
})

describe('before and after the person trusts a folder', () => {
  // A case may return the folder to look at; without one it is the project.
  it.each<[string, () => Promise<string | void>]>([
    [
      'a branch that is checked out elsewhere',
      async () => {
        await at.git('worktree', 'add', '--quiet', '-b', 'other', '../other')
        return join(at.home, 'other')
      },
    ],
    [
      'a repository that shares what another has',
      async () => {
        await at.git('clone', '--quiet', '--shared', '.', '../clone')
        // Git counts this path from the `objects` folder of the clone: three steps up is the home
        // folder, and from there it goes down into the project.
        writeFileSync(join(at.home, 'clone/.git/objects/info/alternates'), '../../../project/.git/objects\n')
        return join(at.home, 'clone')
      },
    ],
    [
      'a module',
      async () => {
        // Git by default refuses to clone a module from a path on the disk, hence the setting. The
        // empty commit moves the module past the one that the project has recorded.
        await at.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', at.folder, 'module')
        await at.git('-C', 'module', 'commit', '--quiet', '--allow-empty', '-m', 'Ahead')
        return join(at.folder, 'module')
      },
    ],
    [
      'a repository that lies elsewhere',
      async () => {
        // Moves the existing repository out of the project and leaves a file there that points to
        // it. The worktree then hangs on the moved one.
        await at.git('init', '--quiet', '--separate-git-dir=../kept.git')
        await at.git('worktree', 'add', '--quiet', '-b', 'other', '../other')
        return join(at.home, 'other')
      },
    ],
    [
      'one with the settings of programs that have keys there',
      async () => {
        // The person's `~/.ssh` leads into the project, so whoever kept it out of git's sight
        // would make a committed file look gone.
        at.write('home/.ssh/config', 'Host *\n')
        symlinkSync(join(at.folder, 'home/.ssh'), join(at.home, '.ssh'))
        await at.git('add', '.')
        await at.git('commit', '--quiet', '-m', 'Settings')
      },
    ],
    [
      'one behind a link',
      async () => {
        renameSync(join(at.folder, '.git'), join(at.home, 'kept'))
        symlinkSync('../kept', join(at.folder, '.git'))
      },
    ],
    [
      'the folder around a module that has moved on',
      async () => {
        await at.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', at.folder, 'module')
        await at.git('commit', '--quiet', '-m', 'Module')
        await at.git('-C', 'module', 'commit', '--quiet', '--allow-empty', '-m', 'Ahead')
      },
    ],
    [
      'longer names for what is stored',
      async () => {
        // Ids have 64 digits here instead of 40.
        await at.git('init', '--quiet', '--object-format=sha256', '../long')
        writeFileSync(join(at.home, 'long/a.txt'), 'one\n')
        await at.git('-C', '../long', 'add', '.')
        await at.git('-C', '../long', 'commit', '--quiet', '-m', 'First')
        return join(at.home, 'long')
      },
    ],
    ['branches in one file', async () => void (await at.git('pack-refs', '--all', '--prune'))],
    ['an index in two parts', async () => void (await at.git('update-index', '--split-index'))],
    ['only some folders checked out', async () => void (await at.git('sparse-checkout', 'set', '--sparse-index', 'x'))],
    [
      'settings of the person and lists of what to ignore',
      async () => {
        // Git reads the escaped value as a file called `my "list"` in the home folder. With
        // `autocrlf`, the `b\r\n` written below counts as the committed `b\n`.
        writeFileSync(join(at.home, '.gitconfig'), '[core]\n  autocrlf = true\n  excludesFile = "~/my \\"list\\""\n')
        writeFileSync(join(at.home, 'my "list"'), 'mine\n')
        writeFileSync(join(at.folder, '.git/info/exclude'), 'its\n')
        // Each name stands in one of the two lists, so a list that is heeded only before or only
        // after trust makes the answers differ.
        for (const name of ['mine', 'its']) at.write(name, '')
        at.write('deep/b é.txt', 'b\r\n')
      },
    ],
  ])('%s looks the same', async (_, prepare) => {
    // Some cases put `void` before git's output, because any text returned, even an empty one,
    // would be taken for the folder.
    const folder = (await prepare()) ?? at.folder
    appendFileSync(join(folder, 'a.txt'), 'more\n')
    writeFileSync(join(folder, 'new.txt'), 'new\n')
    const look = async () => {
      const { git } = at.workspaces
      return [await git.status(folder), await git.diff(folder, 1e6, null), await git.files(folder)]
    }
    const before = await look()
    // Checked on its own, because two equal failures would also look the same.
    expect(before).toMatchObject([
      { files: expect.arrayContaining([expect.objectContaining({ path: 'a.txt', status: 'modified' })]) },
      { files: expect.arrayContaining([expect.objectContaining({ path: 'a.txt', added: 1, deleted: 0 })]) },
      expect.arrayContaining(['a.txt', 'new.txt']),
    ])
    await at.workspaces.trust.set(folder, true)
    expect(await look()).toEqual(before)
  })
})

it('tells what happened to each file, and how much', async () => {
  at.write('old.txt', 'a\nlong\nenough\ntext\n')
  at.write('gone.txt', 'gone\n')
  // The zero byte makes git treat the file as binary, and for such a file it counts no lines:
  // hence the nulls below.
  at.write('pixels', new Uint8Array([0, 1, 2]))
  await at.git('add', '.')
  await at.git('commit', '--quiet', '-m', 'Second')
  await at.git('mv', 'old.txt', 'new name.txt')
  await at.git('rm', '--quiet', 'gone.txt')
  at.write('pixels', new Uint8Array([0, 3]))
  at.write('a.txt', 'one\ntwo\nthree\n')
  // Git separates fields with tabs in some of its lists, so a name that holds one must not be
  // split.
  at.write('staged\t.txt', 'new\n')
  await at.git('add', 'staged\t.txt')
  at.write('fresh/one.txt', '1')

  const { status, diff } = await changes()
  // Staged are the renamed, the deleted and the added file; unstaged are `a.txt` and `pixels`;
  // untracked is `fresh/one.txt`.
  expect(status).toMatchObject({ staged: 3, unstaged: 2, untracked: 1 })
  expect(
    Object.fromEntries((status.kind === 'known' ? status.files : []).map((file) => [file.path, file.status])),
  ).toEqual({
    'a.txt': 'modified',
    'fresh/one.txt': 'untracked',
    'gone.txt': 'deleted',
    'new name.txt': 'renamed',
    pixels: 'modified',
    'staged\t.txt': 'added',
  })
  if (diff.kind !== 'known') throw new Error(diff.kind)
  // Also known of those whose changes are cut off; a file that only moved has none of its own.
  const revision = expect.stringMatching(/^[\da-f]{7,}$/)
  expect(diff.files).toEqual([
    { path: 'a.txt', added: 1, deleted: 0, revision },
    { path: 'gone.txt', added: 0, deleted: 1, revision },
    { path: 'new name.txt', added: 0, deleted: 0, revision: null },
    { path: 'pixels', added: null, deleted: null, revision },
    { path: 'staged\t.txt', added: 1, deleted: 0, revision },
  ])
  // Five and not six: the untracked file is in the status but not in the diff.
  expect(diff.diff.match(/^diff --git .*/gm)).toHaveLength(5)
  // A small limit shortens the text only. The list of files stays whole, and what is left of the
  // text is the beginning of the full one.
  const short = await at.workspaces.git.diff(at.folder, 300, null)
  expect(short).toMatchObject({ truncated: true, files: diff.files })
  expect(diff.diff.startsWith(short.kind === 'known' ? short.diff : '?')).toBe(true)
})

it('speaks of a folder inside a repository by its own names', async () => {
  at.write('a.txt', 'changed\n')
  at.write('deep/b é.txt', 'changed\n')
  const deep = join(at.folder, 'deep')
  const { git } = at.workspaces
  // The change to `a.txt` lies outside this folder and must not show up.
  expect(await git.status(deep)).toMatchObject({ files: [{ path: 'b é.txt', status: 'modified' }] })
  expect(await git.diff(deep, 1e6, null)).toMatchObject({
    files: [{ path: 'b é.txt' }],
    diff: expect.stringContaining('+++ b/b é.txt'),
  })
  expect(await git.files(deep)).toEqual(['b é.txt'])
})

it('compares with the place where a branch began', async () => {
  await at.git('checkout', '--quiet', '-b', 'feature')
  at.write('feature.txt', 'f\n')
  await at.git('add', '.')
  await at.git('commit', '--quiet', '-m', 'Feature')
  const { git } = at.workspaces
  // All is committed, so only the comparison with `main` has something to show.
  expect(await git.diff(at.folder, 1e6, 'main')).toMatchObject({ files: [{ path: 'feature.txt' }] })
  // Handed to git as it stands, this would be an option that writes the diff to a file, not a
  // base.
  expect(await git.diff(at.folder, 1e6, '--output=x')).toMatchObject({ kind: 'unavailable' })
})

it('tells "no repository" from "no git", and shows one without commits', async () => {
  const without = createFixture({ PATH: '/nowhere' })
  // Answered without any git to run, whereas a folder that does have a repository gives
  // "unavailable".
  expect(await without.workspaces.git.status(without.folder)).toEqual({ kind: 'none' })
  expect(await without.workspaces.git.status(at.folder)).toEqual({
    kind: 'unavailable',
    reason: 'Git is not installed.',
  })
  without.remove()
  const fresh = join(at.folder, 'fresh')
  at.write('fresh/c.txt', 'c\n')
  await at.git('init', '--quiet', fresh)
  await at.git('-C', fresh, 'add', '.')
  expect(await at.workspaces.git.status(fresh)).toMatchObject({ kind: 'known', branch: 'main', staged: 1 })
  // There is no commit to compare with, and the staged file still counts as added.
  expect(await at.workspaces.git.diff(fresh, 1e6, null)).toMatchObject({ files: [{ path: 'c.txt', added: 1 }] })
})

it('asks git once for all who wait, and anew for who asks later', async () => {
  let runs = 0
  let later: Promise<unknown>[] = []
  const { run } = at.workspaces
  const { createGit } = await import('./git.ts')
  const git = createGit({
    settings: join(at.home, 'settings'),
    isTrusted: async () => true,
    run: {
      ...run,
      async program(start) {
        // The real program ends before anything else happens, so `late.txt` can't be in this first
        // answer.
        const ended = await run.program(start)
        // Git has looked, and its answer is on the way.
        if (++runs === 1) {
          at.write('late.txt', '')
          // Kept and not awaited: the run they may have to wait for is the one still returning
          // here.
          later = [git.status(at.folder), git.status(at.folder), git.status(at.folder)]
        }
        return ended
      },
    },
  })
  expect(await git.status(at.folder)).toMatchObject({ untracked: 0 })
  expect(await Promise.all(later)).toMatchObject(Array(3).fill({ untracked: 1 }))
  // One run for the first question, and one that the three later ones share.
  expect(runs).toBe(2)
})

it('starts one program to look again at a repository in which nothing has happened', async () => {
  const { run } = at.workspaces
  const started: string[] = []
  const { createGit } = await import('./git.ts')
  const { createGitState } = await import('./gitState.ts')
  const git = createGit({
    settings: join(at.home, 'settings'),
    isTrusted: async () => true,
    run: {
      ...run,
      program(start) {
        // Notes the first argument of only small letters and dashes, which is the subcommand: `-c`
        // begins with a dash, and a setting such as `user.name=Test` holds other signs.
        started.push(start.args.find((word) => /^[a-z][a-z-]+$/.test(word)) ?? '')
        return run.program(start)
      },
    },
  })
  const stateOf = createGitState(git)
  // What is younger than a tick of the clock is read again.
  await new Promise((done) => setTimeout(done, 150))
  // The clock was put right meanwhile.
  utimesSync(join(at.folder, '.git/HEAD'), Date.now() / 1000 + 7200, Date.now() / 1000 + 7200)
  // `HEAD` is now dated two hours ahead. It must not count as too young at every look, or more
  // than `status` would start below. This first look isn't counted.
  await stateOf(at.folder)
  started.length = 0
  expect(await stateOf(at.folder)).toMatchObject({ state: { branches: ['main'] } })
  expect(started).toEqual(['status'])
  // A new branch changes no file of the project, and still has to be noticed.
  await at.git('branch', 'other')
  expect(await stateOf(at.folder)).toMatchObject({ state: { branches: ['main', 'other'] } })
})

it('shows what has changed in one file, also in one that has got another name', async () => {
  const look = (path: string, base: string | null = null, ignoresSpace = false) =>
    at.workspaces.git.fileDiff(at.folder, path, base, ignoresSpace)
  // Twenty lines, so that with one more the file is still similar enough for git to see a rename.
  const long = Array.from({ length: 20 }, (_, line) => `line ${line}\n`).join('')
  // As a pattern, the "*" in this name could fit other files too.
  at.write('old *.txt', long)
  await at.git('add', '.')
  await at.git('commit', '--quiet', '-m', 'Second')
  renameSync(join(at.folder, 'old *.txt'), join(at.folder, 'new.txt'))
  at.write('new.txt', `${long}more\n`)
  at.write('a.txt', 'one\n two\n')
  await at.git('add', '--all')
  at.write('fresh.txt', 'x\n')

  const renamed = await look('new.txt')
  expect(renamed).toMatchObject({ kind: 'known', untracked: false, truncated: false })
  // The three lines around the change are 18 to 20, the last of the old file; the added one makes
  // four.
  expect(renamed).toHaveProperty('diff', expect.stringMatching(/rename from old \*\.txt.*@@ -18,3 \+18,4 @@.*\+more/s))
  expect(await look('a.txt')).toHaveProperty('diff', expect.stringContaining('\n-two\n+ two\n'))
  expect(await look('a.txt', null, true)).toMatchObject({ diff: '', untracked: false })
  // One commit earlier neither name existed, so against that base the file is new and not renamed.
  expect(await look('new.txt', 'HEAD~1')).toHaveProperty('diff', expect.stringContaining('new file mode'))
  // The diff is empty here as well as for a change of spaces alone; only `untracked` tells the two
  // apart.
  expect(await look('fresh.txt')).toMatchObject({ diff: '', untracked: true })
})
