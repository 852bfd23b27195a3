/** For tests: the host's browser with pages that only have an address, and their picture. */
import { onTestFinished } from 'vitest'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import type { ViewInput, ViewSight } from '#core/bridge/viewApi.ts'
import type { BrowserCommand, BrowserState, ConsoleEntry, ConsoleList } from '#core/records/browser.ts'
import type { BrowserHost } from '#renderer/panes/browser/sideBrowser.ts'

/**
 * The base under a state; `stateOf` spreads the address, the title and `more` over it, so a test
 * can override any of these.
 */
const nothing = { loading: false, canGoBack: false, canGoForward: false, problem: null }

/**
 * The returned object is the same `browser` that the functions in here read. A test that sets
 * `active`, `generation`, `entries` or `picture` on it therefore changes the next answer.
 */
export function createFakeBrowser() {
  const listeners = new Set<(state: BrowserState) => void>()
  const consoles = new Set<(list: ConsoleList) => void>()
  const pages = new Map<string, string>()
  const commands: BrowserCommand[] = []
  const browser = {
    active: 'tab-1',
    generation: 0,
    /** What else the host says. */
    more: {} as Partial<BrowserState>,
    /** Of the active tab. */
    entries: [] as ConsoleEntry[],
    picture: { ok: true, mime: 'image/png', dataBase64: '' } as Awaited<ReturnType<BrowserHost['captureScreenshot']>>,
    picked: async (): Promise<string | null> => null,
  }
  // Computed anew at each call. The title comes from the path, so a page at /docs is called 'Page
  // /docs'. `more` comes last and wins over the rest.
  const stateOf = (): BrowserState => {
    const url = pages.get(browser.active) ?? null
    const title = url ? `Page ${new URL(url).pathname}` : ''
    return { ...nothing, url, title, tabId: browser.active, generation: browser.generation, ...browser.more }
  }

  async function command(given: BrowserCommand, generation: number | null = null) {
    commands.push(given)
    // A command for another generation is recorded in `commands`, but changes nothing and is
    // answered with the present state. Null skips this check.
    if (generation !== null && generation !== browser.generation) return stateOf()
    // While there are no pages, the fake takes over the tab id that the caller asks about, in
    // place of 'tab-1'.
    if (given.op === 'state' && pages.size === 0) browser.active = given.tabId!
    if (given.op === 'closeTab') pages.delete(given.tabId)
    if (given.op === 'selectTab') {
      browser.active = given.tabId
      // The address only fills a tab that has no page yet; one that has navigated since keeps its
      // own.
      if (given.url && !pages.has(given.tabId)) pages.set(given.tabId, given.url)
    }
    if (given.op === 'navigate') {
      // Input that doesn't parse alone is tried again with https in front. If that fails too,
      // 'invalid' is in this one answer, and neither the active tab nor its page changes.
      const url = URL.parse(given.input) ?? URL.parse(`https://${given.input}`)
      if (!url) return { ...stateOf(), problem: 'invalid' as const }
      browser.active = given.tabId!
      pages.set(given.tabId!, url.href)
    }
    return stateOf()
  }
  const listOf = () => ({ tabId: browser.active, entries: browser.entries })
  const api: BrowserHost = {
    command,
    onState(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    onShow: () => () => {},
    onConsole(listener) {
      consoles.add(listener)
      return () => void consoles.delete(listener)
    },
    consoleEntries: async () => listOf(),
    async clearConsole() {
      browser.entries = []
      return listOf()
    },
    // Switching off answers null at once, without calling `picked`.
    pickElement: (_, enabled) => (enabled ? browser.picked() : Promise.resolve(null)),
    captureScreenshot: async () => browser.picture,
  }

  return Object.assign(browser, {
    api,
    pages,
    /** All but where the page lies, and whether it is seen. */
    steps: () => commands.filter(({ op }) => op !== 'bounds' && op !== 'visible'),
    last: <Op extends BrowserCommand['op']>(op: Op) =>
      commands.findLast((one): one is Extract<BrowserCommand, { op: Op }> => one.op === op),
    // Commands don't tell the listeners anything by themselves: a test has to call this. What is
    // passed wins over `more`, for this one call.
    tell(state: Partial<BrowserState> = {}) {
      for (const listener of listeners) listener({ ...stateOf(), ...state })
    },
    // Replaces the entries, it doesn't add to them.
    log(...entries: ConsoleEntry[]) {
      browser.entries = entries
      for (const listener of consoles) listener(listOf())
    },
    listening: () => listeners.size,
  })
}

/** What the shell has for pages: one picture for each stream, and a list of what was done in it. */
export function showFakeView(draw: (context: OffscreenCanvasRenderingContext2D) => void = () => {}) {
  const inputs: ViewInput[] = []
  const streams = new Set<(sight: ViewSight) => unknown>()
  const globals = globalThis as Partial<PageGlobals>
  globals.ridavuzView = {
    open(listener) {
      streams.add(listener)
      // The picture is made asynchronously, so a stream that was closed meanwhile gets none.
      void picture(draw).then((sight) => streams.has(listener) && listener(sight))
      return { send: (input) => void inputs.push(input), close: () => void streams.delete(listener) }
    },
  }
  // Registered with the running test, so `showFakeView` has to be called from within one.
  onTestFinished(() => void delete globals.ridavuzView)
  return { inputs, streams }
}

async function picture(draw: (context: OffscreenCanvasRenderingContext2D) => void): Promise<ViewSight> {
  const canvas = new OffscreenCanvas(600, 500)
  const context = canvas.getContext('2d')!
  context.fillStyle = '#fbfaf6'
  context.fillRect(0, 0, 600, 500)
  draw(context)
  const data = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())
  return { kind: 'picture', data, width: 600, height: 500 }
}
