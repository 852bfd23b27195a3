/** An interface in the browser itself: its files come from an Engine that the browser can't reach. */
import { randomBytes } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { startTestShell, type TestShell } from '#desktop/chromium/testShell.ts'
import type { ShellWindow } from '#desktop/shell.ts'
import { createWeb } from '#main/web/web.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createPluginUis } from './plugins.ts'
import { plugin, type PluginEngine, startPluginEngine } from './testing/engine.ts'

/**
 * What the shell serves as its pages: a page that asks for interfaces, and the host document that
 * its frames load. The page binds a grant only after the frame's load event, since binding looks
 * for a frame that is already there. Orders go to frame.js by postMessage, one at a time, because
 * the next message of any kind is taken as the answer. The answer is 'refused' when an order
 * fails, 7 when the loaded script has set found, and 'done' otherwise, so 7 proves that the script
 * ran and didn't merely arrive.
 */
const pageFiles = {
  'index.html': '<!doctype html><title>Page</title><script src="/page.js"></script>',
  'page.js': `
    const retired = []
    port.listen('vl:plugin-ui-retired', (grant) => retired.push(grant))

    /** Shows the interface as a page does. */
    async function show(plugin) {
      const { mount } = await port.invoke('vl:plugin-ui-prepare', plugin, 'workpane.panel')
      const frame = document.createElement('iframe')
      const url = new URL('plugin-host.html', location.href)
      url.searchParams.set('base', mount.base)
      url.searchParams.set('entry', mount.entry)
      Object.assign(frame, { name: 'vl-plugin-' + mount.id, src: url.href, sandbox: 'allow-scripts' })
      const shown = new Promise((done) => (frame.onload = done))
      document.body.append(frame)
      await shown
      return { frame, id: mount.id, bound: await port.invoke('vl:plugin-ui-bind', mount.id) }
    }

    /** Lets the frame do something, and answers what it says of it. */
    function tell(frame, ...order) {
      const answer = new Promise((done) => addEventListener('message', ({ data }) => done(data), { once: true }))
      frame.contentWindow.postMessage(order, '*')
      return answer
    }`,
  'plugin-host.html': '<!doctype html><title>Interface</title><script src="/frame.js"></script>',
  'frame.js': `
    const add = (name, more) =>
      new Promise((done, failed) => {
        const element = document.createElement(name)
        document.head.append(Object.assign(element, more, { onload: done, onerror: failed }))
      })
    const orders = {
      script: (src) => add('script', { src, crossOrigin: 'anonymous' }).then(() => globalThis.found),
      style: (href) => add('link', { href, rel: 'stylesheet', crossOrigin: 'anonymous' }),
      font: (url) => new FontFace('own', 'url(' + url + ')').load(),
      image: (src) => add('img', { src }),
      fetch: (url) => fetch(url),
      go: async (url) => void (location.href = url),
    }
    addEventListener('message', async ({ data: [order, ...values] }) => {
      parent.postMessage(await orders[order](...values).then((answer) => (answer === 7 ? 7 : 'done'), () => 'refused'), '*')
    })`,
}

/**
 * Relative to the folder in which the tests are run. It has to be a real font, since
 * FontFace.load() fails for bytes that the browser can't decode.
 */
const font = 'node_modules/@fontsource-variable/geist/files/geist-latin-wght-normal.woff2'
const pixel = '<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>'

let desktop: TestShell
let engine: PluginEngine
let window: ShellWindow
/**
 * Made while the module loads, so it's there before beforeAll writes into it.
 */
const pageFolder = mkdtempSync(join(tmpdir(), 'ridavuz-pages-'))

beforeAll(async () => {
  for (const [name, text] of Object.entries(pageFiles)) writeFileSync(join(pageFolder, name), text)
  engine = await startPluginEngine()
  // The description of the interface, and what lies around it. '/service' gives the same picture
  // as a.svg but outside ui, so a refusal there comes from its address and not from its content.
  engine.files = {
    '/ui': engine.describe('workpane.panel'),
    '/ui/entry.js': { headers: { 'content-type': 'text/javascript' }, body: 'found = 7' },
    '/ui/look.css': { headers: { 'content-type': 'text/css' }, body: 'p {}' },
    '/ui/font.woff2': { headers: { 'content-type': 'font/woff2' }, body: readFileSync(font) },
    '/ui/a.svg': { headers: { 'content-type': 'image/svg+xml' }, body: pixel },
    '/service': { headers: { 'content-type': 'image/svg+xml' }, body: pixel },
  }
  desktop = await startTestShell({})
  const { shell } = desktop
  // The account is known at each check and is nobody, so a change of person never ends a grant in
  // these tests.
  const plugins = createPluginUis({
    clock: systemClock,
    fetch,
    random: randomBytes,
    engines: { accountEngineFor: () => null },
    account: { accountIdOf: () => null, isAccountKnown: () => true },
    services: { noteProblem: () => {} },
  })
  const web = createWeb({ shell, fetch, environment: {}, build: { packaged: false }, pageFolder, plugins })
  web.hardenDefaultPartition()
  web.serveAppProtocol()
  let context: WindowContext
  // The first argument that the shell passes is dropped, and the window's context takes its place.
  // The context is read only when a call arrives, which is why the handlers can be registered
  // before there is a window.
  for (const [name, answer] of Object.entries(plugins.handlers)) {
    const given = answer as (window: WindowContext, ...values: unknown[]) => unknown
    shell.bridge.handle(name, (_, ...values) => given(context, ...values))
  }
  await shell.app.start()
  window = await desktop.open({
    prepare(made) {
      context = { window: made, engine: engine.supervisor } as WindowContext
    },
  })
}, 60_000)
afterAll(async () => {
  await desktop.end()
  await engine.stop()
  rmSync(pageFolder, { recursive: true, force: true })
})

const run = (source: string, ...values: unknown[]) => window.page.call(source, values)
/**
 * Leaves the frame in globalThis.shown of the page, where later calls find it. Another show
 * replaces it, and from then on tell reaches the new frame.
 */
const show = () => run('async (plugin) => { globalThis.shown = await show(plugin); return shown.bound }', plugin)
const tell = (...order: string[]) => run('(...order) => tell(shown.frame, ...order)', ...order)

test('an interface loads its own files, and nothing else', async () => {
  expect(await show()).toBe(true)
  const { base } = engine
  expect(await tell('script', `${base}entry.js`)).toBe(7)
  for (const [order, file] of [
    ['style', 'look.css'],
    ['font', 'font.woff2'],
    ['image', 'a.svg'],
  ]) {
    expect([file, await tell(order!, base + file)]).toEqual([file, 'done'])
  }
  // Counted before the refusals, since the Engine must not even hear of them. The fetch is for the
  // very address that has just loaded as a script, so only its kind rules it out.
  const asked = engine.asked.length
  expect(await tell('fetch', `${base}entry.js`)).toBe('refused')
  expect(await tell('image', new URL('../service', base).href)).toBe('refused')
  expect(engine.asked).toHaveLength(asked)
})

test('a frame keeps its interface within its document, and loses it when it leaves or is released', async () => {
  const load = () => tell('script', `${engine.base}entry.js`)
  const retired = () => run('() => retired.includes(shown.id)')
  await show()
  // Only the part after # changes. isGrantFrame cuts that off before it compares addresses, and
  // the document stays the same, so the script still loads.
  await tell('go', '#part')
  expect([await load(), await retired()]).toEqual([7, false])
  const asked = engine.asked.length
  // Leaving the document ends the grant, and the navigation itself doesn't reach the Engine
  // either, so the count stays. The page hears of the end by a pushed message, hence the poll.
  await tell('go', engine.base)
  await expect.poll(retired).toBe(true)
  expect(engine.asked).toHaveLength(asked)

  await show()
  expect(await load()).toBe(7)
  await run("() => port.invoke('vl:plugin-ui-release', shown.id)")
  expect([await load(), await retired()]).toEqual(['refused', true])
  // Two more than before the frame left: the description for the second show, and its one script.
  // The load after the release adds nothing.
  expect(engine.asked).toHaveLength(asked + 2)
})
