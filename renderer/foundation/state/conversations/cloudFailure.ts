/** What goes wrong with shared conversations is told until the person puts it aside, and again when something else does. */
import { useMemo, useSyncExternalStore } from 'react'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { PREF_PREFIX, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import type { ConversationListing } from '#renderer/foundation/state/list/listings.ts'
import type { ThreadState, ThreadView, VuzezStateName } from '#renderer/foundation/thread/types.ts'
import type { CloudFailureNotice, RosterRow } from './types.ts'

/** Heard in the window in which a notice was put aside, or came back. */
export const CLOUD_FAILURES_CHANGED = 'ridavuz:cloud-failure-notices-changed'

const keyStart = 'cloud-failure-notice:'
const noticeKey = (person: string, conversation: string, kind: CloudFailureNotice['kind']): PrefKey =>
  `${keyStart}${JSON.stringify([person, conversation, kind])}`

const tellChanged = () => dispatchEvent(new Event(CLOUD_FAILURES_CHANGED))

/** The line is open again: the next time that it breaks is news. */
export function forgetConnectionNotice(person: string, conversation: string): void {
  const key = noticeKey(person, conversation, 'connection')
  if (readPref(key) === null) return
  writePref(key, null)
  tellChanged()
}

/** What names a failure, in 32 bits. */
export function hashOf(...values: unknown[]): string {
  let hash = 2_166_136_261
  const mix = (unit: number) => {
    hash = Math.imul(hash ^ unit, 16_777_619) >>> 0
  }
  for (const value of values) {
    const text = `${value ?? ''}`
    for (let at = 0; at < text.length; at++) mix(text.charCodeAt(at))
    mix(255)
  }
  return hash.toString(16).padStart(8, '0')
}

/** Nothing is wrong as long as work goes on or somebody is asked. */
export function cloudFailureNoticeOf(
  person: string | null,
  { kind, computerId, membershipRevision }: ConversationListing,
  state: ThreadState,
  view: ThreadView | null,
): CloudFailureNotice | null {
  if (person === null || kind !== 'group' || !view || isUnderWay(state, view)) return null
  const { connection, hydrated, turns } = state
  if (connection.state === 'blocked') {
    return { person, kind: 'connection', version: hashOf(connection.reason, computerId, membershipRevision) }
  }
  if (view.outcome)
    return view.outcome.kind === 'failed' ? { person, kind: 'outcome', version: view.outcome.token } : null
  const last = hydrated && view.row.state === 'resting' ? [...turns.values()].at(-1) : undefined
  return last?.status === 'failed' ? { person, kind: 'outcome', version: last.id } : null
}

const isUnderWay = ({ activeTurnId, userInputs }: ThreadState, { needsYou, approvals }: ThreadView) =>
  activeTurnId !== null ||
  needsYou !== null ||
  approvals.length > 0 ||
  [...userInputs.values()].some(({ closed }) => closed === null)

type Row = Pick<RosterRow, 'id' | 'group' | 'cloudFailure'>

function noticesFor(person: string | null) {
  const own = ({ group, cloudFailure }: Row) =>
    group && person !== null && cloudFailure?.person === person ? cloudFailure : null
  const acknowledged = (row: Row) => {
    const notice = own(row)
    return notice !== null && readPref(noticeKey(notice.person, row.id, notice.kind)) === notice.version
  }
  return {
    acknowledged,
    pending: (row: Row) => own(row) !== null && !acknowledged(row),
    /** Whether the row calls the person; a failure that they have put aside doesn't. */
    needsAttention(row: Row, state: VuzezStateName) {
      if (state === 'needs_you') return true
      return own(row) ? !acknowledged(row) : state === 'blocked'
    },
    dismiss(rows: readonly Row[]) {
      for (const row of rows) {
        const notice = own(row)
        if (notice) writePref(noticeKey(notice.person, row.id, notice.kind), notice.version)
      }
      tellChanged()
    },
  }
}

/** The last event that changed a notice; many components hear each. */
let lastChange: Event | null = null

function follow(heard: () => void) {
  const changed = (event: Event) => {
    lastChange = event
    heard()
  }
  const stored = (event: StorageEvent) => {
    if (event.key === null || event.key.startsWith(PREF_PREFIX + keyStart)) changed(event)
  }
  addEventListener(CLOUD_FAILURES_CHANGED, changed)
  addEventListener('storage', stored)
  return () => {
    removeEventListener(CLOUD_FAILURES_CHANGED, changed)
    removeEventListener('storage', stored)
  }
}

/** What is put aside in one window is put aside in all. */
export function useCloudFailureNotices(person: string | null) {
  const change = useSyncExternalStore(follow, () => lastChange)
  // biome-ignore lint/correctness/useExhaustiveDependencies: after a change the answers are others
  return useMemo(() => noticesFor(person), [person, change])
}
