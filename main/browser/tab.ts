/** One tab of a side browser: the page, if it has one now, and what is known of it beside that. */
import type { BrowserQuestion, BrowserState, ConsoleEntry } from '#core/records/browser.ts'
import type { WebView } from '#desktop/shell.ts'
import type { Giving } from './downloads.ts'

export type TabProblem = 'invalid' | 'blocked' | 'unreachable'

export interface Question {
  readonly shown: BrowserQuestion
  answer(accept: boolean, text?: string): void
}

export interface Tab {
  readonly id: string
  /** Opened by the agent or by a page, which is the tab named here. */
  readonly opened: { from: string | null } | null
  view: WebView | null
  /** Until its page is there; null when there can be none. */
  opening: Promise<WebView | null> | null
  problem: TabProblem | null
  errorCode: number | null
  errorDescription: string | null
  /** What the page has asked for last, and didn't get. */
  permissionDenied: NonNullable<BrowserState['permissionDenied']> | null
  /** Where it is on its way to. */
  pendingUrl: string | null
  lastUrl: string | null
  console: ConsoleEntry[]
  /** The last line of the page before this one. */
  lastOfOld: ConsoleEntry | null
  /** The person's last press or key in it. */
  touched: number
  /** The one that has opened the last window for choosing files. */
  chose: number
  /** They have written something into the page that it shows. */
  typed: boolean
  /** It goes where the person sent it, and the agent's rules say nothing about that. */
  personal: boolean
  /** What it asks of the person, the oldest first. */
  questions: Question[]
  /** How many dialogs it has opened since they have done something in it. */
  dialogs: number
  /** They want to hear no more of its questions. Holds until somebody takes the tab elsewhere. */
  silent: boolean
  /** Shared with the pages that it opens. */
  giving: Giving
}

export const createTab = (id: string, opened: Tab['opened'] = null): Tab => ({
  id,
  opened,
  view: null,
  opening: null,
  problem: null,
  errorCode: null,
  errorDescription: null,
  permissionDenied: null,
  pendingUrl: null,
  lastUrl: null,
  console: [],
  lastOfOld: null,
  touched: Number.NEGATIVE_INFINITY,
  chose: Number.NaN,
  typed: false,
  personal: false,
  questions: [],
  dialogs: 0,
  silent: false,
  giving: { untouched: 0, allowed: null, refused: false, waiting: [] },
})

export function forgetProblem(tab: Tab) {
  tab.problem = tab.errorCode = tab.errorDescription = tab.permissionDenied = null
}
