/*
 * Brings a worktree's branch back into the first folder through the host's own handler, and
 * compares the answer with what git and the files then say. `start` gives each test a fresh world
 * with a branch `work`; `write` commits in either folder, or leaves the change uncommitted when
 * its message is null. Steps within a test build on each other, so their order matters. After a
 * refusal the tests mostly check that branches, files and git's own folder are as they were.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { BringBackMode } from '#core/records/worktrees.ts'
import { createGitWorld } from '#tests/codeHost/hostGit.ts'

/** A branch with its worktree, beside a person's first folder. */
function start(options?: Parameters<typeof createGitWorld>[0]) {
  const world = createGitWorld(options)
  const tree = world.worktree('work')
  const { git, main } = world
  return {
    ...world,
    tree,
    // Without a mode the host chooses: a fast-forward where main has nothing new, else a merge.
    bring: (mode?: BringBackMode, branch = 'work') =>
      world.ask['vl:worktrees-bring-back'](world.window, branch, null, mode),
    /** What must never stay behind. */
    leftovers: () =>
      readdirSync(join(main, '.git')).filter((name) => /^(MERGE_|SQUASH_MSG|rebase-|.*\.lock)/.test(name)),
    // A clean folder on main gives just `main`; with a new file it would be `main ?? b.txt`.
    state: () => `${git(main, 'symbolic-ref', '--short', 'HEAD')} ${git(main, 'status', '--porcelain')}`.trim(),
  }
}

test.each([true, false])('a branch comes back in each way (trusted: %s), and main has its work', async (trusted) => {
  const { bring, write, tree, main, read, git, state, leftovers } = start({ trusted })
  write(tree, { 'b.txt': 'one\n' })
  expect(await bring()).toEqual({ kind: 'ok', mode: 'ff', parentBranch: 'main' })

  // Main now has a commit that the branch lacks, so a fast-forward is impossible. The merge
  // further down then brings the same `c.txt`.
  write(main, { 'mine.txt': '1' })
  write(tree, { 'c.txt': 'two\n' })
  // The first letter is left out so that git may write it large or small.
  expect(await bring('ff')).toMatchObject({
    kind: 'not_fast_forward',
    detail: expect.stringContaining('ast-forward'),
  })
  expect(await bring()).toEqual({ kind: 'ok', mode: 'merge', parentBranch: 'main' })

  write(main, { 'mine.txt': '2' })
  write(tree, { 'd.txt': 'three\n' })
  expect(await bring('rebase')).toEqual({ kind: 'ok', mode: 'rebase', parentBranch: 'main' })
  // The branch was rewritten on top of main and main moved up to it, so both name one commit.
  expect(git(main, 'rev-parse', 'work')).toBe(git(main, 'rev-parse', 'main'))

  write(tree, { 'e.txt': 'four\n' })
  expect(await bring('squash')).toEqual({ kind: 'ok', mode: 'squash', parentBranch: 'main' })
  // The subject is the first line of the message that git itself prepares for a squash.
  expect(git(main, 'log', '-1', '--format=%an %s')).toBe('Ada Squashed commit of the following:')
  expect(['b', 'c', 'd', 'e'].map((name) => read(main, `${name}.txt`)).join('')).toBe('one\ntwo\nthree\nfour\n')
  expect([state(), leftovers()]).toEqual(['main', []])
})

test('a branch that was squashed before doesn’t meet its own lines again', async () => {
  const { bring, write, tree, main, read, git, state, leftovers } = start()
  // A squash leaves no common commit behind. In the second round main has `two` and the branch
  // `three`, while git's merge base still has the first text, so a plain squash would conflict.
  for (const text of ['two', 'three', 'four']) {
    write(tree, { 'a.txt': `${text}\n` })
    expect(await bring('squash')).toMatchObject({ kind: 'ok' })
    expect(read(main, 'a.txt')).toBe(`${text}\n`)
  }
  expect(git(main, 'log', '-1', '--format=%b')).toContain('Change')
  // Nothing new is nothing to commit.
  const before = git(main, 'rev-parse', 'main')
  expect(await bring('squash')).toMatchObject({ kind: 'ok' })
  expect([git(main, 'rev-parse', 'main'), leftovers()]).toEqual([before, []])

  // Somebody else's change of the same line is one all the same.
  write(main, { 'a.txt': 'mine\n' })
  // Since the last squash, which left `four`, both sides changed the line. This conflict is real
  // and has to be reported.
  write(tree, { 'a.txt': 'theirs\n' })
  expect(await bring('squash')).toMatchObject({ kind: 'conflict' })
  expect([state(), read(main, 'a.txt'), leftovers()]).toEqual(['main', 'mine\n', []])

  // Main went back behind the last squash, so all of it has to come again.
  git(main, 'reset', '-q', '--hard', 'origin/main')
  // Taking only the change from `four` to `theirs` wouldn't fit here, as main has the first text
  // again.
  expect(await bring('squash')).toMatchObject({ kind: 'ok' })
  expect(read(main, 'a.txt')).toBe('theirs\n')
})

test.each<BringBackMode>(['merge', 'squash', 'rebase'])(
  'a conflict in a %s leaves both folders as they were',
  async (mode) => {
    const { bring, write, tree, main, git, state, leftovers } = start()
    write(main, { 'a.txt': 'mine\n' })
    write(tree, { 'a.txt': 'theirs\n' })
    // Two hashes, one for each branch, so a move of either one shows.
    const heads = git(main, 'rev-parse', 'main', 'work')
    expect(await bring(mode)).toMatchObject({ kind: 'conflict', detail: expect.stringContaining('a.txt') })
    expect([state(), git(tree, 'status', '--porcelain'), git(main, 'rev-parse', 'main', 'work'), leftovers()]).toEqual([
      'main',
      '',
      heads,
      [],
    ])
    if (mode !== 'rebase') return
    // The same without a worktree: then git works in the first folder.
    git(main, 'worktree', 'remove', tree)
    expect(await bring(mode)).toMatchObject({ kind: 'conflict' })
    expect([state(), git(main, 'rev-parse', 'main', 'work'), leftovers()]).toEqual(['main', heads, []])
    // Takes the commit with `mine` away, and with it the conflict. The next commit lets main
    // diverge again, so the rebase has real work to do in the first folder and must still end on
    // main.
    git(main, 'reset', '-q', '--hard', 'HEAD~1')
    write(main, { 'mine.txt': '1' })
    expect(await bring(mode)).toEqual({ kind: 'ok', mode, parentBranch: 'main' })
    expect(state()).toBe('main')
  },
)

test.each([true, false])(
  'nothing is written where a repository leads away from itself (trusted: %s)',
  async (trusted) => {
    const { bring, write, tree, main, home, git, state } = start({ trusted })
    const profile = join(home, '.profile')
    writeFileSync(profile, 'mine')
    // Git copies commit messages into some of its own files. Behind a link to `.profile` this one
    // would become a command that a login shell runs.
    write(tree, { 'b.txt': 'touch ~/sprung\n' }, 'touch ~/sprung')
    // With a commit of its own main can't just be moved forward, so merge and rebase have to
    // write.
    write(main, { 'mine.txt': '1' })
    const heads = git(main, 'rev-parse', 'main', 'work')
    // For each mode, a file that git writes on the way: the prepared message, the log of the first
    // folder's HEAD, and that of the worktree's HEAD.
    const plants = { squash: 'SQUASH_MSG', merge: 'logs/HEAD', rebase: 'worktrees/work/logs/HEAD' }
    for (const [mode, name] of Object.entries(plants) as [BringBackMode, string][]) {
      const path = join(main, '.git', name)
      // The logs exist already and must make room for the link; `force` lets a missing file pass.
      rmSync(path, { force: true })
      symlinkSync(profile, path)
      expect(await bring(mode)).toMatchObject({ kind: 'failed', detail: expect.stringContaining(`${name} is a link`) })
      rmSync(path, { force: true })
    }
    expect([readFileSync(profile, 'utf8'), state(), git(main, 'rev-parse', 'main', 'work')]).toEqual([
      'mine',
      'main',
      heads,
    ])

    // Git reads this path from `.git`, so the files would belong in the folder above `main`.
    git(main, 'config', 'core.worktree', '../..')
    expect((await bring()).kind).not.toBe('ok')
    expect(existsSync(join(home, 'b.txt'))).toBe(false)
  },
)

test('what the person saves meanwhile survives a squash that fails', async () => {
  const { bring, write, tree, main, read } = start({ files: { 'a.txt': 'one\n', 'b.txt': 'one\n' } })
  write(tree, { 'a.txt': 'two\n' })
  // Somebody saves right when the commit is made, and the commit fails.
  const saver = join(main, '.git/save.sh')
  // Git starts this as its signing program in the middle of the commit. It saves `b.txt` and then
  // fails, which puts both events at the same moment.
  writeFileSync(saver, `#!/bin/sh\necho mine > '${main}/b.txt'\nexit 1\n`)
  chmodSync(saver, 0o755)
  writeFileSync(join(main, '.git/config'), `\n[commit]\ngpgsign = true\n[gpg]\nprogram = ${saver}\n`, { flag: 'a' })
  expect(await bring('squash')).toMatchObject({ kind: 'failed', detail: expect.stringContaining('gpg') })
  // `a.txt` is taken back, but `b.txt` isn't. A hard reset of the whole folder would have lost
  // `mine`.
  expect([read(main, 'a.txt'), read(main, 'b.txt')]).toEqual(['one\n', 'mine\n'])
})

test('a tag of the branch’s name isn’t taken for it', async () => {
  const { bring, write, tree, main, git, read } = start()
  // For a bare `work` git prefers the tag, which stands at main's old commit. Merging that would
  // bring nothing, and `a.txt` would stay as it was.
  git(main, 'tag', 'work')
  write(main, { 'mine.txt': '1' })
  write(tree, { 'a.txt': 'two\n' })
  expect(await bring()).toEqual({ kind: 'ok', mode: 'merge', parentBranch: 'main' })
  expect([read(main, 'a.txt'), git(main, 'log', '-1', '--format=%s')]).toEqual(['two\n', "Merge branch 'work'"])
})

test('a rebase that is over doesn’t count as one that goes on', async () => {
  const { bring, write, tree, main, git } = start()
  write(main, { 'a.txt': 'mine\n' })
  write(tree, { 'a.txt': 'theirs\n' })
  // The rebase stops at the conflict, git exits with an error, and the helper throws.
  expect(() => git(tree, 'rebase', 'main')).toThrow()
  // In a rebase `--theirs` means the commit being replayed, here the branch's own.
  git(tree, 'checkout', '--theirs', 'a.txt')
  git(tree, 'add', 'a.txt')
  git(tree, '-c', 'core.editor=true', 'rebase', '--continue')
  // Makes sure that git has left this file behind after the end. Without it the test would prove
  // nothing.
  expect(existsSync(join(main, '.git/worktrees/work/REBASE_HEAD'))).toBe(true)
  expect(await bring()).toMatchObject({ kind: 'ok', mode: 'ff' })
})

test('nothing begins where something is unfinished or in the way', async () => {
  const { bring, write, tree, main, git } = start()
  // A commit with main's own tree on top of main. Merging it changes no file, so later only the
  // unfinished merge can be the reason for the refusal, not a changed file.
  git(main, 'branch', 'base', git(main, 'commit-tree', '-p', 'main', '-m', 'Nothing', 'main^{tree}'))
  expect(await bring('auto', 'none')).toEqual({ kind: 'failed', detail: 'Branch none does not exist.' })
  expect(await bring('auto', 'main')).toEqual({ kind: 'same_branch' })
  write(tree, { 'new.txt': '1' }, null)
  expect(await bring()).toEqual({ kind: 'dirty_worktree', files: ['?? new.txt'] })
  // Commits the `new.txt` left over from the step before, so the branch has that file from here
  // on.
  write(tree, {})
  git(tree, 'merge', '-q', '--no-ff', '--no-commit', 'base')
  expect(await bring()).toEqual({ kind: 'merge_in_progress' })
  git(tree, 'merge', '--abort')
  write(main, { 'b.txt': '1' }, null)
  expect(await bring()).toEqual({ kind: 'dirty_parent', files: ['?? b.txt'] })
  // Ignored files are somebody's, too. Our own settings aren't.
  writeFileSync(join(main, '.git/info/exclude'), 'b.txt\nnew.txt\n/.ridavuz/worktrees/\n')
  // Both `b.txt` and `new.txt` are ignored now, but only `new.txt` is also in the branch and would
  // be overwritten. So it alone is named, with git's `!!` for ignored files.
  write(main, { 'new.txt': 'mine', '.ridavuz/sandbox.toml': '' }, null)
  expect(await bring()).toEqual({ kind: 'dirty_parent', files: ['!! new.txt'] })
  git(main, 'checkout', '-q', '--detach')
  expect(await bring()).toEqual({ kind: 'detached_parent' })
})
