/*
 * Reads the account's work page by page and holds it for one owner, that is a person together with
 * an incarnation. A first load replaces everything held, while `loadMore` appends to it and keeps
 * its own state in `more`, so a failed further page leaves the rows on screen. Two guards drop
 * late answers: `begin` for first pages and `coming` for further ones. What is held counts only
 * while its owner is the present one.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { type AccountOwner, type AccountWorkProblem, type AccountWorkRow, loadAccountWorkPage } from './account.ts'

interface Ready {
  kind: 'ready'
  rows: readonly AccountWorkRow[]
  /** Where the next page begins; null when all are here. */
  next: string | null
  /** How it stands with that page. */
  more: 'none' | 'loading' | 'failed'
}

export type AccountWork =
  { kind: 'signed_out' | 'loading' } | { kind: 'unavailable'; problem: AccountWorkProblem } | Ready

/** Read when the page opens, with another `refreshes`, and further as the person wants. */
export function useAccountWork(refreshes: number) {
  const api = useHost(({ api }) => api)
  const signedIn = useHost(({ state }) => state.account.signedIn)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const incarnation = useHost(({ state }) => state.account.incarnation ?? null)
  // Memoized because its identity matters: `load` depends on it, and held work is matched to it
  // with `===`. A new object on each render would load without end.
  const owner = useMemo<AccountOwner | null>(
    () => (signedIn && person !== null ? { person, incarnation } : null),
    [signedIn, person, incarnation],
  )
  const [held, setHeld] = useState<{ owner: AccountOwner; work: AccountWork } | null>(null)
  const [begin] = useState(latest)
  /** The page that is on its way. */
  const coming = useRef<string | null>(null)

  const load = useCallback(async () => {
    // Starting a load makes those before it outdated. Clearing `coming` does the same to a further
    // page under way, whose rows would otherwise be added to the new list.
    const isLatest = begin()
    coming.current = null
    if (!owner) return
    const page = await loadAccountWorkPage(api, owner, null)
    if (!isLatest()) return
    const work: AccountWork =
      typeof page === 'string' ? { kind: 'unavailable', problem: page } : { kind: 'ready', ...page, more: 'none' }
    setHeld({ owner, work })
  }, [api, owner, begin])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another number is the reason to read again
  useEffect(() => {
    void load()
    // Begins without loading, only so that an answer still on its way is no longer the latest and
    // gets dropped.
    return () => void begin()
  }, [load, begin, refreshes])

  const signedOut: AccountWork = { kind: signedIn ? 'loading' : 'signed_out' }
  // After a change of person the old rows vanish in the very same render, before the effect has
  // asked for the new ones.
  const work: AccountWork = held && held.owner === owner ? held.work : signedOut

  async function loadMore() {
    // The ref stops a second call for the same page at once, even before a render has shown
    // 'loading'.
    if (!owner || work.kind !== 'ready' || !work.next || coming.current === work.next) return
    const { next } = work
    coming.current = next
    // Changes what is held at that moment, not what this render saw, and leaves anything that
    // isn't ready alone.
    const change = (make: (ready: Ready) => Ready) =>
      setHeld((before) => (before?.work.kind === 'ready' ? { ...before, work: make(before.work) } : before))
    change((ready) => ({ ...ready, more: 'loading' }))
    const page = await loadAccountWorkPage(api, owner, next)
    // Whoever has read the list anew begins with its first page.
    if (coming.current !== next) return
    coming.current = null
    if (typeof page === 'string') return change((ready) => ({ ...ready, more: 'failed' }))
    change(({ rows, ...ready }) => {
      // Pages can overlap when the list shifts between two reads. With a and b held, a page of b
      // and c adds only c.
      const known = new Set(rows.map(({ id }) => id))
      return {
        ...ready,
        rows: [...rows, ...page.rows.filter(({ id }) => !known.has(id))],
        next: page.next,
        more: 'none',
      }
    })
  }
  return { work, loadMore: () => void loadMore(), retry: () => void load() }
}
