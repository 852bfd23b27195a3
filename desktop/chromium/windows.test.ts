/*
 * Drives one real shell on an X display and compares what its window objects report with what the
 * window manager sees or does through wmctrl. The shell and its debug address are made once and
 * shared by the tests, while the windows are destroyed after each, so titles such as "First" pick
 * out one window. Changes arrive as events after a call has returned, so most checks ask
 * repeatedly until the expected state is there. Two tests also connect a second client to the
 * browser, to act behind the shell's back.
 */
import { execFileSync } from 'node:child_process'
import { chromium } from 'playwright'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import type { ShellWindow } from '#desktop/shell.ts'
import { startTestShell, type TestShell } from './testShell.ts'

let desktop: TestShell
let started: { debugAddress?: string }

beforeAll(async () => {
  const pages = { '/': '<!doctype html><title>First</title>Hello', '/unnamed': '<!doctype html>Hello' }
  desktop = await startTestShell(pages, { debugPort: 0 })
  // The debug address is known only from what the start answers, so it is kept for the tests that
  // connect from outside.
  started = (await desktop.shell.app.start()) as typeof started
}, 60_000)
afterAll(() => desktop.end())
afterEach(async () => {
  for (const window of desktop.shell.windows.all()) await window.destroy()
})

/** What a person does with the window manager. It knows a window by its title, which it learns a moment late. */
const person = (...command: string[]) =>
  vi.waitFor(() =>
    execFileSync(command[0]!, command.slice(1), { env: { ...process.env, DISPLAY: desktop.display.name } }).toString(),
  )

const { poll } = expect

test('opens where it was asked to, with a page that has painted', async () => {
  const bounds = { x: 120, y: 90, width: 820, height: 520 }
  const window = await desktop.open({ bounds })
  // The window manager puts it there in steps.
  await poll(() => window.normalBounds).toEqual(bounds)
  expect(window).toMatchObject({ visible: true, maximized: false, closed: false })
  // The page is as large as the bounds that were asked for: a frame takes nothing from the 820 by
  // 520.
  expect(await window.page.call('() => [innerWidth, innerHeight]')).toEqual([820, 520])
  await poll(() => window.focused).toBe(true)
  await poll(() => person('wmctrl', '-l')).toContain('First')
  // The pixel has four values; the last, its opacity, is dropped here.
  const [r, g, b] = await topLeft(window)
  // The page has no colour of its own: the window's shows.
  expect([r, g, b]).toEqual([0x10, 0x20, 0x30])
})

/** The colour of the window's first pixel, read by the page from its own picture. */
async function topLeft(window: ShellWindow) {
  // The picture goes into the page as base64 text and is decoded there from a data URL. Drawn
  // unscaled at 0, 0 on a canvas of one pixel, only its top left corner remains.
  const picture = Buffer.from(await window.page.picture()).toString('base64')
  return (await window.page.call(
    `async (picture) => {
      const image = Object.assign(new Image(), { src: 'data:image/png;base64,' + picture })
      await image.decode()
      const context = new OffscreenCanvas(1, 1).getContext('2d')
      context.drawImage(image, 0, 0)
      return [...context.getImageData(0, 0, 1, 1).data]
    }`,
    [picture],
  )) as number[]
}

test('windows asked for at once open one after the other, each with its own page', async () => {
  const urls = ['app://ridavuz/#/1', 'app://ridavuz/#/2', 'app://ridavuz/#/3']
  const windows = await Promise.all(urls.map((url) => desktop.open({ url })))
  // The list has the order of the requests, although none of them waited for the one before.
  expect(desktop.shell.windows.all()).toEqual(windows)
  expect(await Promise.all(windows.map(({ page }) => page.call('() => location.hash')))).toEqual(['#/1', '#/2', '#/3'])
})

test('a window that nobody asked for is closed, whoever opened it', async () => {
  const window = await desktop.open()
  const browser = await chromium.connectOverCDP(started.debugAddress!)
  const session = await browser.newBrowserCDPSession()
  // No open is pending now, so the opener has nobody to hand this page to and closes its target.
  await session.send('Target.createTarget', { url: 'https://ridavuz.invalid/', newWindow: true })
  // Each window is one line; without the trim, the newline at the end would count as another.
  await poll(async () => (await person('wmctrl', '-l')).trim().split('\n').length).toBe(1)
  await browser.close()
  expect(desktop.shell.windows.all()).toEqual([window])
})

test('knows its place and state, whoever changes them', async () => {
  const window = await desktop.open({ bounds: { x: 100, y: 100, width: 700, height: 500 } })
  const states: string[] = []
  window.onState(() => void states.push(window.maximized ? 'maximized' : window.minimized ? 'minimized' : 'normal'))

  // Only x and width are given, so y stays 100 and height 500.
  await window.setBounds({ x: 200, width: 750 })
  await poll(() => window.normalBounds).toEqual({ x: 200, y: 100, width: 750, height: 500 })
  await window.maximize()
  await poll(() => states).toEqual(['maximized'])
  // This comes from outside the shell, which can learn of it only from what the browser reports.
  await person('wmctrl', '-r', 'First', '-b', 'remove,maximized_vert,maximized_horz')
  await poll(() => states).toEqual(['maximized', 'normal'])
  await window.minimize()
  // From here only the latest state counts, so others reported on the way do no harm.
  await poll(() => states.at(-1)).toBe('minimized')
  await window.restore()
  await poll(() => states.at(-1)).toBe('normal')
  // However it got there, its own place is the old one.
  await poll(() => window.normalBounds).toEqual({ x: 200, y: 100, width: 750, height: 500 })

  await window.hide()
  await poll(() => window.visible).toBe(false)
  await window.show()
  await poll(() => [window.visible, window.minimized, window.focused]).toEqual([true, false, true])
})

test('placed anew while it is maximised, it keeps what it was not told from where it stood', async () => {
  const window = await desktop.open({ bounds: { x: 100, y: 110, width: 700, height: 500 }, maximized: true })
  // Without this wait the window could still pass for a normal one, and the test would miss the
  // case it is about.
  await poll(() => window.maximized).toBe(true)
  // The new x 200 and width 750 join the y 110 and height 500 from the opening, not the values of
  // the maximised window.
  await window.setBounds({ x: 200, width: 750 })
  await poll(() => [window.maximized, window.normalBounds]).toEqual([
    false,
    { x: 200, y: 110, width: 750, height: 500 },
  ])
})

test('shows its page in a size of its own, which stays through new documents', async () => {
  const [large, plain] = [await desktop.open({ zoom: 1.5 }), await desktop.open()]
  const sizes = () => Promise.all([large, plain].map(({ page }) => page.call('() => devicePixelRatio')))
  await poll(sizes).toEqual([1.5, 1])
  const heard: number[] = []
  plain.page.onZoom((factor) => void heard.push(factor))
  // All three are asked for at once: the last one, 0.8, must win, and the listener must hear each
  // in order.
  await Promise.all([1.1, 1.2, 0.8].map(plain.page.setZoom))
  // No polling here: once setZoom has resolved, the page already has its new size. The ratio is a
  // fraction that may be slightly off 0.8, whereas page.zoom below is exact.
  expect(await sizes()).toEqual([1.5, expect.closeTo(0.8)])
  for (const { page } of [large, plain]) await page.reload()
  await poll(sizes).toEqual([1.5, expect.closeTo(0.8)])
  expect([large.page.zoom, plain.page.zoom, heard]).toEqual([1.5, 0.8, [1.1, 1.2, 0.8]])
})

test('is never smaller than its page can be', async () => {
  const window = await desktop.open({ minimumSize: { width: 600, height: 400 } })
  // Gravity 0, then -1 to leave x and y alone, then 300 by 450. Only the width is under the
  // minimum, so 600 by 450 comes out.
  await person('wmctrl', '-r', 'First', '-e', '0,-1,-1,300,450')
  await poll(() => window.normalBounds).toMatchObject({ width: 600, height: 450 })
})

test('tells which window has the focus', async () => {
  const first = await desktop.open()
  // The page has no title, so the given one lets wmctrl tell the two windows apart.
  const second = await desktop.open({ url: 'app://ridavuz/unnamed', title: 'Second' })
  await poll(() => desktop.shell.windows.focused).toBe(second)
  const heard: boolean[] = []
  first.onFocus((focused) => void heard.push(focused))
  await first.focus()
  await poll(() => desktop.shell.windows.focused).toBe(first)
  // A page without a title shows the one that the host gave.
  await person('wmctrl', '-a', 'Second')
  await poll(() => desktop.shell.windows.focused).toBe(second)
  expect(heard).toEqual([true, false])

  // Now and then the browser doesn't tell. A press in the window does.
  const browser = await chromium.connectOverCDP(started.debugAddress!)
  const [worker] = browser.contexts()[0]!.serviceWorkers()
  // Takes away the worker's focus listener and its pending timers, so that the change of window
  // below isn't reported that way.
  await worker!.evaluate('chrome.windows.onFocusChanged.removeListener(focusMoved), looking.forEach(clearTimeout)')
  try {
    await person('wmctrl', '-a', 'First')
    await poll(async () => {
      // The key goes to whichever window has the focus at that moment, so every round presses it
      // again. Shift alone types nothing.
      await person('xdotool', 'key', 'Shift_L')
      return desktop.shell.windows.focused
    }).toBe(first)
  } finally {
    // The worker serves the later tests too, so it gets its listener back even when this check
    // fails.
    await worker!.evaluate('chrome.windows.onFocusChanged.addListener(focusMoved)')
    await browser.close()
  }
})

test('closes when nobody refuses, and asks all windows first', async () => {
  const window = await desktop.open()
  const asked: string[] = []
  let keep = true
  const off = desktop.shell.windows.onClose((which, request) => {
    asked.push(which === window ? 'all' : 'wrong')
    if (keep) request.refuse()
  })
  // Runs after the listener for all windows and sees in the same request whether that one has
  // refused.
  window.onClose(({ refused }) => void asked.push(`own, ${refused ? 'refused' : 'free'}`))
  for (let tries = 1; tries <= 3; tries++) {
    await person('wmctrl', '-c', 'First')
    // Each request adds two entries, so the count goes 2, 4, 6. A refusal doesn't stop the next
    // request from being asked.
    await poll(() => asked.length).toBe(tries * 2)
  }
  expect(window.closed).toBe(false)
  expect(asked.slice(0, 2)).toEqual(['all', 'own, refused'])
  keep = false
  await person('wmctrl', '-c', 'First')
  await poll(() => window.closed).toBe(true)
  expect(asked.at(-1)).toBe('own, free')
  expect(desktop.shell.windows.all()).toEqual([])
  // This listener belongs to the shared shell, not to the window, and would go on hearing about
  // later ones.
  off()
})

test('going to another document is no wish to close, and leaves the window guarded', async () => {
  const window = await desktop.open()
  const asked: string[] = []
  window.onClose((request) => {
    asked.push('close')
    request.refuse()
  })
  await window.page.reload()
  await window.page.load('app://ridavuz/unnamed#/a')
  // Only the part after the # differs, so no new document comes, yet load has to finish all the
  // same.
  await window.page.load('app://ridavuz/unnamed#/b')
  expect(window.page.url).toBe('app://ridavuz/unnamed#/b')
  // Listening begins before the reload, so that the event can't be missed.
  const loaded = new Promise<void>((done) => void window.page.onLoaded(done))
  // A page that objects to being left must not turn its own reload into a request to close.
  await window.page.call("() => addEventListener('beforeunload', (event) => event.preventDefault())")
  await window.page.call('() => location.reload()')
  await loaded
  expect(asked).toEqual([])
  // This page has no title of its own, so the window isn't found as "First".
  await person('wmctrl', '-c', 'Ridavuz')
  await poll(() => asked).toEqual(['close'])
  expect(window.closed).toBe(false)
})
