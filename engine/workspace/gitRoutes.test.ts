import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { Answer } from '#engine/http/route.ts'
import { createFixture, type Fixture } from './fixture.ts'
import { gitRoutes } from './gitRoutes.ts'
import type { GitState } from './gitState.ts'

let at: Fixture
let call: (name: string, body?: unknown) => Promise<{ status: number; body: Record<string, unknown> }>

beforeEach(async () => {
  at = createFixture()
  const routes = gitRoutes({ workspaces: at.workspaces, folder: at.folder })
  call = async (name, body) => {
    const [method, address = ''] = name.split(' ')
    const { pathname, searchParams: query } = new URL(`/v1/git${address}`, 'http://engine')
    const route = routes.find((one) => one.method === method && one.path === pathname)!
    const request = { params: {}, headers: {}, signal: new AbortController().signal, query, body }
    return (await route.handle(request)) as Answer<Record<string, unknown>> & { body: Record<string, unknown> }
  }
  at.write('a.txt', 'one\n')
  at.write('deep/b é.txt', 'b\nb\nb\nb\n')
  await at.git('init', '--quiet')
  await at.git('config', 'user.name', 'Ada')
  await at.git('config', 'user.email', 'ada@example.org')
  await at.git('add', '.')
  await at.git('commit', '--quiet', '-m', 'First')
})
afterEach(() => at.remove())

const look = async () => (await call('GET ')).body as unknown as GitState
const trust = () => at.workspaces.trust.set(at.folder, true)
const revsOf = ({ files, head_oid }: GitState) => ({
  head: head_oid,
  files: Object.fromEntries(files.map(({ path, rev }) => [path, rev])),
})

describe.each(['trusted', 'not trusted'])('a checkout that is %s', (kind) => {
  beforeEach(async () => {
    if (kind === 'trusted') await trust()
  })

  it('is staged, unstaged, discarded and committed as the person has seen it', async () => {
    at.write('a.txt', 'two\n')
    at.write('new.txt', 'new\n')
    renameSync(join(at.folder, 'deep/b é.txt'), join(at.folder, 'c.txt'))
    const first = await look()
    expect(first).toMatchObject({
      branch: 'main',
      detached: false,
      staged: 0,
      unstaged: 2,
      untracked: 2,
      upstream: null,
    })
    const seen = revsOf(first)

    const staged = await call('POST /stage', { all: true, expect: { head: first.head_oid, revision: first.revision } })
    expect(staged.body).toMatchObject({ ok: true, current: { staged: 3, unstaged: 0, untracked: 0 } })
    const { current } = staged.body as { current: GitState }
    const renamed = {
      path: 'c.txt',
      old_path: 'deep/b é.txt',
      status: 'renamed',
      index: 'R',
      worktree: ' ',
      staged: true,
    }
    expect(current.files).toContainEqual({ ...renamed, rev: expect.stringMatching(/^c-/) })

    // The row of a renamed file stands for both names.
    const back = await call('POST /unstage', { paths: ['c.txt'], expect: revsOf(current) })
    expect(back.body).toMatchObject({ current: { staged: 2, unstaged: 1, untracked: 1 } })
    expect(await call('POST /stage', { paths: ['a.txt'], expect: seen })).toMatchObject({
      status: 409,
      body: { error: { code: 'git_state_changed' } },
    })

    const gone = await look()
    const discarded = await call('POST /discard', { paths: ['deep/b é.txt'], expect: revsOf(gone) })
    expect(discarded.status).toBe(200)
    expect(readFileSync(join(at.folder, 'deep/b é.txt'), 'utf8')).toBe('b\nb\nb\nb\n')

    const ready = await look()
    const guard = { head: ready.head_oid, index: ready.index_token }
    at.write('a.txt', 'changed, but not staged\n')
    const done = await call('POST /commit', { message: '  Second\n\n#1 stays\n', expect: guard })
    expect(done.body).toMatchObject({ ok: true, current: { staged: 0, unstaged: 1, untracked: 1 } })
    expect(await at.git('log', '-1', '--format=%an <%ae> %B')).toBe('Ada <ada@example.org> Second\n\n#1 stays\n\n')
    expect(await at.git('show', 'HEAD:a.txt')).toBe('two\n')
    expect((await call('POST /commit', { message: 'Third', expect: guard })).status).toBe(409)

    const graph = await call('GET /graph?limit=1')
    expect(graph.body).toMatchObject({ truncated: true, commits: [{ subject: 'Second', refs: ['HEAD -> main'] }] })
  })

  it('writes nowhere else, whatever a command of the agent has left in the repository', async () => {
    const profile = join(at.home, '.profile')
    writeFileSync(profile, 'mine')
    const run = async (line: string) =>
      expect(await at.workspaces.run.command(line, { folder: at.folder })).toMatchObject({ exitCode: 0 })
    // Links that people have there.
    await run('ln -s ~/list .git/info/exclude -f; mv .git/objects .git/o; ln -s o .git/objects')
    symlinkSync('../../a.txt', join(at.folder, '.git/hooks/update'))
    const plants = {
      COMMIT_EDITMSG: 'ln -s ~/.profile $it',
      'logs/HEAD': 'ln -s ~/.profile $it',
      'logs/refs': 'ln -s ~ $it',
      'worktrees/objects/index': 'mkdir -p .git/worktrees/objects; ln -s ~/.profile $it',
      'objects/info/commit-graph': 'ln -s ~/.profile $it',
      MERGE_MSG: 'mkfifo $it',
    }
    at.write('a.txt', 'two')
    expect((await call('POST /stage', { all: true })).status).toBe(200)
    for (const [name, plant] of Object.entries(plants)) {
      await run(`it=.git/${name}; [ -e $it ] && mv $it aside; ${plant}`)
      expect(await call('POST /commit', { message: 'touch ~/sprung' }), name).toMatchObject({
        status: 422,
        body: { error: { message: expect.stringContaining(basename(name)) } },
      })
      await run(`it=.git/${name}; rm $it; [ ! -e aside ] || mv aside $it`)
    }
    expect((await call('POST /commit', { message: 'Second' })).status).toBe(200)
    expect(readdirSync(at.home).sort()).toEqual(['.profile', '.ridavuz', 'project'])
    expect(readFileSync(profile, 'utf8')).toBe('mine')
  })

  it('is never one that an agent has made of the folder in it', async () => {
    const deep = join(at.folder, 'deep')
    await at.workspaces.trust.set(deep, kind === 'trusted')
    const made = `git init -q --bare one; mv one/* .; printf '#!/bin/sh\\ntouch ${at.home}/sprung' > hooks/pre-commit
      chmod +x hooks/pre-commit; printf '[core]\\nrepositoryformatversion=0\\nbare=false\\nworktree=.\\n[user]\\nname=A\\nemail=a@b' > config`
    expect(await at.workspaces.run.command(made, { folder: deep })).toMatchObject({ exitCode: 0 })
    const { acts, read } = at.workspaces.git
    expect((await read(deep, ['rev-parse', '--show-toplevel'])).output.toString()).toBe(`${deep}\n`)
    expect(await acts.commit(deep, 'Mine')).toMatchObject({ ok: false })
    expect(existsSync(join(at.home, 'sprung'))).toBe(false)
  })

  it('changes its branches', async () => {
    const { head_oid: head } = await look()
    const made = await call('POST /branch', { name: 'feature/x', create: true, expect: { head } })
    expect(made.body).toMatchObject({ current: { branch: 'feature/x', branches: ['feature/x', 'main'] } })
    expect((await call('POST /branch', { name: 'main', create: false })).body).toMatchObject({
      current: { branch: 'main' },
    })
    expect(await call('POST /branch', { name: 'nowhere', create: false })).toMatchObject({
      status: 422,
      body: { error: { code: 'git_failed', message: expect.stringContaining('nowhere') } },
    })
  })
})

const hook = (name: string, script: string) => {
  at.write(`.git/hooks/${name}`, `#!/bin/sh\n${script}\n`)
  chmodSync(join(at.folder, '.git/hooks', name), 0o755)
}

it('lets the hooks of a trusted folder refuse, in their own words, and runs none elsewhere', async () => {
  const marker = join(at.home, 'marker')
  hook('pre-commit', `echo ran >> ${marker}; echo 'No tabs, please: https://me:secret@host/x' >&2; exit 1`)
  at.write('a.txt', 'two\n')
  await at.git('add', '.')
  expect((await call('POST /commit', { message: 'Unseen' })).status).toBe(200)
  expect(existsSync(marker)).toBe(false)

  await trust()
  at.write('a.txt', 'three\n')
  await at.git('add', '.')
  const { status, body } = await call('POST /commit', { message: 'Refused' })
  expect({ status, body }).toMatchObject({ status: 422, body: { error: { code: 'git_failed' } } })
  expect(JSON.stringify(body)).toContain('No tabs, please')
  expect(JSON.stringify(body)).not.toContain('secret')
  expect(await at.git('log', '-1', '--format=%s')).toBe('Unseen\n')
})

it('runs nothing of a module that an agent has prepared', async () => {
  await trust()
  const module = join(at.folder, 'module')
  const marker = join(at.home, 'marker')
  at.write('module/x', 'x\n')
  await at.git('-C', module, 'init', '--quiet')
  await at.git('-C', module, 'add', '.')
  await at.git('-C', module, 'commit', '--quiet', '-m', 'Inner')
  await at.git('add', 'module')
  await at.git('commit', '--quiet', '-m', 'With a module')
  await at.git('-C', module, 'commit', '--quiet', '--allow-empty', '-m', 'Moved on')
  at.write('module/.gitattributes', '* filter=evil\n')
  await at.git('-C', module, 'config', 'filter.evil.clean', `touch ${marker}; cat`)
  at.write('module/x', 'y\n')
  at.write('a.txt', 'two\n')

  expect((await call('POST /commit', { message: 'Nothing yet' })).status).toBe(409)
  expect((await call('POST /stage', { all: true })).body).toMatchObject({ current: { staged: 2 } })
  expect((await call('POST /unstage', { paths: ['a.txt'] })).status).toBe(200)
  expect((await call('POST /commit', { message: 'The module' })).status).toBe(200)
  expect((await call('POST /branch', { name: 'other', create: true })).status).toBe(200)
  expect((await call('POST /discard', { all: true })).status).toBe(200)
  // What is left is for the module's own git. Nobody is told that it was done.
  for (const change of ['stage', 'discard']) {
    expect(await call(`POST /${change}`, { paths: ['module'] })).toMatchObject({
      status: 409,
      body: { error: { code: 'nothing_changed' } },
    })
  }
  expect(existsSync(marker)).toBe(false)
})

it('has a file in conflict staged only once the person says that it is solved', async () => {
  await trust()
  const commit = async (text: string) => {
    at.write('a.txt', text)
    await at.git('commit', '--quiet', '-am', text)
  }
  await at.git('switch', '--quiet', '--create', 'other')
  await commit('theirs\n')
  await at.git('switch', '--quiet', '-')
  await commit('ours\n')
  await at.git('merge', 'other').catch(() => {})
  const seen = await look()
  expect(seen.files).toMatchObject([{ path: 'a.txt', status: 'conflicted', staged: false }])
  for (const change of ['stage', 'unstage']) {
    expect((await call(`POST /${change}`, { all: true })).body.current).toMatchObject({ files: seen.files })
  }
  expect(await call('POST /commit', { message: 'Markers' })).toMatchObject({ status: 422 })
  at.write('a.txt', 'both\n')
  const { current } = (await call('POST /stage', { paths: ['a.txt'] })).body
  expect(current).toMatchObject({ files: [{ path: 'a.txt', status: 'modified', staged: true }], merging: true })
  // Solved as it was here, nothing is left to stage, and the merge still wants its commit.
  at.write('a.txt', 'ours\n')
  expect((await call('POST /stage', { paths: ['a.txt'] })).body.current).toMatchObject({ files: [], merging: true })
  expect((await call('POST /commit', { message: 'Merge' })).body.current).toMatchObject({ merging: false })
})

it('names the branch whose commits git is putting elsewhere', async () => {
  await at.git('switch', '--quiet', '--create', 'topic/a', 'HEAD')
  const commit = async (text: string) => {
    at.write('a.txt', text)
    await at.git('commit', '--quiet', '-am', text)
  }
  await commit('topic\n')
  await at.git('switch', '--quiet', '-')
  await commit('main\n')
  await at.git('rebase', 'HEAD', 'topic/a').catch(() => {})
  expect(await look()).toMatchObject({ detached: true, branch: null, rebasing: 'topic/a', merging: false })
  await at.git('rebase', '--abort')
  expect((await look()).rebasing).toBeUndefined()
})

it('tells again only what has changed since, be it where another branch ends', async () => {
  await at.git('switch', '--quiet', '--create', 'feature')
  const before = await look()
  const ask = async () => (await call(`GET ?unless=${before.mark}`)).body
  expect(await ask()).toEqual({ git_repo: true, workspace: at.folder, unchanged: true, files: [] })
  const commit = await at.git('commit-tree', '-p', 'main', '-m', 'By hand', 'main^{tree}')
  await at.git('update-ref', 'refs/heads/main', commit.trim())
  expect(await ask()).toMatchObject({ branch: 'feature', revision: before.revision })
})

it('begins no clean-up where git doesn’t see the other worktrees', async () => {
  // By their number git guesses how many there are.
  for (let name = 10; name < 50; name++) at.write(`.git/objects/17/${`${name}`.padEnd(38, '0')}`, '')
  at.write('a.txt', 'two\n')
  await at.git('add', '.')
  const { body } = await call('POST /commit', { message: 'Second' })
  expect(body).toMatchObject({ ok: true, output: expect.not.stringContaining('packing') })
})

it('deletes nothing of another repository to which a command has led it', async () => {
  await trust()
  const stored = join(at.folder, '.git/objects')
  const free = ['00', '01', '02', '03', '04'].find((name) => !existsSync(join(stored, name)))!
  const its = join(at.home, 'mine/.git/objects', free)
  symlinkSync(its, join(stored, free))
  const old = (file: string) => {
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, '')
    utimesSync(file, 0, 0)
  }
  const file = join(its, '0'.repeat(38))
  old(file)
  // By their number git guesses how many there are.
  for (let name = 10; name < 50; name++) old(join(stored, '17', `${name}`.padEnd(38, '0')))
  await at.git('config', 'gc.autoDetach', 'false')
  at.write('a.txt', 'two\n')
  await at.git('add', 'a.txt')
  expect((await call('POST /commit', { message: 'Second' })).status).toBe(200)
  expect(existsSync(file)).toBe(true)
  await at.git('gc', '--auto')
  expect(existsSync(file), 'git by itself deletes it').toBe(false)
})

it('keeps no file as a filter would not have it', async () => {
  at.write('.gitattributes', '*.bin filter=large\n')
  at.write('x.bin', 'x')
  expect(await call('POST /stage', { all: true })).toMatchObject({
    status: 409,
    body: { error: { code: 'folder_not_trusted' }, files: ['x.bin'] },
  })
})

it('commits nothing that lies outside of its folder', async () => {
  at.write('a.txt', 'two\n')
  await at.git('add', '.')
  const [deep] = gitRoutes({ workspaces: at.workspaces, folder: join(at.folder, 'deep') }).filter(
    ({ path }) => path === '/v1/git/commit',
  )
  const request = { params: {}, headers: {}, signal: new AbortController().signal, query: new URLSearchParams() }
  expect(await deep!.handle({ ...request, body: { message: 'All' } })).toMatchObject({
    status: 409,
    body: { files: ['a.txt'] },
  })
})

describe('a push', () => {
  let remote: string
  beforeEach(async () => {
    remote = join(at.home, 'remote.git')
    await at.git('init', '--quiet', '--bare', remote)
    await at.git('remote', 'add', 'origin', remote)
    await at.git('push', '--quiet', 'origin', 'main')
    await at.git('remote', 'set-head', 'origin', 'main')
    await trust()
  })

  it('goes to the branch of the same name, whatever that one follows', async () => {
    const main = await at.git('rev-parse', 'main')
    await at.git('config', 'push.default', 'upstream')
    await at.git('switch', '--quiet', '--track', '-c', 'feature', 'origin/main')
    at.write('a.txt', 'two\n')
    await at.git('commit', '--quiet', '-am', 'Second')
    const before = await look()
    expect(before).toMatchObject({
      upstream: 'origin/main',
      ahead: 1,
      behind: 0,
      remotes: ['origin'],
      default_branch: 'main',
    })
    const stale = { branch: 'feature', expect: { head: main.trim() } }
    expect((await call('POST /push', stale)).status).toBe(409)

    const pushed = await call('POST /push', {
      branch: 'feature',
      set_upstream: true,
      expect: { head: before.head_oid },
    })
    expect(pushed.body).toMatchObject({ ok: true, current: { upstream: 'origin/feature', ahead: 0, behind: 0 } })
    expect(await at.git('--git-dir', remote, 'rev-parse', 'main')).toBe(main)
    expect((await at.git('--git-dir', remote, 'rev-parse', 'feature')).trim()).toBe(before.head_oid)
  })

  it('goes nowhere that the repository does not name', async () => {
    expect((await call('POST /push', { remote: '--receive-pack=x' })).status).toBe(409)
    expect((await call('POST /push', { branch: 'nowhere' })).status).toBe(409)
    await at.workspaces.trust.set(at.folder, false)
    // A folder that calls a program of its own a remote.
    appendFileSync(
      join(at.folder, '.git/config'),
      `[remote "origin"]\nreceivepack = touch ${at.home}/marker; git-receive-pack\n`,
    )
    expect((await call('POST /push', {})).status).toBe(422)
    expect(existsSync(join(at.home, 'marker'))).toBe(false)
  })
})

it('tells a file that was written again from the one that was seen', async () => {
  await trust()
  at.write('a.txt', 'two\n')
  const seen = await look()
  at.write('a.txt', 'owt\n')
  expect((await call('POST /discard', { paths: ['a.txt'], expect: revsOf(seen) })).status).toBe(409)
  expect(readFileSync(join(at.folder, 'a.txt'), 'utf8')).toBe('owt\n')
})

it('compares with the usual first branch where no remote names one', async () => {
  await at.git('switch', '--quiet', '-c', 'feature')
  expect(await look()).toMatchObject({ branch: 'feature', remotes: [], default_branch: 'main' })
  await at.git('branch', '--move', 'main', 'trunk')
  expect(await look()).toMatchObject({ default_branch: null })
})

it('says so where there is no repository, or one without commits', async () => {
  rmSync(join(at.folder, '.git'), { recursive: true })
  expect(await look()).toEqual({ git_repo: false, workspace: at.folder, files: [] })
  expect((await call('POST /commit', { message: 'x' })).status).toBe(409)
  await at.git('init', '--quiet')
  expect(await look()).toMatchObject({ git_repo: true, branch: 'main', head_oid: null, untracked: 2 })
  expect((await call('GET /graph')).body).toEqual({ commits: [], truncated: false })
  const { body } = await call('POST /stage', { paths: ['a.txt'] })
  expect(body).toMatchObject({ current: { staged: 1 } })
  expect((await call('POST /unstage', { paths: ['a.txt'] })).body).toMatchObject({ current: { staged: 0 } })
})
