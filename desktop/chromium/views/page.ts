/** One foreign page, as the host has it and as an application page sees it. */
import { randomBytes } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import type { ViewInput } from '#core/bridge/viewApi.ts'
import { createSignal, type Off } from '#core/signal.ts'
import { hearConsole } from '#desktop/chromium/pages/console.ts'
import { createFrames, type Frames } from '#desktop/chromium/pages/frames.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { Opener } from '#desktop/chromium/windows/opener.ts'
import type { AppLife, Clipboard, Size, WebRefusal, WebRules, WebView } from '#desktop/shell.ts'
import { createAwake } from './awake.ts'
import type { DownloadSignal } from './downloads.ts'
import { beforePage, isForPages } from './inPage.ts'
import { createInput } from './input.ts'
import { inOwnWorld } from './ownWorld.ts'
import { followProgress } from './progress.ts'
import { createQuestions, worldName } from './questions.ts'
import { createScreencast, type Picture } from './screencast.ts'
import { suggestions } from './suggestions.ts'
import { createTools, type PageTools } from './tools.ts'

/** What the shell itself has of a foreign page. */
export interface ForeignPage {
  readonly view: WebView
  /** Its first, empty document is there. Whoever took it elsewhere before would hear nothing of the next ones. */
  readonly ready: Promise<unknown>
  readonly frames: Frames
  rules: WebRules
  /** The document that is on its way was there before. */
  readonly repeats: boolean
  /** It is opening a page for an address that isn't one for pages. */
  opensOutside: boolean
  /** Has its pictures and its cursor, until the answer is called. */
  watch(see: (sight: { picture: Picture } | { cursor: string }) => void): Off
  input(input: ViewInput): void
  readonly downloads: DownloadSignal
  size(): Size
  /** It was attached once more, for its developer tools. */
  attachTools(session: Session): void
  /** Removes what this page's browser has stored for all pages. */
  clearStorage(): Promise<void>
}

export interface ForeignPageNeeds {
  root: Session
  session: Session
  clock: Clock
  clipboard: Clipboard
  /** Knows whether the system prefers dark; a browser without windows doesn't. */
  app: Pick<AppLife, 'dark' | 'onDarkChange'>
  /** Opens windows of the application's browser. */
  opener(): Opener
  partition: string
  /** Of its browser: points of a picture for one of the page's. */
  sharpness: number
  size: Size
  rules: WebRules
  awake: Map<number, number>
  /** The person does something in it. */
  touched(): void
}

/** How long it may take to show a picture, or to take what is typed. */
const patience = 20_000
/** What a page does so soon after the person has pressed something in it may be their doing. */
const gestureTime = 5_000

/** No page can guess it. */
const secretName = () => `_${randomBytes(8).toString('hex')}`

export function createForeignPage(needs: ForeignPageNeeds): ForeignPage {
  const { root, session, clock, partition, sharpness } = needs
  const { targetId } = session.target!
  const downloads: DownloadSignal = createSignal()
  const crashed = createSignal()
  const closed = createSignal()
  const refused = createSignal<[WebRefusal]>()
  const colours = createSignal<[{ colour: string; choose(colour: string): void }]>()
  const cursors = createSignal<[string]>()
  const pictures = createSignal<[Picture]>()
  const interceptors = new Set<Parameters<WebView['intercept']>[0]>()
  let { size } = needs
  let isSeen = false
  let pressed = Number.NEGATIVE_INFINITY
  /** Until it is drawn again. */
  let waking: Promise<void> | null = null

  const frames = createFrames(session, 'about:blank')
  const [binding, refusal] = [secretName(), secretName()]
  const ready = session.send('Page.enable')
  ready.catch(() => {})
  session.tell('Inspector.enable')
  prepare(session)
  const questions = createQuestions(session, clock, () => tools)
  const { call, inTime, onDialog, onFileChooser } = questions
  const progress = followProgress({ session, clock, frames, ask: call })
  const { state } = progress
  const onConsole = hearConsole(session, '')
  joinFrames(session)
  resize(size)
  const awake = createAwake(root, session, clock, needs.awake)
  let restFromTools: Off = () => {}
  const tools: PageTools = createTools({
    root,
    targetId,
    clock,
    opener: needs.opener,
    changed() {
      restFromTools()
      if (tools.open) restFromTools = view.stayAwake()
      progress.changed()
    },
  })
  const screencast = createScreencast(session, clock, pictures.tell)
  const input = createInput({
    session,
    size: () => size,
    clipboard: needs.clipboard,
    mac: process.platform === 'darwin',
    ask: call,
  })

  let repeats = false
  session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
    if (frameId === targetId) repeats = navigationType !== 'differentDocument'
  })
  session.on('Inspector.targetCrashed', crashed.tell)
  session.onEnded(() => {
    tools.close()
    closed.tell()
  })

  /** What its documents know of the system, what runs in them, and what they say. */
  function prepare(one: Session) {
    const colour = () => {
      const value = needs.app.dark === true ? 'dark' : 'light'
      one.tell('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] })
    }
    colour()
    one.onEnded(needs.app.onDarkChange(colour))
    one.tell('Runtime.enable')
    one.tell('Runtime.addBinding', { name: binding, executionContextName: worldName })
    one.tell('Page.addScriptToEvaluateOnNewDocument', { source: beforePage(binding, refusal), worldName })
    one.tell('Page.addScriptToEvaluateOnNewDocument', { source: suggestions, worldName })
    one.tell('Page.addScriptToEvaluateOnNewDocument', { source: inOwnWorld(refusal) })
    one.on('Page.windowOpen', ({ url }) => {
      page.opensOutside = !isForPages.test(url)
      if (page.opensOutside) told.outside({ url, main: true })
    })
    one.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== binding) return
      const [what, value] = JSON.parse(payload) as [keyof typeof told | 'colour', never]
      if (what !== 'colour') return told[what](value)
      const functionDeclaration = 'function (colour) { takeColour(colour) }'
      const choose = (colour: string) =>
        one.tell('Runtime.callFunctionOn', { functionDeclaration, arguments: [{ value: colour }], executionContextId })
      colours.tell({ colour: value, choose })
    })
  }

  /** The clipboard is the person's: what the agent does in the page leaves it as it is. */
  function copy(text: string) {
    if (clock.elapsed() - pressed < gestureTime) needs.clipboard.writeText(text).catch(() => {})
  }

  /** Frames of other sites run in processes of their own, and workers are held with them until they are told to run. */
  function joinFrames(parent: Session) {
    parent.tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'iframe' }, { type: 'worker' }],
    })
    parent.onAttached((child) => {
      if (child.target?.type === 'iframe') {
        frames.join(child)
        child.tell('Page.enable')
        prepare(child)
        questions.hearFileChooser(child)
        joinFrames(child)
      }
      child.tell('Runtime.runIfWaitingForDebugger')
    })
  }

  function resize({ width, height }: Size) {
    size = { width: Math.max(1, Math.round(width)), height: Math.max(1, Math.round(height)) }
    session.tell('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: sharpness, mobile: false })
  }

  /** Whether it believes to have the keyboard. As long as it does, it never rests. */
  const focus = (enabled: boolean) => session.tell('Emulation.setFocusEmulationEnabled', { enabled })

  async function takePicture({ format, quality, maxWidth }: Parameters<WebView['picture']>[0]) {
    await awake.wake()
    const { width, height } = size
    const { cssVisualViewport: shown } = await session.send('Page.getLayoutMetrics')
    const { data } = await session.send('Page.captureScreenshot', {
      format,
      ...(quality === undefined ? {} : { quality }),
      clip: { x: shown.pageX, y: shown.pageY, width, height, scale: Math.min(1, maxWidth / width) / sharpness },
    })
    return Buffer.from(data, 'base64')
  }

  const view: WebView = {
    partition,
    get url() {
      return frames.main.url
    },
    get title() {
      return state.title
    },
    get loading() {
      return state.loading
    },
    get canGoBack() {
      return state.back
    },
    get canGoForward() {
      return state.forward
    },
    get closed() {
      return session.ended
    },
    load: progress.load,
    reload: () => void progress.reload(),
    stop: progress.stop,
    go: (steps) => void progress.go(steps).catch(() => {}),
    forgetHistory() {
      const forgotten = session.send('Page.resetNavigationHistory')
      forgotten.then(progress.readHistory).catch(() => {})
    },
    resize,
    stayAwake() {
      const rest = awake.hold()
      void awake.wake()
      return rest
    },
    call,
    type: async (text) => void (await inTime(session.send('Input.insertText', { text }), patience)),
    async pressEnter() {
      const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13 }
      const press = session.send('Input.dispatchKeyEvent', { type: 'keyDown', text: '\r', ...enter })
      session.tell('Input.dispatchKeyEvent', { type: 'keyUp', ...enter })
      await inTime(press, patience)
    },
    picture(options) {
      const rest = awake.hold()
      return inTime(takePicture(options), patience).finally(rest)
    },
    developerTools: tools,
    close: () => root.tell('Target.closeTarget', { targetId }),
    intercept(hear) {
      interceptors.add(hear)
      return () => void interceptors.delete(hear)
    },
    onChange: progress.onChange,
    onNavigationStart: progress.onNavigationStart,
    onNavigated: progress.onNavigated,
    onFailed: progress.onFailed,
    onConsole,
    onDialog,
    onFileChooser,
    onColourChooser: colours.on,
    onRefused: refused.on,
    onDownload: downloads.on,
    onCrashed: crashed.on,
    onClosed: closed.on,
  }

  /** By our own world in its documents. */
  const told = {
    cursor: cursors.tell,
    title: progress.rename,
    copied: copy,
    refused: refused.tell,
    outside: (document: Parameters<WebRules['mayLoad']>[1]) => void page.rules.mayLoad(view, document),
  }

  const page: ForeignPage = {
    view,
    ready,
    frames,
    rules: needs.rules,
    opensOutside: false,
    get repeats() {
      return repeats
    },
    downloads,
    size: () => size,
    attachTools: tools.attached,
    async clearStorage() {
      await session.send('Storage.clearDataForOrigin', { origin: '*', storageTypes: 'all' })
      await session.send('Network.clearBrowserCache')
    },
    watch(see) {
      const offs = [pictures.on((picture) => see({ picture })), cursors.on((cursor) => see({ cursor })), awake.hold()]
      let watched = true
      isSeen = true
      const woken = awake.wake().then(() => {
        if (waking === woken) waking = null
        if (watched) screencast.start()
      })
      waking = woken
      return () => {
        if (!watched) return
        watched = isSeen = false
        for (const off of offs) off()
        screencast.stop()
        focus(false)
      }
    },
    input(given) {
      if (given.kind !== 'focus') needs.touched()
      if (given.kind === 'key' || (given.kind === 'pointer' && given.type !== 'move')) pressed = clock.elapsed()
      const at = 'x' in given ? input.place(given) : null
      // All of them hear it, whoever takes it.
      const taken = [...interceptors].map((hear) => hear(given, at)).some(Boolean)
      if (taken) return
      const send = () => {
        if (given.kind === 'focus') focus(given.focused && isSeen)
        else {
          screencast.hurry()
          input.send(given)
        }
      }
      // A page that rests doesn't hear.
      if (waking) void waking.then(send)
      else send()
    },
  }
  return page
}
