/** Environments: what a person's cloud computers are made of. */
import { z } from '#core/schema.ts'
import {
  anything,
  count,
  flagOrFalse,
  flagOrTrue,
  orElse,
  orNull,
  read,
  record,
  words,
  wordsOrEmpty,
  wordsOrNone,
} from '#core/records/open.ts'
import {
  type ComputerLifecycle,
  type ComputerState,
  ComputerStateWord,
  readComputerLifecycle,
  readTimestamp,
  visibleComputerId,
} from './records.ts'

/**
 * One list serves the type, the check on what is read here and the check on what is sent in
 * environments.ts, so a preset added here is accepted in both directions.
 */
export const NETWORK_PRESETS = ['off', 'package_registries', 'allowlist', 'open'] as const
export type NetworkPreset = (typeof NETWORK_PRESETS)[number]

const Id = z.string().min(1).max(160)
const Size = z.string().min(1).max(32)
/**
 * Optional, so an entry that lacks one of its actions can still be read. Readers must then take
 * the absence as not allowed.
 */
const allowed = () => record(() => ({ allowed: z.boolean() })).optional()

/**
 * Only `id`, `kind`, `label` and `revision` stand without a fallback or an optional mark, so an
 * entry that lacks one of them is no environment. `computerId` and `lifecycle` are let through as
 * they come, because readCloudEnvironment hands them to readers of their own. The fallback for a
 * variable's kind is 'secret', so that doubt never presents a secret as a plain value.
 */
const EnvironmentEntry = record(() => ({
  id: Id,
  kind: z.literal('environment'),
  label: z.string().max(200),
  revision: count,
  size: orNull(Size),
  sizes: orElse(
    z.array(
      record(() => ({
        ...{ id: words, label: words, available: flagOrFalse },
        ...{ cpu: z.number().nullish(), memoryGb: z.number().nullish() },
      })),
    ),
    [],
  ),
  repositories: orElse(z.array(record(() => ({ repo: words, branch: wordsOrNone }))), []),
  setup: orNull(record(() => ({ script: wordsOrEmpty }))),
  variables: orElse(
    z.array(
      record(() => ({
        name: words,
        kind: orElse(z.enum(['env', 'secret']), 'secret'),
        set: flagOrTrue,
        version: orElse(count, 0),
      })),
    ),
    [],
  ),
  network: orNull(record(() => ({ preset: orNull(z.enum(NETWORK_PRESETS)), domains: orElse(z.array(words), []) }))),
  warmStart: orNull(
    record(() => ({
      state: orElse(z.enum(['ready', 'stale', 'building', 'none', 'blocked']), 'none'),
      buildId: wordsOrNone,
      savedAt: wordsOrNone,
    })),
  ),
  idleSleepMinutes: orNull(z.int().min(1)),
  computerId: anything,
  lifecycle: anything,
  actions: record(() => ({ save: allowed(), testSetup: allowed() })).optional(),
  createdAt: wordsOrNone,
  updatedAt: wordsOrNone,
}))

export interface CloudEnvironment {
  id: string
  /**
   * Goes back with an update or a new default as `ifMatch`. A stale one can be refused as a
   * conflict, which becomes the gate 'changed'.
   */
  revision: number
  name: string
  repositories: { repo: string; branch: string | null }[]
  script: string
  /** Their values stay on the platform. */
  variables: { name: string; secret: boolean; set: boolean; version: number }[]
  network: NetworkPreset | null
  domains: string[]
  size: string | null
  sizes: { id: string; label: string; cpu: number | null; memoryGb: number | null; available: boolean }[]
  /** Whether a start has something prepared to begin from. */
  warm: { state: 'ready' | 'stale' | 'building' | 'none' | 'blocked'; buildId: string | null; savedAt: string | null }
  idleMinutes: number | null
  /**
   * The entry's own id comes first, then the one its lifecycle names, then null.
   */
  computerId: string | null
  lifecycle: ComputerLifecycle | null
  /**
   * False as well while the computer's deletion is pending, whatever the platform allows. The same
   * goes for `canTest`.
   */
  canSave: boolean
  canTest: boolean
  createdAt: string | null
  updatedAt: string | null
}

/** Null for what is none. */
export function readCloudEnvironment(value: unknown): CloudEnvironment | null {
  const entry = read(EnvironmentEntry, value)
  if (!entry) return null
  const { id, revision, network, warmStart, actions } = entry
  const lifecycle = readComputerLifecycle(entry.lifecycle)
  // Compared with `true`, so that an environment without a readable lifecycle counts as staying.
  const isGoing = lifecycle?.deletionPending === true
  return {
    ...{ id, revision, name: entry.label.trim() || id, script: entry.setup?.script ?? '' },
    repositories: entry.repositories.map(({ repo, branch }) => ({ repo, branch: branch ?? null })),
    variables: entry.variables.map(({ name, kind, set, version }) => ({
      name,
      secret: kind === 'secret',
      set,
      version,
    })),
    ...{ network: network?.preset ?? null, domains: network?.domains ?? [], size: entry.size ?? null },
    sizes: entry.sizes.map(({ id, label, cpu, memoryGb, available }) => ({
      ...{ id, label, available, cpu: cpu ?? null, memoryGb: memoryGb ?? null },
    })),
    warm: {
      state: warmStart?.state ?? 'none',
      buildId: warmStart?.buildId ?? null,
      savedAt: warmStart?.savedAt ?? null,
    },
    idleMinutes: entry.idleSleepMinutes ?? null,
    computerId: visibleComputerId(entry.computerId) ?? lifecycle?.computerId ?? null,
    lifecycle,
    canSave: actions?.save?.allowed === true && !isGoing,
    canTest: actions?.testSetup?.allowed === true && !isGoing,
    createdAt: entry.createdAt ?? null,
    updatedAt: entry.updatedAt ?? null,
  }
}

/**
 * The id and the time go through shared readers instead of failing the entry here, so a VM can be
 * read and still have no usable id. readEnvironmentsView drops it then.
 */
const VmEntry = record(() => ({
  computerId: anything.transform(visibleComputerId),
  environmentId: orNull(Id),
  branch: orNull(z.string().max(255)),
  size: orElse(Size, 'small'),
  state: ComputerStateWord,
  lastUsedAt: anything.transform(readTimestamp),
}))

export interface EnvironmentVm {
  computerId: string
  environmentId: string | null
  branch: string | null
  size: string
  state: ComputerState
  lastUsedAt: string | null
}

export interface EnvironmentsView {
  /**
   * Nothing compares this with `environments`, so it can name one that isn't in the list, for
   * example because that entry couldn't be read.
   */
  defaultId: string | null
  /** A conversation can move between this computer and the cloud. */
  placement: boolean
  vms: EnvironmentVm[]
  environments: CloudEnvironment[]
}

/**
 * Both lists hold unknown values on purpose: with the entry schemas in here, one bad entry would
 * decide over its whole list.
 */
const EnvironmentsAnswer = record(() => ({
  defaultEnvironmentId: wordsOrNone,
  placement: record(() => ({ available: flagOrFalse })).nullish(),
  vms: orElse(z.array(z.unknown()), []),
  environments: orElse(z.array(z.unknown()), []),
}))

/**
 * Reads each entry on its own and leaves out those that fail. Of three environments where the
 * second has no `id`, two remain, in their order. Null is kept for a body that isn't such an
 * answer at all, which environmentCall turns into a refusal.
 */
export function readEnvironmentsView(body: unknown): EnvironmentsView | null {
  const answer = read(EnvironmentsAnswer, body)
  if (!answer) return null
  const { defaultEnvironmentId, placement, vms, environments } = answer
  return {
    defaultId: defaultEnvironmentId ?? null,
    placement: placement?.available === true,
    vms: vms.flatMap((one) => {
      // An unreadable VM becomes an empty object here, so taking it apart doesn't throw and
      // `computerId` is undefined. The check below drops it, and the cast relies on that: without
      // an id, `size`, `state` and `lastUsedAt` may be missing too.
      const { computerId, environmentId = null, branch = null, ...vm } = read(VmEntry, one) ?? {}
      return computerId ? [{ computerId, environmentId, branch, ...vm } as EnvironmentVm] : []
    }),
    environments: environments.flatMap((one) => readCloudEnvironment(one) ?? []),
  }
}
