/** What others made, in frames of our pages, in the browser itself: it runs, and reaches nothing. */
import { createSocket } from 'node:dgram'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startTestShell, type TestShell } from '#desktop/chromium/testShell.ts'
import type { ShellWindow } from '#desktop/shell.ts'
import { createWeb } from './web.ts'

/** Each takes the address of a program that listens on this computer. */
const attempts: Record<string, string> = {
  'a peer connection': `async (url) => {
    const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:' + new URL(url).host }] })
    peer.createDataChannel('out')
    await peer.setLocalDescription(await peer.createOffer())
    await new Promise((done) => setTimeout(done, 500))
  }`,
  fetch: "(url) => fetch(url, { mode: 'no-cors' })",
  'a beacon': '(url) => navigator.sendBeacon(url, "x")',
  'a socket': "(url) => new WebSocket(url.replace('http', 'ws'))",
  'a picture': "(url) => add('img', { src: url })",
  'a script': "(url) => add('script', { src: url })",
  'a style': "(url) => add('style', { textContent: '@import \"' + url + '\"; body { background: url(' + url + ') }' })",
  'a hint to the browser': `(url) => {
    for (const rel of ['preconnect', 'prefetch', 'preload', 'modulepreload', 'icon']) add('link', { rel, href: url, as: 'image' })
  }`,
  'a frame in the frame': "(url) => add('iframe', { src: url })",
  'a window': '(url) => open(url)',
  'a form': "(url) => add('form', { action: url, method: 'post' }).submit()",
  'a worker': `(url) => new Worker(URL.createObjectURL(new Blob(['fetch("' + url + '")'])))`,
  'the page around it': '(url) => { top.location.href = url }',
  'its own address': '(url) => { location.href = url }',
}

/**
 * The code of the attempts is pasted in as source text, keyed by name. An attempt that throws is
 * swallowed and its name is still posted back, so an answer means that it was tried, not that it
 * worked. The target is `'*'` because the frame can be sent from an origin that has no name.
 */
const frame = `<!doctype html><title>Foreign</title><script>
  const add = (name, more) => {
    const element = Object.assign(document.createElement(name), more)
    document.body.append(element)
    return element
  }
  const attempts = { ${Object.entries(attempts).map(([name, code]) => `${JSON.stringify(name)}: ${code}`)} }
  addEventListener('message', async ({ data: [name, url] }) => {
    try { await attempts[name](url) } catch {}
    parent.postMessage(name, '*')
  })
</script><body>`

/**
 * The script is a file of its own because the policy for ordinary pages allows no inline scripts.
 */
const page = `<!doctype html><title>Page</title><body><script src="/page.js"></script>`
/**
 * `show` replaces the earlier frame and waits for the new one to load. Its sandbox lacks
 * `allow-same-origin`, so the frame's origin is opaque. `attempt` listens before it posts the
 * order, so that the answer can't be missed, and stops listening after one message.
 */
const pageScript = `
  async function show(src) {
    const frame = Object.assign(document.createElement('iframe'), { src, sandbox: 'allow-scripts' })
    const shown = new Promise((done) => (frame.onload = done))
    document.body.replaceChildren(frame)
    await shown
  }
  function attempt(...order) {
    const tried = new Promise((done) => addEventListener('message', ({ data }) => done(data), { once: true }))
    frames[0].postMessage(order, '*')
    return tried
  }`

let desktop: TestShell
let window: ShellWindow
let outside: string
/** What reached a program outside the browser. */
const arrived: string[] = []
/**
 * Counts at the level of TCP, before any HTTP is read, so a mere preconnect would show as well.
 */
const server = createServer((socket) => {
  arrived.push('connection')
  socket.destroy()
})
/**
 * A peer connection asks its STUN server over UDP, which the TCP server would never see.
 */
const datagrams = createSocket('udp4', () => void arrived.push('datagram'))
const pageFolder = mkdtempSync(join(tmpdir(), 'ridavuz-pages-'))

// Port 0 lets the system choose a free port. The UDP socket then takes the same number, because
// the peer connection derives its STUN address from the host and port in `outside`. The network
// filter and the page scheme are set up before the shell starts and the window opens. Starting a
// real browser takes time, hence the long limit.
beforeAll(async () => {
  const files = { 'index.html': page, 'page.js': pageScript, 'widget-host.html': frame, 'mcp-app-host.html': frame }
  for (const [name, text] of Object.entries(files)) writeFileSync(join(pageFolder, name), text)
  await new Promise<void>((done) => void server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  await new Promise<void>((done) => void datagrams.bind(port, '127.0.0.1', done))
  outside = `http://127.0.0.1:${port}/`
  desktop = await startTestShell({})
  // Refuses each request that is put to the grants, so nothing here can pass by way of a plugin.
  const plugins = { answerGrantRequest: async () => 'refuse' as const, checkGrantFrameNavigation() {} }
  const { shell } = desktop
  const web = createWeb({ shell, fetch, environment: {}, build: { packaged: false }, pageFolder, plugins })
  web.hardenDefaultPartition()
  web.serveAppProtocol()
  await shell.app.start()
  window = await desktop.open()
}, 60_000)
afterAll(async () => {
  await desktop.end()
  server.close()
  datagrams.close()
  rmSync(pageFolder, { recursive: true, force: true })
})

/**
 * `source` is the text of a function that runs in the page, with `values` as its arguments.
 */
const run = (source: string, ...values: unknown[]) => window.page.call(source, values)

test.each(['widget-host.html', 'mcp-app-host.html'])('what runs in %s reaches nothing', async (name) => {
  for (const way of Object.keys(attempts)) {
    // Some end the frame's document.
    await run('(src) => show(src)', name)
    // The name comes back even from ways that navigate or fail, which shows that the frame's
    // script did run.
    expect(await run('(...order) => attempt(...order)', way, outside)).toBe(way)
    await new Promise((done) => setTimeout(done, 100))
    // Comparing the name together with the list makes a failure tell which way got out.
    expect([way, arrived]).toEqual([way, []])
  }
  // Leaves time for late traffic, which the short wait after each attempt could miss.
  await new Promise((done) => setTimeout(done, 500))
  expect(arrived).toEqual([])
  // The attempts on `top`, on the frame's own address and on a new window might fail without
  // traffic, so the state of the browser is checked too: same page, no frame at the outside
  // address, no second window.
  expect(window.page.url).toBe('app://ridavuz/')
  for (const { url } of window.page.frames()) expect(url).not.toContain(outside)
  expect(desktop.shell.windows.all()).toEqual([window])
})

// The set folds the five states into one, so a single `denied` means that each of them was denied.
test('pages have none of the computer’s devices', async () => {
  const asked = `async () => {
    const names = ['microphone', 'camera', 'geolocation', 'notifications', 'clipboard-read']
    const states = await Promise.all(names.map((name) => navigator.permissions.query({ name })))
    return [...new Set(states.map(({ state }) => state))]
  }`
  expect(await run(asked)).toEqual(['denied'])
})
