/** Words about facts that aren't saved. They lie under the id of their fact, also once nobody remembers it. */
import { useEffect, useState } from 'react'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { onRecordsChanged, readRecordsWithPrefix } from '#renderer/foundation/kept/records.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'

const field = 'memory '

/** For `useKeptText`. */
export const fieldOf = (id: string): string => field + id

/** The facts that somebody has begun to write about, now or earlier. Whether there are words left, their fields tell. */
export function useBegunFacts(writing: string | null): ReadonlySet<string> {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const [begun, setBegun] = useState<ReadonlySet<string>>(new Set())
  useEffect(() => {
    const beginning = `draft:${draftScope(person, field).slice(0, -2)}`
    let isOver = false
    const add = (keys: readonly string[]) => {
      const ids = keys.flatMap((key) => (key.startsWith(beginning) ? [key.slice(beginning.length, -2)] : []))
      if (!isOver && ids.length) setBegun((all) => new Set([...all, ...ids]))
    }
    void readRecordsWithPrefix(beginning).then(
      (records) => add(records.map(({ key }) => key)),
      () => {},
    )
    const off = onRecordsChanged(add)
    return () => {
      isOver = true
      off()
      setBegun(new Set())
    }
  }, [person])
  useEffect(() => {
    if (writing !== null) setBegun((all) => (all.has(writing) ? all : new Set([...all, writing])))
  }, [writing])
  return begun
}
