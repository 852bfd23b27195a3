/** Compares the conversations with what they were: what the person should hear of, and what has been settled since. */
import type { DesktopNotice } from '#core/records/application.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import type { VuzezStateName } from '#renderer/foundation/thread/types.ts'

export interface News {
  row: RosterRow
  kind: DesktopNotice['kind']
  /** The same in every window, and another one for the next need or ending. */
  key: string
  /** A turn has ended, well or not. Else the conversation waits. */
  ended: boolean
}

interface KnownRow {
  state: VuzezStateName
  need: string | null
  ending: string | null
}

export type KnownRows = ReadonlyMap<string, KnownRow>

/** As which a row begins whose conversation came about, and may have ended, unseen. */
const begun: KnownRow = { state: 'running', need: null, ending: null }

type Told = Pick<RosterRow, 'id' | 'row' | 'needId' | 'ended'>

/** What the conversation waits for, or can't go on without. */
function needKey({ id, row, needId }: Told): string | null {
  if (row.state === 'needs_you') return `conversation:${id}:needs_you:${needId ?? ''}`
  return row.state === 'blocked' ? `conversation:${id}:blocked` : null
}

export const endingKey = ({ id, ended }: Pick<Told, 'id' | 'ended'>): string | null =>
  ended?.token ? `conversation:${id}:${ended.failed ? 'blocked' : 'ready'}:${ended.token}` : null

const atWork = new Set<VuzezStateName>(['running', 'stopping', 'needs_you'])
const away = new Set<VuzezStateName>(['reconnecting', 'offline'])

const isSince = ({ ended, updatedAt }: RosterRow, time: number) => (ended?.at ?? Date.parse(updatedAt ?? '')) > time

/**
 * Of a conversation that wasn't known only that is news which has happened since `began`: all else may be old. `isThere`:
 * older ones have no row, but aren't gone.
 */
export function compareRows(
  rows: readonly RosterRow[],
  known: KnownRows,
  isThere: (id: string) => boolean,
  began = Number.POSITIVE_INFINITY,
) {
  const news: News[] = []
  const settled: string[] = []
  const next = new Map<string, KnownRow>()
  for (const row of rows) {
    const before = known.get(row.id) ?? (isSince(row, began) ? begun : undefined)
    const { state } = row.row
    const [need, ending] = [needKey(row), endingKey(row)]
    // While its line is broken it goes on as it was, as far as anybody knows.
    next.set(row.id, { state: before && away.has(state) ? before.state : state, need, ending })
    if (!before) continue

    // What goes on is no longer done.
    for (const old of [before.need, before.ending]) if (old && old !== need && old !== ending) settled.push(old)
    if (need) {
      const kind = state === 'blocked' ? 'blocked' : 'needs_you'
      if (need !== before.need) news.push({ row, kind, key: need, ended: false })
    } else if (ending && ending !== before.ending && atWork.has(before.state) && !atWork.has(state)) {
      news.push({ row, kind: row.ended?.failed ? 'blocked' : 'ready', key: ending, ended: true })
    }
  }
  for (const [id, before] of known) {
    if (next.has(id)) continue
    if (isThere(id)) next.set(id, before)
    else settled.push(...[before.need, before.ending].filter((key) => key !== null))
  }
  return { news, settled, known: next }
}
