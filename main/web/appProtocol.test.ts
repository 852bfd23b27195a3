import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import type { PageAnswer, PageRequest } from '#desktop/shell.ts'
import { serveAppProtocol } from './appProtocol.ts'
import { contentSecurityPolicyFor } from './policies.ts'

const folder = mkdtempSync(join(tmpdir(), 'pages-'))
writeFileSync(join(folder, 'index.html'), '<p>')
writeFileSync(join(folder, 'odd.bin'), 'x')
// The name begins with the folder's own name, so a prefix check without the closing separator
// would let this file through.
writeFileSync(`${folder}-secret`, 'beside the folder')

let answer: (request: PageRequest) => Promise<PageAnswer> | PageAnswer
// `serveAppProtocol` calls `serve` at once, so `answer` is set before the first test runs.
serveAppProtocol({ scheme: { serve: (given) => (answer = given) } }, folder)
const get = (url: string, more: Partial<PageRequest> = {}) =>
  answer({ url, method: 'GET', headers: {}, body: null, page: null, frame: null, ...more })

// A lone `%` can't be decoded, hence 400. The URL parser already resolves `%2e%2e/`, so that path
// is merely looked up as `etc/passwd` inside the folder. `..%2f` stays one segment until the
// handler decodes it, and is then stopped by the check against the root.
test.each([
  ['app://ridavuz/', 200],
  ['app://ridavuz/index.html', 200],
  ['app://ridavuz/%', 400],
  ['app://ridavuz/%2e%2e/%2e%2e/etc/passwd', 404],
  [`app://ridavuz/..%2f${folder.split('/').at(-1)}-secret`, 404],
  ['app://ridavuz/index.html%00', 404],
  ['app://other/index.html', 404],
  ['app://ridavuz/none.js', 404],
])('%s answers %i', async (url, status) => {
  expect((await get(url)).status).toBe(status)
})

test('a file is served as what it is, and to a nameless origin only when that asks', async () => {
  expect((await get('app://ridavuz/odd.bin')).headers?.['content-type']).toBe('application/octet-stream')
  expect((await get('app://ridavuz/index.html', { method: 'POST' })).status).toBe(404)
  const opened = await get('app://ridavuz/odd.bin', { headers: { origin: 'null' } })
  expect(opened.headers?.['access-control-allow-origin']).toBe('*')
  const own = await get('app://ridavuz/odd.bin', { headers: { origin: 'https://other.example' } })
  expect(own.headers).not.toHaveProperty('access-control-allow-origin')
})

// `frame-ancestors` has no effect in a meta element, so the page leaves it out and just the header
// carries it.
test('the head of the page names the same policy', () => {
  const [, own] = /http-equiv="Content-Security-Policy"\s+content="([^"]+)"/.exec(
    readFileSync('renderer/index.html', 'utf8'),
  )!
  expect(`${own}; frame-ancestors 'none'`).toBe(contentSecurityPolicyFor('app://ridavuz/index.html'))
})

describe('a plugin frame may load from', () => {
  const base = (url: string) => `app://ridavuz/plugin-host.html?base=${encodeURIComponent(url)}`
  const path = '/v1/apps/plugins/user%2F0123%2Fname/ui/'
  test.each([
    [`http://127.0.0.1:7000${path}`, 'http://127.0.0.1:7000'],
    [`http://localhost:7000${path}`, 'http://localhost:7000'],
    [`http://[::1]:7000${path}`, null],
    [`http://127.0.0.1${path}`, null],
    [`http://name@127.0.0.1:7000${path}`, null],
    ['http://127.0.0.1:7000/v1/threads/', null],
    [`https://127.0.0.1:7000${path}`, null],
  ])('%s', (url, origin) => {
    // The second directive of the plugin policy is `script-src`. Where the base is refused, the
    // frame keeps `'self'` alone; `[::1]` is refused although `isLocalUrl` accepts it.
    const scripts = contentSecurityPolicyFor(base(url)).split('; ')[1]
    expect(scripts).toBe(origin ? `script-src 'self' ${origin}` : "script-src 'self'")
  })
})
