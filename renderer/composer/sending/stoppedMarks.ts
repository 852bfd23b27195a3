/** Where the transcript says that a turn was stopped, and which lines of such a turn it leaves out. */
import { formatClockTime } from '#renderer/foundation/texts/formats.ts'
import { localeVersion } from '#renderer/foundation/texts/texts.ts'
import { sameItems } from '#renderer/foundation/thread/identity.ts'
import type { ThreadEntry, ThreadState } from '#renderer/foundation/thread/types.ts'

export interface StoppedMarks {
  /** By the last entry of each stopped turn. `mine`: this person stopped it. */
  stoppedAfter: ReadonlyMap<string, { time: string; mine: boolean }>
  /** What a stopped turn said of its own progress. */
  hidden: ReadonlySet<string>
}

export const turnOfEntry = (entry: ThreadEntry | undefined): string | null =>
  (entry && 'turnId' in entry && entry.turnId) || null

export function timeOfEntry(entry: ThreadEntry | undefined): string | null {
  if (!entry) return null
  if ('at' in entry) return entry.at
  return 'item' in entry ? (entry.item.ended_at ?? entry.item.started_at ?? null) : null
}

export function stoppedMarks({ entries, turns }: ThreadState, isMine: (turn: string) => boolean): StoppedMarks {
  const hidden = new Set<string>()
  const last = new Map<string, ThreadEntry>()
  for (const entry of entries.all) {
    const turn = turnOfEntry(entry)
    if (turn === null || turns.get(turn)?.status !== 'interrupted') continue
    if (entry.kind === 'tool' && entry.item.kind === 'status') hidden.add(entry.id)
    else if (!isAddedLater(entry, turns.get(turn)?.endedAt)) last.set(turn, entry)
  }
  const marks = [...last].map(
    ([turn, entry]) => [entry.id, { time: formatClockTime(timeOfEntry(entry)), mine: isMine(turn) }] as const,
  )
  return { stoppedAfter: new Map(marks), hidden }
}

/** What came after its end stands with it all the same: a digest, and what people say to each other. */
function isAddedLater(entry: ThreadEntry, endedAt: string | null = null): boolean {
  const [at, end] = [Date.parse(timeOfEntry(entry) ?? ''), Date.parse(endedAt ?? '')]
  if (entry.kind === 'person') return at > end
  return entry.kind === 'tool' && entry.item.kind === 'context_compaction' && !(at <= end)
}

const wordsOf = ({ stoppedAfter, hidden }: StoppedMarks) => JSON.stringify([[...stoppedAfter], [...hidden]])

/** Asked with every word of a reply: it looks again only when entries came or went, and keeps what says the same. */
export function followStoppedMarks() {
  let facts: readonly unknown[] = []
  let marks: StoppedMarks = { stoppedAfter: new Map(), hidden: new Set() }
  return (state: ThreadState, mine: readonly string[]): StoppedMarks => {
    const now = [state.turns, state.entries.all.length, mine, localeVersion()]
    if (sameItems(facts, now)) return marks
    facts = now
    const next = stoppedMarks(state, (turn) => mine.includes(turn))
    if (wordsOf(next) !== wordsOf(marks)) marks = next
    return marks
  }
}
