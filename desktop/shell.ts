/**
 * The desktop shell: everything that the host needs from a desktop and that a plain process doesn't have. The host
 * knows this file and nothing below it. `chromium/` is the real one, `fake/` the one for tests.
 *
 * - Every page of the application is `app://ridavuz/…`. What the browser calls it is the shell's own matter.
 * - What a system doesn't offer answers 'unsupported'; the shell logs that once and the host goes on without it.
 * - Expected failures are answers, not exceptions.
 * - What can be asked at any moment (bounds, focus, displays) is kept up to date here and read without waiting.
 */
import type { ViewInput } from '#core/bridge/viewApi.ts'
import type { Listen, Off, Refusable } from '#core/signal.ts'

export type Unsupported = 'unsupported'

export interface Shell {
  readonly app: AppLife
  readonly windows: Windows
  readonly scheme: AppScheme
  readonly bridge: Bridge
  readonly network: PageNetwork
  readonly permissions: Permissions
  readonly dialogs: Dialogs
  readonly menus: Menus
  readonly tray: Tray
  readonly notifications: Notifications
  readonly shortcuts: GlobalShortcuts
  readonly clipboard: Clipboard
  readonly power: Power
  readonly displays: Displays
  readonly outside: Outside
  readonly secrets: Secrets
  readonly views: WebViews
}

// Life of the application -------------------------------------------------------------------------------------------

export interface AppLife {
  /** Where the application keeps its own files. The browser's lie in a folder of their own inside it. */
  readonly dataFolder: string
  readonly versions: { readonly shell: string; readonly web: string; readonly script: string }
  /** The person's languages, as BCP 47 tags, the preferred one first. */
  readonly languages: readonly string[]
  /** Whether the system prefers dark; on a system that only tells pages, 'unsupported' until the very first window. */
  readonly dark: boolean | Unsupported
  readonly onDarkChange: Listen<[dark: boolean]>
  /** Whether a screen reader runs. */
  readonly assistiveTech: boolean | Unsupported
  readonly onAssistiveTechChange: Listen<[on: boolean]>
  /** Where dumps of crashed processes are kept; they are never sent anywhere. */
  readonly crashDumps: string | null
  /** Where the pages' local storage lies on disk, and the origin it is stored under, for who reads it without a page. */
  readonly pageStorage: { readonly folder: string; readonly origin: string }

  /**
   * Takes the one place that `dataFolder` has. Outside Windows the holder is written there as the link
   * `SingletonLock` ("host-pid"), with `SingletonSocket` beside it: a Unix socket that answers while the holder lives.
   * When it is taken, this process's arguments have been handed to the holder.
   */
  claimSingleInstance(): Promise<'granted' | 'refused'>
  readonly onSecondInstance: Listen<[start: { arguments: string[]; folder: string }]>
  /** A `ridavuz:` link that the system hands over by other means than the command line. */
  readonly onOpenUrl: Listen<[url: string]>
  /** Asks the system to send `ridavuz:` links here. */
  registerLinks(): Promise<boolean | Unsupported>

  /** Brings the shell up; until it has answered 'ready' there are no windows, dialogs or displays. */
  start(switches?: StartSwitches): Promise<StartOutcome>
  readonly ready: boolean
  /** Nothing is left: the shell's processes ended without being asked to. */
  readonly onGone: Listen<[why: GoneReason]>
  /** A helper process (not a page) was lost. */
  readonly onHelperLost: Listen<[loss: { name: string; reason: string; exitCode: number | null }]>
  /** The computer slept and works again. */
  readonly onWake: Listen<[wake: { asleepMs: number }]>

  /** The person came back to an application that may have no window: the dock icon, a second start. */
  readonly onActivate: Listen
  readonly onAllWindowsClosed: Listen
  /** Somebody (menu, keys, the system, `quit`) wants the application to end. */
  readonly onQuitRequest: Listen<[request: Refusable]>
  /** It ends now; the last moment for what must happen at once. */
  readonly onWillQuit: Listen
  /** Asks `onQuitRequest`, and if nobody refuses, closes everything and ends the process with code 0. */
  quit(): void
  /** Closes everything without asking, waits until no process of the shell is left, and ends with `code`. */
  exit(code: number): Promise<void>
  /** Starts the application anew once this process has ended. Asked again, it keeps what isn't named anew. */
  relaunch(options?: Relaunch): void
}

export interface Relaunch {
  arguments?: string[]
  executable?: string
  wayBack?: WayBack
}

/**
 * For an `executable` that is new and may not work. `old` is the one before it, which the new one removes once it has
 * shown a window. If it ends sooner, or needs longer than `limitMs`, it is ended, and `old` takes its place and is started.
 */
export interface WayBack {
  old: string
  limitMs: number
}

export interface StartSwitches {
  disabledFeatures?: string[]
  reducedMotion?: boolean
  hardwareAcceleration?: boolean
}

export type StartOutcome =
  /** `debugAddress`: where test tools can attach, when the shell was made to let them. */
  | { kind: 'ready'; debugAddress?: string }
  | {
      kind: 'failed'
      reason:
        | 'no_browser'
        | 'no_display'
        | 'profile_in_use'
        | 'sandbox_blocked'
        | 'disk_full'
        | 'read_only'
        | 'not_writable'
        | 'refused_control'
        | 'died'
      /** For the log and the terminal, in English, with the way out where there is one. */
      message: string
    }

export type GoneReason = 'crashed' | 'display_gone' | 'closed_from_outside'

// Windows -----------------------------------------------------------------------------------------------------------

export interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

export interface WindowOptions {
  /** `app://ridavuz/…`, with its hash. */
  url: string
  title: string
  bounds: Rectangle
  maximized?: boolean
  minimumSize?: { width: number; height: number }
  /** Shown until the page paints. */
  background: string
  zoom?: number
  /** Takes the keyboard when it appears (unless false). */
  focus?: boolean
  /** 'panel' floats above other windows, without a task bar entry, where the system can. */
  kind?: 'ordinary' | 'panel'
  /** Called with the new window before any code of its page runs: who must know it by then enters it here. */
  prepare?(window: ShellWindow): void
}

export interface Windows {
  /** Opens a window; windows asked for at the same time open one after the other. */
  open(options: WindowOptions): Promise<ShellWindow>
  /** Open windows of the host in the order in which they were opened. The shell's own dialogs never count. */
  all(): ShellWindow[]
  readonly focused: ShellWindow | null
  /** Shows at the icon of each window how much of something is done, from 0 to 1; null: nothing is under way. */
  setProgress(part: number | null): void | Unsupported
  readonly onOpened: Listen<[window: ShellWindow]>
  /** A person wants to close a window. Heard here first, then by the window's own `onClose`. */
  readonly onClose: Listen<[window: ShellWindow, request: Refusable]>
}

export interface ShellWindow {
  readonly id: number
  readonly page: Page
  /** Where it stands when it is neither maximised nor minimised. */
  readonly normalBounds: Rectangle
  readonly maximized: boolean
  readonly minimized: boolean
  readonly focused: boolean
  readonly visible: boolean
  readonly closed: boolean
  setTitle(title: string): void
  setBounds(bounds: Partial<Rectangle>): Promise<void>
  show(options?: { focus?: boolean }): Promise<void>
  /** Takes it from the screen while its page lives on. The page isn't told. */
  hide(): Promise<void | Unsupported>
  focus(): Promise<void>
  /** Gives the keys back to the window, of whatever program, from which a panel has just taken them, where the system can. */
  returnFocus(): Promise<void>
  minimize(): Promise<void>
  maximize(): Promise<void>
  /** Back from minimised or maximised. */
  restore(): Promise<void>
  /** Asks as if the person had pressed the close button. */
  close(): void
  /** Closes without asking anybody, a hung page too. */
  destroy(): Promise<void>
  /** The page painted, or its time for that (2 s) was up: a covered window paints nothing. */
  readonly onPainted: Listen
  readonly onBounds: Listen
  /** Minimised, restored, maximised, shown or hidden. */
  readonly onState: Listen
  readonly onFocus: Listen<[focused: boolean]>
  readonly onClose: Listen<[request: Refusable]>
  readonly onClosed: Listen
}

// Pages -------------------------------------------------------------------------------------------------------------

export interface Frame {
  /** Never used twice while the application runs, and not known to the page. */
  readonly id: string
  /** Another one for every document that the frame shows. */
  readonly document: string
  readonly parent: Frame | null
  readonly name: string
  readonly url: string
  readonly detached: boolean
}

export interface Page {
  readonly id: number
  readonly window: ShellWindow | null
  readonly url: string
  /** The main frame is loading its document. */
  readonly loading: boolean
  /** Its process crashed or was killed; `reload` brings it back. */
  readonly crashed: boolean
  readonly closed: boolean
  readonly mainFrame: Frame
  /** All frames, the main one first. */
  frames(): Frame[]
  load(url: string): Promise<void>
  reload(): Promise<void>
  /**
   * Pushes values to the page over the bridge, in order. A page that isn't there hears nothing. The last one can be bytes; all
   * others are JSON.
   */
  push(channel: string, ...values: unknown[]): void
  /** Completes when the page has heard most of what was pushed. Who pushes without end waits for that, or memory fills. */
  room(): Promise<void>
  /**
   * Calls a function, given as its source text, in the page's own world or in one that the page can't see.
   * Outside text travels as an argument, never inside the source.
   */
  call(source: string, values?: unknown[], world?: 'page' | 'apart'): Promise<unknown>
  /** Whether the person pressed a key or button in this page during the last 5 s, by trusted events alone. */
  hasGesture(): Promise<boolean>
  readonly zoom: number
  setZoom(factor: number): Promise<void>
  readonly onZoom: Listen<[factor: number]>
  /** What the page shows now, as PNG. */
  picture(): Promise<Uint8Array>
  /** Ends the page's process, hung or not. */
  crash(): Promise<void>
  openDeveloperTools(): Promise<void>
  readonly onNavigationStart: Listen<[navigation: { frame: Frame; url: string; main: boolean; sameDocument: boolean }]>
  /** The main document and all it needs has loaded. */
  readonly onLoaded: Listen
  readonly onCrashed: Listen<[loss: { reason: string; exitCode: number | null }]>
  /** The page answers nothing for a while; then it answers again. */
  readonly onHung: Listen
  readonly onAnswering: Listen
  readonly onConsole: Listen<
    [line: { level: 'debug' | 'info' | 'warning' | 'error'; text: string; source: string; line: number }]
  >
  readonly onContextMenu: Listen<[at: { x: number; y: number; editable: boolean; selection: string }]>
  readonly onClosed: Listen
}

// The private scheme, the bridge, the network -------------------------------------------------------------------------

export interface PageRequest {
  url: string
  method: string
  headers: Record<string, string>
  body: Uint8Array | null
  /** What asked, or null when it was a worker that outlives its page. */
  page: Page | null
  frame: Frame | null
}

export interface PageAnswer {
  status: number
  headers?: Record<string, string>
  body?: Uint8Array | string
}

export interface AppScheme {
  /** Answers every request to `app://ridavuz/…`. Without it all are 404. */
  serve(answer: (request: PageRequest) => Promise<PageAnswer> | PageAnswer): void
}

/** Who calls over the bridge: worked out by the host, never said by the page. Only main frames can call. */
export interface Caller {
  page: Page
  frame: Frame
  url: string
}

export interface Bridge {
  /** Answers calls on a channel; an error rejects the page's promise with exactly its message. */
  handle(channel: string, answer: (caller: Caller, ...values: unknown[]) => unknown): Off
  /** Hears one-way messages on a channel. */
  listen(channel: string, hear: (caller: Caller, ...values: unknown[]) => void): Off
}

export interface PageNetwork {
  /**
   * Judges every http, https, ws and wss request of pages and frames, redirects included. The browser never sends one:
   * it is refused, or answered with what the host gives. Without a rule all are refused.
   */
  filter(rule: (request: PageRequest & { kind: string }) => Promise<PageAnswer | 'refuse'> | PageAnswer | 'refuse'): Off
  /** A page tried to leave, to open a window, or to download; it was stopped. */
  readonly onRefused: Listen<[refusal: { page: Page; what: 'navigation' | 'window' | 'download'; url: string }]>
}

export interface Permissions {
  /**
   * Pages have none of the system's devices. Whenever an application page wants to record, the rule is asked; without one
   * nobody may.
   */
  judgeRecording(rule: (page: Page, wish: { audio: boolean; video: boolean }) => boolean): void
  /** Takes the microphone from all pages. Each can ask again. */
  endRecording(): Promise<void>
}

// What the person is asked --------------------------------------------------------------------------------------------

export interface MessageBox {
  kind: 'info' | 'question' | 'warning' | 'error'
  title?: string
  message: string
  detail?: string
  buttons: string[]
  /** The button that Enter presses. */
  default?: number
  /** The answer when the box is closed or Escape pressed. */
  cancel?: number
  /** Closes the box with the answer of `cancel`. */
  signal?: AbortSignal
}

export interface FileKind {
  name: string
  /** Without the dot; '*' means all. */
  extensions: string[]
}

export interface Dialogs {
  /** On a window (which then waits), or on none. Answers the button's index. */
  message(on: ShellWindow | null, box: MessageBox): Promise<number>
  chooseFolder(
    on: ShellWindow | null,
    options?: { title?: string; start?: string; create?: boolean },
  ): Promise<string | null>
  chooseFile(
    on: ShellWindow | null,
    options?: { title?: string; start?: string; hidden?: boolean; kinds?: FileKind[] },
  ): Promise<string | null>
  /** One or more of one folder; none when it is closed. */
  chooseFiles(on: ShellWindow | null): Promise<string[]>
  /** Asks before an existing file is named. */
  save(
    on: ShellWindow | null,
    options: { title?: string; name: string; start?: string; kinds?: FileKind[] },
  ): Promise<string | null>
}

// Menus, tray, notifications, shortcuts -----------------------------------------------------------------------------------

export type MenuRole =
  | 'about'
  | 'services'
  | 'hide'
  | 'hide_others'
  | 'show_all'
  | 'quit'
  | 'close'
  | 'minimize'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'select_all'
  | 'reload'
  | 'force_reload'
  | 'developer_tools'
  | 'reset_zoom'
  | 'zoom_in'
  | 'zoom_out'
  | 'full_screen'
  | 'edit_menu'
  | 'window_menu'

export type MenuItem =
  | { kind: 'separator' }
  | {
      kind?: 'item'
      id?: string
      /** Taken from the role when absent. */
      label?: string
      role?: MenuRole
      /** "CmdOrCtrl+Shift+N". In application windows it is a label: the page runs its own keys. */
      accelerator?: string
      enabled?: boolean
      visible?: boolean
      checked?: boolean
      items?: MenuItem[]
      run?(window: ShellWindow | null): void
    }

export interface Menus {
  /** The whole menu, set anew on each change. */
  setApplication(items: MenuItem[]): void
  /** Opens the application menu over a window, as Alt and F10 do. */
  openApplication(window: ShellWindow): void
  /** A menu at a point of the window's page. */
  popup(window: ShellWindow, items: MenuItem[], at: { x: number; y: number }): void
}

export interface TrayIcon {
  update(icon: { tooltip?: string; menu?: MenuItem[] }): void
  remove(): void
}

export interface Tray {
  show(icon: { picture: string; tooltip: string; menu: MenuItem[]; click?(): void }): TrayIcon | Unsupported
}

export interface Notice {
  readonly onClick: Listen
  readonly onClosed: Listen
  readonly onFailed: Listen<[reason: string]>
  close(): void
}

export interface Notifications {
  readonly supported: boolean
  show(notice: { title: string; body: string; silent?: boolean }): Notice
  /** The number at the application's icon; 0 removes it. */
  setBadge(count: number): void | Unsupported
}

export interface GlobalShortcuts {
  /** 'taken' when another program holds it, 'invalid' when it names no keys. */
  register(accelerator: string, run: () => void): Promise<'registered' | 'taken' | 'invalid' | Unsupported>
  unregister(accelerator: string): void
  unregisterAll(): void
  /**
   * Keeps what the person types from now on for a window that is on its way, where the system can. Once the answer is called,
   * it goes to the next window that has the keyboard. Meanwhile no other program hears a key, so it ends by itself after ten
   * seconds.
   */
  keepTyped(): () => void
}

// The system -----------------------------------------------------------------------------------------------------------

export interface Clipboard {
  writeText(text: string): Promise<void>
  readText(): Promise<string>
}

export interface Power {
  readonly onBattery: boolean | Unsupported
  readonly onBatteryChange: Listen<[onBattery: boolean]>
  /** Keeps the system from suspending the application until the answer is called. */
  preventSuspension(reason: string): Off | Unsupported
}

export interface Display {
  id: string
  bounds: Rectangle
  /** Without task bars and docks. */
  workArea: Rectangle
  scale: number
  primary: boolean
}

export interface Displays {
  all(): Display[]
  nearest(point: { x: number; y: number }): Display
  readonly onChange: Listen
}

export interface Outside {
  /** Hands an address to the system's own program for it. Which addresses may leave is the host's decision. */
  openUrl(url: string): Promise<boolean>
  /** Opens a file or folder with the system's program for it; answers an error text, or null. */
  openPath(path: string): Promise<string | null>
  /** Shows a file selected in its folder. */
  showFile(path: string): Promise<boolean>
  /** The folder in which the person looks for what they have downloaded. */
  downloads(): Promise<string>
}

export interface Secrets {
  /** Whether there is a store bound to the person's account that survives a restart. */
  available(): Promise<boolean>
  /** 'keychain', 'secret_service', 'credential_manager' …; 'none' when unavailable. */
  readonly backend: string
  encrypt(text: string): Promise<Uint8Array | 'unavailable'>
  decrypt(data: Uint8Array): Promise<string | 'unavailable' | 'unreadable'>
}

// Web pages of others ----------------------------------------------------------------------------------------------------

export interface Size {
  width: number
  height: number
}

/**
 * Foreign pages run in browsers of their own, one for each partition: it starts with the first page and ends with the
 * last. They share nothing with the application's pages, which see them as pictures (`ridavuzView`).
 */
export interface WebViews {
  /** Opens an empty page with the storage, cookies and log-ins of a partition. */
  open(options: { partition: string; size: Size; rules: WebRules }): Promise<WebView | Unsupported>
  /** From now on the window's page has pictures of this one, and what the person does there goes to it. */
  show(window: ShellWindow, view: WebView | null): void
  /** Partitions that have something stored. */
  partitions(): Promise<string[]>
  /** Removes everything that a partition has stored. Pages stay open. */
  clear(partition: string): Promise<void | Unsupported>
}

export interface WebRules {
  /**
   * Whether a page or one of its frames may load this document, redirects included. Else the old one stays. `resends`: a
   * form's result is asked for anew, and the server would get the form once more.
   */
  mayLoad(view: WebView, document: { url: string; main: boolean; resends?: boolean }): boolean | Promise<boolean>
  /** The page opened another one, which belongs to it. False: it is closed again. */
  opened(view: WebView, from: WebView): boolean
}

export interface WebView {
  readonly partition: string
  /** Of the document that is there; `about:blank` at first. */
  readonly url: string
  readonly title: string
  readonly loading: boolean
  readonly canGoBack: boolean
  readonly canGoForward: boolean
  readonly closed: boolean
  load(url: string): void
  reload(): void
  stop(): void
  /** -1: back, 1: forward. */
  go(steps: -1 | 1): void
  forgetHistory(): void
  resize(size: Size): void
  /** Keeps it at work while nobody sees it. Otherwise such a page rests. */
  stayAwake(): Off
  /** Like `Page.call`, in a world that the page can't see. Rejects when there is no answer in time. */
  call(source: string, values: unknown[], patience: number): Promise<unknown>
  /** Writes at the cursor, over what is selected. */
  type(text: string): Promise<void>
  pressEnter(): Promise<void>
  /** What it shows now. Wider pictures are made smaller. */
  picture(options: { format: 'png' | 'jpeg'; quality?: number; maxWidth: number }): Promise<Uint8Array>
  /** The browser's own tools for this page, in a window of theirs. */
  readonly developerTools: {
    readonly open: boolean
    /** The page stands still at a breakpoint, and answers nothing. */
    readonly holding: boolean
    show(near: ShellWindow): Promise<void>
    close(): void
  }
  close(): void

  /** What the person does there, before the page hears of it. Who answers true keeps it from the page. */
  intercept(hear: (input: ViewInput, at: { x: number; y: number } | null) => boolean): Off
  /** Address, title, loading or history changed, or its tools were opened or closed, or hold it or let it go. */
  readonly onChange: Listen
  /** A new document begins. */
  readonly onNavigationStart: Listen<[url: string]>
  /** It is there, or the address changed within the old one. */
  readonly onNavigated: Listen<[url: string, sameDocument: boolean]>
  /** The number and name that browsers give network errors. */
  readonly onFailed: Listen<[failure: { url: string; code: number; name: string }]>
  readonly onConsole: Page['onConsole']
  /** The page waits for an answer. Nobody hears it: it is dismissed. */
  readonly onDialog: Listen<[dialog: WebDialog]>
  readonly onFileChooser: Listen<[chooser: { multiple: boolean; choose(files: string[]): void }]>
  /** Colours are written as "#rrggbb". */
  readonly onColourChooser: Listen<[chooser: { colour: string; choose(colour: string): void }]>
  /** It asked for something of the person's computer. No page gets any of that. */
  readonly onRefused: Listen<[refusal: WebRefusal]>
  readonly onDownload: Listen<[download: WebDownload]>
  readonly onCrashed: Listen
  readonly onClosed: Listen
}

export interface WebRefusal {
  permission: 'camera' | 'microphone' | 'screen' | 'location' | 'notifications' | 'clipboard' | 'printer'
  /** Of the frame that asked. */
  url: string
}

export interface WebDialog {
  kind: 'alert' | 'confirm' | 'prompt'
  message: string
  /** What the page suggests as the answer. */
  text: string
  answer(accept: boolean, text?: string): void
}

export interface WebDownload {
  readonly url: string
  readonly name: string
  /** Where it goes when it is whole; nothing is written over. Without this it goes nowhere. */
  saveTo(path: string): void
  cancel(): void
  readonly onProgress: Listen<[received: number, total: number | null]>
  readonly onEnded: Listen<[outcome: 'done' | 'failed']>
}
