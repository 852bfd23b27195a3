/**
 * What an environment's form says: the environment itself, and over it what the person has changed. So a newer revision
 * shows at once, and leaves alone what somebody is typing.
 */
import { isRecord, parseJson } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import { type CloudEnvironment, NETWORK_PRESETS } from '#renderer/foundation/cloud/environmentRecords.ts'
import type { EnvironmentForm } from '#renderer/foundation/cloud/environments.ts'

export interface Repository {
  repo: string
  branch: string | null
}

export interface Form extends EnvironmentForm {
  repositories: Repository[]
  /** Null: nobody could read it. It stays as it is. */
  network: EnvironmentForm['network'] & (string | null)
  size: string | null
}

/** Everything but the values of variables, which stand on no disk. */
export type Edits = Partial<Omit<Form, 'set'>>

export interface Draft {
  edits: Edits
  /** What the environment said before, for each of them. */
  before: Edits
}

const KeptEdits = late(() =>
  z
    .object({
      name: z.string(),
      repositories: z.array(z.object({ repo: z.string(), branch: z.string().nullable() })),
      script: z.string(),
      network: z.enum(NETWORK_PRESETS).nullable(),
      domains: z.array(z.string()),
      size: z.string().nullable(),
      clear: z.array(z.string()),
    })
    .partial()
    .catch({}),
)

export function readDraft(text: string): Draft {
  const kept = text ? parseJson(text) : null
  const { edits, before } = isRecord(kept) ? kept : {}
  return { edits: KeptEdits.parse(edits ?? {}) as Edits, before: KeptEdits.parse(before ?? {}) as Edits }
}

export const writeDraft = (draft: Draft): string => (Object.keys(draft.edits).length > 0 ? JSON.stringify(draft) : '')

export function formOf(environment: CloudEnvironment): Form {
  const { name, repositories, script, network, domains, size } = environment
  return { name, repositories, script, network, domains, size, set: {}, clear: [] }
}

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)
const keysOf = (edits: Edits) => Object.keys(edits) as (keyof Edits)[]

/** What is as it was is no change. */
export function edited({ edits, before }: Draft, now: Form, more: Edits): Draft {
  const all = { ...edits, ...more }
  const next: Draft = { edits: {}, before: {} }
  for (const key of keysOf(all)) {
    if (isSame(all[key], now[key])) continue
    Object.assign(next.edits, { [key]: all[key] })
    Object.assign(next.before, { [key]: key in edits && !(key in more) ? before[key] : now[key] })
  }
  return next
}

export const hasEdits = ({ edits }: Draft, now: Form): boolean =>
  keysOf(edits).some((key) => !isSame(edits[key], now[key]))

/** What somebody else has changed, and the person is changing too. */
export const contestedIn = ({ edits, before }: Draft, now: Form): (keyof Edits)[] =>
  keysOf(edits).filter((key) => key !== 'clear' && !isSame(before[key], now[key]) && !isSame(edits[key], now[key]))

// Repositories -----------------------------------------------------------------------------------------------------------

/** "owner/name", or "owner/name@branch". */
export function readRepository(text: string): Repository {
  const [repo = '', branch = ''] = text.split('@')
  return { repo: repo.trim(), branch: branch.trim() || null }
}

/** Those that were asked for come last, and once. */
export function withGuided({ name, repositories }: Pick<Form, 'name' | 'repositories'>, guided: readonly Repository[]) {
  const isGuided = ({ repo }: Repository) => guided.some((one) => one.repo.toLowerCase() === repo.toLowerCase())
  const names = guided.map(({ repo }) => repo.split('/')[1]).join(', ')
  return {
    name: name || `Linux · ${names}`.slice(0, 200),
    repositories: [...repositories.filter((one) => !isGuided(one)), ...guided],
  }
}

// Variables --------------------------------------------------------------------------------------------------------------

const VARIABLE_NAME_PATTERN = /^[A-Z][A-Z0-9_]{0,127}$/
export const isVariableName = (name: string): boolean => VARIABLE_NAME_PATTERN.test(name)
export const asVariableName = (text: string): string => text.toUpperCase().replace(/[^A-Z0-9_]/g, '_')

type Variables = Pick<Form, 'set' | 'clear'>

export interface VariableRow {
  name: string
  secret: boolean
  /** What it gets when the form is saved. */
  pending: string | null
}

export function variableRows(saved: CloudEnvironment['variables'], { set, clear }: Variables): VariableRow[] {
  const names = [...saved.map(({ name }) => name).filter((name) => !clear.includes(name)), ...Object.keys(set)]
  return [...new Set(names)].map((name) => {
    const pending = Object.hasOwn(set, name) ? set[name] : undefined
    const secret = pending?.secret ?? saved.find((one) => one.name === name)?.secret ?? false
    return { name, secret, pending: pending?.value ?? null }
  })
}

export const withVariable = ({ set, clear }: Variables, name: string, value: { value: string; secret: boolean }) => ({
  set: { ...set, [name]: value },
  clear: clear.filter((one) => one !== name),
})

/** Of one that has a new value, that goes first. */
export function withoutVariable({ set, clear }: Variables, name: string): Variables {
  if (!Object.hasOwn(set, name)) return { set, clear: [...clear, name] }
  const { [name]: _, ...rest } = set
  return { set: rest, clear }
}
