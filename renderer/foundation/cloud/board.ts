/** A person's environments, each with how its computers are doing. */
import { useMemo } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import type { CloudEnvironment, EnvironmentVm } from './environmentRecords.ts'
import type { EnvironmentGate } from './environments.ts'
import { type CloudComputer, type ComputerTrouble, isWorkLoss, lifecycleTrouble } from './records.ts'
import { useCloudLaunchClosed, useComputers, usePlaces } from './stores.ts'

export interface EnvironmentRowState {
  env: CloudEnvironment
  state: 'hot' | 'warming' | 'cold' | 'failed'
  /** All that are known, whoever has told of them. */
  computerIds: readonly string[]
  /** Those that a stop concerns. */
  running: readonly string[]
  /** The platform has begun to delete it. */
  deletionPending: boolean
  trouble: ComputerTrouble | null
  /** Why the newest computer was set up anew. */
  rebuilt: string | null
  /** It still saves its work. */
  preserving: boolean
  isDefault: boolean
}

/**
 * A computer that names its environment is judged by that alone; env.computerId decides just for
 * one that names none.
 */
const belongsTo = (env: CloudEnvironment) => (computer: CloudComputer) =>
  computer.environment ? computer.environment.environmentId === env.id : computer.id === env.computerId

/**
 * Compared as text, which puts ISO dates in order of time: '2026-01-02' comes before '2026-01-01'.
 * One without a date goes last.
 */
const byNewest = (a: CloudComputer, b: CloudComputer) => (b.updatedAt ?? '').localeCompare(a.updatedAt ?? '')

/**
 * The first mention of an id keeps its place, so the order of the arguments is the order of the
 * result: c2, c1, null, c1 gives c2, c1.
 */
const allOf = (...ids: (string | null | undefined)[]) => [...new Set(ids.filter((id) => id != null))]

export function environmentRowState(
  env: CloudEnvironment,
  all: readonly CloudComputer[],
  isDefault: boolean,
  vms: readonly EnvironmentVm[] = [],
): EnvironmentRowState {
  const { lifecycle } = env
  // Filtering has made a new array, so sorting in place leaves the caller's list alone.
  const computers = all.filter(belongsTo(env)).sort(byNewest)
  const newest = computers[0]
  // Of the others their machine tells more exactly.
  const loose = computers.filter(({ id }) => !vms.some(({ computerId }) => computerId === id))
  // A computer whose machine stands under another environment is in neither `loose` nor `own`, so
  // it makes nothing hot or warming here.
  const own = vms.filter(({ environmentId }) => environmentId === env.id)
  const idsIn = (wanted: EnvironmentVm['state']) =>
    own.filter(({ state }) => state === wanted).map(({ computerId }) => computerId)
  const hot = [...loose.filter(({ heat }) => heat === 'hot').map(({ id }) => id), ...idsIn('running')]
  const isStarting = idsIn('starting').length > 0 || loose.some(({ heat }) => heat === 'starting')

  const before = lifecycleTrouble(lifecycle)
  // It runs again, whatever went wrong.
  const isOver =
    (before?.kind === 'retry' || before?.kind === 'failed') && hot.some((id) => id === lifecycle?.computerId)
  // Only the newest computer speaks for itself; troubles of older ones don't show. The lifecycle
  // is heard when the newest has none, unless the very computer it blames runs again.
  const trouble = newest?.trouble ?? (isOver ? null : before)

  // The order is the rule: one running computer outweighs another that starts, and both outweigh
  // trouble. Lost work leaves the state as it is, since `trouble` tells of it. The lifecycle's
  // word counts last, when neither a computer nor a machine is known.
  function stateOf(): EnvironmentRowState['state'] {
    if (hot.length > 0) return 'hot'
    if (isStarting) return 'warming'
    if (trouble && !isWorkLoss(trouble)) return 'failed'
    if (computers.length > 0 || own.length > 0) return 'cold'
    return lifecycle?.state === 'running' ? 'hot' : lifecycle?.state === 'starting' ? 'warming' : 'cold'
  }

  // Ids from the lifecycle and the environment come last, for a computer that no list holds yet.
  // `running` takes in those that are starting, too.
  return {
    ...{ env, isDefault, trouble, state: stateOf() },
    computerIds: allOf(
      ...computers.map(({ id }) => id),
      ...own.map(({ computerId }) => computerId),
      ...[lifecycle?.computerId, env.computerId],
    ),
    running: allOf(
      ...loose.filter(({ heat }) => heat !== 'cold').map(({ id }) => id),
      ...[...idsIn('running'), ...idsIn('starting')],
    ),
    deletionPending: lifecycle?.deletionPending === true,
    rebuilt: newest?.rebuilt ?? null,
    preserving: newest ? newest.preserving : lifecycle?.state === 'preserving',
  }
}

export interface EnvironmentsBoardState {
  signedIn: boolean
  /** What shows is older: the platform can't be reached. */
  offline: boolean
  /** Why there are none. */
  gate: EnvironmentGate | 'closed' | null
  canCreate: boolean
  /** The default one first. Null while they are unknown. */
  rows: readonly EnvironmentRowState[] | null
}

export function useEnvironmentsBoard(): EnvironmentsBoardState {
  const signedIn = useHost(({ state: { account } }) => account.signedIn && account.person !== null)
  const places = usePlaces((state) => state)
  const computers = useComputers((state) => state)
  // Compared with true and with false apart: while it is neither, `offline` stays false, yet
  // `canCreate` still follows the store.
  const closed = useCloudLaunchClosed()
  return useMemo(() => {
    const { cloud, defaultId, vms } = places
    // Unknown environments stay unknown: no `cloud` gives no rows, and null in the end. The map
    // also makes the array that is sorted below, and as sorting is stable, the others keep their
    // order behind the default one.
    const rows = cloud?.map((env) => environmentRowState(env, computers.computers ?? [], env.id === defaultId, vms))
    return {
      signedIn,
      offline: closed === false && (places.offline || computers.offline),
      gate: closed ? 'closed' : places.gate,
      canCreate: places.canCreate && closed !== true,
      rows: rows?.sort((a, b) => Number(b.isDefault) - Number(a.isDefault)) ?? null,
    }
  }, [signedIn, places, computers, closed])
}
