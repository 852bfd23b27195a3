import { useState } from 'react'
import { useStore } from 'zustand'
import { composerStore, draftScope, rewritten, written } from '#renderer/foundation/kept/drafts.ts'
import { useHost } from './contexts.ts'

export interface KeptText {
  text: string
  write(text: string): void
  /** These words have arrived. What was written since stays. */
  finish(text: string): void
}

/**
 * What is being written in a field that is no message's. It is kept as drafts are, until it has arrived: no reload, no Escape
 * and no other place costs a word. `first`: what the field begins with.
 */
export function useKeptText(field: string, first = ''): KeptText {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const draft = composerStore(draftScope(person, field))
  const typed = useStore(draft, (state) => written(state).text)
  /** Whoever empties it doesn't get the first words again. */
  const [touched, touch] = useState<string | null>(null)
  const set = (text: string) => draft.setState((state) => rewritten(state, { text }))
  return {
    text: typed || touched === field ? typed : first,
    write(text) {
      touch(field)
      set(text)
    },
    finish(text) {
      if (written(draft.getState()).text === text) set('')
    },
  }
}
