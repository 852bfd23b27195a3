/** The Vuzez and its specialists as the platform keeps them for a person. A platform without any is an ordinary case. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import {
  amount,
  count,
  flagOrNone,
  isRecord,
  lenient,
  orNull,
  read,
  record,
  someWords,
  words,
  wordsOrNone,
} from '#core/records/open.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { late, z } from '#core/schema.ts'
import { normalizeVuzezColorway } from '#core/templates/template.ts'
import { asPerson, askPlatform } from '#renderer/foundation/cloud/call.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'

/**
 * Requests need no more of the host than this. The object itself is also what `without` remembers,
 * so another host object is asked afresh.
 */
type Platform = Pick<HostApi, 'request'>

const amountOrNone = amount.nullish()

/**
 * Only the id has to be there. Where the platform has several names for one thing, the transform
 * settles which goes first: `colorway` before `appearance`, `homeConversationId` before
 * `threadId`, the usage limit before the hours of the cycle, and any one of three flags makes it
 * the main one. Blank text counts as missing: { id: 'a', name: ' ', threadId: ' t ' } becomes an
 * agent named 'Vuzez' whose home is 't'.
 */
const AccountAgent = late(() =>
  record(() => ({
    id: someWords,
    name: words.default(''),
    about: wordsOrNone,
    instructions: wordsOrNone,
    appearance: wordsOrNone,
    colorway: wordsOrNone,
    model: wordsOrNone,
    main: flagOrNone,
    isMain: flagOrNone,
    is_main: flagOrNone,
    revision: count.nullish(),
    homeConversationId: wordsOrNone,
    threadId: wordsOrNone,
    projectId: wordsOrNone,
    usageLimit: orNull(record(() => ({ maxAwakeHoursPerCycle: amountOrNone }))),
    cycleUsage: orNull(record(() => ({ usedHours: amountOrNone, maxHours: amountOrNone, resetAt: wordsOrNone }))),
  })).transform((agent) => ({
    id: agent.id,
    name: agent.name.trim() || 'Vuzez',
    about: agent.about?.trim() ?? '',
    /** Null: it doesn't say. */
    instructions: agent.instructions ?? null,
    color: normalizeVuzezColorway(agent.colorway ?? agent.appearance),
    model: agent.model?.trim() || null,
    /** The Vuzez itself. */
    isMain: Boolean(agent.isMain || agent.main || agent.is_main),
    revision: agent.revision ?? null,
    homeConversationId: agent.homeConversationId?.trim() || agent.threadId?.trim() || null,
    projectId: agent.projectId?.trim() || null,
    /** Null: as many as it likes. */
    maxAwakeHoursPerCycle: agent.usageLimit?.maxAwakeHoursPerCycle ?? agent.cycleUsage?.maxHours ?? null,
    usedHours: agent.cycleUsage?.usedHours ?? null,
    resetAt: agent.cycleUsage?.resetAt ?? null,
  })),
)
export type AccountAgent = z.infer<typeof AccountAgent>

/**
 * An answer may hold the agent itself or wrap it in `agent`; both are read alike.
 */
const OneAgent = late(() =>
  z.preprocess((body: unknown) => (isRecord(body) && body.agent ? body.agent : body) as never, AccountAgent),
)

/**
 * The id is encoded because it must stay a single path segment. `rest` is appended as it is, so
 * callers pass it ready for a URL.
 */
const pathOf = (id: string, rest = '') => `/api/agents/${encodePathSegment(id)}${rest}`

/** Platforms that said they have none. */
const without = new WeakSet<Platform>()

/**
 * Null means that no list could be had: no answer, a failure, or a platform without agents. An
 * empty list means that the platform did answer, but with nothing that can be read as agents.
 */
export async function listAccountAgents(host: Platform, person?: string | null): Promise<AccountAgent[] | null> {
  if (without.has(host)) return null
  const answer = await askPlatform(host, 'GET', '/api/agents', asPerson(person))
  // Only these statuses say that the platform doesn't offer agents at all. After a 500 or a lost
  // answer the host is asked again next time.
  if (answer && [404, 405, 501].includes(answer.status)) without.add(host)
  if (!answer || !isDone(answer)) return null
  return (isRecord(answer.body) && read(lenient(AccountAgent), answer.body.agents)) || []
}

/**
 * Null stands alike for a lost answer, a refusal and a body that can't be read, so callers can't
 * conclude from it that the agent is gone.
 */
export async function readAccountAgent(host: Platform, id: string, person?: string | null) {
  const answer = await askPlatform(host, 'GET', pathOf(id), asPerson(person))
  return answer && isDone(answer) ? read(OneAgent, answer.body) : null
}

interface AgentFields {
  name: string
  about: string
  instructions?: string | undefined
  color: string
  model?: string | null | undefined
  projectId?: string | null | undefined
}

/**
 * The operation key is new with each call, so calling this again after a lost answer counts as
 * another operation, not as a repeat of the first. Colour is sent under both names that the reader
 * knows, and a blank or null model or project is left out.
 */
export async function createAccountAgent(host: Platform, fields: AgentFields, person?: string | null) {
  const { name, about, instructions = '', color, model, projectId } = fields
  const operationKey = newOperationKey()
  const more = { ...(model && { model }), ...(projectId && { projectId }) }
  const body = { operationKey, name, about, instructions, colorway: color, appearance: color, ...more }
  const answer = await askPlatform(host, 'POST', '/api/agents', { ...asPerson(person), operationKey, body })
  return answer && isDone(answer) ? read(OneAgent, answer.body) : null
}

/**
 * A saved update may still have a null `agent`, when the answer didn't contain one that can be
 * read.
 */
export type AgentUpdate =
  { status: 'saved'; revision: number | null; agent: AccountAgent | null } | { status: 'conflict' | 'failed' }

/** What isn't named stays as it is. */
export async function updateAccountAgent(
  host: Platform,
  id: string,
  { color, ...fields }: Partial<AgentFields>,
  expected: number | null,
  person?: string | null,
): Promise<AgentUpdate> {
  // Only undefined means "not named". Null is sent on: { name: undefined, model: null } sends just
  // the model, as null.
  const said = Object.entries({ ...fields, colorway: color }).filter(([, value]) => value !== undefined)
  // The expected revision travels both in the body and as `ifMatch`. With null neither is sent,
  // and the update is made whatever the agent's revision is.
  const to = expected === null ? {} : { expectedRevision: expected }
  const answer = await askPlatform(host, 'PATCH', pathOf(id), {
    ...asPerson(person),
    body: { ...Object.fromEntries(said), ...to },
    ...(expected !== null && { ifMatch: expected }),
  })
  // This has to come before the general check, which would make a plain failure of it. The caller
  // can then tell that the agent has moved on from the revision it knew.
  if (answer?.status === 409 || answer?.status === 412) return { status: 'conflict' }
  if (!answer || !isDone(answer)) return { status: 'failed' }
  return { status: 'saved', revision: revisionAfter(answer.body, expected), agent: read(OneAgent, answer.body) }
}

/**
 * Takes the revision from the agent in the answer, else from the top of the body, else counts on
 * by one: an update that expected 4 and is told nothing gives 5. With nothing told and nothing
 * expected it stays null.
 */
function revisionAfter(body: unknown, expected: number | null): number | null {
  const told = read(OneAgent, body)?.revision ?? (isRecord(body) ? read(count, body.revision) : null)
  return told ?? (expected === null ? null : expected + 1)
}

/** Null: no limit. */
export async function setAgentUsageLimit(
  host: Platform,
  id: string,
  maxAwakeHoursPerCycle: number | null,
  expected: number | null,
  person?: string | null,
): Promise<{ ok: true; revision: number | null } | { ok: false }> {
  // A null limit is sent as such, since that is what lifts it. A conflict isn't told apart from
  // other failures here.
  const answer = await askPlatform(host, 'PATCH', pathOf(id, '/usage-limit'), {
    ...asPerson(person),
    body: { maxAwakeHoursPerCycle },
    ...(expected !== null && { ifMatch: expected }),
  })
  return answer && isDone(answer) ? { ok: true, revision: revisionAfter(answer.body, expected) } : { ok: false }
}

/**
 * The expected revision goes into the query, as no body is sent. False covers conflicts as well as
 * lost answers, after which the agent may or may not be there.
 */
export async function deleteAccountAgent(host: Platform, id: string, expected: number | null, person?: string | null) {
  const query = expected === null ? '' : `?expectedRevision=${expected}`
  const answer = await askPlatform(host, 'DELETE', pathOf(id) + query, asPerson(person))
  return answer !== null && isDone(answer)
}

// What they work on -------------------------------------------------------------------------------------------------------

const AgentSession = late(() =>
  record(() => ({
    threadId: someWords,
    title: wordsOrNone,
    updatedAt: wordsOrNone,
    archived: flagOrNone,
    childRuns: orNull(
      lenient(
        record(() => ({
          id: someWords,
          name: wordsOrNone,
          status: wordsOrNone,
          turnId: wordsOrNone,
          parentRunId: wordsOrNone,
        })),
      ),
    ),
    session: orNull(record(() => ({ engine: record(() => ({ status: words })) }))),
    needsYou: orNull(record(() => ({ total: count }))),
    pullRequest: orNull(record(() => ({ state: words, repo: someWords, number: z.int(), url: someWords }))),
  })).transform(({ threadId, title, updatedAt, archived, childRuns, session, needsYou, pullRequest: pull }) => ({
    threadId,
    title: title?.trim() || 'Session',
    updatedAt: updatedAt ?? null,
    archived: archived ?? false,
    engineStatus: session?.engine.status ?? null,
    needsYouTotal: needsYou?.total ?? 0,
    pullRequest:
      pull?.state === 'attached'
        ? { repo: pull.repo, number: pull.number, title: title ?? null, url: pull.url, state: 'open', headSha: null }
        : null,
    childRuns: (childRuns ?? []).map((run) => ({
      id: run.id,
      name: run.name?.trim() || run.id,
      status: run.status ?? 'idle',
      turnId: run.turnId ?? null,
      parentRunId: run.parentRunId ?? null,
    })),
  })),
)
export type AccountAgentSession = z.infer<typeof AgentSession>

/**
 * Unlike the list of agents, a failure gives an empty list here, so callers can't tell it from an
 * agent without sessions. Archived sessions are dropped.
 */
export async function listAgentSessions(
  host: Platform,
  id: string,
  person?: string | null,
): Promise<AccountAgentSession[]> {
  const answer = await askPlatform(host, 'GET', pathOf(id, '/sessions?includeChildren=1'), asPerson(person))
  const items = answer && isDone(answer) && isRecord(answer.body) ? answer.body.items : []
  return (read(lenient(AgentSession), items) ?? []).filter(({ archived }) => !archived)
}
