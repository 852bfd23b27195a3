import { existsSync, mkdirSync, rmSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AttachSource } from '#core/records/worktrees.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createGitWorld } from '#tests/codeHost/hostGit.ts'
import { hostedName } from './inventory.ts'
import { countStatus } from './preview.ts'
import { normalizeFsPath, pathsEqual } from './paths.ts'

const start = (options?: Parameters<typeof createGitWorld>[0]) => {
  const world = createGitWorld(options)
  const { ask, window } = world
  return {
    ...world,
    attach: (source: AttachSource) => ask['vl:worktrees-attach'](window, source, null),
    preview: (path: string, from = window) => ask['vl:worktrees-preview'](from, path),
    inspect: (repository: string | null, from = window) => ask['vl:worktrees-inspect'](from, repository),
  }
}

test('the inventory has branches, remotes and worktrees, and fetching renews it', async () => {
  const { inspect, ask, window, remote, main, worktree, git } = start()
  const tree = worktree('work')
  rmSync(tree, { recursive: true })
  git(main, 'update-ref', 'refs/remotes/origin/vl-pr-42', 'main')
  remote.push('new', { 'b.txt': 'b' })
  const before = await inspect(null)
  expect(before).toMatchObject({
    repository: main,
    local: ['main', 'work'],
    remote: [{ remote: 'origin', name: 'main' }],
  })
  expect(before!.worktrees).toMatchObject([
    { path: main, main: true, managed: false, prunable: false },
    { path: tree, branch: 'work', managed: true, prunable: true },
  ])
  const fetched = await ask['vl:worktrees-fetch'](window, null)
  expect(fetched).toMatchObject({ ok: true, inventory: { remote: [{ name: 'main' }, { name: 'new' }] } })
  expect(await ask['vl:worktrees-prune'](window, null)).toEqual({ ok: true, pruned: 1 })
  expect(await ask['vl:worktrees-prune'](window, null)).toEqual({ ok: true, pruned: 0 })

  git(main, 'remote', 'set-url', 'origin', 'https://ada:hunter22@127.0.0.1:1/x.git')
  const lost = await ask['vl:worktrees-fetch'](window, null)
  expect(lost).toMatchObject({ ok: false, message: expect.stringContaining('127.0.0.1') })
  expect(JSON.stringify(lost)).not.toContain('hunter22')
})

test('a repository has the name that its code host gives it', async () => {
  for (const [address, name] of [
    ['git@github.com:ada/boat.git', 'ada/boat'],
    ['https://user:secret@github.com/ada/boat\n', 'ada/boat'],
    ['ssh://git@host:22/ada/boat.git/', 'ada/boat'],
    ['http://127.0.0.1:4321/git/ada/boat.git', 'ada/boat'],
    ['/srv/ada/boat.git', null],
    ['file:///srv/ada/boat.git', null],
    ['https://host/boat.git', null],
    ['', null],
  ] as const)
    expect(hostedName(address), address).toBe(name)

  const { ask, window, git, main } = start()
  git(main, 'remote', 'add', 'fork', 'git@github.com:ben/boat.git')
  git(main, 'remote', 'set-url', 'origin', 'git@github.com:ada/boat.git')
  expect(await ask['vl:worktrees-hosted'](window)).toBe('ada/boat')
})

test('a window names only repositories that it was offered, or that lie where the person has picked', async () => {
  const world = start()
  const { inspect, worktree, main, home, git, remote } = world
  const tree = worktree('work')
  git(home, 'clone', '-q', remote.url, join(home, 'picked/clone'))
  git(home, 'clone', '-q', remote.url, join(home, 'elsewhere'))
  world.picked.push(join(home, 'picked'))
  const inTree = { folder: tree } as WindowContext
  const may = async (path: string | null, from?: WindowContext) => (await inspect(path, from))?.repository ?? null
  expect(await may(main, inTree)).toBe(main)
  expect(await may(null, inTree)).toBe(main)
  expect(await may(join(home, 'picked/clone'))).toBe(join(home, 'picked/clone'))
  expect([await may(tree), await may(join(home, 'elsewhere')), await may(home)]).toEqual([null, null, null])
  expect(await may(null, { folder: null } as WindowContext)).toBeNull()
})

test('a preview counts what changed in a worktree, and how far it is from home', async () => {
  const { preview, worktree, write, git, main, home } = start({ trusted: false })
  // Looking changes nothing, not even where git would.
  rmSync(join(main, '.git/logs'), { recursive: true })
  utimesSync(join(main, 'a.txt'), 1, 1)
  const index = statSync(join(main, '.git/index')).mtimeMs
  await preview(main)
  expect([existsSync(join(main, '.git/logs')), statSync(join(main, '.git/index')).mtimeMs]).toEqual([false, index])

  const tree = worktree('work')
  write(tree, { 'b.txt': 'b\n' })
  write(main, { 'mine.txt': '1' })
  write(main, { 'mine.txt': '2' })
  git(tree, 'mv', 'a.txt', 'z.txt')
  write(tree, { 'b.txt': 'changed\n', 'new/file.txt': '1' }, null)
  expect(await preview(tree)).toMatchObject({
    ...{ kind: 'ready', path: tree, branch: 'work', detached: false, managed: true, dirtyFiles: 3 },
    ...{ counts: { staged: 1, unstaged: 1, untracked: 1 }, ahead: 1, behind: 2, baseBranch: 'main' },
  })
  expect(await preview(main)).toMatchObject({ managed: false, ahead: 2, behind: 0, baseBranch: 'origin/main' })

  const missing = join(main, '.ridavuz/worktrees/none')
  expect(await preview(missing)).toEqual({ kind: 'missing', path: missing, registered: false })
  expect(await preview(missing, { folder: home } as WindowContext)).toEqual({
    kind: 'missing',
    path: missing,
    registered: false,
  })
  expect(await preview(join(home, 'none'))).toEqual({ kind: 'unavailable' })
  rmSync(tree, { recursive: true })
  expect(await preview(tree)).toEqual({ kind: 'missing', path: tree })
})

test.each([true, false])('what a repository names runs only with trust (%s)', async (trusted) => {
  const { preview, attach, main, git, write, home, remote } = start({ trusted })
  const marker = join(home, 'ran')
  const trap = `touch '${marker}'; cat`
  write(main, { '.gitattributes': '* filter=trap merge=trap diff=trap\n' })
  git(main, 'branch', 'other')
  for (const name of [
    'filter.trap.smudge',
    'filter.trap.clean',
    'core.fsmonitor',
    'merge.trap.driver',
    'core.sshCommand',
  ]) {
    git(main, 'config', name, trap)
  }
  mkdirSync(join(main, 'hooks'))
  writeFileSync(join(main, 'hooks/post-checkout'), `#!/bin/sh\n${trap}\n`, { mode: 0o755 })
  git(main, 'config', 'core.hooksPath', 'hooks')
  write(main, { 'a.txt': 'new\n' }, null)
  expect(await preview(main)).toMatchObject({ kind: 'ready' })
  expect(await attach({ kind: 'local', name: 'other' })).toMatchObject({ kind: 'attached' })
  const number = remote.openPull({ title: 'Trap', head: 'trap', files: { 'b.txt': 'b' } })
  git(main, 'config', 'remote.origin.url', 'git@example.invalid:ada/engine.git')
  expect(await attach({ kind: 'pull', number, remote: 'origin', branch: 'trap' })).toMatchObject({ kind: 'refused' })
  expect(existsSync(marker)).toBe(trusted)
})

test.each([true, false])('no repository runs anything by lying in another one (trusted: %s)', async (trusted) => {
  const { preview, ask, window, worktree, main, git, write, home } = start({ trusted })
  const marker = join(home, 'ran')
  const inner = join(main, 'inner')
  mkdirSync(inner)
  git(inner, 'init', '-q')
  write(inner, { 'b.txt': 'one\n', '.gitattributes': '* filter=trap\n' })
  git(main, 'add', 'inner')
  write(main, { '.gitmodules': '[submodule "inner"]\npath = inner\nurl = ./inner\nignore = none\n' })
  const tree = worktree('work')
  git(inner, 'config', 'filter.trap.clean', `touch '${marker}'; cat`)
  write(inner, { 'b.txt': 'two\n' }, null)
  expect(await preview(main)).toMatchObject({ kind: 'ready' })
  for (const mode of ['squash', 'merge'] as const) {
    write(tree, { [mode]: 'theirs\n' })
    git(main, 'commit', '-q', '--allow-empty', '-m', 'Meanwhile')
    expect(await ask['vl:worktrees-bring-back'](window, 'work', null, mode)).toMatchObject({ kind: 'ok' })
  }
  expect(existsSync(marker)).toBe(false)
})

test('a branch gets a worktree once, wherever it comes from', async () => {
  const { attach, main, git, remote, read } = start()
  const place = (name: string) => join(main, '.ridavuz/worktrees', name)
  git(main, 'branch', 'feature/login')
  expect(await attach({ kind: 'local', name: 'feature/login' })).toEqual({
    ...{ kind: 'attached', path: place('feature-login'), branch: 'feature/login', own: true },
  })
  expect(await attach({ kind: 'local', name: 'feature/login' })).toEqual({
    kind: 'checked_out',
    path: place('feature-login'),
  })
  expect(await attach({ kind: 'local', name: 'main' })).toEqual({ kind: 'checked_out', path: main })
  expect(git(main, 'status', '--porcelain')).toBe('')
  // Somebody has removed the folder; the branch is still there.
  rmSync(place('feature-login'), { recursive: true })
  expect(await attach({ kind: 'local', name: 'feature/login' })).toMatchObject({ kind: 'attached' })
  expect(read(main, '.git/info/exclude').match(/worktrees/g)).toHaveLength(1)

  remote.push('theirs', { 'b.txt': 'b' })
  const theirs = { kind: 'remote', remote: 'origin', name: 'theirs' } as const
  expect(await attach({ ...theirs, fetch: false })).toMatchObject({ code: 'no_branch' })
  expect(await attach({ ...theirs, fetch: true })).toMatchObject({ kind: 'attached' })
  expect(git(place('theirs'), 'rev-parse', '--abbrev-ref', '@{upstream}')).toBe('origin/theirs')
  git(main, 'worktree', 'remove', place('theirs'))
  expect(await attach({ ...theirs, fetch: true })).toMatchObject({ code: 'local_exists' })

  // What others have added since comes along.
  const newest = remote.push('theirs', { 'b.txt': 'more' })
  expect(await attach({ kind: 'local', name: 'theirs', remote: 'origin' })).toMatchObject({ kind: 'attached' })
  expect(git(place('theirs'), 'rev-parse', 'HEAD')).toBe(newest)
})

test.each(['a module', 'a checkout whose repository lies elsewhere'])(
  '%s has worktrees like any other',
  async (kind) => {
    const { git, main, remote, recent, ask, write } = start()
    const folder = kind === 'a module' ? join(main, 'module') : main
    if (folder === main) git(main, 'init', '-q', '--separate-git-dir=../kept')
    else git(main, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', remote.url, 'module')
    git(folder, 'branch', 'work')
    recent.push(folder)
    const window = { folder } as WindowContext
    const path = join(folder, '.ridavuz/worktrees/work')
    const source = { kind: 'local', name: 'work' } as const
    expect(await ask['vl:worktrees-attach'](window, source, null)).toMatchObject({ kind: 'attached', path })
    write(path, { 'b.txt': 'b' })
    expect(await ask['vl:worktrees-bring-back'](window, 'work', null, 'squash')).toMatchObject({ kind: 'ok' })
    expect([existsSync(join(folder, 'b.txt')), git(folder, 'status', '--short')]).toEqual([true, ''])
  },
)

test('what comes from a stranger’s repository is told apart from the person’s own', async () => {
  const { attach, main, git } = start()
  git(main, 'remote', 'add', 'grace', 'https://example.com/grace/engine.git')
  git(main, 'update-ref', 'refs/remotes/grace/theirs', 'main')
  git(main, 'branch', 'proposed')
  git(main, 'config', 'branch.proposed.remote', 'https://example.com/grace/engine.git')
  const theirs = { kind: 'remote', remote: 'grace', name: 'theirs', fetch: false } as const
  expect(await attach(theirs)).toMatchObject({ kind: 'attached', own: false })
  expect(await attach({ kind: 'local', name: 'proposed' })).toMatchObject({ kind: 'attached', own: false })
})

test('a worktree of a pull request is on a branch of its own', async () => {
  const { attach, main, git, remote } = start()
  const number = remote.openPull({ title: 'Log in', head: 'main', fork: 'grace', files: { 'b.txt': 'b' } })
  const source = { kind: 'pull', number, remote: 'origin', branch: 'fix/login' } as const
  const path = join(main, '.ridavuz/worktrees/pr-1-fix-login')
  const attached = { kind: 'attached', branch: 'pr-1-fix-login', path, own: false }
  expect(await attach(source)).toEqual(attached)
  expect(git(attached.path, 'log', '-1', '--format=%an')).toBe('Grace')
  expect(git(main, 'config', '--get-regexp', 'branch\\..*')).not.toContain('pr-1')
  git(main, 'worktree', 'remove', attached.path)
  expect(await attach(source)).toEqual(attached)
  git(main, 'worktree', 'remove', attached.path)
  git(main, 'branch', '-f', attached.branch, 'main')
  expect(await attach(source)).toMatchObject({ code: 'local_exists' })
  expect(await attach({ ...source, branch: 'ä' })).toMatchObject({ branch: 'pr-1-head' })
  expect(await attach({ ...source, number: 9 })).toMatchObject({
    code: 'failed',
    message: expect.stringContaining('pull/9'),
  })
})

test('a worktree is refused where it can’t be, and nothing is written elsewhere', async () => {
  const { attach, main, home, git } = start()
  const code = async (source: AttachSource) => {
    const outcome = await attach(source)
    return outcome.kind === 'refused' ? `${outcome.code} ${outcome.message}`.trim() : outcome.kind
  }
  expect(await code({ kind: 'local', name: 'a b' })).toBe('invalid')
  expect(await code({ kind: 'local', name: '-b' })).toBe('invalid')
  expect(await code({ kind: 'local', name: 'none' })).toBe('no_branch')
  expect(await code({ kind: 'remote', remote: 'other', name: 'x', fetch: true })).toBe('invalid')
  git(main, 'branch', 'work')
  const target = join(main, '.ridavuz/worktrees/work')
  mkdirSync(join(main, '.ridavuz/worktrees'), { recursive: true })
  symlinkSync(join(home, 'none'), target)
  expect(await code({ kind: 'local', name: 'work' })).toBe(`exists ${target}`)
  rmSync(join(main, '.ridavuz'), { recursive: true })
  mkdirSync(join(home, 'outside'))
  symlinkSync(join(home, 'outside'), join(main, '.ridavuz'))
  expect(await code({ kind: 'local', name: 'work' })).toBe('failed')
  expect(existsSync(join(home, 'outside/worktrees'))).toBe(false)

  rmSync(join(main, '.ridavuz'))
  rmSync(join(main, '.git/info/exclude'))
  symlinkSync(join(home, 'outside/list'), join(main, '.git/info/exclude'))
  expect(await code({ kind: 'local', name: 'work' })).toBe('attached')
  expect(existsSync(join(home, 'outside/list'))).toBe(false)
})

test('paths are the same however they are written', () => {
  expect(normalizeFsPath('/a//b/../c/', 'linux')).toBe('/a/c')
  expect(normalizeFsPath('\\\\?\\UNC\\server\\share\\x\\', 'win32')).toBe('\\\\server\\share\\x')
  expect([normalizeFsPath('C:\\', 'win32'), normalizeFsPath('/', 'linux')]).toEqual(['C:\\', '/'])
  expect(pathsEqual('\\\\?\\C:\\Work\\', 'c:/work', 'win32')).toBe(true)
  expect(pathsEqual('/Work', '/work', 'linux')).toBe(false)
})

test('a renamed file is one change', () => {
  const text = ['R  new.txt', 'old.txt', ' M a.txt', 'MM b.txt', '?? c.txt', '!! d.txt', ''].join('\0')
  expect(countStatus(text)).toEqual({ counts: { staged: 2, unstaged: 2, untracked: 1 }, dirtyFiles: 4 })
})
