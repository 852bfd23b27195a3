/**
 * What the parts of this shell have of the running browser. `browser/` provides it; dialogs, menus and services are
 * built on it and see neither the pipe nor each other.
 */
import type { Clock } from '#core/clock.ts'
import type { Listen } from '#core/signal.ts'
import type { Page, Rectangle, ShellWindow } from '#desktop/shell.ts'

export interface ShellLog {
  /** One line for the log. Never holds what a page or person wrote. */
  (line: string): void
}

export interface Inside {
  readonly clock: Clock
  readonly log: ShellLog
  /** Says once in the log that this system lacks something, and answers 'unsupported'. */
  unsupported(what: string): 'unsupported'
  /**
   * Calls a function, given as source text, in the helper extension, where the browser's own interfaces are
   * (`chrome.system.display`, `chrome.notifications`, `chrome.windows`, `chrome.tabs`). It may answer a promise.
   */
  extension(source: string, ...values: unknown[]): Promise<unknown>
  /** What the extension's listeners report, by the name they give it. */
  readonly onExtension: Listen<[event: string, ...values: unknown[]]>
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

/** Messages are JSON values. What the document sends before anybody listens is kept for the first listener. */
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
