/*
 * Drives worktrees from making to removal and renewal against a repository that real git commands
 * build afresh for each test. Most tests go through `ask`, which picks a route and calls its
 * handler without a server; two of them also call the renewal or the removal directly. The
 * variables below are shared state: a test sets where a conversation works or who occupies a
 * folder, and the routes read it when they are called. Results are checked on the answer and on
 * what is left on disk, in git and in the stored trust.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { Turn } from '#engine/agent/provider.ts'
import type { Occupant } from '#engine/jobs/folders.ts'
import { createRenewal } from '#engine/tools/renewal.ts'
import { createFixture, type Fixture } from './fixture.ts'
import { ruleHeading } from './ruleFile.ts'
import { createWorktrees } from './worktrees.ts'
import { createWorktreeRemoval } from './worktreesRemoval.ts'
import { worktreeRoutes } from './worktreesRoutes.ts'

let at: Fixture
/** Where conversations work. */
let threads: Record<string, string>
/**
 * Who is said to be in a folder. Anything but null makes a removal answer `worktree_busy`.
 */
let occupant: Occupant | null
/**
 * The folders that the routes reported as removed, in order.
 */
let gone: string[]

// The first folder has to be trusted, since a new worktree can only be trusted if the folder it
// comes from is. Several tests also need the one commit, and that its branch is called main.
beforeEach(async () => {
  at = createFixture()
  threads = {}
  occupant = null
  gone = []
  await at.git('init')
  at.write('a.txt', 'one')
  await at.git('add', '.')
  await at.git('commit', '-m', 'First')
  await at.workspaces.trust.set(at.folder, true)
})
afterEach(() => at.remove())

/**
 * Builds the routes anew for each call and hands them closures, so a change to `threads` or
 * `occupant` counts from the next call on. `thread` is written into the `query` that was passed
 * in.
 */
async function ask(method: string, path: string, body: object = {}, thread?: string, query = new URLSearchParams()) {
  const needs = { workspaces: at.workspaces, folder: at.folder, threadFolder: (id: string) => threads[id] }
  const folderGone = async (folder: string) => gone.push(folder)
  const routes = worktreeRoutes({ ...needs, occupant: () => occupant, folderGone })
  const route = routes.find((one) => one.method === method && one.path === path)!
  if (thread) query.set('thread_id', thread)
  return route.handle({ params: {}, query, headers: {}, body, signal: new AbortController().signal })
}

const make = (branch: string, base?: string, thread?: string) =>
  ask('POST', '/v1/worktrees', { branch, ...(base && { base }) }, thread)
const remove = (path: string, ignored?: string[]) => ask('POST', '/v1/worktrees/remove', { path, ignored })
/**
 * Takes the name of the folder, not of the branch: `fix/login` lies in `fix-login`.
 */
const placeOf = (name: string) => join(at.folder, '.ridavuz/worktrees', name)
const inside = (name: string, ...args: string[]) => at.git('-C', placeOf(name), ...args)
/**
 * Looks up the stored trust by path alone, so it can also be asked about a folder that is gone.
 */
const isTrusted = (name: string) => at.workspaces.trust.isTrusted(placeOf(name))

/** A repository that the project was fetched from, with a branch of its own. */
async function addRemote() {
  // It is bare because git refuses a push to a branch that is checked out. The push test would
  // then pass for the wrong reason.
  const remote = join(at.home, 'remote.git')
  await at.git('clone', '--bare', at.folder, remote)
  await at.git('remote', 'add', 'origin', remote)
  // Creates `origin/main` here, which tests use as a base.
  await at.git('fetch', 'origin')
  return remote
}

it('makes a worktree that follows no branch, so that a push never leads to the one that it began with', async () => {
  const remote = await addRemote()
  const made = await make('fix/login', 'origin/main')
  const head = (await at.git('rev-parse', 'HEAD')).trim()
  const path = placeOf('fix-login')
  expect(made).toEqual({
    status: 200,
    body: { path, branch: 'fix/login', base: 'origin/main', head, repository: at.folder },
  })
  expect(readFileSync(join(path, 'a.txt'), 'utf8')).toBe('one')
  at.write('.ridavuz/worktrees/fix-login/a.txt', 'two')
  await inside('fix-login', 'commit', '-am', 'Second')
  // With this setting a plain push goes to the branch that is followed. As the worktree was added
  // with `--no-track` there is none, so git's refusal is expected and swallowed; the next line
  // checks that main over there has not moved.
  await inside('fix-login', '-c', 'push.default=upstream', 'push').catch(() => {})
  expect((await at.git('-C', remote, 'rev-parse', 'main')).trim()).toBe(head)

  // The first folder is as clean as before, also after a second one.
  await make('other')
  expect(await at.git('status', '--porcelain')).toBe('')
  // Two worktrees were made by now, yet the exclude file must name their place only once.
  expect(readFileSync(join(at.folder, '.git/info/exclude'), 'utf8').match(/worktrees/g)).toHaveLength(1)
  expect((await ask('GET', '/v1/worktrees')).body).toMatchObject({
    repository: at.folder,
    worktrees: [
      { path: at.folder, branch: 'main', main: true, managed: false },
      { path, branch: 'fix/login', main: false, managed: true, prunable: false },
      { branch: 'other', managed: true },
    ],
  })
})

it('names the branch of a worktree also while git rebases it', async () => {
  await make('topic')
  at.write('a.txt', 'two')
  await at.git('commit', '-am', 'Second')
  at.write('.ridavuz/worktrees/topic/a.txt', 'three')
  await inside('topic', 'commit', '-am', 'Third')
  // Both sides changed `a.txt`, one to `two` and one to `three`, so the rebase stops at a
  // conflict. That failure is wanted: HEAD is detached meanwhile, and git lists no branch for the
  // worktree.
  await inside('topic', 'rebase', 'main').catch(() => {})
  const listed = async () => (await ask('GET', '/v1/worktrees')).body
  expect(await listed()).toMatchObject({ worktrees: [{}, { branch: null, rebasing: 'topic' }] })
})

it('takes a branch that is left from before, also when somebody has removed its folder by hand', async () => {
  await make('again')
  expect(await make('again')).toMatchObject({ status: 409, body: { error: { code: 'branch_checked_out' } } })
  await inside('again', 'commit', '--allow-empty', '-m', 'Mine')
  const head = (await inside('again', 'rev-parse', 'HEAD')).trim()
  // Git is not told, so it still has the worktree on record. The missing folder makes the entry
  // prunable, which lets `make` pass over it as a holder of the branch and prune it before adding.
  rmSync(placeOf('again'), { recursive: true })
  expect(await make('again')).toMatchObject({ status: 200, body: { head } })
})

// `--force` and `--all` would reach git as options if they weren't refused for their leading dash.
// The last row is a valid branch whose folder exists already.
it.each([
  ['--force', undefined, 'invalid_branch'],
  ['a..b', undefined, 'invalid_branch'],
  ['new', 'nowhere', 'unknown_base'],
  ['new', '--all', 'unknown_base'],
  ['taken', undefined, 'folder_taken'],
])('refuses branch %s from %s', async (branch, base, code) => {
  mkdirSync(placeOf('taken'), { recursive: true })
  expect(await make(branch, base)).toMatchObject({ status: 409, body: { error: { code } } })
  // Each refusal has to come before `worktree add`, or the new branch would be left behind.
  expect(await at.git('branch', '--list')).toBe('* main\n')
})

it.each(['.ridavuz', '.ridavuz/worktrees'])('never writes through a link at %s', async (name) => {
  const elsewhere = join(at.home, 'elsewhere')
  // The target has a `worktrees` folder, so a write through either link would find its way if it
  // were tried.
  mkdirSync(join(elsewhere, 'worktrees'), { recursive: true })
  if (name !== '.ridavuz') mkdirSync(join(at.folder, '.ridavuz'))
  symlinkSync(elsewhere, join(at.folder, name))
  expect(await make('new')).toMatchObject({ status: 409, body: { error: { code: 'folder_taken' } } })
  expect(existsSync(join(elsewhere, 'new')) || existsSync(join(elsewhere, 'worktrees/new'))).toBe(false)
})

it('trusts a new worktree like the folder that it comes from, but none with the work of a stranger', async () => {
  await addRemote()
  await at.git('update-ref', 'refs/remotes/origin/vl-pr-7', 'HEAD')
  await at.git('branch', 'pr-7-fix')
  await at.git('branch', 'theirs')
  await at.git('config', 'branch.theirs.merge', 'refs/pull/8/head')
  await at.git('branch', 'fork')
  await at.git('config', 'branch.fork.remote', 'https://example.com/grace/engine.git')
  const mark = join(at.home, 'ran')
  // A smudge filter runs when git writes files out, so the file at `mark` tells whether a program
  // named by the git settings was run.
  await at.git('config', 'filter.mark.smudge', `touch ${mark}; cat`)
  at.write('.git/info/attributes', '* filter=mark\n')
  for (const [branch, base] of [
    ['a', 'origin/vl-pr-7'],
    ['b', 'pr-7-fix'],
    ['c', 'theirs'],
    ['theirs'],
    ['fork'],
  ] as const) {
    expect(await make(branch, base)).toMatchObject({ status: 200 })
    // The branch is in the comparison only so that a failure says which case it was.
    expect([branch, await isTrusted(branch), existsSync(mark)]).toEqual([branch, false, false])
    expect(readFileSync(join(placeOf(branch), 'a.txt'), 'utf8')).toBe('one')
  }
  // Nor does what begins in there.
  threads.t = placeOf('a')
  // It begins in the checkout of `a`, which isn't trusted, and that is enough to leave `d`
  // untrusted too.
  await make('d', undefined, 't')
  for (const [branch, base] of [['e'], ['f', 'origin/main']] as const) await make(branch, base)
  expect(await Promise.all(['d', 'e', 'f'].map(isTrusted))).toEqual([false, true, true])
  // The filter does run for trusted worktrees, which shows that its absence above meant something.
  expect(existsSync(mark)).toBe(true)
})

it('removes a worktree only when nothing is lost with it and nobody is there', async () => {
  await make('work')
  const path = placeOf('work')
  at.write('.ridavuz/worktrees/work/new.txt', '')
  // A rule file that begins with our heading and isn't tracked is no loss, so only `new.txt` is
  // named below.
  at.write('.ridavuz/worktrees/work/.ridavuz/permissions.toml', `${ruleHeading}\n`)
  expect(await remove(path)).toMatchObject({
    status: 409,
    body: { error: { code: 'worktree_dirty' }, files: ['new.txt'] },
  })
  rmSync(join(path, 'new.txt'))
  occupant = 'job'
  expect(await remove(path)).toMatchObject({ status: 409, body: { error: { code: 'worktree_busy' } } })
  occupant = null
  // A commit made on a detached HEAD is held by no branch or tag. The files are clean then, so the
  // refusal comes with an empty list.
  await inside('work', 'checkout', '--detach')
  await inside('work', 'commit', '--allow-empty', '-m', 'Of no branch')
  expect(await remove(path)).toMatchObject({ status: 409, body: { error: { code: 'worktree_dirty' }, files: [] } })
  await inside('work', 'checkout', 'work')
  // The entries are evaluated in order, so the other two are read after the removal has ended.
  expect([await remove(path), existsSync(path), gone]).toEqual([
    { status: 200, body: { ok: true, path, branch: 'work' } },
    false,
    [path],
  ])
  expect([await isTrusted('work'), await at.git('branch', '--list', 'work')]).toEqual([false, '  work\n'])
  expect(await remove(at.folder)).toMatchObject({ status: 404 })
})

it('removes what git ignores only once the person has let it go, but for what tools make anew', async () => {
  at.write('.git/info/exclude', '.env*\n*.db\nnode_modules/\nuploads/\nmany/\ncache/\n')
  at.write('.env', 'KEY=1\n')
  await make('work')
  const path = placeOf('work')
  const mine = { '.env': 'KEY=1\n', '.env.local': 'KEY=2\n', 'data/orders.db': 'x', 'uploads/a/cat.png': 'x' }
  const theirs = {
    'node_modules/x/index.js': '',
    'data/node_modules/y.js': '',
    'cache/CACHEDIR.TAG': '',
    'cache/a': '',
  }
  for (const [name, text] of Object.entries({ ...mine, ...theirs })) at.write(`.ridavuz/worktrees/work/${name}`, text)
  // 300 files are more than the 200 that are named one by one, so the answer has `many/` in their
  // place.
  for (let n = 0; n < 300; n++) at.write(`.ridavuz/worktrees/work/many/${n}`, '')
  // The first folder has the same `.env`.
  const files = ['many/', '.env.local', 'data/orders.db', 'uploads/a/cat.png']
  const query = new URLSearchParams({ path })
  expect(await ask('GET', '/v1/worktrees/ignored', {}, undefined, query)).toEqual({ status: 200, body: { files } })
  const lost = (files: string[]) => ({ status: 409, body: { error: { code: 'worktree_ignored' }, files } })
  expect(await remove(path)).toMatchObject(lost(files))
  // Letting go of all but the first name still refuses, and names just what is left.
  expect(await remove(path, files.slice(1))).toMatchObject(lost(['many/']))
  expect([await remove(path, files), existsSync(path)]).toMatchObject([{ status: 200 }, false])
})

it('removes nothing while git can’t say what would be lost', async () => {
  await make('fix/login')
  const path = placeOf('fix-login')
  const { git, trust } = at.workspaces
  // Fails only the call that lists ignored files by folder; the checks before it get real answers.
  // An empty output taken for "nothing ignored" would let the removal go on.
  const failing: typeof git.ask = async (folder, args, limit) =>
    args([]).includes('--directory')
      ? { ok: false, output: Buffer.alloc(0), truncated: false, problem: 'Git took too long.' }
      : git.ask(folder, args, limit)
  const { remove } = createWorktreeRemoval({ git: { ...git, ask: failing }, trust })
  await expect(remove(at.folder, path, 'fix/login')).rejects.toThrow('too long')
  expect(existsSync(path)).toBe(true)
})

it('makes one anew that was removed: once, on its own branch, or on a new one where that is gone', async () => {
  await make('fix/login')
  const path = placeOf('fix-login')
  at.write('.ridavuz/worktrees/fix-login/a.txt', 'two')
  await inside('fix-login', 'commit', '-am', 'Second')
  at.write('.ridavuz/worktrees/fix-login/.ridavuz/worktrees.toml', 'setup = ["npm ci"]\n')
  await inside('fix-login', 'add', '.')
  await inside('fix-login', 'commit', '-m', 'Say how it is set up')
  const { restore, tools } = createRenewal(createWorktrees(at.workspaces))
  const hears = (workspace: string) => tools.before!({ workspace } as Turn, [])
  const read = () => readFileSync(join(path, 'a.txt'), 'utf8')
  // Trust and branch outlive the folder. Without a branch given, `restore` looks for one whose
  // folder name fits, and so gets from `fix-login` to `fix/login`.
  rmSync(path, { recursive: true })
  // Two conversations work there, and only one of them knows the branch.
  expect(await Promise.all([restore(path), restore(path, 'fix/login')])).toMatchObject([{ branch: 'fix/login' }, null])
  expect([read(), await isTrusted('fix-login')]).toEqual(['two', true])
  // Whoever goes on there hears once that it has to be set up.
  expect(await hears(at.folder)).toEqual([])
  expect(await hears(path)).toEqual([expect.stringContaining('.ridavuz/worktrees.toml says how')])
  expect(await hears(path)).toEqual([])

  await remove(path)
  await at.git('checkout', 'fix/login')
  expect(await restore(path, 'fix/login')).toMatchObject({ why: 'branch_checked_out' })
  await at.git('checkout', 'main')
  // Needs `-D`, as main lacks the commits of this branch. The new one of that name then begins at
  // main, so `a.txt` reads `one` again.
  await at.git('branch', '-D', 'fix/login')
  expect(await restore(path, 'fix/login')).toMatchObject({ branch: 'fix/login' })
  expect(read()).toBe('one')
  // What was never ours isn't made.
  for (const other of [join(at.folder, 'gone'), '/gone/.ridavuz/worktrees/a']) expect(await restore(other)).toBeNull()
})

it('removes one with modules, unless they hold what is nowhere else', async () => {
  const module = join(at.home, 'module')
  // Git by default refuses to fetch modules from a local path.
  const allow = ['-c', 'protocol.file.allow=always']
  await at.git('clone', at.folder, module)
  await at.git(...allow, 'submodule', 'add', module, 'part')
  await at.git('commit', '-m', 'With a part')
  await make('work')
  // Only a module that has been filled is looked into.
  await inside('work', ...allow, 'submodule', 'update', '--init')
  at.write('.ridavuz/worktrees/work/part/a.txt', 'changed')
  const lost = (files: string[]) => ({ status: 409, body: { error: { code: 'worktree_dirty' }, files } })
  // The worktree's own status names `part`, and the look inside the module adds `part/a.txt`.
  expect(await remove(placeOf('work'))).toMatchObject(lost(['part', 'part/a.txt']))
  await inside('work/part', 'commit', '-am', 'Only here')
  await inside('work', 'commit', '-am', 'Takes it')
  // Everything is committed now, but the module's commit is on no remote branch that it knows, so
  // the module itself is named.
  expect(await remove(placeOf('work'))).toMatchObject(lost(['part']))
  // Goes to a new name, since the branch checked out in `module` would refuse it. The push also
  // records `origin/kept` in the module, and with that its commit counts as kept elsewhere.
  await inside('work/part', ...allow, 'push', 'origin', 'HEAD:refs/heads/kept')
  expect(await remove(placeOf('work'))).toMatchObject({ status: 200 })
})
