/** Reads and changes a person's environments, and begins conversations in them. */
import { z } from '#core/schema.ts'
import { ENVIRONMENT_LIMITS } from '#core/records/environments.ts'
import { isRecord, orNull, read, record, someWords } from '#core/records/open.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { ModelFields, OperationKey } from '#renderer/foundation/thread/types.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { askPlatform, type CallOptions, type PlatformHost, type PlatformRefusal, readPlatformRefusal } from './call.ts'
import {
  type CloudEnvironment,
  type EnvironmentsView,
  NETWORK_PRESETS,
  type NetworkPreset,
  readCloudEnvironment,
  readEnvironmentsView,
} from './environmentRecords.ts'

// Refusals ---------------------------------------------------------------------------------------------------------------

type GateKey = Extract<TextKey, `environments.gate.${string}`>
/** Why environments can't be used, or one can't be changed. */
export type EnvironmentGate = Exclude<
  GateKey extends `environments.gate.${infer Gate}` ? Gate : never,
  'closed' | 'closed_project' | 'no_time'
>

/**
 * The platform's refusal with what a page needs to explain it: `gate` picks the text, and
 * `problems` can make it more exact when the gate is 'invalid'.
 */
export interface EnvironmentRefusal extends PlatformRefusal {
  gate: EnvironmentGate
  /**
   * `field` is empty where the platform named none. Entries without a code in words are left out.
   */
  problems: readonly { code: string; field: string }[]
  /** The environment's own by now. */
  revision: number | null
}

export type EnvironmentResult<Value> = { ok: true; value: Value } | { ok: false; refusal: EnvironmentRefusal }

/**
 * Keyed by status and code together, with one space between, just as environmentGate builds the
 * name. A known code under another status doesn't match and goes on to the wider rules.
 */
const gates: Readonly<Record<string, EnvironmentGate>> = {
  '404 environment_not_found': 'gone',
  '403 environment_person_required': 'person',
  '503 hosted_compute_coming_soon': 'coming_soon',
  '409 environment_revision_conflict': 'changed',
  '409 environment_name_taken': 'name_taken',
  '409 environment_limit_reached': 'limit',
  '409 environment_archived': 'archived',
  '409 environment_default_locked': 'default_locked',
  '403 organization_internet_limited': 'organization',
  '422 computer_vm_eu_opt_in_required': 'eu',
  '422 computer_size_unavailable': 'size_unavailable',
  '422 computer_environment_unsupported': 'not_available',
}
/**
 * Asked last, by status alone. So 404 with an unknown code means 'not_available', while '404
 * environment_not_found' has already become 'gone'.
 */
const gatesByStatus: Readonly<Record<number, EnvironmentGate>> = {
  0: 'not_available',
  404: 'not_available',
  405: 'not_available',
  428: 'changed',
  503: 'not_available',
}

/**
 * Goes from the narrowest rule to the widest, and the first match wins. 422 with
 * 'environment_name_invalid' has no entry in `gates` and becomes 'invalid' by its prefix. 503
 * without a code becomes 'not_available' by its status, and a 409 with an unknown code ends as
 * 'other'.
 */
export function environmentGate(status: number, code: string | null, state?: string): EnvironmentGate {
  const name = `${status} ${code}`
  if (Object.hasOwn(gates, name)) return gates[name]!
  // The code alone doesn't decide this one. Without the state 'coming_soon' it falls through to
  // 'other', since 409 has no entry by status.
  if (name === '409 launch_capability_unavailable' && state === 'coming_soon') return 'coming_soon'
  if (status === 422 && code?.startsWith('environment_')) return 'invalid'
  return gatesByStatus[status] ?? 'other'
}

/**
 * Takes null too, for when no answer came. Body and details count as empty unless they are
 * records, so a refusal in an unexpected shape still gets a gate, no problems and a null revision.
 */
export function readEnvironmentRefusal(answer: RequestResult | null): EnvironmentRefusal {
  const refusal = readPlatformRefusal(answer)
  const body = isRecord(answer?.body) ? answer.body : {}
  const { state, problems, revision } = isRecord(body.details) ? body.details : {}
  const all = Array.isArray(problems) ? problems.filter(isRecord) : []
  return {
    ...refusal,
    gate: environmentGate(refusal.status, refusal.code, typeof state === 'string' ? state : undefined),
    problems: all.flatMap(({ code, field }) =>
      typeof code === 'string' ? [{ code, field: typeof field === 'string' ? field : '' }] : [],
    ),
    revision: read(z.int().min(0), revision),
  }
}

/**
 * Codes that aren't listed here cause no error: environmentRefusalText passes over them and falls
 * back to the text of the gate.
 */
const ENVIRONMENT_PROBLEM_TEXTS: Readonly<Record<string, TextKey>> = {
  environment_name_invalid: 'environments.problem.name',
  environment_repositories_too_many: 'environments.problem.repositories_many',
  environment_repository_invalid: 'environments.problem.repository',
  environment_repository_duplicated: 'environments.problem.repository_twice',
  environment_setup_script_too_large: 'environments.problem.script_large',
  environment_variables_too_many: 'environments.problem.variables_many',
  environment_variables_too_large: 'environments.problem.variables_large',
  environment_variable_name_invalid: 'environments.problem.variable_name',
  environment_variable_name_reserved: 'environments.problem.variable_reserved',
  environment_variable_name_model_key: 'environments.problem.variable_model_key',
  environment_variable_duplicated: 'environments.problem.variable_twice',
  environment_variable_value_too_large: 'environments.problem.variable_large',
  environment_network_allow_invalid: 'environments.problem.site',
  environment_network_allow_too_many: 'environments.problem.sites_many',
  environment_network_allowlist_empty: 'environments.problem.allowlist_empty',
}

/**
 * Tells one problem at most: the first with a text of its own, and only under the gate 'invalid'.
 * With an unknown code followed by 'environment_name_invalid' the person reads
 * 'environments.problem.name'. Under any other gate the problems are ignored.
 */
export function environmentRefusalText({ gate, problems }: Pick<EnvironmentRefusal, 'gate' | 'problems'>): string {
  // The codes come from outside, so only the table's own keys count. A code such as 'constructor'
  // would otherwise find something inherited that is no text key.
  const known = problems.find(({ code }) => Object.hasOwn(ENVIRONMENT_PROBLEM_TEXTS, code))
  return translate(gate === 'invalid' && known ? ENVIRONMENT_PROBLEM_TEXTS[known.code]! : `environments.gate.${gate}`)
}

// Calls ------------------------------------------------------------------------------------------------------------------

const own = (refusal: PlatformRefusal, gate: EnvironmentGate) =>
  ({ ok: false, refusal: { ...refusal, gate, problems: [], revision: null } }) as const
/**
 * Shared by the functions that refuse before anything is sent, hence status 0. It has no problems,
 * so its text is the general one for 'invalid'.
 */
const invalid = own({ status: 0, code: 'invalid', message: null }, 'invalid')

/**
 * The one way to the platform for everything below. Failures come back as a refusal with a gate,
 * and `reader` makes the value out of a body that arrived. A reader says null for what it can't
 * read. The refusal 'unreadable' that follows comes after the platform reported success, so it
 * doesn't prove that a change wasn't made.
 */
async function environmentCall<Value>(
  host: PlatformHost,
  [method, path]: ['GET' | 'POST' | 'PATCH', string],
  reader: (body: unknown) => Value | null,
  options?: CallOptions,
): Promise<EnvironmentResult<Value>> {
  const answer = await askPlatform(host, method, path, options)
  if (!answer || !isDone(answer)) return { ok: false, refusal: readEnvironmentRefusal(answer) }
  const value = reader(answer.body ?? {})
  // Compared with null and not just tested for truth, so a reader may return an empty or zero
  // value as a success.
  return value === null
    ? own({ status: answer.status, code: 'unreadable', message: null }, 'other')
    : { ok: true, value }
}

const all = '/api/environments'
/**
 * Only the id is encoded. `rest` is appended as it is and has to bring its own leading slash.
 */
const pathTo = (id: string, rest = '') => `${all}/${encodePathSegment(id)}${rest}`
/**
 * Changes answer with the environment under `environment`, unlike the list, which holds the
 * entries themselves. Any other body is read as null and ends as 'unreadable'.
 */
const readChanged = (body: unknown) => readCloudEnvironment(isRecord(body) ? body.environment : null)
/**
 * Whole numbers from 0 to 999,999,999. NaN and fractions fail at the first test.
 */
const isRevision = (revision: number) => Number.isInteger(revision) && revision >= 0 && revision <= 999_999_999

export const listEnvironments = (
  host: PlatformHost,
  options?: Pick<CallOptions, 'accountId'>,
): Promise<EnvironmentResult<EnvironmentsView>> => environmentCall(host, ['GET', all], readEnvironmentsView, options)

/**
 * A whole form and no patch: name, repositories, script and variable changes are sent on every
 * update, so whoever changes one of them must fill in the others from the current environment.
 */
export interface EnvironmentForm {
  name: string
  repositories: { repo: string; branch?: string | null }[]
  script: string
  /** Without one it stays as it is. */
  network?: NetworkPreset | null
  /**
   * Sent only together with `network`. Without a preset, changes to the domains are dropped
   * without a refusal.
   */
  domains: string[]
  size?: string | null
  /** Variables that get a new value, and those that lose theirs. */
  set: Record<string, { value: string; secret: boolean }>
  /**
   * Names only. A variable in neither `set` nor `clear` isn't mentioned in the request.
   */
  clear: string[]
}

const limits = ENVIRONMENT_LIMITS
/**
 * Counts UTF-8 bytes and not characters: with a limit of 4, '€€' has length 2 but takes 6 bytes
 * and fails. A NUL character fails at any length.
 */
const bytesUpTo = (most: number) =>
  z.string().refine((text) => !text.includes('\0') && new TextEncoder().encode(text).length <= most)
const VariableName = z.string().min(1).max(limits.variableNameMaxChars)

/**
 * Strict at each level, so a key that isn't listed fails the whole body instead of being dropped.
 * `set` and `clear` are each held to `variablesMax` by themselves. Variables that the environment
 * already has aren't counted, so the platform can still refuse the total.
 */
const Body = z.strictObject({
  name: z.string().min(1).max(limits.nameMaxChars),
  repositories: z
    .array(z.strictObject({ repo: z.string().min(3).max(201), branch: z.string().max(255).nullable() }))
    .max(limits.repositoriesMax),
  setup: z.strictObject({ script: bytesUpTo(limits.setupScriptMaxBytes) }),
  network: z
    .strictObject({ preset: z.enum(NETWORK_PRESETS), domains: z.array(z.string().max(253)).max(limits.domainsMax) })
    .optional(),
  size: z.string().min(1).max(32).optional(),
  variables: z.strictObject({
    set: z
      .record(VariableName, z.strictObject({ value: bytesUpTo(limits.variableValueMaxBytes), secret: z.boolean() }))
      .refine((set) => Object.keys(set).length <= limits.variablesMax),
    clear: z.array(VariableName).max(limits.variablesMax),
  }),
})

/** What is sent, or null when something in it is sure to be refused. */
export function checkEnvironmentForm({
  name,
  repositories,
  script,
  network,
  domains,
  size,
  set,
  clear,
}: EnvironmentForm) {
  // Tidied before it is checked, so a name of blanks is empty by then and fails. A branch ' main '
  // becomes 'main', and one of blanks becomes null. Empty domains are left out. The script and the
  // variables go unchanged, since blanks may matter there. An empty `network` or `size` leaves its
  // key out altogether.
  return read(Body, {
    name: name.trim(),
    repositories: repositories.map(({ repo, branch }) => ({ repo: repo.trim(), branch: branch?.trim() || null })),
    setup: { script },
    ...(network && { network: { preset: network, domains: domains.map((one) => one.trim()).filter(Boolean) } }),
    ...(size && { size }),
    variables: { set, clear },
  })
}

/**
 * Each call without a key gets a new one. To repeat an attempt whose answer was lost as the same
 * operation, the caller has to pass the first key again.
 */
export async function createEnvironment(
  host: PlatformHost,
  form: EnvironmentForm,
  operationKey: OperationKey = newOperationKey(),
): Promise<EnvironmentResult<CloudEnvironment>> {
  const body = checkEnvironmentForm(form)
  return body ? environmentCall(host, ['POST', all], readChanged, { body, operationKey }) : invalid
}

/**
 * Needs the revision that the form was filled from: sent as `ifMatch`, it lets the platform refuse
 * with 'changed' when somebody else saved in between. A bad form or revision is refused without a
 * request.
 */
export async function updateEnvironment(
  host: PlatformHost,
  id: string,
  revision: number,
  form: EnvironmentForm,
): Promise<EnvironmentResult<CloudEnvironment>> {
  const body = checkEnvironmentForm(form)
  if (!body || !isRevision(revision)) return invalid
  return environmentCall(host, ['PATCH', pathTo(id)], readChanged, { body, ifMatch: revision })
}

/**
 * Sends no revision, unlike an update or a new default, so it isn't tied to the state that the
 * person last saw.
 */
export const archiveEnvironment = (host: PlatformHost, id: string): Promise<EnvironmentResult<CloudEnvironment>> =>
  environmentCall(host, ['POST', pathTo(id, '/archive')], readChanged)

/**
 * Async so that a refused revision, which is a plain object, reaches the caller as a promise like
 * the other outcome.
 */
export const setDefaultEnvironment = async (
  host: PlatformHost,
  id: string,
  revision: number,
): Promise<EnvironmentResult<CloudEnvironment>> =>
  isRevision(revision)
    ? environmentCall(host, ['POST', pathTo(id, '/default')], readChanged, { ifMatch: revision })
    : invalid

// Conversations ----------------------------------------------------------------------------------------------------------

export interface CloudThreadRequest extends ModelFields {
  environmentId: string
  /**
   * Blanks count as none, and the key is then left out.
   */
  branch?: string | null
  operationKey?: OperationKey
  projectId?: string | null
  title?: string
  /**
   * This and `accountIncarnation` are options of the call and stay out of the body.
   */
  accountId?: string
  accountIncarnation?: string
}

export interface NewCloudThread {
  threadId: string
  /** Null where nothing has to be started. */
  computerId: string | null
}

const Made = record(() => ({ id: someWords, computerId: orNull(someWords) }))

/**
 * Begins a conversation in an environment. One operation key goes both into the body and into the
 * call's options, so the two can't differ. The title and branch are trimmed but not otherwise
 * checked here, so limits on them show up as the platform's refusal.
 */
export function createCloudThread(
  host: PlatformHost,
  request: CloudThreadRequest,
): Promise<EnvironmentResult<NewCloudThread>> {
  const { environmentId, branch, operationKey = newOperationKey(), projectId, title, ...more } = request
  // Whatever isn't taken out by name in these two steps counts as a model field and is sent in the
  // body. A new field of CloudThreadRequest that doesn't belong there has to be taken out here.
  const { accountId, accountIncarnation, ...model } = more
  // Spreading an empty or missing value adds nothing, so blank options leave no key behind. The
  // model fields come last and would win over an earlier key of the same name.
  const body = {
    computer: { environmentId, ...(branch?.trim() && { branch: branch.trim() }), euComputeOptIn: true },
    operationKey,
    ...(projectId && { projectId }),
    ...(title?.trim() && { title: title.trim() }),
    ...model,
  }
  const account = { ...(accountId && { accountId }), ...(accountIncarnation && { accountIncarnation }) }
  const readMade = (answer: unknown) => {
    const made = read(Made, answer)
    // Null passes through, which environmentCall reports as 'unreadable'.
    return made && { threadId: made.id, computerId: made.computerId ?? null }
  }
  return environmentCall(host, ['POST', '/v1/threads'], readMade, { body, operationKey, ...account })
}
