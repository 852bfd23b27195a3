/** What went wrong in a page, for the person and for the agent. */
import type { ConsoleEntry } from '#core/records/browser.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

const errorWords: Readonly<Record<number, TextKey>> = {
  [-7]: 'browser.error_timed_out',
  [-100]: 'browser.error_connection_reset',
  [-101]: 'browser.error_connection_reset',
  [-102]: 'browser.error_connection_refused',
  [-105]: 'browser.error_name_not_resolved',
  [-106]: 'browser.error_internet_disconnected',
  [-107]: 'browser.error_certificate',
  [-113]: 'browser.error_certificate',
  [-118]: 'browser.error_timed_out',
}

/** `code`: the browser's own number for a page that couldn't be loaded. */
export function browserErrorWordKey(code: number | null | undefined): TextKey {
  if (code == null) return 'browser.problem_unreachable'
  if (code <= -200 && code >= -299) return 'browser.error_certificate'
  return errorWords[code] ?? 'browser.problem_unreachable'
}

/** What moves or hides the text around it, in a page's own words. */
const disturbs = /[\0-\x09\x0b-\x1f\x7f-\x9f\u200e\u200f\u202a-\u202e\u2066-\u2069]/g

export function consoleErrorsMessage(entries: readonly ConsoleEntry[], url: string | null): string | null {
  const errors = entries.filter(({ level }) => level === 'error')
  if (errors.length === 0) return null
  const lines = errors.map(({ kind, message, source, line }) => {
    const place = source && ` (${source}${line > 0 ? `:${line}` : ''})`
    return `[${kind}] ${message}${place}`
  })
  const body = lines.join('\n').replace(disturbs, ' ')
  const longest = Math.max(0, ...(body.match(/`+/g) ?? []).map(({ length }) => length))
  const fence = '`'.repeat(Math.max(3, longest + 1))
  const from = url?.replace(/[\0-\x1f\x7f-\x9f]/g, ' ').trim()
  return `Browser console errors${from ? ` from ${from}` : ''}:\n${fence}text\n${body}\n${fence}`
}
