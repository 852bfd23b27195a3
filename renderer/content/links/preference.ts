/** Where the person wants links to open. The host keeps that; a page follows it from its first link on. */
import { useContext, useEffect } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { Off } from '#core/signal.ts'
import { HostContext } from '#renderer/foundation/state/contexts.ts'

export type OpenLinksPreference = 'external' | 'builtin'

export type PreferenceSource = Pick<NonNullable<HostApi['browserPrefs']>, 'get' | 'onChange'>

/**
 * One store for all callers. A new source resets `isLoaded` but not `value`, so until it answers
 * the hook still gives what was known before.
 */
const store = createStore(() => ({ value: 'external' as OpenLinksPreference, isLoaded: false }))
let bound: { source: PreferenceSource; off: Off } | null = null

function hear(source: PreferenceSource, value: OpenLinksPreference) {
  // An answer that arrives after another source was bound is dropped, lest it overwrite the value
  // of the newer one.
  if (bound?.source === source) store.setState({ value, isLoaded: true })
}

async function ask(source: PreferenceSource): Promise<OpenLinksPreference> {
  try {
    const { openLinksIn } = await source.get()
    hear(source, openLinksIn)
    return openLinksIn
  } catch {
    // A failure doesn't set `isLoaded`, so unless a change is heard meanwhile, the next link asks
    // the host again.
    return store.getState().value
  }
}

function bind(source: PreferenceSource | undefined) {
  // Called for links and from the hook's effect alike, so a source that is bound already must not
  // be subscribed to twice. Without a source, the earlier binding stays.
  if (!source || source === bound?.source) return
  bound?.off()
  store.setState({ isLoaded: false })
  bound = { source, off: source.onChange(({ openLinksIn }) => hear(source, openLinksIn)) }
  void ask(source)
}

/** At once when it is known; else when the host has answered, or failed to. */
export function withOpenLinksPreference(
  given: PreferenceSource | undefined,
  use: (value: OpenLinksPreference) => void,
) {
  bind(given)
  const { value, isLoaded } = store.getState()
  // With no source ever bound nobody could answer, so 'external' is used at once.
  if (isLoaded || !bound) use(value)
  else void ask(bound.source).then(use)
}

export function useOpenLinksPreference(): OpenLinksPreference {
  const source = useContext(HostContext)?.getState().api.browserPrefs
  useEffect(() => bind(source), [source])
  return useStore(store, ({ value }) => value)
}
