/** What a person has asked lately in a folder: where there is no conversation yet, the arrow keys bring these back. */
import { createStore, type StoreApi } from 'zustand/vanilla'
import { z } from '#core/schema.ts'
import { redactSecrets } from '#core/secrets/redact.ts'
import type { Codec } from '#renderer/foundation/kept/binding.ts'
import { keep } from '#renderer/foundation/kept/records.ts'
import { lenient, read } from '#core/records/open.ts'

const MOST = 30
const LONGEST = 8000

interface Recent {
  /** The oldest first. */
  prompts: readonly string[]
}

const Saved = lenient(z.string().regex(/\S/))

const codec: Codec<Recent, readonly string[]> = {
  parse: (value) => read(Saved, value) ?? [],
  encode: ({ prompts }) => (prompts.length > 0 ? prompts : null),
  restore({ prompts }, saved, before) {
    const addedHere = prompts.filter((prompt) => !before?.includes(prompt) && prompt !== saved?.at(-1))
    return { prompts: [...(saved ?? []), ...addedHere].slice(-MOST) }
  },
  changed: (next, previous) => next.prompts !== previous.prompts,
}

const stores = new Map<string, StoreApi<Recent>>()

function storeOf(person: string | null, folder: string | null): StoreApi<Recent> {
  const key = `recent-prompts:${encodeURIComponent(person ?? 'local')}:${encodeURIComponent(folder ?? 'global')}`
  let store = stores.get(key)
  if (!store) {
    store = createStore<Recent>(() => ({ prompts: [] }))
    stores.set(key, store)
    keep(store, key, codec)
  }
  return store
}

/** They come from the disk, which takes a moment: who may need them says so beforehand. */
export const loadRecentPrompts = (person: string | null, folder: string | null): void => void storeOf(person, folder)

export const readRecentPrompts = (person: string | null, folder: string | null): readonly string[] =>
  storeOf(person, folder).getState().prompts

/** Nothing that looks like a secret is kept. */
export function rememberRecentPrompt(person: string | null, folder: string | null, text: string): void {
  const prompt = text.trim()
  if (!prompt || prompt.length > LONGEST || redactSecrets(prompt) !== prompt) return
  const store = storeOf(person, folder)
  const { prompts } = store.getState()
  if (prompts.at(-1) !== prompt) store.setState({ prompts: [...prompts, prompt].slice(-MOST) })
}
