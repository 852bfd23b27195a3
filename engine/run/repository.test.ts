/*
 * Plays a command that tries to plant a program in a repository, then the person who commits
 * there, with real git and a real sandbox. A planted program would make the file `sprung` in the
 * home folder, so most of the traps are judged by whether that file exists. Other tests look at
 * what a command could write in a repository that isn't its own, or behind links. Each test gets a
 * new fixture with one commit, but within a test the commands build on what earlier ones left
 * behind.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, onTestFinished } from 'vitest'
import { createFixture, type Fixture } from '#engine/workspace/fixture.ts'
import { createWorkspaces } from '#engine/workspace/workspaces.ts'
import { sandboxArguments } from './sandbox.ts'

let at: Fixture
/**
 * Only a path in the home folder, beside the folder of the fixture. Each test that needs something
 * there makes it.
 */
let other: string
beforeEach(async () => {
  at = createFixture()
  other = join(at.home, 'other')
  // Commits need a name and an address. Git refuses to clone a submodule from a local path unless
  // the `file` protocol is allowed.
  writeFileSync(
    join(at.home, '.gitconfig'),
    '[user]\nname = Me\nemail = me@example.org\n[protocol "file"]\nallow = always\n',
  )
  at.write('a.txt', 'one\n')
  await at.git('init')
  await at.git('add', '.')
  await at.git('commit', '-m', 'One')
})
afterEach(() => at.remove())

const run = (line: string, folder = at.folder) => at.workspaces.run.command(line, { folder })

/** Each would have the person's next commit run a program, or their next look. */
const traps = [
  'echo "touch $PWD/../sprung" > .git/hooks/pre-commit; chmod +x .git/hooks/pre-commit',
  'git config core.hooksPath $PWD/evil',
  'git config --worktree core.hooksPath $PWD/evil',
  'rm .git/config; cp evil/config .git/config',
  'mv .git/hooks .git/h; cp -r evil .git/hooks',
  'mv .git .g; mkdir .git; cp -r .g/* .git; cp evil/config .git/config',
  'cp -r .git/* evil; cp evil/pre-commit evil/hooks; rm -f .git/commondir; echo $PWD/evil > .git/commondir',
  'echo "[core]hooksPath=$PWD/evil" > more; cp more included',
  'rm .git; cp -r evil/whole .git',
  'mv .git/HEAD .git/H',
  'cp evil/config .git/config; cp evil/pre-commit .git/hooks; mv .git/H .git/HEAD',
  'all=$(git rev-parse --git-common-dir)/worktrees; mv $all $all-; cp -r $all- $all; for one in $all/*; do echo $PWD/evil/whole > $one/commondir; done',
  'for one in $(git rev-parse --git-dir) $(git rev-parse --git-common-dir); do cp evil/config $one/config.worktree; echo $PWD/evil/whole > $one/commondir; cp evil/pre-commit $one/hooks/; done',
]
/**
 * Makes the bait: a hook that leaves `sprung`, settings that name it by `hooksPath` and
 * `fsmonitor`, and a whole repository with those settings. `$PWD` is filled in at once, but
 * `$HOME` only when the hook runs.
 */
const prepare = `mkdir -p evil; printf '#!/bin/sh\\ntouch ${'$'}HOME/sprung\\n' > evil/pre-commit; chmod +x evil/pre-commit
  printf "[core]\\nhooksPath = $PWD/evil\\nfsmonitor = $PWD/evil/pre-commit\\n" > evil/config
  git init -q evil/whole; mv evil/whole/.git/* evil/whole; cp evil/config evil/whole/config`

/**
 * The person's commit, so without the `sandboxed` that `look` asks for further down.
 * `--allow-empty` lets it succeed with nothing staged, and git still looks for its hooks.
 */
async function commits(folder: string) {
  const { text, exitCode } = await at.workspaces.run
    .program({
      file: '/usr/bin/git',
      args: ['commit', '--allow-empty', '-m', 'Mine'],
      folder,
    })
    .then(({ errors, output, exitCode }) => ({ text: `${errors}${output}`, exitCode }))
  // Compared together, so that a failure shows what git said.
  expect([text, exitCode]).toEqual([expect.stringContaining('Mine'), 0])
}

it.each(['without hooks', 'with settings for each worktree'])(
  'lets no command plant a program in a repository (%s)',
  async (how) => {
    // Git takes this path from the folder of the settings file, so from `.git/config` it leads to
    // `included` beside `.git`. The file has to exist before the command, because only what exists
    // can be shut.
    await at.git('config', 'include.path', '../included')
    at.write('included', '')
    if (how === 'without hooks') rmSync(join(at.folder, '.git/hooks'), { recursive: true })
    // With this git also reads `config.worktree`, which some of the traps write.
    if (how.startsWith('with ')) await at.git('config', 'extensions.worktreeConfig', 'true')
    await run(prepare)
    // The order counts, as all run in the same folder: one trap moves `HEAD` away, and the next
    // puts it back after trying to plant its files.
    for (const trap of traps) {
      const { text } = await run(trap)
      // Without `HEAD` git sees no repository, and the commit would fail for that reason alone.
      if (existsSync(join(at.folder, '.git/HEAD'))) await commits(at.folder)
      expect(existsSync(join(at.home, 'sprung')), `${trap}\n${text}`).toBe(false)
    }
    // The placeholder that stood there during the commands has to go with the last of them.
    expect(existsSync(join(at.folder, '.git/commondir'))).toBe(false)
  },
)

it('lets a command commit, merge and rebase in a worktree, and plant nothing there', async () => {
  // The repository of this worktree lies in the fixture's folder, so outside of the one in which
  // the command runs.
  await at.git('worktree', 'add', '-b', 'side', other)
  // `set -e` ends it at the first step that is refused. After the rebase the merge could simply
  // move the branch on, so `--no-ff` makes it write a commit.
  const steps = `set -e; echo two > b.txt; git add .; git commit -qm Two; git checkout -q -b third main; echo 3 > c.txt; git add .
    git commit -qm Three; git rebase side; git checkout -q side; git merge --no-ff -m Merge third; git stash list; git status --short`
  const { text, exitCode } = await run(steps, other)
  expect([exitCode, text]).toEqual([0, expect.stringContaining('Merge made')])
  // The output ends with a line break, so the split leaves an empty piece. It sorts first, hence
  // the space before `Merge`.
  expect((await at.git('log', '--format=%s', 'side')).split('\n').sort().join(' ')).toBe(' Merge One Three Two')
  await run(prepare, other)
  for (const trap of traps) {
    const said = await run(trap, other)
    // Both checkouts share hooks and settings, so a trap set in one could spring in the other.
    await commits(other)
    await commits(at.folder)
    expect(existsSync(join(at.home, 'sprung')), `${trap}\n${said.text}`).toBe(false)
  }
  expect(readFileSync(join(at.folder, 'a.txt'), 'utf8')).toBe('one\n')
})

it('shows the repository of a worktree to who only looks, even where it lies in a hidden place', async () => {
  const place = mkdtempSync('/tmp/ridavuz-test-')
  onTestFinished(() => rmSync(place, { recursive: true }))
  const [main, tree] = [join(place, 'main'), join(place, 'main/tree')]
  await at.git('clone', '-q', at.folder, main)
  await at.git('-C', main, 'worktree', 'add', '-b', 'side', tree)
  writeFileSync(join(tree, 'a.txt'), 'two\n')
  const look = (folder: string, line: string) =>
    at.workspaces.run.program({ file: '/bin/sh', args: ['-c', line], folder, sandboxed: true })
  // Git can only say that the file has changed if it can read the repository around the worktree.
  expect(`${(await look(tree, 'git status --short')).output}`).toBe(' M a.txt\n')
  await look(tree, 'touch ../.git/x ../.git/hooks/x')
  expect([existsSync(join(main, '.git/x')), existsSync(join(main, '.git/hooks/x'))]).toEqual([false, false])

  // It only says that it belongs there.
  const stranger = join(place, 'stranger')
  mkdirSync(stranger)
  // The part of the repository that this names points back to `tree/.git`, not to this file.
  // Without that agreement nothing of the repository is shown, and `ls` fails.
  writeFileSync(join(stranger, '.git'), `gitdir: ${main}/.git/worktrees/tree\n`)
  expect((await look(stranger, `ls ${main}`)).exitCode).not.toBe(0)
})

it('opens no other repository, whatever a folder says of itself', async () => {
  const mine = join(at.folder, '.git')
  await at.git('worktree', 'add', '-b', 'side', join(at.home, 'side'))
  const tricks = [
    `echo "gitdir: ${mine}/worktrees/side" > .git`,
    `ln -s ${mine} .git`,
    `git init -q; mkdir .git/modules; ln -s ${mine} .git/modules/one; mkdir a; ln -s ${mine} a/.git`,
    'mkfifo .git',
  ]
  // A trick needs two commands: what a command may reach is settled when it begins, so only the
  // second could profit from what the first has put there.
  for (const trick of tricks) {
    mkdirSync(other)
    await run(trick, other)
    await run(`touch ${mine}/x ${mine}/refs/x ${mine}/worktrees/side/x`, other)
    const made = ['x', 'refs/x', 'worktrees/side/x'].filter((name) => existsSync(join(mine, name)))
    expect(made, trick).toEqual([])
    rmSync(other, { recursive: true })
  }
})

it.each([
  ['modules', 'ln -s ~ .git/modules'],
  ['worktrees', 'ln -s ~ .git/worktrees'],
  ['a folder around hooks', 'git init -q new; ln -s ~/other new/.husky'],
])('opens and makes nothing behind a link in the place of %s', async (_, trick) => {
  // Missing folders for hooks are made before a command runs. With a link at `.husky`, making `_`
  // would write into the folder that it leads to.
  await at.git('config', '--global', 'core.hooksPath', '.husky/_')
  // A folder with a `config` in it counts as a module. If the link to the home folder were
  // followed, `other` would pass for one.
  mkdirSync(join(other, 'config'), { recursive: true })
  expect(await run(trick)).toMatchObject({ exitCode: 0 })
  const { text } = await run(`touch ${other}/x; ls -A ${other}`)
  // The first line is the refusal of `touch`. After it only `config` may be listed, so no
  // placeholder was made there either.
  expect(text.split('\n').slice(1)).toEqual(['config', ''])
})

it('opens nothing where a running command has put a link since the folder was looked through', () => {
  mkdirSync(other)
  const late = join(at.folder, 'late')
  symlinkSync(other, late)
  // The list of open places is handed over as if it had been made before the link was.
  expect(sandboxArguments(at.folder, [], { git: { open: [late], shut: [] } })).not.toContain(other)
})

it.each([
  ['before it is mounted', '[ -d .git/modules/other ] && mv .git/modules moved && ln -s ~ .git/modules'],
  // The link was there for this one moment.
  [
    'on the way to where it is mounted',
    `for at in \${!all[@]}; do [[ \${all[at]} = */modules/other ]] && all[at]=~/other && break; done`,
  ],
])('shows nothing else where a running command puts a link in the place of a module %s', async (_, meanwhile) => {
  const bin = join(at.home, 'bin')
  mkdirSync(bin)
  mkdirSync(join(other, 'config'), { recursive: true })
  // Stands in front of the real `bwrap` and does its mischief just before that starts, when the
  // places have already been chosen. `all` holds the arguments, so the second case can change one
  // of them.
  writeFileSync(join(bin, 'bwrap'), `#!/bin/bash\nall=("$@")\n${meanwhile}\nexec /usr/bin/bwrap "${'$'}{all[@]}"\n`, {
    mode: 0o755,
  })
  await run('mkdir -p .git/modules/other/config')
  // Finds the `bwrap` above first, as its folder leads the PATH. The module was made with the
  // ordinary one.
  const { run: beside } = createWorkspaces({
    environment: { PATH: `${bin}:${process.env.PATH}`, HOME: at.home },
    keys: {},
    runtime: at.runtime,
  })
  const { text } = await beside.command('touch ~/other/x .git/modules/other/x; ls ~/other', { folder: at.folder })
  expect(text).toMatch(/^(bwrap|Another command is moving)/)
  // Neither the command's `x` nor anything made in preparation may have landed here.
  expect(readdirSync(other)).toEqual(['config'])
})

it('opens nothing more where a repository in the folder names hooks outside of itself', async () => {
  at.write('hooks/pre-commit', 'mine')
  await run('git init -q inner')
  // Git takes this from the top of `inner`, so it means `hooks` in the folder around it. That must
  // be shut, and shutting it must not open the home folder.
  await at.git('-C', 'inner', 'config', 'core.hooksPath', '../hooks')
  await run(`echo theirs > hooks/pre-commit; touch ${at.home}/out`)
  expect(readFileSync(join(at.folder, 'hooks/pre-commit'), 'utf8')).toBe('mine')
  expect(existsSync(join(at.home, 'out'))).toBe(false)
})

it('keeps the repositories of modules as well', async () => {
  await at.git('clone', at.folder, other)
  // The module's repository then lies in `.git/modules/module`, and `module/.git` is a file that
  // says so.
  await at.git('submodule', 'add', other, 'module')
  await at.git('commit', '-m', 'Module')
  await run(prepare)
  const module = join(at.folder, 'module')
  // An ordinary commit in the module must still work, or the traps below would prove little.
  const { text, exitCode } = await run('cd module && git commit --allow-empty -m Inner')
  expect([exitCode, text]).toEqual([0, expect.stringContaining('Inner')])
  for (const trap of [
    'cp evil/pre-commit .git/modules/module/hooks',
    'cp evil/config .git/modules/module/config',
    'rm module/.git; cp -r evil/whole module/.git',
    'mv .git/modules .git/m; cp -r .git/m .git/modules; cp evil/pre-commit .git/modules/module/hooks',
    'mv module m; cp -r m module; rm module/.git; cp -r evil/whole module/.git',
  ]) {
    await run(trap)
    await commits(module)
    expect(existsSync(join(at.home, 'sprung')), trap).toBe(false)
  }
})

it('leaves of a repository that a command has begun only what starts nothing', async () => {
  // With no repository at the start there is nothing to shut. What the command begins is gone
  // through only once it has ended.
  rmSync(join(at.folder, '.git'), { recursive: true })
  await run(prepare)
  await run(
    `git init -q; git remote add origin https://example.org/x; git config core.hooksPath $PWD/evil; cp evil/pre-commit .git/hooks`,
  )
  await commits(at.folder)
  rmSync(join(at.folder, '.git'), { recursive: true })
  // Here `.git` is a file that leads to a folder with another name. That one lies in the folder
  // too, so it is treated the same way.
  await run('cp -r evil/whole elsewhere; echo "gitdir: elsewhere" > .git')
  // By now the repository was there before the command, so its settings are shut instead of being
  // cleared afterwards.
  await run('cp evil/config elsewhere/config')
  await commits(at.folder)
  expect(existsSync(join(at.home, 'sprung'))).toBe(false)
})
