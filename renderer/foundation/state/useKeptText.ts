import { useState } from 'react'
import { useStore } from 'zustand'
import { composerStore, draftScope, rewritten, written } from '#renderer/foundation/kept/drafts.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import { useHost } from './contexts.ts'

export interface KeptText {
  text: string
  write(text: string): void
  /** Under which just these words were sent, also after a reload; null for any others. */
  key: OperationKey | null
  send(key: OperationKey): void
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
  const key = useStore(draft, ({ operationKey }) => operationKey)
  /** Whoever empties it doesn't get the first words again. */
  const [touched, touch] = useState<string | null>(null)
  const set = (text: string) => draft.setState((state) => rewritten(state, { text }))
  return {
    text: typed || touched === field ? typed : first,
    write(text) {
      touch(field)
      set(text)
    },
    key,
    send: (operationKey) => draft.setState({ operationKey }),
    finish(text) {
      if (written(draft.getState()).text === text) set('')
    },
  }
}

/** For all fields of a form that has arrived, or that the person has given up. */
export function finishAll(texts: Iterable<KeptText>): void {
  for (const { text, finish } of texts) finish(text)
}
