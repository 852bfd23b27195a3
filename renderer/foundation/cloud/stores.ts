/**
 * What a window knows of the person's cloud: their environments, and the computers made from them. Both stores belong to one
 * person at a time. What comes for somebody else comes too late, and whatever can't be read leaves what was there.
 */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { type Clock, systemClock } from '#core/clock.ts'
import { isRecord, orElse, read, record } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import { asAccount, askPlatform, isComputerRuntimeUnavailable, type PlatformHost } from './call.ts'
import { waitForComputer, type WaitOptions } from './computers.ts'
import type { CloudEnvironment, EnvironmentVm } from './environmentRecords.ts'
import {
  type CloudThreadRequest,
  createCloudThread,
  createEnvironment,
  type EnvironmentForm,
  type EnvironmentGate,
  type EnvironmentRefusal,
  type EnvironmentResult,
  environmentRefusalText,
  listEnvironments,
  setDefaultEnvironment,
  updateEnvironment,
} from './environments.ts'
import { type CloudComputer, readCloudComputer, readComputerUsage, withUsage } from './records.ts'

export interface ComputersSnapshot {
  person: string | null
  /** Null until the first list. */
  computers: readonly CloudComputer[] | null
  /** The last reading has failed, and what is here is older. */
  offline: boolean
  /** There are no cloud computers for this person. */
  closed: boolean
  loaded: boolean
}

export interface PlacesSnapshot {
  person: string | null
  /** Null until they are known. */
  cloud: readonly CloudEnvironment[] | null
  vms: readonly EnvironmentVm[]
  defaultId: string | null
  canCreate: boolean
  /** Conversations can move between this computer and the cloud. */
  placement: boolean
  offline: boolean
  /** Why there are no environments to choose. */
  gate: EnvironmentGate | null
}

const noComputers: ComputersSnapshot = { person: null, computers: null, offline: false, closed: false, loaded: false }
const noPlaces: PlacesSnapshot = {
  ...{ person: null, cloud: null, vms: [], defaultId: null },
  ...{ canCreate: false, placement: false, offline: false, gate: null },
}

export const ComputersStore = createStore<ComputersSnapshot>(() => noComputers)
export const PlacesStore = createStore<PlacesSnapshot>(() => noPlaces)
export const getPlacesSnapshot = PlacesStore.getState

/** For whom they are read. */
let bound: { host: PlatformHost; person: string; clock: Clock } | null = null
const beginComputers = latest()
const beginPlaces = latest()

/** `null` where nobody is signed in. Then nothing is asked of the platform. */
export function bindCloud(host: PlatformHost, person: string | null, clock: Clock = systemClock): void {
  if (bound ? bound.host === host && bound.person === person : person === null) return
  if (bound) removeEventListener('focus', refreshAll)
  bound = person === null ? null : { host, person, clock }
  if (bound) addEventListener('focus', refreshAll)
  for (const begin of [beginComputers, beginPlaces]) begin()
  nextComputers.end()
  nextPlaces.end()
  ComputersStore.setState({ ...noComputers, person })
  PlacesStore.setState({ ...noPlaces, person })
  refreshAll()
}

/** Also whenever the person comes back to the window: they may have changed something elsewhere. */
function refreshAll() {
  void refreshComputers()
  void refreshPlaces()
}

const startingMs = 2000
const watchedMs = 5000
const failedMs = 5000
const longestRestMs = 60_000

/** When something is read again by itself: after each failure later. */
function createNext(ask: () => unknown) {
  let end = () => {}
  let restMs = failedMs
  function plan(clock: Clock, ms: number) {
    end()
    end = clock.after(ms, () => {
      // Nobody looks at a page that is hidden.
      if (document.visibilityState === 'visible') ask()
      else plan(clock, ms)
    })
  }
  return {
    end: () => end(),
    plan,
    hasRead(clock: Clock, hasFailed: boolean) {
      end()
      restMs = hasFailed ? Math.min(restMs * 2, longestRestMs) : failedMs
      if (hasFailed) plan(clock, restMs)
    },
  }
}
const nextComputers = createNext(refreshComputers)
const nextPlaces = createNext(refreshPlaces)

/** How many show what becomes of them, whoever has done it and wherever. */
let watchers = 0

// Computers --------------------------------------------------------------------------------------------------------------

const Listed = record(() => ({ computers: orElse(z.array(z.unknown()), []) }))

/** How it is doing stands beside it, so that a long list is one question. */
function readListed(entry: unknown): CloudComputer | null {
  const computer = readCloudComputer(entry)
  return computer && isRecord(entry) ? withUsage(computer, readComputerUsage(entry.usage, computer.id)) : computer
}

export async function refreshComputers(): Promise<void> {
  const own = bound
  if (!own) return
  const isLatest = beginComputers()
  const answer = await askPlatform(own.host, 'GET', '/api/computers', { accountId: own.person })
  if (!isLatest()) return
  const before = ComputersStore.getState()
  const closed = isComputerRuntimeUnavailable(answer)
  const hasFailed = !closed && (!answer || answer.status >= 500)
  const listed = answer?.status === 200 ? read(Listed, answer.body) : null
  const computers = listed ? listed.computers.flatMap((one) => readListed(one) ?? []) : before.computers
  ComputersStore.setState({ computers, closed, loaded: true, offline: hasFailed && before.computers !== null })

  nextComputers.hasRead(own.clock, hasFailed)
  const isStarting = computers?.some(({ heat }) => heat === 'starting')
  if (!hasFailed && (isStarting || watchers > 0)) nextComputers.plan(own.clock, isStarting ? startingMs : watchedMs)
}

// Environments -----------------------------------------------------------------------------------------------------------

const isUnreachable = ({ status, code, gate }: EnvironmentRefusal) =>
  code === 'not_connected' ||
  ((status === 0 || status >= 500) && !(code !== null && (gate === 'coming_soon' || gate === 'not_available')))

export async function refreshPlaces(): Promise<void> {
  const own = bound
  if (!own) return
  const isLatest = beginPlaces()
  const result = await listEnvironments(own.host, { accountId: own.person })
  if (!isLatest()) return
  const hasFailed = !result.ok && isUnreachable(result.refusal)
  nextPlaces.hasRead(own.clock, hasFailed)
  if (!hasFailed && watchers > 0) nextPlaces.plan(own.clock, watchedMs)
  if (result.ok) {
    const { environments: cloud, ...view } = result.value
    PlacesStore.setState({ ...view, cloud, canCreate: true, offline: false, gate: null })
  } else {
    PlacesStore.setState({ offline: hasFailed, gate: hasFailed ? null : result.refusal.gate })
  }
}

/** Null while nobody knows; true when the person can't have cloud computers at all. */
export function cloudLaunchClosed(computers: ComputersSnapshot, places: PlacesSnapshot): boolean | null {
  if (!computers.loaded) return null
  if (!computers.closed) return false
  const { cloud, placement, offline, gate } = places
  if (cloud === null && !offline && gate === null) return null
  return cloud !== null && !placement && !offline && gate === null
}

// For components ---------------------------------------------------------------------------------------------------------

/** Whose cloud it is; nobody's without a platform. */
function useBound(): string | null {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state: { account } }) => (account.signedIn && account.person?.id) || null)
  useEffect(() => {
    if (!HOST_CAN.platform) return
    bindCloud(api, person)
  }, [api, person])
  return HOST_CAN.platform ? person : null
}

export function useComputers<Part>(select: (computers: ComputersSnapshot) => Part): Part {
  const person = useBound()
  return useStore(ComputersStore, (state) => select(state.person === person ? state : noComputers))
}

export function usePlaces<Part>(select: (places: PlacesSnapshot) => Part): Part {
  const person = useBound()
  return useStore(PlacesStore, (state) => select(state.person === person ? state : noPlaces))
}

/** While it is shown, both are read again and again. */
export function usePlacesPolling(): void {
  const person = useBound()
  useEffect(() => {
    if (person === null) return
    watchers++
    refreshAll()
    return () => {
      watchers--
    }
  }, [person])
}

export function useCloudLaunchClosed(): boolean | null {
  const computers = useComputers((state) => state)
  const places = usePlaces((state) => state)
  return cloudLaunchClosed(computers, places)
}

// What is done there -----------------------------------------------------------------------------------------------------

export type EnvironmentActionResult<Value> =
  { ok: true; value: Value } | { ok: false; gate: EnvironmentGate; words: string; revision: number | null }

const signedOut = { ok: false, gate: 'not_available', words: '', revision: null } as const

async function act<Value>(
  ask: (host: PlatformHost) => Promise<EnvironmentResult<Value>>,
  isAlwaysNews = false,
): Promise<EnvironmentActionResult<Value>> {
  if (!bound) return signedOut
  const result = await ask(asAccount(bound.host, bound.person))
  if (result.ok || isAlwaysNews) void refreshPlaces()
  if (result.ok) return result
  const { gate, revision } = result.refusal
  return { ok: false, gate, words: environmentRefusalText(result.refusal), revision }
}

/** A new one without an id. */
export const saveEnvironment = (id: string | null, form: EnvironmentForm, revision: number | null, key: OperationKey) =>
  act((host) =>
    id !== null && revision !== null ? updateEnvironment(host, id, revision, form) : createEnvironment(host, form, key),
  )

export const makeDefaultEnvironment = (id: string, revision: number) =>
  act((host) => setDefaultEnvironment(host, id, revision))

export const createCloudSession = (request: CloudThreadRequest) => act((host) => createCloudThread(host, request), true)

export async function startCloudComputer(computerId: string, options: WaitOptions) {
  if (!bound) return { kind: 'failed' } as const
  const started = await waitForComputer(bound.host, computerId, options)
  refreshAll()
  return started
}
