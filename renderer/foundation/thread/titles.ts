/** How a conversation is called that has no name worth showing, and which of its entries are not for people. */
import { humanizeWords } from '#renderer/foundation/texts/names.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { isRecord } from '#core/records/open.ts'
import { withoutTurnMeta } from './entries.ts'
import { byOutline, EntryList } from './entryList.ts'
import { remembered } from './identity.ts'
import { failureSummaryLine } from './receiptsFailure.ts'
import { firstOf } from './receiptsText.ts'
import { isErrorFlagged } from './tools.ts'
import type { ThreadAgent, ThreadEntry, ThreadState } from './types.ts'

/** What Engines call a conversation before it has a name. */
export const PLACEHOLDER_TITLES = ['new vlc thread', 'untitled vlc run', 'new thread', 'cloud runtime thread']

const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()

export const isPlaceholderTitle = (text: string | null | undefined): boolean =>
  ['', ...PLACEHOLDER_TITLES].includes(oneLine(text ?? '').toLowerCase())

export const cleanThreadTitle = (text: string | null | undefined): string | null =>
  isPlaceholderTitle(text) ? null : oneLine(text!)

const longest = 60

/** The marks with which Markdown begins a line. */
const leadingMarks = /^(?:\s*(?:```\w*|#{1,6}\s|>\s?|[-*+]\s|\d+[.)]\s))+/

/** The first line that says something, short enough for a list. */
export function threadTitle(text: string | null | undefined): string | null {
  const lines = withoutTurnMeta(text ?? '').split(/\r?\n/)
  const line = lines.map((line) => oneLine(line.replace(leadingMarks, ''))).find((line) => !/^`*$/.test(line))
  if (!line) return null
  const start = firstOf(line, longest)
  if (start === line) return line
  const words = start.slice(0, Math.max(0, start.lastIndexOf(' ')))
  return `${([...words].length > longest / 2 ? words : start).replace(/[\s,.;:–—-]+$/, '')}…`
}

/** A message in which a program told the agent where the person is; they wrote nothing of it. */
export const isContextMessage = (text: string | null | undefined): boolean =>
  /^\s*\{"type":"current_[a-z_]+"/.test(text ?? '')

export function firstMessageTitle({ entries }: ThreadState): string | null {
  for (const entry of entries.all) {
    const title = entry.kind === 'person' && !isContextMessage(entry.text) ? threadTitle(entry.text) : null
    if (title) return title
  }
  return null
}

/** `listing` is the conversation's line in the list of all. */
export function threadDisplayTitle(
  state: ThreadState | null | undefined,
  listing: { title?: string | null; preview?: string | null } | null | undefined,
): string {
  const preview = isPlaceholderTitle(listing?.preview) ? null : listing?.preview
  return (
    cleanThreadTitle(state?.title) ??
    cleanThreadTitle(listing?.title) ??
    (state ? firstMessageTitle(state) : null) ??
    threadTitle(preview) ??
    translate('conversation.untitled')
  )
}

/** An agent that has nothing but a name made for programs gets a title made of it. */
export const withAgentTitle = remembered((agent: ThreadAgent): ThreadAgent => {
  const { title, dispatch, name } = agent
  const isNamedOnly = !title && !dispatch?.title && /^[a-z0-9]+(?:[_-][a-z0-9]+)*$/.test(name ?? '')
  return isNamedOnly ? { ...agent, title: humanizeWords(name!) } : agent
})

const withAgentTitles = remembered((agents: ThreadState['agents']): ThreadState['agents'] => {
  const titled = new Map([...agents].map(([key, agent]) => [key, withAgentTitle(agent)]))
  return [...titled].some(([key, agent]) => agent !== agents.get(key)) ? titled : agents
})

const isForPeople = (entry: ThreadEntry) => entry.kind !== 'person' || !isContextMessage(entry.text)
/** Of what is left for people; null when that is everything. It lasts while words stream, like the whole list's. */
const outlineForPeople = byOutline((entries) => (entries.every(isForPeople) ? null : {}))

/** The state as people should see it: every agent with a title, and only what people wrote. */
export const viewableThreadState = remembered((state: ThreadState): ThreadState => {
  const agents = withAgentTitles(state.agents)
  const outline = outlineForPeople(state.entries)
  const entries = outline ? new EntryList(state.entries.all.filter(isForPeople), outline) : state.entries
  return agents === state.agents && entries === state.entries ? state : { ...state, agents, entries }
})

/** How the Engine says that it refused a call. */
const REFUSAL_PATTERNS = [
  /^BLOCKED:/,
  /^Path escapes workspace:/i,
  /^Failed to authorize tool execution:/,
  /^Failed to locate tool:/,
  /^Failed to resolve path '/,
  /^Failed to validate input:/,
  /^Invalid input for tool '/,
  /^Tool '[^']*' (?:denied by user\b|was denied: |is not available\b|is missing required field )/,
  /\bis not available in Plan mode\b/,
]

const hasFailed = (item: EngineItem) => item.status === 'failed' || isErrorFlagged(item)

/** The call never ran. One that ran and failed isn't meant. */
export function isToolRefused(item: EngineItem): boolean {
  const { executed, blocked, exit_code, execpolicy } = item.metadata ?? {}
  if (executed === false || blocked === true) return true
  if (!hasFailed(item) || typeof exit_code === 'number') return false
  if (isRecord(execpolicy) && execpolicy.decision === 'deny') return true
  const line = failureSummaryLine(item)
  return REFUSAL_PATTERNS.some((refusal) => refusal.test(line))
}

/** A rule of safety stopped it. */
export const isBlockedCommand = (item: EngineItem): boolean =>
  hasFailed(item) && failureSummaryLine(item).startsWith('BLOCKED:')
