/*
 * Plays foreign pages in views: the host steers each through its WebView, and a test acts as the
 * page or the person through the ShownView made with it. Both sides close over the same variables,
 * so what one does the other sees at once or hears through a signal. Moves to another address,
 * from either side, run through one inner function that asks the host's rules. Which window shows
 * which view is kept apart from the views, in a map they share.
 */
import type { ViewInput } from '#core/bridge/viewApi.ts'
import { createSignal } from '#core/signal.ts'
import type {
  ShellWindow,
  Size,
  Unsupported,
  WebDialog,
  WebDownload,
  WebRefusal,
  WebRules,
  WebView,
  WebViews,
} from '#desktop/shell.ts'
import { soon } from './clock.ts'

/** A foreign page as the person sees it, and what it does. */
export interface ShownView {
  readonly view: WebView
  readonly partition: string
  /** The window that shows it now. */
  readonly window: ShellWindow | null
  readonly size: Size
  readonly awake: boolean
  /** What was written in it. */
  readonly typed: readonly string[]
  /** What it answers to the host's questions. */
  answers(answer: (source: string, values: unknown[]) => unknown): void
  /** The page leads to another address by itself; false when the host doesn't let it. */
  goTo(url: string, title?: string): Promise<boolean>
  /** A form in it is sent there. Asked for anew, the result would send it again. */
  submits(url: string): Promise<boolean>
  fails(url: string, code: number, name?: string): Promise<void>
  /** It opens another page; null when the host doesn't let it. */
  opens(url: string): Promise<ShownView | null>
  says(line: Parameters<Parameters<WebView['onConsole']>[0]>[0]): void
  asks(kind: WebDialog['kind'], message: string): Promise<boolean | string>
  asksForFile(): void
  /** Its developer tools have stopped it, or let it go on. */
  holds(holding: boolean): void
  /** It wants something of the person's computer. */
  wants(permission: WebRefusal['permission']): void
  gives(name: string): FakeDownload
  crashes(): void
  /** The person does something in it; false when the host kept it from the page. */
  hears(input: ViewInput): boolean
}

export interface FakeDownload {
  readonly path: string | null
  readonly cancelled: boolean
  progress(received: number, total: number | null): void
  ends(outcome: 'done' | 'failed'): void
}

export function createFakeViews(unsupported: (what: 'views') => Unsupported | null) {
  const open: ShownView[] = []
  const cleared: string[] = []
  const stored = new Set<string>()
  const shown = new Map<ShellWindow, WebView>()

  function create(partition: string, size: Size, rules: WebRules): ShownView {
    stored.add(partition)
    const history = ['about:blank']
    let at = 0
    let title = ''
    let loading = false
    let awake = 0
    let closed = false
    let isResult = false
    let answer: (source: string, values: unknown[]) => unknown = () => null
    const typed: string[] = []
    const hearers = new Set<Parameters<WebView['intercept']>[0]>()
    const changed = createSignal()
    const started = createSignal<[string]>()
    const navigated = createSignal<[url: string, sameDocument: boolean]>()
    const failed = createSignal<[{ url: string; code: number; name: string }]>()
    const lines = createSignal<Parameters<Parameters<WebView['onConsole']>[0]>>()
    const dialogs = createSignal<[WebDialog]>()
    const choosers = createSignal<[{ multiple: boolean; choose(files: string[]): void }]>()
    const refused = createSignal<[WebRefusal]>()
    const downloads = createSignal<[WebDownload]>()
    const crashed = createSignal()
    const ended = createSignal()

    // Load, reload, steps through the history, forms and links all pass here. The default move
    // drops what lay ahead: from about:blank, a, b with at 1, going to c leaves about:blank, a, c
    // with at 2. The move is made only once the rules allow it, so a refusal leaves address, title
    // and history as they were.
    async function goTo(
      url: string,
      named = '',
      move = () => void history.splice(++at, history.length, url),
      sent: 'form' | 'form again' | null = null,
    ) {
      loading = true
      changed.tell()
      await soon()
      if (closed) return false
      // The present address with a hash added stays in the same document: no start is told and the
      // rules aren't asked.
      const sameDocument = url.startsWith(`${view.url}#`)
      if (!sameDocument) started.tell(url)
      const may = sameDocument || (await rules.mayLoad(view, { url, main: true, resends: sent === 'form again' }))
      loading = false
      if (may) {
        move()
        isResult = sent !== null
        title = named
        navigated.tell(url, sameDocument)
      } else failed.tell({ url, code: -3, name: 'ERR_ABORTED' })
      changed.tell()
      return may
    }

    let hasTools = false
    let holding = false
    const setTools = (open: boolean) => {
      hasTools = open
      changed.tell()
    }
    const view: WebView = {
      partition,
      get url() {
        return history[at]!
      },
      get title() {
        return title
      },
      get loading() {
        return loading
      },
      get canGoBack() {
        // Entry 0 is the about:blank of the start, which doesn't count as a page to go back to:
        // with one page loaded, at is 1 and this is false.
        return at > 1
      },
      get canGoForward() {
        return at < history.length - 1
      },
      get closed() {
        return closed
      },
      load: (url) => void goTo(url),
      // Makes no move in the history and hands on the title, which goTo would otherwise clear. The
      // result of a form goes as 'form again', so the rules learn that it would be sent twice.
      reload: () => void goTo(view.url, title, () => {}, isResult ? 'form again' : null),
      stop() {
        loading = false
        changed.tell()
      },
      go(steps) {
        const url = history[at + steps]
        if (url) void goTo(url, '', () => void (at += steps))
      },
      forgetHistory() {
        // view.url is read before splice empties the list, while at still points to the present
        // page. That page is then the sole entry after about:blank, so neither back nor forward is
        // possible.
        history.splice(0, history.length, 'about:blank', view.url)
        at = 1
        changed.tell()
      },
      resize: (next) => void (size = next),
      stayAwake() {
        awake++
        // Holds are counted; without this flag, one holder that lets go twice would end another's
        // hold.
        let held = true
        return () => {
          if (held) awake--
          held = false
        }
      },
      async call(source, values) {
        await soon()
        return answer(source, values)
      },
      type: async (text) => void typed.push(text),
      pressEnter: async () => void typed.push('\n'),
      picture: async () => Buffer.from('picture'),
      developerTools: {
        get open() {
          return hasTools
        },
        get holding() {
          return holding
        },
        async show() {
          await soon()
          setTools(true)
        },
        close: () => setTools(false),
      },
      close() {
        // A second call must stop here: indexOf would give -1, and splice would take the last open
        // view off the list.
        if (closed) return
        closed = true
        open.splice(open.indexOf(one), 1)
        for (const [window, seen] of shown) if (seen === view) shown.delete(window)
        ended.tell()
      },
      intercept(hear) {
        hearers.add(hear)
        return () => void hearers.delete(hear)
      },
      onChange: changed.on,
      onNavigationStart: started.on,
      onNavigated: navigated.on,
      onFailed: failed.on,
      onConsole: lines.on,
      onDialog: dialogs.on,
      onFileChooser: choosers.on,
      onColourChooser: createSignal<[{ colour: string; choose(colour: string): void }]>().on,
      onRefused: refused.on,
      onDownload: downloads.on,
      onCrashed: crashed.on,
      onClosed: ended.on,
    }
    const one: ShownView = {
      view,
      partition,
      get window() {
        return [...shown].find(([, seen]) => seen === view)?.[0] ?? null
      },
      get size() {
        return size
      },
      get awake() {
        return awake > 0
      },
      typed,
      answers: (next) => void (answer = next),
      goTo: (url, named) => goTo(url, named),
      submits: (url) => goTo(url, 'Result', undefined, 'form'),
      async fails(url, code, name = 'ERR_FAILED') {
        await soon()
        failed.tell({ url, code, name })
      },
      async opens(url) {
        // The new view shares partition, size and rules with its opener. The host gets it before
        // it leads anywhere, so it can listen from the first load or refuse it, which closes it
        // again.
        const next = create(partition, size, rules)
        if (!rules.opened(next.view, view)) next.view.close()
        else if (await next.goTo(url)) return next
        return null
      },
      says: lines.tell,
      // An accepted dialog gives its text, or true when that is empty; a refused one gives false.
      // With nobody listening it counts as refused at once, as otherwise the promise would never
      // settle.
      asks: (kind, message) =>
        new Promise((done) => {
          if (dialogs.listeners)
            dialogs.tell({ kind, message, text: '', answer: (accept, text = '') => done(accept && (text || true)) })
          else done(false)
        }),
      asksForFile: () => choosers.tell({ multiple: false, choose() {} }),
      holds(next) {
        holding = next
        changed.tell()
      },
      wants: (permission) => refused.tell({ permission, url: view.url }),
      gives(name) {
        const progress = createSignal<[number, number | null]>()
        const end = createSignal<['done' | 'failed']>()
        const state = { path: null as string | null, cancelled: false }
        downloads.tell({
          url: `${view.url}/${name}`,
          name,
          saveTo: (path) => void (state.path = path),
          cancel: () => void (state.cancelled = true),
          onProgress: progress.on,
          onEnded: end.on,
        })
        // Object.assign returns state itself, not a copy, so path and cancelled also show what the
        // host does later.
        return Object.assign(state, { progress: progress.tell, ends: end.tell })
      },
      crashes: crashed.tell,
      hears(input) {
        // Positions come as fractions of the view's size: x 0.5 in a view 800 wide gives 400.
        // Input without a position gives null.
        const at = 'x' in input ? { x: input.x * size.width, y: input.y * size.height } : null
        // map runs first so that each hearer gets the input; some alone would stop at the first
        // that keeps it.
        return ![...hearers].map((hear) => hear(input, at)).some(Boolean)
      },
    }
    open.push(one)
    return one
  }

  const host: WebViews = {
    async open({ partition, size, rules }) {
      await soon()
      return unsupported('views') ?? create(partition, size, rules).view
    },
    show(window, view) {
      if (view) shown.set(window, view)
      else shown.delete(window)
    },
    partitions: async () => [...stored],
    async clear(partition) {
      await soon()
      const lacking = unsupported('views')
      if (lacking) return lacking
      // Only the name is recorded; partitions goes on listing it.
      cleared.push(partition)
    },
  }
  return { host, open, cleared }
}
