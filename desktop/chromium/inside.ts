/**
 * What the parts of this shell have of the running browser. `browser/` provides it; dialogs, menus and services are
 * built on it and see neither the pipe nor each other.
 */
import type { Clock } from '#core/clock.ts'
import type { Listen } from '#core/signal.ts'
import type { Page, Rectangle, ShellWindow } from '#desktop/shell.ts'

/**
 * A key that the page left and that the shell acts on: a zoom role, 'quit', 'app.settings' (the item of that id), or
 * 'menu' (Alt alone or F10: the layer of the application menu).
 */
export type ShellKey = 'zoom_in' | 'zoom_out' | 'reset_zoom' | 'quit' | 'app.settings' | 'menu'

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'

/** One line for the log. Never holds what a page or person wrote. */
export type ShellLog = (line: string) => void

export interface Inside {
  readonly clock: Clock
  readonly log: ShellLog
  /**
   * Runs when the browser is there and before the host hears 'ready', for what must be known by then (displays) and for
   * listeners in the extension. Before that, `extension` and `openOwn` reject.
   */
  atStart(run: () => Promise<void> | void): void
  /** Says once in the log that this system lacks something, and answers 'unsupported'. */
  unsupported(what: string): 'unsupported'
  /**
   * Calls a function, given as source text, in the helper extension, where the browser's own interfaces are
   * (`chrome.system.display`, `chrome.notifications`, `chrome.windows`, `chrome.tabs`). It may answer a promise.
   * Listeners that it adds there live as long as the browser and report by `say(event, ...values)`.
   */
  extension(source: string, ...values: unknown[]): Promise<unknown>
  /** What the extension's listeners report, by the name they give it. */
  readonly onExtension: Listen<[event: string, ...values: unknown[]]>
  /** A key for the application menu. Whoever hears it runs the item, if the menu has one that is enabled. */
  readonly onShellKey: Listen<[window: ShellWindow, key: ShellKey]>
  /** Does in the focused field of a page what the keys for it do. */
  edit(page: Page, command: EditCommand): Promise<void>
  /** Opens a small window of the shell's own. The host never sees it. */
  openOwn(options: OwnWindowOptions): Promise<OwnWindow>
  /** A script world in a page that shares its elements but none of its code, for layers that the shell draws there. */
  apart(page: Page): Apart
}

export interface OwnWindowOptions {
  /** A document of `dist/host/shell/`, such as 'message.html'. */
  document: string
  title: string
  bounds: Rectangle
  background: string
  /** Stands above this window. */
  over: ShellWindow | null
}

/**
 * The document finds the other end in the global `shellWindow`:
 * `{ send(message: unknown): void; listen(hear: (message: unknown) => void): () => void }`.
 * It may load scripts, styles, fonts and pictures from `dist/host/shell/`, beside itself, and nothing else.
 * Messages are JSON values. What the document sends before anybody listens is kept for the first listener. */
export interface OwnWindow {
  send(message: unknown): void
  readonly onMessage: Listen<[message: unknown]>
  setBounds(bounds: Partial<Rectangle>): Promise<void>
  focus(): Promise<void>
  /** The person closed it; it is gone already. */
  readonly onClosed: Listen
  close(): Promise<void>
}

export interface Apart {
  /** The function gets `say(message)` as its first argument, then the values. */
  call(source: string, ...values: unknown[]): Promise<unknown>
  readonly onMessage: Listen<[message: unknown]>
}
