import { useState } from 'react'

interface Arrivals {
  /** Null until the list has been read. */
  seen: ReadonlySet<string> | null
  arrived: ReadonlySet<string>
}

/** The rows that came by themselves, one at a time. Several at once are a list that was loaded, and no news. */
export function useArrivals(ids: readonly string[], hasData: boolean): ReadonlySet<string> {
  const [{ seen, arrived }, setArrivals] = useState<Arrivals>({ seen: null, arrived: new Set() })
  const unseen = ids.filter((id) => !seen?.has(id))
  if (seen ? unseen.length > 0 : hasData) {
    setArrivals({
      seen: new Set([...(seen ?? []), ...unseen]),
      arrived: seen && unseen.length === 1 ? new Set([...arrived, ...unseen]) : arrived,
    })
  }
  return arrived
}
