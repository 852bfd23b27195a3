import { createHash } from 'node:crypto'
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { Answer } from '#engine/http/route.ts'
import { createFixture, type Fixture } from './fixture.ts'
import { workspaceRoutes } from './routes.ts'
import { createWorkspaces } from './workspaces.ts'

let at: Fixture
beforeEach(() => {
  at = createFixture()
})
afterEach(() => at.remove())

const sha = (text: string | Uint8Array) => createHash('sha256').update(text).digest('hex')

async function call(method: string, address: string, body?: unknown, workspaces = at.workspaces) {
  const { pathname, searchParams: query } = new URL(address, 'http://engine')
  const other = join(at.home, 'other')
  const threadFolder = (id: string) => ({ thr_other: other, thr_none: null })[id]
  const hasChangedIn = (thread: string, folder: string) => thread === 'thr_none' && folder === other
  const routes = workspaceRoutes({ workspaces, folder: at.folder, threadFolder, hasChangedIn })
  const route = routes.find((one) => one.method === method && one.path === pathname)!
  const request = { params: {}, headers: {}, signal: new AbortController().signal, query, body }
  const { status, body: answer }: Answer = await route.handle(request)
  // biome-ignore lint/suspicious/noExplicitAny: a test looks into whatever came.
  return { status, ...(answer as any) }
}
const read = (path: string, more = '') =>
  call('GET', `/v1/workspace/files/read?path=${encodeURIComponent(path)}${more}`)
const put = (path: string, content: string, expected_revision?: string) =>
  call('PUT', '/v1/workspace/files', { path, content, encoding: 'utf-8', expected_revision })

describe('reading a file', () => {
  it('gives text as text, and everything else as bytes', async () => {
    const cases: [string, Uint8Array, string][] = [
      ['text', Buffer.from('\ufeffčaj\n'), 'utf-8'],
      ['latin', Buffer.from([0x63, 0xe9]), 'base64'],
      ['zero', Buffer.from('a\0b'), 'base64'],
      ['empty', Buffer.alloc(0), 'utf-8'],
    ]
    for (const [name, bytes, encoding] of cases) {
      at.write(name, bytes)
      const { content, ...answer } = await read(name)
      const size = bytes.length
      expect(answer).toEqual({
        status: 200,
        path: name,
        encoding,
        truncated: false,
        revision: sha(bytes),
        size,
        offset: 0,
        bytes: size,
      })
      expect(Buffer.from(content, encoding === 'utf-8' ? 'utf8' : 'base64')).toEqual(Buffer.from(bytes))
    }
  })

  it('gives a long file in pieces that fit together, and its revision for one byte', async () => {
    const whole = Buffer.from('žluťoučký kůň '.repeat(150_000))
    at.write('long.txt', whole)
    const parts: Buffer[] = []
    for (let offset = 0, more = true; more; ) {
      const piece = await read('long.txt', `&offset=${offset}&limit=1000003`)
      expect(piece).toMatchObject({
        offset,
        size: whole.length,
        revision: sha(whole),
        bytes: Math.min(1000003, whole.length - offset),
      })
      parts.push(Buffer.from(piece.content, 'base64'))
      offset += piece.bytes
      more = piece.truncated
    }
    expect(Buffer.concat(parts).equals(whole)).toBe(true)
    expect(await read('long.txt', '&limit=1')).toMatchObject({
      content: '',
      encoding: 'utf-8',
      truncated: true,
      revision: sha(whole),
    })
    expect(await read('long.txt', '&limit=5')).toMatchObject({ content: 'žlu', bytes: 4 })
    // An edit in place, of the same length, right after the last read.
    writeFileSync(join(at.folder, 'long.txt'), whole.subarray(1), { flag: 'r+' })
    expect((await read('long.txt', '&limit=1')).revision).toBe(sha(readFileSync(join(at.folder, 'long.txt'))))
  })
})

it('does not read a file without end for ever, and only where the whole of it counts', async () => {
  at.write('endless', '')
  truncateSync(join(at.folder, 'endless'), 2 ** 40)
  const inside = await at.workspaces.enter(at.folder)
  const { files } = at.workspaces
  expect(await files.look(inside, 'endless', 10)).toMatchObject({ size: 2 ** 40, bytes: 10, truncated: true })
  await expect(files.read(inside, 'endless', { timeLimit: 50 })).rejects.toMatchObject({ why: 'too_large' })
  expect(await put('endless', 'new')).toMatchObject({ status: 409 })
})

describe('writing a file', () => {
  it('makes a new one, or replaces the one that was seen', async () => {
    expect(await put('new/deep/a.txt', 'one')).toEqual({ status: 200, path: 'new/deep/a.txt', revision: sha('one') })
    expect(await put('new/deep/a.txt', '')).toMatchObject({ status: 409 })
    expect(await put('new/deep', '')).toMatchObject({ status: 409 })
    expect(await put('new/deep/a.txt', 'two', sha('other'))).toMatchObject({ status: 409 })
    expect(await put('gone.txt', 'x', sha('x'))).toMatchObject({ status: 409 })
    expect(readFileSync(join(at.folder, 'new/deep/a.txt'), 'utf8')).toBe('one')
    const both = await Promise.all(['two', 'three'].map((text) => put('new/deep/a.txt', text, sha('one'))))
    expect(both.map(({ status }) => status).sort()).toEqual([200, 409])
  })

  it('shows readers the old file or the new one, at every moment', async () => {
    at.write('a.txt', '0')
    let writing = true
    const seen = new Set<number>()
    const reading = Array.from({ length: 4 }, async () => {
      while (writing) seen.add((await read('a.txt')).status)
    })
    for (let n = 0; n < 100; n++) await put('a.txt', String(n + 1), sha(String(n)))
    writing = false
    await Promise.all(reading)
    expect([...seen]).toEqual([200])
    expect((await read('a.txt')).content).toBe('100')
  })

  it('writes through a link, and keeps what the file is', async () => {
    at.write('run.sh', 'old')
    chmodSync(join(at.folder, 'run.sh'), 0o755)
    symlinkSync('run.sh', join(at.folder, 'link'))
    expect(await put('link', 'new', sha('old'))).toMatchObject({ status: 200 })
    expect(lstatSync(join(at.folder, 'link')).isSymbolicLink()).toBe(true)
    expect(readFileSync(join(at.folder, 'run.sh'), 'utf8')).toBe('new')
    expect(statSync(join(at.folder, 'run.sh')).mode & 0o777).toBe(0o755)
  })

  it.each(['../x', '.git/config', 'sub/.GIT/hooks/pre-commit', 'away/x', 'dir/'])('refuses %s', async (path) => {
    mkdirSync(join(at.folder, '.git'))
    symlinkSync(at.home, join(at.folder, 'away'))
    expect([400, 403]).toContain((await put(path, 'x')).status)
  })
})

it('lists folders first, and finds files by a few letters', async () => {
  for (const path of ['b10.txt', 'b9.txt', '.env', 'src/app.ts', 'src/lib/apple.ts', 'docs/a-p-p.md'])
    at.write(path, '')
  symlinkSync('src', join(at.folder, 'link'))
  const { entries } = await call('GET', '/v1/workspace/files')
  expect(entries.map((entry: { path: string; kind: string }) => `${entry.path} ${entry.kind}`)).toEqual([
    'docs directory',
    'src directory',
    '.env file',
    'b9.txt file',
    'b10.txt file',
    'link symlink',
  ])
  expect(await call('GET', '/v1/workspace/files?path=src&limit=1')).toMatchObject({
    entries: [{ name: 'lib', path: 'src/lib', kind: 'directory' }],
    truncated: true,
  })
  expect(await call('GET', '/v1/workspace/files?path=none')).toMatchObject({
    status: 404,
    error: { code: 'not_found' },
  })
  const { paths } = await call('GET', '/v1/workspace/files/search?query=app&limit=20')
  expect(paths).toEqual(['src/app.ts', 'src/lib/apple.ts', 'docs/a-p-p.md'])
})

it('trusts a folder only once the person has said so, in every Engine', async () => {
  const status = (workspaces?: Fixture['workspaces']) => call('GET', '/v1/workspace/status', undefined, workspaces)
  expect(await status()).toMatchObject({ workspace: at.folder, workspace_trusted: false, git_repo: false })
  expect(await call('POST', '/v1/workspace/trust', { trusted: true })).toEqual({ status: 200, workspace_trusted: true })
  const another = createWorkspaces({ environment: { HOME: at.home }, keys: {}, runtime: at.runtime })
  expect(await status(another)).toMatchObject({ workspace_trusted: true })
  const of = (folder: string) => call('GET', `/v1/workspace/status?workspace=${folder}`)
  expect([await of(at.folder), await of(at.home)]).toEqual([
    { status: 200, workspace: at.folder, workspace_trusted: true },
    { status: 200, workspace: at.home, workspace_trusted: false },
  ])
  expect(await call('POST', '/v1/workspace/trust', { trusted: true, workspace: at.home })).toMatchObject({
    status: 403,
  })
  expect(await call('POST', '/v1/workspace/trust', { trusted: false }, another)).toMatchObject({
    workspace_trusted: false,
  })
  expect(await status()).toMatchObject({ workspace_trusted: false })
})

it('speaks of the folder that a conversation works in', async () => {
  mkdirSync(join(at.home, 'other'))
  writeFileSync(join(at.home, 'other', 'its.txt'), '')
  const names = async (query: string) => {
    const { status, entries } = await call('GET', `/v1/workspace/files${query}`)
    return entries?.map((entry: { name: string }) => entry.name) ?? status
  }
  at.write('mine.txt', '')
  expect(await names('?thread_id=thr_other')).toEqual(['its.txt'])
  expect(await names('?thread_id=thr_none')).toEqual(['mine.txt'])
  expect(await names('?thread_id=thr_unknown')).toBe(404)
  await call('PUT', '/v1/workspace/files?thread_id=thr_other', { path: 'new.txt', content: '' })
  expect([await names('?thread_id=thr_other'), await names('')]).toEqual([['its.txt', 'new.txt'], ['mine.txt']])
  const earlier = `&made_in=${encodeURIComponent(join(at.home, 'other'))}`
  expect(await read('its.txt', `${earlier}&thread_id=thr_none`)).toMatchObject({ status: 200, path: 'its.txt' })
  expect(await read('its.txt', earlier)).toMatchObject({ status: 403 })
})

it('says in plain words that a folder takes no files', async () => {
  symlinkSync('/sys/kernel', join(at.home, 'other'))
  expect(await call('PUT', '/v1/workspace/files?thread_id=thr_other', { path: 'new.txt', content: '' })).toMatchObject({
    status: 403,
    error: { message: 'new.txt can’t be written: the system doesn’t allow it.' },
  })
})

it('says that the folder is gone, and works again when it is back', async () => {
  renameSync(at.folder, `${at.folder}-away`)
  for (const path of ['status', 'diff', 'files'])
    expect(await call('GET', `/v1/workspace/${path}`)).toMatchObject({ status: 410 })
  renameSync(`${at.folder}-away`, at.folder)
  expect(await call('GET', '/v1/workspace/diff')).toMatchObject({ status: 200, git_repo: false, files: [] })
  rmSync(at.folder, { recursive: true })
})
