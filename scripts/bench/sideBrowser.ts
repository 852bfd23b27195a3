/** How late a click in the side browser shows, beside a stream of the same page that goes nowhere. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pause, systemClock } from '#core/clock.ts'
import { startTestShell } from '#desktop/chromium/testShell.ts'
import { startForeignBrowser } from '#desktop/chromium/views/browser.ts'
import { type Figure, median } from './figure.ts'

/**
 * Both measurements use the same number of clicks and the same size, so that their medians can be
 * compared.
 */
const clicks = 25
const size = { width: 700, height: 700 }

/**
 * The page under test. Its one block fills the height of the window and changes between black and
 * white at each press: `this.on` starts out undefined, so the first press turns it black and the
 * second white again. Every press therefore changes the picture, and a stream has something new to
 * send.
 */
const site = `data:text/html,${encodeURIComponent(`<!doctype html><title>Site</title><body style="margin: 0">
  <div style="height: 100vh" onmousedown="this.style.background = (this.on = !this.on) ? 'black' : 'white'">
  ${'Some words on a page. '.repeat(300)}</div>`)}`

/**
 * The page that looks on. It decodes and draws each picture before it counts it and calls `shown`,
 * so a click's time includes the drawing. `click()` resolves at the first picture drawn after the
 * press was sent; later ones call a promise that is already resolved, which does nothing. The
 * point is given in parts of the view: 0.5 and 0.9 of 700 are the 350 and 630 that the bare stream
 * clicks.
 */
const onlooker = `<!doctype html><title>Bench</title><canvas></canvas><script>
  const drawing = document.querySelector('canvas').getContext('2d', { willReadFrequently: true })
  let shown = () => {}
  window.pictures = 0
  const stream = ridavuzView.open(async (sight) => {
    if (sight.kind !== 'picture') return
    const picture = await createImageBitmap(new Blob([sight.data]))
    Object.assign(drawing.canvas, { width: sight.width, height: sight.height })
    drawing.drawImage(picture, 0, 0)
    pictures++
    shown()
  })
  window.click = () => new Promise((done) => {
    const began = performance.now()
    shown = () => done(performance.now() - began)
    const held = { ctrlKey: false, shiftKey: false, altKey: false, metaKey: false }
    for (const type of ['down', 'up'])
      stream.send({ kind: 'pointer', type, x: 0.5, y: 0.9, button: 0, buttons: 1, clicks: 1, ...held })
  })
</script>`

/**
 * Lets the pictures of one click run out. One that came late would otherwise end the next click's
 * time too early.
 */
const rest = () => pause(systemClock, 200)

/**
 * Drives a browser of its own over the DevTools protocol and takes a frame as shown when it
 * arrives, without decoding it.
 */
async function measureBare(): Promise<number[]> {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-bench-'))
  const browser = await startForeignBrowser(
    {
      browser: process.env.RIDAVUZ_BROWSER ?? '/usr/bin/chromium',
      environment: process.env,
      root: process.getuid?.() === 0,
      clock: systemClock,
      log: console.error,
      userAgent: async () => 'Bench',
      languages: [],
      sharpness: async () => 1,
    },
    folder,
  )
  const { root } = browser
  // Listens before the target is created, so that the page's session can't be missed.
  const attached = new Promise<Parameters<Parameters<typeof browser.onPage>[0]>[0]>((done) => void browser.onPage(done))
  // A paused request waits until somebody answers it, so each is let go at once.
  root.on('Fetch.requestPaused', ({ requestId }) => root.tell('Fetch.continueRequest', { requestId }))
  root.tell('Target.createTarget', { url: 'about:blank', newWindow: true })
  const session = await attached
  // A target that was made to wait for its debugger stands still until it is told to run.
  session.tell('Runtime.runIfWaitingForDebugger')
  await session.send('Page.enable')
  session.tell('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 1, mobile: false })
  // The listener is there before the navigation begins, as the load event may come before
  // `Page.navigate` is followed up.
  const loaded = new Promise<unknown>((done) => void session.on('Page.loadEventFired', done))
  await session.send('Page.navigate', { url: site })
  await loaded
  let shown = () => {}
  session.on('Page.screencastFrame', ({ sessionId }) => {
    // Chromium holds further frames back while earlier ones are not acknowledged. Without this the
    // stream would stop, and the next click would wait forever.
    session.tell('Page.screencastFrameAck', { sessionId })
    shown()
  })
  await session.send('Page.startScreencast', { format: 'png' })
  const times: number[] = []
  for (let click = 0; click < clicks; click++) {
    await rest()
    const began = performance.now()
    // A promise runs its function at once, so `shown` already belongs to this click when the
    // events go out.
    const seen = new Promise<void>((done) => {
      shown = done
    })
    for (const type of ['mousePressed', 'mouseReleased'] as const)
      session.tell('Input.dispatchMouseEvent', { type, x: 350, y: 630, button: 'left', clickCount: 1 })
    await seen
    times.push(performance.now() - began)
  }
  await browser.end()
  rmSync(folder, { recursive: true, force: true })
  return times
}

/**
 * Measures the side browser first and ends the shell before the bare browser starts, so that the
 * two don't compete for the machine. The result is a ratio: a median of 30 ms beside a bare one of
 * 20 ms gives 1.5, which is just the limit.
 */
export async function measureSideBrowser(): Promise<Figure[]> {
  const { shell, open, end } = await startTestShell({ '/': onlooker })
  const started = await shell.app.start()
  if (started.kind === 'failed') throw new Error(started.message)
  const window = await open()
  const rules = { mayLoad: () => true, opened: () => false }
  const view = await shell.views.open({ partition: 'bench', size, rules })
  if (view === 'unsupported') throw new Error('There is no browser for foreign pages.')
  // A view that isn't loading may simply not have begun, so the title has to be that of the site
  // as well.
  const loaded = new Promise<void>((done) => void view.onChange(() => view.title === 'Site' && !view.loading && done()))
  view.load(site)
  await loaded
  shell.views.show(window, view)
  await pause(systemClock, 1_000)
  const times: number[] = []
  for (let click = 0; click < clicks; click++) {
    await rest()
    times.push((await window.page.call('() => click()')) as number)
  }
  // The last click's pictures arrive during this rest, before the count is read. Whatever comes in
  // the 3 s after it was sent although nothing changed.
  await rest()
  const before = (await window.page.call('() => pictures')) as number
  await pause(systemClock, 3_000)
  const more = ((await window.page.call('() => pictures')) as number) - before
  await end()
  const bare = median(await measureBare())
  return [
    { what: 'a click in a bare stream of a page shows after', value: bare, most: null, unit: 'ms' },
    { what: '… in the side browser, times as late', value: median(times) / bare, most: 1.5, unit: '×' },
    { what: 'pictures that it sends in 3 s of rest', value: more, most: 0, unit: '' },
  ]
}
