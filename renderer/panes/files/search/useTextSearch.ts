import { useEffect, useState } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { type SearchWish, searchWorkspace, type WorkspaceSearchResult } from './searchWorkspace.ts'
import type { SearchPlace } from './scan.ts'

export interface TextSearch {
  /** The last answer; what it found stays while the next one is on its way. */
  result: WorkspaceSearchResult | null
  /** It takes longer than one notices. */
  isSearching: boolean
  retry(): void
}

const delayMs = 150
/** Most answers are there before. What stands there doesn't change for them twice. */
const quickMs = 400

/** Asks a moment after the last letter. Whatever changes ends the search that was under way. */
export function useTextSearch(place: SearchPlace, wish: SearchWish): TextSearch {
  const host = useHost(({ api }) => api)
  const [result, setResult] = useState<WorkspaceSearchResult | null>(null)
  const [isSearching, setSearching] = useState(false)
  const [tries, setTries] = useState(0)
  const wanted = JSON.stringify({ ...wish, query: wish.query.trim() })

  // biome-ignore lint/correctness/useExhaustiveDependencies: another try is a reason to ask
  useEffect(() => {
    const asked: SearchWish = JSON.parse(wanted)
    if (!asked.query) {
      setResult(null)
      setSearching(false)
      return
    }
    const stop = new AbortController()
    const patience = setTimeout(() => setSearching(true), quickMs)
    const timer = setTimeout(async () => {
      const answer = await searchWorkspace(host, place, asked, stop.signal)
      if (stop.signal.aborted) return
      clearTimeout(patience)
      setResult(answer)
      setSearching(false)
    }, delayMs)
    return () => {
      stop.abort()
      clearTimeout(patience)
      clearTimeout(timer)
    }
  }, [host, place, wanted, tries])

  return { result, isSearching, retry: () => setTries(tries + 1) }
}
