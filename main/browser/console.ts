/** What the pages of the side browser have said, for the pane that shows it. */
import type { Clock } from '#core/clock.ts'
import type { ConsoleEntry, ConsoleList } from '#core/records/browser.ts'
import type { Off } from '#core/signal.ts'
import { cleanText } from './addresses.ts'
import type { Tab } from './tab.ts'

const mostEntries = 200
/** A page can log faster than anybody reads. */
const sendEvery = 50

/** Its line breaks stay. */
export const cleanMessage = (text: string) =>
  text
    .replace(/[\0-\x09\x0b-\x1f\x7f-\x9f\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, ' ')
    .trim()
    .slice(0, 2000)

/** What was said since the last page began to come. */
const newestOf = ({ console: entries, lastOfOld }: Tab) =>
  lastOfOld ? entries.slice(entries.indexOf(lastOfOld) + 1) : entries

/** What has gone wrong in the page that is there, and what it couldn't load: each once, the first ones first. */
export function troublesOf(tab: Tab, most: number): string[] {
  const lines = newestOf(tab)
    .filter(({ level }) => level === 'error')
    .map(({ message, source, line }) => {
      const at = source && `${source}${line > 0 ? `:${line}` : ''}`
      return [message.slice(0, 300), at && `(${at})`].filter(Boolean).join(' ')
    })
  return [...new Set(lines)].slice(0, most)
}

export interface ConsoleNeeds {
  clock: Clock
  uuid(): string
  /** Sends a list to the page, if it is of the tab that is in front. */
  send(list: ConsoleList): void
}

export type TabConsole = ReturnType<typeof createConsole>

export function createConsole({ clock, uuid, send }: ConsoleNeeds) {
  const waiting = new Map<Tab, Off>()

  const list = (tab: Tab): ConsoleList => ({ tabId: tab.id, entries: [...tab.console] })

  return {
    list,
    addConsoleEntry(
      tab: Tab,
      line: Pick<ConsoleEntry, 'kind' | 'level'> & { message: string; source: string; line: number },
    ) {
      const message = cleanMessage(line.message)
      if (!message) return
      const source = cleanText(line.source, 512)
      const at = Math.max(0, Math.round(line.line))
      tab.console.push({ ...line, id: uuid(), message, source, line: at, timestamp: clock.now() })
      if (tab.console.length > mostEntries) tab.console.shift()
      if (waiting.has(tab)) return
      const off = clock.after(sendEvery, () => {
        waiting.delete(tab)
        send(list(tab))
      })
      waiting.set(tab, off)
    },
    /** Another page is there now. */
    dropOld(tab: Tab) {
      if (!tab.lastOfOld) return
      tab.console = newestOf(tab)
      tab.lastOfOld = null
      send(list(tab))
    },
    clear(tab: Tab): ConsoleList {
      tab.console = []
      send(list(tab))
      return list(tab)
    },
  }
}
