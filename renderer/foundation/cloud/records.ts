/** Cloud computers as the platform tells of them, and how they are doing. */
import { z } from '#core/schema.ts'
import {
  amount,
  anything,
  flagOrFalse,
  isRecord,
  orElse,
  orNull,
  read,
  record,
  words,
  wordsOrNone,
} from '#core/records/open.ts'

/** A word that only machines read. */
const code = z.string().regex(/^[a-z0-9][a-z0-9_.-]{0,79}$/)
/**
 * Null for anything but 1 to 80 lowercase letters, digits, `_`, `.` or `-` that begin with a
 * letter or digit: `disk_full-2` passes, `Disk full` doesn't.
 */
export const platformCode = (value: unknown): string | null => read(code, value)

/**
 * A value of the wrong type becomes undefined, so that one bad flag doesn't cost the whole record
 * it stands in.
 */
const flag = z.boolean().optional().catch(undefined)
const shortText = orNull(z.string().max(64))

/**
 * Answers the text as it came, not a normalized date. Null when it is empty, longer than 64
 * characters, or nothing that `Date.parse` can read.
 */
export const readTimestamp = (value: unknown): string | null => {
  const text = read(shortText, value)
  return text && !Number.isNaN(Date.parse(text)) ? text : null
}

/** Null also for those that the platform keeps for itself. */
export function visibleComputerId(value: unknown): string | null {
  // Trimmed first, so that blanks around an id can't hide its prefix and don't count towards the
  // 160: ` vm-7 ` gives `vm-7`, ` BX_12 ` gives null.
  const id = typeof value === 'string' ? value.trim() : ''
  return id && id.length <= 160 && !/^(bx_|vlsw-|vlrc-)/i.test(id) ? id : null
}

// What went wrong --------------------------------------------------------------------------------------------------------

export interface ComputerTrouble {
  /**
   * The kinds exclude each other. Where several things went wrong, `troubleOf` and
   * `lifecycleTrouble` choose by their order of checks, with a lost disk first.
   */
  kind: 'files_lost' | 'work_lost' | 'retry' | 'failed' | 'save_failed'
  code: string | null
}

/** What was there is gone, whatever the computer does now. */
export const isWorkLoss = ({ kind }: ComputerTrouble): boolean => kind === 'work_lost' || kind === 'save_failed'

/**
 * That the object is there is what tells of a trouble. Its code may be anything here, since a
 * strict one would turn a failure with an odd code into no failure; `codeIn` sorts the code out
 * later.
 */
const coded = () => orNull(record(() => ({ code: anything })))
const UsageAnswer = record(() => ({
  computerId: words.optional(),
  diskErased: flag,
  lastFailure: orNull(record(() => ({ code: anything, retryable: flag, diskLost: flag }))),
  savedWork: orNull(record(() => ({ failure: coded(), lost: coded(), preserving: flag }))),
  lastStoppedAt: shortText,
}))

export interface ComputerUsage {
  trouble: ComputerTrouble | null
  stoppedAt: string | null
  /** It still saves its work. */
  preserving: boolean
}

/** Says nothing where the answer is about another computer. */
export function readComputerUsage(body: unknown, computerId: string): ComputerUsage {
  const usage = read(UsageAnswer, body)
  // An answer that names no computer counts as ours; one that couldn't be read doesn't.
  const isOurs = usage && (usage.computerId === undefined || usage.computerId === computerId)
  if (!isOurs) return { trouble: null, stoppedAt: null, preserving: false }
  return {
    trouble: troubleOf(usage),
    stoppedAt: readTimestamp(usage.lastStoppedAt),
    preserving: usage.savedWork?.preserving === true,
  }
}

/**
 * Null means no trouble, but also an answer that is unreadable or about another computer.
 */
export const readComputerTrouble = (body: unknown, computerId: string): ComputerTrouble | null =>
  readComputerUsage(body, computerId).trouble

/**
 * A trouble whose code is missing or malformed is still told, as `unknown`.
 */
const codeIn = (coded: { code?: unknown }) => platformCode(coded.code) ?? 'unknown'

/**
 * The first match wins, from the gravest down. A last failure that is retryable but has `diskLost`
 * gives `files_lost`, not `retry`, because trying again wouldn't bring the files back. An erased
 * disk without a last failure gives `files_lost` with a null code.
 */
function troubleOf({ lastFailure, diskErased, savedWork }: z.output<typeof UsageAnswer>): ComputerTrouble | null {
  const failure = lastFailure ? codeIn(lastFailure) : null
  if (lastFailure?.diskLost || diskErased) return { kind: 'files_lost', code: failure }
  if (savedWork?.lost) return { kind: 'work_lost', code: codeIn(savedWork.lost) }
  if (lastFailure) return { kind: lastFailure.retryable ? 'retry' : 'failed', code: failure }
  return savedWork?.failure ? { kind: 'save_failed', code: codeIn(savedWork.failure) } : null
}

// The life of an environment's computer ----------------------------------------------------------------------------------

export const computerStates = ['running', 'starting', 'preserving', 'saved', 'retained', 'failed', 'none'] as const
export type ComputerState = (typeof computerStates)[number]
/**
 * A state that isn't in the list reads as `none` instead of failing the record.
 */
export const ComputerStateWord = z.enum(computerStates).catch('none')

/**
 * Unlike in the usage answer, codes are settled while reading, so `lifecycleTrouble` can pass them
 * on as they are.
 */
const lifecycleCode = anything.transform((value) => platformCode(value) ?? 'unknown')
const Lifecycle = record(() => ({
  state: ComputerStateWord,
  savedAt: anything,
  computerId: anything.transform(visibleComputerId),
  failure: orNull(record(() => ({ code: lifecycleCode, retryable: flagOrFalse, diskLost: flagOrFalse }))),
  workLost: orNull(record(() => ({ code: lifecycleCode }))),
  preservationFailure: orNull(record(() => ({ code: lifecycleCode }))),
  deletionPending: flagOrFalse,
}))
export type ComputerLifecycle = z.output<typeof Lifecycle>

export function readComputerLifecycle(value: unknown): ComputerLifecycle | null {
  const lifecycle = isRecord(value) ? read(Lifecycle, value) : null
  // `saved` promises a date. With `savedAt` null or unreadable the state becomes `retained`, so
  // whoever sees `saved` can rely on a timestamp that parses.
  const isUndated = lifecycle?.state === 'saved' && !readTimestamp(lifecycle.savedAt)
  return lifecycle && isUndated ? { ...lifecycle, state: 'retained' } : lifecycle
}

/**
 * Works like `troubleOf`, with one more condition: apart from a lost disk, a failure counts only
 * while the state is `failed`. With the state `running`, a retryable failure is passed over, and
 * what remains is a preservation failure or null.
 */
export function lifecycleTrouble(lifecycle: ComputerLifecycle | null): ComputerTrouble | null {
  if (!lifecycle) return null
  const { state, failure, workLost, preservationFailure } = lifecycle
  if (failure?.diskLost) return { kind: 'files_lost', code: failure.code }
  if (workLost) return { kind: 'work_lost', code: workLost.code }
  if (state === 'failed' && failure) return { kind: failure.retryable ? 'retry' : 'failed', code: failure.code }
  if (preservationFailure) return { kind: 'save_failed', code: preservationFailure.code }
  // A failed state without any details is still a trouble.
  return state === 'failed' ? { kind: 'failed', code: 'unknown' } : null
}

// A computer in the list -------------------------------------------------------------------------------------------------

export type ComputerHeat = 'hot' | 'starting' | 'cold'

export interface CloudComputer {
  id: string
  name: string
  heat: ComputerHeat
  environment: { environmentId: string; branch: string | null } | null
  /**
   * `readCloudComputer` leaves this, `stoppedAt` and `preserving` blank, and `withUsage` fills
   * them. There a hot computer with `retry` or `files_lost` ends with null, while `work_lost` and
   * `save_failed` stay whatever the heat.
   */
  trouble: ComputerTrouble | null
  /**
   * Null unless the computer is cold.
   */
  stoppedAt: string | null
  /** Why its setup was made anew at the last start. */
  rebuilt: string | null
  preserving: boolean
  awakeSeconds: number | null
  updatedAt: string | null
}

/**
 * Without a proper id the whole record is unreadable, while a bad name becomes empty and a bad
 * environment or usage becomes null.
 */
const ComputerRecord = record(() => ({
  id: z.string().min(1).max(160),
  name: orElse(z.string().max(200), ''),
  status: words,
  startQueuedAt: wordsOrNone,
  updatedAt: shortText,
  usage: orNull(record(() => ({ awakeSeconds: orNull(amount) }))),
  environment: orNull(
    record(() => ({
      id: z.string().min(1),
      branch: wordsOrNone,
      setup: orNull(record(() => ({ health: anything }))),
    })),
  ),
}))

/**
 * Null for a status that isn't named here, which keeps the computer out of the list. `suspended`
 * is `starting` when a start is queued and `cold` when none is.
 */
export function computerHeat(status: string, startQueued: boolean): ComputerHeat | null {
  if (status === 'running') return 'hot'
  if (status === 'creating' || (status === 'suspended' && startQueued)) return 'starting'
  return ['suspended', 'failed', 'pending_deletion'].includes(status) ? 'cold' : null
}

const Health = record(() => ({
  checks: orElse(
    z.array(record(() => ({ id: words.optional(), state: words.optional(), code: words.optional() }))),
    [],
  ),
}))

/** Why the last start has rebuilt the setup, if it has. */
export function rebuiltCheckCode(health: unknown): string | null {
  // The code must have the prefix as well, since a start can warn of other things.
  // `rebuilt_snapshot_expired` is answered whole, as `rebuiltWords` looks it up.
  const start = read(Health, health)?.checks.find(
    ({ id, state, code }) => id === 'start' && state === 'warn' && code && /^rebuilt_[a-z0-9_]{1,60}$/.test(code),
  )
  return start?.code ?? null
}

/** Null for what isn't to be shown. */
export function readCloudComputer(value: unknown): CloudComputer | null {
  const computer = read(ComputerRecord, value)
  const heat = computer && computerHeat(computer.status, Boolean(computer.startQueuedAt))
  // Null here stands for an unreadable record as well as for a status without a heat.
  if (!heat) return null
  const { id, name, environment, usage, updatedAt } = computer
  // A name of nothing but blanks gives way to the id, so a row has something to show.
  return {
    ...{ id, name: name.trim() || id, heat, trouble: null, stoppedAt: null, preserving: false },
    environment: environment ? { environmentId: environment.id, branch: environment.branch ?? null } : null,
    rebuilt: rebuiltCheckCode(environment?.setup?.health),
    awakeSeconds: usage?.awakeSeconds ?? null,
    updatedAt: updatedAt ?? null,
  }
}

/** With what its usage says: of a computer that runs, old failures are nobody's concern any more. */
export const withUsage = (
  computer: CloudComputer,
  { trouble, stoppedAt, preserving }: ComputerUsage,
): CloudComputer => ({
  ...computer,
  trouble: trouble && (computer.heat === 'cold' || isWorkLoss(trouble)) ? trouble : null,
  stoppedAt: computer.heat === 'cold' ? stoppedAt : null,
  preserving,
})
