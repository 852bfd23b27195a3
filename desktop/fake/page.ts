import { createSignal, type Off, type Signal } from '#core/signal.ts'
import type { Page, ShellWindow } from '#desktop/shell.ts'
import { copied, type FakeBridge } from './bridge.ts'
import { type Act, createActs, type SleepingClock, soon } from './clock.ts'
import { createFakeFrames, type FakeFrame, type FrameOptions, isOurs } from './frames.ts'
import type { Arrived, FakeNetwork, RequestOptions } from './network.ts'
import { runScript, type ScriptPage } from './script.ts'

/** From the start of a document until it and all it needs has loaded. */
export const loadingMs = 50
const gestureMs = 5_000

/** The page's side: what its code, its frames and its process do. */
export interface FakePage {
  readonly page: Page
  /** Calls the host; rejects with exactly the host's message. */
  invoke(channel: string, ...values: unknown[]): Promise<unknown>
  /** Tells the host and expects nothing. */
  send: Act<[channel: string, ...values: unknown[]]>
  /** Hears what the host pushes from now on, until the document ends. */
  listen(channel: string, hear: (...values: unknown[]) => void): Off
  /** The values of each push that the present document got on a channel, in order. */
  pushed(channel: string): unknown[][]
  /** Asks for an address, as `fetch` or an element of the page does. */
  request(url: string, options?: RequestOptions): Promise<Arrived>
  /** A link or the page's code leads to an address: another hash, another document, or out, which is stopped. */
  goTo: Act<[url: string]>
  opensWindow: Act<[url: string]>
  downloads: Act<[url: string]>
  openFrame(frame: FrameOptions): Promise<FakeFrame>
  /** The person presses a key or button in it. */
  pressed(): void
  /** Where the person asks for the context menu. */
  contextMenu: Act<[at?: Partial<{ x: number; y: number; editable: boolean; selection: string }>]>
  says: Act<[level: 'debug' | 'info' | 'warning' | 'error', text: string]>
  crashes: Act<[loss?: { reason: string; exitCode: number | null }]>
  /** Answers nothing any more, and the shell has noticed; pushes wait until `answers`. */
  hangs: Act
  answers: Act
  /** What scripts of the host find in the page's own world, beside `location` and `document`. */
  readonly globals: Record<string, unknown>
}

/** One document of the main frame. What belongs to it ends with it. */
interface Document {
  readonly pushes: Map<string, unknown[][]>
  readonly listeners: Map<string, Signal<unknown[]>>
  readonly element: ScriptPage['element']
}

export interface PageNeeds {
  id: number
  url: string
  zoom: number
  window(): ShellWindow
  clock: SleepingClock
  bridge: FakeBridge
  network: FakeNetwork
  uniqueId(kind: string): string
  /** What the page's own code does at the start of every document. */
  script?(page: FakePage): void
}

export function createFakePage(needs: PageNeeds) {
  const { clock, bridge, network } = needs
  const act = createActs(clock)
  const frames = createFakeFrames({ ...needs, page: () => page })
  const { main, navigation } = frames
  let document: Document | null = null
  let loading = true
  let crashed = false
  let closed = false
  let zoom = needs.zoom
  let gestureAt = Number.NEGATIVE_INFINITY
  let hung: (() => void)[] | null = null

  const loaded = createSignal()
  const crash = createSignal<[{ reason: string; exitCode: number | null }]>()
  const hang = createSignal()
  const answering = createSignal()
  const consoleLine = createSignal<Parameters<Parameters<Page['onConsole']>[0]>>()
  const menu = createSignal<Parameters<Parameters<Page['onContextMenu']>[0]>>()
  const zoomed = createSignal<[number]>()
  const gone = createSignal()

  /** Ends the present document, and begins another unless the page is no more. */
  function begin(url: string) {
    frames.show(main, url)
    const own: Document = { pushes: new Map(), listeners: new Map(), element: { lang: '', dataset: {} } }
    document = own
    loading = true
    crashed = false
    hung = null
    gestureAt = Number.NEGATIVE_INFINITY
    clock.after(loadingMs, () => {
      if (document !== own) return
      loading = false
      loaded.tell()
    })
    needs.script?.(side)
  }

  /** Answers whether the document stays the same. */
  async function navigate(url: string, anew = false): Promise<boolean> {
    const sameDocument = !anew && !crashed && url !== main.url && url.includes('#') && cut(url) === cut(main.url)
    await soon()
    if (closed) return true
    if (sameDocument) main.url = url
    navigation.tell({ frame: main, url, main: true, sameDocument })
    await soon()
    if (!closed && !sameDocument) begin(url)
    return closed || sameDocument
  }

  /** Goes somewhere for the host, which waits until all has loaded. */
  async function arrive(url: string, anew = false) {
    const offs: Off[] = []
    const there = new Promise<void>((done) => {
      for (const end of [loaded, crash, gone]) offs.push(end.on(() => done()))
    })
    if (!(await navigate(url, anew))) await there
    for (const off of offs) off()
  }

  function crashNow(loss = { reason: 'crashed', exitCode: 139 } as { reason: string; exitCode: number | null }) {
    if (closed || crashed) return
    document = null
    hung = null
    loading = false
    crashed = true
    crash.tell(loss)
  }

  function mustRun() {
    if (closed) throw new Error('The page is closed: none of its code runs.')
    if (crashed) throw new Error('The page has crashed: none of its code runs.')
    if (hung) throw new Error('The page hangs: none of its code runs.')
    if (!document) throw new Error('The page has not begun: none of its code runs yet.')
    return document
  }

  const page: Page = {
    id: needs.id,
    get window() {
      return needs.window()
    },
    get url() {
      return main.url
    },
    get loading() {
      return loading
    },
    get crashed() {
      return crashed
    },
    get closed() {
      return closed
    },
    mainFrame: main,
    frames: frames.all,
    load: async (url) => {
      if (!isOurs(url)) throw new Error(`The pages of the application are app://ridavuz/…, not ${url}`)
      return arrive(url)
    },
    reload: () => arrive(main.url, true),
    push(channel, ...values) {
      const to = document
      if (!to) return
      const given = copied(values)
      to.pushes.set(channel, [...(to.pushes.get(channel) ?? []), given])
      const arrive = () => {
        if (to !== document) return
        if (hung) hung.push(arrive)
        else to.listeners.get(channel)?.tell(...given)
      }
      void soon().then(arrive)
    },
    async room() {
      while (hung) await new Promise<void>((ready) => hung?.push(ready))
    },
    async call(source, values = [], world = 'page') {
      await soon()
      while (hung) await new Promise<void>((ready) => hung?.push(ready))
      const { element } = mustRun()
      const seen = {
        element,
        get url() {
          return main.url
        },
        setHash: (hash: string) => void navigate(cut(main.url) + hash),
      }
      return runScript(seen, source, values, world === 'page' ? side.globals : {})
    },
    hasGesture: async () => !closed && clock.elapsed() - gestureAt <= gestureMs,
    get zoom() {
      return zoom
    },
    async setZoom(factor) {
      if (closed || factor === zoom) return
      zoom = factor
      zoomed.tell(factor)
    },
    onZoom: zoomed.on,
    picture: async () => new Uint8Array([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]),
    crash: async () => {
      await soon()
      crashNow({ reason: 'killed', exitCode: 9 })
    },
    openDeveloperTools: async () => {},
    onNavigationStart: navigation.on,
    onLoaded: loaded.on,
    onCrashed: crash.on,
    onHung: hang.on,
    onAnswering: answering.on,
    onConsole: consoleLine.on,
    onContextMenu: menu.on,
    onClosed: gone.on,
  }

  const side: FakePage = {
    page,
    invoke(channel, ...values) {
      const asked = (async () => {
        const from = mustRun()
        const caller = { page, frame: main, url: main.url }
        const given = copied(values)
        await soon()
        const answer = await bridge.invoke(caller, channel, given)
        if (from !== document) throw new Error('The document that asked is gone.')
        return answer
      })()
      // A page that doesn't wait for its answer is no failure of the test.
      asked.catch(() => {})
      return asked
    },
    send: act((channel, ...values) => {
      mustRun()
      bridge.send({ page, frame: main, url: main.url }, channel, copied(values))
    }),
    listen(channel, hear) {
      const { listeners } = mustRun()
      let signal = listeners.get(channel)
      if (!signal) listeners.set(channel, (signal = createSignal<unknown[]>()))
      return signal.on(hear)
    },
    pushed: (channel) => document?.pushes.get(channel) ?? [],
    request: async (url, options) => {
      mustRun()
      return network.request({ page, frame: main }, url, options)
    },
    goTo: act((url) => {
      mustRun()
      return isOurs(url) ? navigate(url) : network.refuse(page, 'navigation', url)
    }),
    opensWindow: act((url) => {
      mustRun()
      network.refuse(page, 'window', url)
    }),
    downloads: act((url) => {
      mustRun()
      network.refuse(page, 'download', url)
    }),
    openFrame: async (options) => {
      mustRun()
      return frames.open(options, main)
    },
    pressed() {
      gestureAt = clock.elapsed()
    },
    contextMenu: act((at) => menu.tell({ x: 10, y: 10, editable: false, selection: '', ...at })),
    says: act((level, text) => consoleLine.tell({ level, text, source: cut(main.url), line: 1 })),
    crashes: act(crashNow),
    hangs: act(() => {
      mustRun()
      hung = []
      hang.tell()
    }),
    answers: act(() => {
      const waited = hung ?? []
      hung = null
      if (closed || crashed) return
      answering.tell()
      for (const go of waited) go()
    }),
    globals: {},
  }

  return {
    page,
    side,
    /** The window is known to the host: the page's code may run. */
    begin: () => begin(main.url),
    get hung() {
      return hung !== null
    },
    close() {
      if (closed) return
      closed = true
      loading = false
      document = null
      hung = null
      frames.end()
      gone.tell()
    },
  }
}

const cut = (url: string) => url.split('#')[0]!
