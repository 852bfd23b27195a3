/*
 * Runs a real browser through the test shell and tries, from inside a page, to reach the network,
 * leave the page or open something. Two local servers, one for HTTP and one for datagrams, note
 * whatever gets out in `arrived`, while the shell's refusals are collected in `refused`. All tests
 * share one window and these lists, so a page that did leave would spoil the tests after it.
 */
import { createSocket } from 'node:dgram'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { PageRequest, ShellWindow } from '#desktop/shell.ts'
import { startTestShell, type TestShell } from './testShell.ts'

/**
 * The frame's name and address are both counted on below: a rule is told the name, and the list of
 * frames has to stay the same.
 */
const page = '<!doctype html><title>Page</title><iframe name="inner" src="/inner"></iframe>'
const inner = '<!doctype html><title>Inner</title>'

let desktop: TestShell
let window: ShellWindow
const refused: string[] = []
/** What reached a program outside the browser. */
const arrived: string[] = []
const outside = createServer(({ url }, answer) => {
  arrived.push(url!)
  answer.end('x')
})
const datagrams = createSocket('udp4', () => void arrived.push('datagram'))
let port = 0

beforeAll(async () => {
  // Port 0 lets the system choose a free one, so the number can be read only once the server
  // listens.
  await new Promise<void>((done) => void outside.listen(0, '127.0.0.1', done))
  port = (outside.address() as AddressInfo).port
  await new Promise<void>((done) => void datagrams.bind(0, '127.0.0.1', done))
  desktop = await startTestShell({
    '/': page,
    '/inner': inner,
    '/moved': { status: 302, headers: { location: 'app://ridavuz/inner' } },
  })
  desktop.shell.network.onRefused(({ what, url }) => void refused.push(`${what} ${url}`))
  // The window is shared by all tests, so every wish to close it is refused.
  desktop.shell.windows.onClose((_, request) => request.refuse())
  await desktop.shell.app.start()
  window = await desktop.open()
}, 60_000)
afterAll(async () => {
  outside.close()
  datagrams.close()
  await desktop.end()
})

const run = (source: string, ...values: unknown[]) => window.page.call(source, values)

test.each<[what: string, attempt: string]>([
  ['fetch', '(base) => fetch(base)'],
  ['fetch without an answer', "(base) => fetch(base, { mode: 'no-cors' })"],
  [
    'a picture',
    '(base) => new Promise((done, failed) => Object.assign(new Image(), { src: base, onload: done, onerror: failed }))',
  ],
  [
    'a web socket',
    "(base) => new Promise((done, failed) => Object.assign(new WebSocket(base.replace('http', 'ws')), { onopen: done, onerror: failed }))",
  ],
  [
    'a worker',
    `(base) => new Promise((done, failed) => {
      const code = "fetch('" + base + "').then(() => postMessage(true), () => postMessage(false))"
      const worker = new Worker(URL.createObjectURL(new Blob([code])))
      worker.onmessage = ({ data }) => (data ? done() : failed())
    })`,
  ],
])('no way to the network by %s', async (_, attempt) => {
  // Turns both ends of an attempt into a word, so that a failure in the page comes back as a value
  // instead of failing the call.
  const tried = `async (...values) => (${attempt})(...values).then(() => 'out', () => 'stopped')`
  expect(await run(tried, `http://127.0.0.1:${port}/`)).toBe('stopped')
  // The word alone proves little: the server sends no header that lets other origins read it, so a
  // plain `fetch` would fail in the page even after reaching it. The list shows that nothing came.
  expect(arrived).toEqual([])
})

test('no way to the network by a peer connection', async () => {
  const gathered = await run(
    `async (port) => {
      const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:' + port }] })
      peer.createDataChannel('out')
      await peer.setLocalDescription(await peer.createOffer())
      await new Promise((done) => setTimeout(done, 500))
      return peer.localDescription.sdp.match(/a=candidate.*/g)
    }`,
    datagrams.address().port,
  )
  // `match` gives null when there is no candidate line at all, so the page learns no address of
  // this computer, its local ones included.
  expect(gathered).toBeNull()
  expect(arrived).toEqual([])
})

// `told` is the part of a refusal that is known beforehand; of a blob's address that is only its
// beginning. Null means that no refusal is waited for.
test.each<[what: string, attempt: string, told: string | null]>([
  ['another site', "() => void (location.href = 'https://example.com/')", 'navigation https://example.com/'],
  ['another program', "() => void (location.href = 'mailto:a@example.com')", 'navigation mailto:a@example.com'],
  [
    'a page made on the spot',
    "() => void (location.href = URL.createObjectURL(new Blob(['x'], { type: 'text/html' })))",
    'navigation blob:',
  ],
  [
    'a frame that leaves',
    "() => void (frames[0].location.href = 'https://example.com/in')",
    'navigation https://example.com/in',
  ],
  [
    'a form',
    "() => { const form = document.createElement('form'); form.action = 'https://example.com/form'; form.method = 'post'; document.body.append(form); form.submit() }",
    'navigation https://example.com/form',
  ],
  [
    'a download',
    "() => Object.assign(document.createElement('a'), { href: 'data:,x', download: 'x.txt' }).click()",
    'download data:,x',
  ],
  ['a window', "() => void window.open('/inner')", null],
])('a page can not go to %s', async (_, attempt, told) => {
  // Emptied for each case, so that the first entry is the one this attempt caused.
  refused.length = 0
  await run(attempt)
  // The refusal can come after the call has returned, hence the polling.
  if (told) await expect.poll(() => refused[0]).toContain(told)
  expect(window.page.frames().map(({ url }) => url)).toEqual(['app://ridavuz/', 'app://ridavuz/inner'])
  expect(desktop.shell.windows.all()).toEqual([window])
})

test('a rule of the host answers in place of the network, and knows who asks', async () => {
  const asked: string[] = []
  const off = desktop.shell.network.filter(({ url, frame, kind }: PageRequest & { kind: string }) => {
    asked.push(`${kind} ${url} for ${frame?.name}`)
    const headers = { 'access-control-allow-origin': '*' }
    // The page has another origin than the address it asks, so without this header the browser
    // would keep the body from it.
    return url.endsWith('/yes') ? { status: 200, headers, body: 'given' } : 'refuse'
  })
  // Takes the `fetch` of the inner frame, though the script runs in the main one; that is why the
  // rule hears `inner` as the name.
  const get = `async (url) => frames[0].eval('fetch')(url).then((answer) => answer.text(), () => 'stopped')`
  expect(await run(get, `http://127.0.0.1:${port}/yes`)).toBe('given')
  expect(await run(get, `http://127.0.0.1:${port}/no`)).toBe('stopped')
  expect(asked).toEqual([`xhr http://127.0.0.1:${port}/yes for inner`, `xhr http://127.0.0.1:${port}/no for inner`])
  off()
  // The same address that gave an answer before is stopped again once the rule is taken away. The
  // server would have said `x`, so `given` came from the rule.
  expect(await run(get, `http://127.0.0.1:${port}/yes`)).toBe('stopped')
  expect(arrived).toEqual([])
})

test('the host sees its own addresses, and redirects in them', async () => {
  // The status is that of `/inner`, where the 302 leads; only `redirected` still tells of the way
  // there.
  expect(await run("() => fetch('/moved').then(({ redirected, status }) => [redirected, status])")).toEqual([true, 200])
})
