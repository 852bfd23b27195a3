/** The part of the log that was read. What comes later is put before it, and coming back to the window loses nothing. */
import { useCallback, useEffect, useState } from 'react'
import type { PlatformRefusal } from '#renderer/foundation/cloud/call.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { isGone, listAuditEvents, type OrgPlace } from '#renderer/settings/organization/client.ts'
import { useOrganization } from '#renderer/settings/organization/context.ts'
import type { AuditEvent } from '#renderer/settings/organization/records.ts'

interface Log {
  /** The newest first; null until the first are there. */
  events: readonly AuditEvent[] | null
  /** Where older ones begin; null when there are none. */
  cursor: string | null
  refusal: PlatformRefusal | null
}

const unread: Log = { events: null, cursor: null, refusal: null }

type Page = Awaited<ReturnType<typeof listAuditEvents>>

/** Who may not read it any more keeps nothing of it. */
const refusedWith = (log: Log, refusal: PlatformRefusal): Log => ({
  ...(isGone(refusal.status) ? unread : log),
  refusal,
})

/** Without a connection between the new ones and those that were read, only the new ones count. */
export function withNewest(log: Log, page: Page): Log {
  if (!page.ok) return refusedWith(log, page.refusal)
  const { events, nextCursor } = page.value
  const known = log.events ?? []
  const seam = events.findIndex(({ id }) => id === known[0]?.id)
  if (seam < 0) return { events, cursor: nextCursor ?? null, refusal: null }
  return { events: seam === 0 ? known : [...events.slice(0, seam), ...known], cursor: log.cursor, refusal: null }
}

export function withOlder(log: Log, page: Page): Log {
  if (!page.ok) return refusedWith(log, page.refusal)
  const { events, nextCursor } = page.value
  return { events: [...(log.events ?? []), ...events], cursor: nextCursor ?? null, refusal: null }
}

export function useAuditLog() {
  const { place, tick } = useOrganization()!
  const [log, setLog] = useState(unread)
  const [isAdding, setAdding] = useState(false)
  const [beginNewest] = useState(latest)

  const look = useCallback(
    async (place: OrgPlace) => {
      const isLatest = beginNewest()
      const page = await listAuditEvents(place, null)
      if (isLatest()) setLog((before) => withNewest(before, page))
    },
    [beginNewest],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: each tick looks for newer ones
  useEffect(() => {
    void look(place)
    return () => void beginNewest()
  }, [look, place, tick, beginNewest])

  async function showMore() {
    const { cursor } = log
    if (cursor === null || isAdding) return
    setAdding(true)
    const page = await listAuditEvents(place, cursor)
    // Meanwhile the log may have begun anew.
    setLog((now) => (now.cursor === cursor ? withOlder(now, page) : now))
    setAdding(false)
  }
  return { ...log, isAdding, showMore, retry: () => void look(place) }
}

const atOnce = 1000

/** All of it, also what was never shown. Null when it can't be read to its end. */
export async function readWholeLog(place: OrgPlace, isStillWanted: () => boolean): Promise<AuditEvent[] | null> {
  const all: AuditEvent[] = []
  for (let cursor: string | null = null; ; ) {
    const page: Page = await listAuditEvents(place, cursor, atOnce)
    if (!page.ok || !isStillWanted()) return null
    all.push(...page.value.events)
    const next: string | null = page.value.nextCursor ?? null
    if (next === null || next === cursor) return all
    cursor = next
  }
}
