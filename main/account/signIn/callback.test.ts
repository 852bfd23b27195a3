import { readFileSync } from 'node:fs'
import { connect } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { HOST_CATALOG } from '#main/texts/english.ts'
import { isAuthorizationUrl, isSafeReturnPath, urlToOpen } from './attempt.ts'
import { listenForCallback } from './callback.ts'
import { callbackPage, callbackPageCopy } from './callbackPage.ts'
import { deviceName } from './signIn.ts'

const copy = callbackPageCopy({ currentLocale: () => 'en', hostTranslate: (key) => HOST_CATALOG[key] })
const secret = (letter: string) => letter.repeat(43)
const secrets = { attemptId: secret('a'), state: secret('s'), nonce: secret('n') }
const query = (more: Record<string, string> = {}) =>
  `${new URLSearchParams({ attempt: secret('a'), state: secret('s'), nonce: secret('n'), code: secret('c'), ...more })}`

/** Sends a request word for word, as no browser would. */
async function send(address: string, line: string, hosts: string[]) {
  const { hostname, port } = new URL(address)
  const socket = connect(Number(port), hostname)
  const headers = hosts.map((host) => `Host: ${host}\r\n`).join('')
  socket.write(`${line} HTTP/1.1\r\n${headers}Connection: close\r\n\r\n`)
  return text(socket)
}

test('only the very visit that is waited for is taken, and only once', async () => {
  const arrived: string[] = []
  let waiting = false
  const callback = await listenForCallback({
    ...{ secrets, copy, isWaiting: () => waiting },
    arrived: (code) => arrived.push(code),
  })
  onTestFinished(callback.close)
  const { host, port } = new URL(callback.redirectUri)
  const path = `/auth/callback?${query()}`
  const ask = (line: string, hosts = [host]) => send(callback.redirectUri, line, hosts)

  expect(await ask(`GET ${path}`)).toContain(copy.refused)
  waiting = true
  const { attempt, ...others } = Object.fromEntries(new URLSearchParams(query()))
  for (const [line, hosts] of [
    [`POST ${path}`],
    [`GET /auth/callback/?${query()}`],
    [`GET http://${host}${path}`],
    [`GET ${path}&more=1`],
    [`GET /auth/callback?${new URLSearchParams(others)}`],
    [`GET /auth/callback?${new URLSearchParams({ ...others, attempt: attempt! })}`],
    [`GET /auth/callback?${query({ state: secret('x') })}`],
    [`GET /auth/callback?${query({ code: secret('c').slice(1) })}`],
    [`GET /auth/callback?${query({ code: `${secret('c')}c` })}`],
    [`GET /auth/callback?${query({ code: `${secret('c').slice(1)}%` })}`],
    [`GET ${path}`, [`localhost:${port}`]],
    [`GET ${path}`, [host, host]],
    [`GET ${path}`, []],
  ] as [string, string[]?][]) {
    const answer = await ask(line, hosts)
    expect([line, answer.slice(9, 12)]).toEqual([line, hosts?.length === 2 ? expect.stringMatching(/40[04]/) : '404'])
  }
  expect([arrived, callback.taken]).toEqual([[], false])

  const [first, second] = await Promise.all([ask(`GET ${path}`), ask(`GET ${path}`)])
  expect([first, second].map((answer) => answer.slice(9, 12)).sort()).toEqual(['200', '404'])
  expect(first + second).toMatch(/content-security-policy: default-src 'none'/)
  expect(arrived).toEqual([secret('c')])
})

const page = (more = '') => `/desktop/authorize?attempt=${secret('a')}&state=${secret('s')}&nonce=${secret('n')}${more}`
const here = 'http://127.0.0.1:4000'

test.each([
  [here, `http://127.0.0.1:5000${page()}`, true],
  [here, `https://app.localhost${page()}`, true],
  [here, `http://[::1]:5000${page()}`, true],
  [here, `http://127.evil.test${page()}`, false],
  [here, `https://account.ridavuz.invalid${page()}`, false],
  ['https://api.ridavuz.invalid', `https://account.ridavuz.invalid${page()}`, true],
  ['https://api.ridavuz.invalid', `http://account.ridavuz.invalid${page()}`, false],
  ['https://api.ridavuz.invalid', `https://account.ridavuz.invalid:444${page()}`, false],
  ['https://api.ridavuz.invalid', `http://127.0.0.1:5000${page()}`, false],
  ['https://staging.test', `https://staging.test${page()}`, false],
  [here, `${here}${page('&more=1')}`, false],
  [here, `${here}${page('#here')}`, false],
  [here, `http://me@127.0.0.1:4000${page()}`, false],
  [here, `${here}/other${page()}`, false],
  [here, `${here}/desktop/authorize?state=${secret('s')}&attempt=${secret('a')}&nonce=${secret('n')}`, false],
  [here, 'nothing', false],
])('%s may send people to %s: %s', (api, url, fits) => {
  expect(isAuthorizationUrl(url, new URL(api), secrets)).toBe(fits)
})

test.each([
  ['/', true],
  ['/settings?tab=2', true],
  ['settings', false],
  ['//evil.test', false],
  ['/\\evil.test', false],
  ['/x/..//evil.test', false],
  ['/auth/callback', false],
  ['/ios/authorize', false],
  [`/${'x'.repeat(512)}`, false],
])('one may return to %s: %s', (path, safe) => {
  expect(isSafeReturnPath(path)).toBe(safe)
})

test.each([
  ['https://account.ridavuz.invalid/a', 'packaged'],
  ['http://127.0.0.1:4000/a', 'development'],
  ['http://127.0.0.1/a', 'never'],
  ['http://localhost:4000/a', 'never'],
  ['https://me:word@ridavuz.invalid/', 'never'],
  ['file:///etc/passwd', 'never'],
])('the browser is asked to open %s: %s', (url, when) => {
  expect([urlToOpen(url, true) !== null, urlToOpen(url, false) !== null]).toEqual([
    when === 'packaged',
    when !== 'never',
  ])
})

test.each([
  [{ COMPUTERNAME: ' Big \t PC ' }, 'win32', 'host', 'Big PC'],
  [{}, 'linux', `${'x'.repeat(90)}`, 'x'.repeat(80)],
  [{}, 'linux', ' ', 'This computer'],
  [{}, 'darwin', '', 'This Mac'],
] as const)('a computer is called by its name: %j on %s', (environment, system, host, name) => {
  expect(deviceName(environment, system, host)).toBe(name)
})

test('the last page holds its words as they are, in the colours of the application', () => {
  const shown = callbackPage({ lang: 'en', tabTitle: '<a>', title: `"'&`, body: 'b', refused: '' })
  expect(shown).toContain('<title>&#60;a&#62;</title>')
  expect(shown).toContain('<h1>&#34;&#39;&#38;</h1>')
  const tokens = readFileSync('packages/core/src/look/tokens.css', 'utf8')
  for (const [colour] of shown.matchAll(/#[0-9a-f]{6}/g)) expect(tokens).toContain(colour)
})

test('whoever sends half a request is cut off after five seconds', async () => {
  const callback = await listenForCallback({
    ...{ secrets, copy, isWaiting: () => true },
    arrived: () => {},
  })
  onTestFinished(callback.close)
  const { hostname, port } = new URL(callback.redirectUri)
  const socket = connect(Number(port), hostname)
  const began = Date.now()
  socket.write('GET / HTTP/1.1\r\n')
  await text(socket)
  expect(Date.now() - began).toBeLessThan(20_000)
}, 40_000)
