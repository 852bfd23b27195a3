/*
 * Keeps the suggestions, the started sessions and the id that is starting in one state, so they
 * change together. `onStart` sets the id, the effect waits, and `afterStart` moves the suggestion
 * over and clears the id.
 */
import { useEffect, useState } from 'react'
import { sessions, suggestion } from './sessionSamples.ts'
import type { SessionSummary, SuggestedTask } from '#renderer/transcript/agents/sessions.ts'

const START_MS = 1600

interface Lists {
  suggestions: readonly SuggestedTask[]
  started: readonly SessionSummary[]
  starting: string | null
}

/**
 * An id that fits no suggestion moves nothing and is still cleared.
 */
function afterStart({ suggestions, started, starting }: Lists): Lists {
  const begun = suggestions.filter(({ id }) => id === starting)
  return {
    suggestions: suggestions.filter(({ id }) => id !== starting),
    started: [...started, ...begun.map(({ id, title }) => ({ id, title, state: 'running' as const, detail: null }))],
    starting: null,
  }
}

/** Plays the start of a suggested task: a moment later it is a running session. */
export function useSampleStart() {
  const [lists, setLists] = useState<Lists>({ suggestions: [suggestion], started: [sessions.running], starting: null })
  useEffect(() => {
    if (lists.starting === null) return
    const timer = setTimeout(() => setLists(afterStart), START_MS)
    // Another start during the wait begins it anew: pressed again after 1000 ms, it ends at 2600.
    return () => clearTimeout(timer)
  }, [lists])
  return { ...lists, onStart: (id: string) => setLists((now) => ({ ...now, starting: id })) }
}
