/** Which conversations the switcher lists, and in which order. */
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { VuzezStateName } from '#renderer/foundation/thread/types.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/** In the order in which they stand. `state` is the sign in the gutter. */
export const buckets = {
  needs_you: { state: 'needs-you', word: 'state.needs_you' },
  blocked: { state: 'blocked', word: 'state.blocked' },
  ready: { state: 'ready', word: 'state.ready' },
  running: { state: 'running', word: 'state.running' },
  idle: { state: 'resting', word: 'state.idle' },
} as const satisfies Record<string, { state: string; word: TextKey }>

export type SwitcherBucket = keyof typeof buckets

const SWITCHER_BUCKET_ORDER = Object.keys(buckets)

export interface SwitcherRow {
  id: string
  title: string
  /** How it is doing, and what it waits for. */
  detail: string
  bucket: SwitcherBucket
  /** The one that is open. */
  active: boolean
}

const bucketOf = (state: VuzezStateName, isUnseen: boolean): SwitcherBucket => {
  if (state === 'needs_you' || state === 'blocked') return state
  if (isUnseen) return 'ready'
  return state === 'running' || state === 'stopping' ? 'running' : 'idle'
}

export interface SwitcherFacts {
  conversations: readonly RosterRow[]
  /** Finished, and nobody has looked. */
  unseen: ReadonlySet<string>
  activeId: string | null
  vuzezName: string
  homeId: string | null
}

export function switcherRows({ conversations, unseen, activeId, vuzezName, homeId }: SwitcherFacts): SwitcherRow[] {
  const rows = conversations.map(({ id, title, row, needs }): SwitcherRow => {
    const bucket = bucketOf(row.state, unseen.has(id))
    const word = translate(buckets[bucket].word)
    const more = needs ?? row.word
    const saysMore = bucket !== 'idle' && bucket !== 'ready' && more && more !== word
    return {
      ...{ id, bucket, active: id === activeId, title: id === homeId ? vuzezName : title || vuzezName },
      detail: saysMore ? `${word} · ${more}` : word,
    }
  })
  const rank = ({ bucket, active }: SwitcherRow) => 2 * SWITCHER_BUCKET_ORDER.indexOf(bucket) + Number(active)
  return rows.sort((a, b) => rank(a) - rank(b))
}

export interface SwitcherLists {
  /** Keys and numbers go through these. */
  main: readonly SwitcherRow[]
  idle: readonly SwitcherRow[]
}

/** What is idle comes below, unless nothing else fits. */
export function filterSwitcherRows(rows: readonly SwitcherRow[], filter: string): SwitcherLists {
  const wanted = filter.trim().toLowerCase()
  const fitting = rows.filter(({ title, detail }) => `${title}\n${detail}`.toLowerCase().includes(wanted))
  const main = fitting.filter(({ bucket }) => bucket !== 'idle')
  const idle = fitting.filter(({ bucket }) => bucket === 'idle')
  return main.length > 0 ? { main, idle } : { main: idle, idle: [] }
}
