/** A stand-in for the running browser, for tests: a headless one in which own windows are pages. */
import { readFile } from 'node:fs/promises'
import { type Browser, chromium, type Page as BrowserPage, type CDPSession } from 'playwright'
import { createTestClock } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import type { Page, ShellWindow } from '#desktop/shell.ts'
import type { EditCommand, Inside, OwnWindow, ShellKey } from '#desktop/chromium/inside.ts'

const origin = 'https://test.invalid'
const types: Record<string, string> = { html: 'text/html', js: 'text/javascript', css: 'text/css', woff2: 'font/woff2' }

export interface TestWindow extends ShellWindow {
  /** The page as a test drives it. */
  readonly tab: BrowserPage
}

/**
 * Starts one headless browser that all windows of a test share. `documents` is the folder that own
 * windows load from; it is joined directly to a path that begins with a slash. The caller has to
 * call `end`, or the browser keeps running.
 */
export async function startTestInside(documents: string) {
  // Chromium refuses to start its sandbox as root, so the flag is added for user id 0 alone.
  const browser: Browser = await chromium.launch({
    executablePath: process.env.RIDAVUZ_BROWSER ?? '/usr/bin/chromium',
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  })
  const context = await browser.newContext({ viewport: { width: 720, height: 500 }, baseURL: origin })
  // Every request of the context is answered here, so pages need no server. The root gives an
  // empty page, other paths give a file from `documents`, and a file that can't be read becomes a
  // 404.
  await context.route('**', async (route) => {
    const path = new URL(route.request().url()).pathname
    if (path === '/') return route.fulfill({ contentType: 'text/html', body: '<!doctype html>' })
    const body = await readFile(documents + path).catch(() => null)
    return body ? route.fulfill({ contentType: types[path.split('.').pop()!], body }) : route.fulfill({ status: 404 })
  })

  const shellKeys = createSignal<[ShellWindow, ShellKey]>()
  const edits: EditCommand[] = []
  const log: string[] = []
  const clock = createTestClock()
  const opened = createSignal<[BrowserPage]>()
  const worlds = new Map<Page, Promise<World>>()

  const inside: Inside = {
    clock,
    log: (line) => void log.push(line),
    unsupported: () => 'unsupported',
    atStart() {},
    extension: async () => null,
    onExtension: () => () => {},
    onShellKey: shellKeys.on,
    edit: async (_, command) => void edits.push(command),
    async openOwn({ document, bounds }): Promise<OwnWindow> {
      const tab = await context.newPage()
      const heard = createSignal<[unknown]>()
      // A document says 'ready' while `goto` below is still running, before the caller has the
      // window and can listen. Such messages wait here.
      const early: unknown[] = []
      const closed = createSignal()
      let closing = false
      await tab.setViewportSize(bounds)
      // The function and the script below must be set up before `goto`, since the document looks
      // for `shellWindow` as soon as its own scripts run.
      await tab.exposeFunction('send', (message: unknown) =>
        heard.listeners ? heard.tell(message) : early.push(message),
      )
      // This function runs in the page, not here, so it can use only the page's globals. There is
      // one `hear`: a later `listen` replaces the earlier one.
      await tab.addInitScript(() => {
        const page = globalThis as unknown as { send(message: unknown): void; hear(message: unknown): void }
        const listen = (hear: (message: unknown) => void) => {
          page.hear = hear
        }
        Object.assign(globalThis, { shellWindow: { send: page.send, listen } })
      })
      // `closed` is meant for a window that went away by itself; a call of `close` sets `closing`
      // first and so stays silent.
      tab.on('close', () => closing || closed.tell())
      await tab.goto(`/${document}`)
      opened.tell(tab)
      return {
        send(message) {
          // Playwright sends this function to the page as text, so the message has to be passed as
          // an argument. A failure, as when the tab is gone, is dropped.
          const tell = (message: unknown) => (globalThis as unknown as { hear(message: unknown): void }).hear(message)
          tab.evaluate(tell, message).catch(() => {})
        },
        onMessage(hear) {
          // `splice(0)` empties the list as it is read, so the first listener gets what waited, in
          // order, and later ones don't get it again.
          const off = heard.on(hear)
          for (const message of early.splice(0)) hear(message)
          return off
        },
        // Only the size is applied, and both width and height must be given.
        setBounds: async ({ width, height }) => void (await tab.setViewportSize({ width: width!, height: height! })),
        focus: () => tab.bringToFront(),
        onClosed: closed.on,
        async close() {
          closing = true
          await tab.close()
        },
      }
    },
    apart: (page) => ({
      call: async (source, ...values) => (await worlds.get(page)!).call(source, values),
      onMessage: (hear) => {
        // The world may not be there yet, so `off` is filled in later; the function returned below
        // looks it up when called.
        let off = () => {}
        void worlds.get(page)!.then((world) => {
          off = world.on(hear)
        })
        return () => off()
      },
    }),
  }

  /** A window of the host, as far as dialogs and menus know one. */
  async function openWindow(html: string): Promise<TestWindow> {
    const tab = await context.newPage()
    await tab.setContent(html)
    const closed = createSignal()
    const never = () => () => {}
    let gone = false
    tab.on('close', () => {
      gone = true
      closed.tell()
    })
    // A plain object stands for the page. It is also the key in `worlds`, so `apart` works only
    // with pages that `openWindow` made.
    const page = {
      zoom: 1,
      onLoaded: never,
      onClosed: closed.on,
      async setZoom(zoom: number) {
        // Only the number changes; the tab itself isn't zoomed.
        Object.assign(page, { zoom })
      },
    } as unknown as Page
    // The promise is stored without waiting for it; `call` and `onMessage` in `apart` wait for the
    // world themselves.
    worlds.set(page, createWorld(await context.newCDPSession(tab)))
    return {
      tab,
      page,
      normalBounds: { x: 0, y: 0, width: 720, height: 500 },
      maximized: false,
      minimized: false,
      get closed() {
        return gone
      },
      focus: () => tab.bringToFront(),
      onClosed: closed.on,
    } as unknown as TestWindow
  }

  return {
    inside,
    /** It stands still: a page is waited for as long as it needs. */
    clock,
    log,
    edits,
    openWindow,
    pressShellKey: shellKeys.tell,
    /** The document of the next own window. */
    nextOwn: () =>
      new Promise<BrowserPage>((done) => {
        // Listening starts with this call, so ask for the next window before doing what opens it.
        // The promise settles once the document has loaded, and the listener removes itself.
        const off = opened.on((tab) => {
          off()
          done(tab)
        })
      }),
    end: () => browser.close(),
  }
}

type World = Awaited<ReturnType<typeof createWorld>>

/** A script world apart from the page's own. */
async function createWorld(session: CDPSession) {
  const heard = createSignal<[unknown]>()
  await session.send('Runtime.enable')
  // The name 'apart' must equal the `worldName` below: it limits `told` to that world, and the
  // page's own scripts don't get it.
  await session.send('Runtime.addBinding', { name: 'told', executionContextName: 'apart' })
  session.on('Runtime.bindingCalled', ({ payload }) => heard.tell(JSON.parse(payload)))
  const { frameTree } = await session.send('Page.getFrameTree')
  // The world belongs to the document now in the frame. After a navigation this context id would
  // no longer be valid.
  const { executionContextId } = await session.send('Page.createIsolatedWorld', {
    frameId: frameTree.frame.id,
    worldName: 'apart',
  })
  return {
    on: heard.on,
    async call(source: string, values: unknown[]) {
      const { result, exceptionDetails } = await session.send('Runtime.callFunctionOn', {
        executionContextId,
        functionDeclaration: `function (...values) { return (${source})((said) => told(JSON.stringify(said)), ...values) }`,
        arguments: values.map((value) => ({ value })),
        awaitPromise: true,
        returnByValue: true,
      })
      // A thrown error and a rejected promise both arrive as details of a successful reply, so
      // they have to be turned into an error here.
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      return result.value as unknown
    },
  }
}
