/**
 * Where conversations are that move between this computer and the cloud. The Engine moves them and knows, and pages ask it.
 * What is known belongs to the person who is signed in.
 */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { pause, systemClock } from '#core/clock.ts'
import type { Placement, PlacementTarget } from '#core/engine/placements.ts'
import { ask, type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import { readPlatformRefusal } from './call.ts'
import { PlacesStore, refreshComputers, refreshPlaces } from './stores.ts'

/** Null for a conversation that has never moved. */
type Known = ReadonlyMap<string, Placement | null>

const store = createStore<{ known: Known }>(() => ({ known: new Map() }))
const polled = new Set<string>()

PlacesStore.subscribe(({ person }, before) => {
  if (person !== before.person) store.setState({ known: new Map() })
})

export const placementOf = (thread: string | null): Placement | null =>
  (thread !== null && store.getState().known.get(thread)) || null

function learn(thread: string, placement: Placement | null) {
  store.setState(({ known }) => ({ known: new Map(known).set(thread, placement) }))
}

export interface PlacementQuote {
  seconds: number | null
  /** These are asked again there. */
  pendingApprovals: number
}

/** `message`: why not, in words for the person, if anybody has said so. */
export type PlacementAnswer<Value> = { ok: true; value: Value } | { ok: false; message: string | null }

export async function quotePlacement(
  host: EngineHost,
  thread: string,
  to: PlacementTarget,
): Promise<PlacementAnswer<PlacementQuote>> {
  const { kind, answer, body } = await ask(host, 'POST /v1/placements/quote', { body: { thread_id: thread, to } })
  if (kind !== 'done' || !body) return { ok: false, message: readPlatformRefusal(answer).message }
  return { ok: true, value: { seconds: body.seconds ?? null, pendingApprovals: body.moves.pendingApprovals } }
}

/** Twice, if nobody answers the first time: under its key it happens once. */
export async function requestPlacement(
  host: EngineHost,
  thread: string,
  to: PlacementTarget,
  operationKey: OperationKey,
): Promise<PlacementAnswer<Placement>> {
  const { person } = PlacesStore.getState()
  const send = () => ask(host, 'POST /v1/placements', { body: { thread_id: thread, to }, operationKey })
  const first = await send()
  const { kind, answer, body } = first.kind === 'done' || first.kind === 'refused' ? first : await send()
  if (kind !== 'done' || !body) return { ok: false, message: readPlatformRefusal(answer).message }
  if (PlacesStore.getState().person === person) learn(thread, body.placement)
  return { ok: true, value: body.placement }
}

async function load(host: EngineHost, thread: string): Promise<void> {
  const { person } = PlacesStore.getState()
  const knownNow = () => store.getState().known.get(thread)
  const before = knownNow()
  const answer = await look(host, 'GET /v1/placements', { query: { thread_id: thread } })
  // A move may have begun since it was asked.
  const isNews = PlacesStore.getState().person === person && knownNow() === before
  if (answer && isNews) learn(thread, answer.placement ?? null)
}

const lookMs = 1000

/** Looks until it has arrived, or is where it was: then that is null. Whoever asks first hears of it. */
export async function followMove(host: EngineHost, thread: string, ended: (placement: Placement | null) => void) {
  if (polled.has(thread)) return
  polled.add(thread)
  const { person } = PlacesStore.getState()
  while (placementOf(thread)?.state === 'moving') {
    await pause(systemClock, lookMs)
    await load(host, thread)
  }
  polled.delete(thread)
  void refreshPlaces()
  void refreshComputers()
  // What became of it is nobody else's business.
  if (PlacesStore.getState().person === person) ended(placementOf(thread))
}

/** As far as anybody here has asked. */
export const useKnownPlacement = (thread: string | null): Placement | null =>
  useStore(store, ({ known }) => (thread === null ? null : (known.get(thread) ?? null)))

/** Read whenever somebody begins to look: another window may have moved it. */
export function usePlacement(host: EngineHost, thread: string | null, enabled: boolean): Placement | null {
  const known = useKnownPlacement(thread)
  useEffect(() => {
    if (enabled && thread !== null) void load(host, thread)
  }, [host, thread, enabled])
  return enabled ? known : null
}
