/** What pages ask of the Engine about skills. */
import type { SkillAudit } from '#core/engine/skills.ts'
import { responseProblemText, type SkillResult, toSkillResult } from '#renderer/apps/records/answers.ts'
import { ask, type EngineHost, look, type Told } from '#renderer/foundation/failure/ask.ts'
import { type SkillList, toSkillList } from './groups.ts'

/**
 * The folder isn't sent with the request. It only serves to sort the answer into groups, so a
 * caller has to pass the folder that is open now.
 */
export async function listSkills(api: EngineHost, workspace: string | null): Promise<SkillList | null> {
  const answer = await look(api, 'GET /v1/skills')
  return answer && toSkillList(answer, workspace)
}

/**
 * Exactly one of the two fields is set. Compare with undefined to tell them apart, since a skill's
 * text may be empty and still have been read.
 */
export async function readSkillBody(
  api: EngineHost,
  name: string,
): Promise<{ body: string; problem?: undefined } | { body?: undefined; problem: string }> {
  const { body, answer } = await ask(api, 'GET /v1/skills/{name}', { params: { name } })
  return body ? { body: body.body } : { problem: responseProblemText(answer) ?? '' }
}

/** Null where there is nothing to tell; undefined when it can't be read now. */
export async function readSkillAudit(api: EngineHost, name: string): Promise<SkillAudit | null | undefined> {
  const { kind, body } = await ask(api, 'GET /v1/skills/{name}/audit', { params: { name } })
  // A refusal is an answer as well: a 404 gives null, while a 503 gives undefined and may be tried
  // again. Of several audits only the first counts.
  return kind === 'done' || kind === 'refused' ? (body?.skills[0] ?? null) : undefined
}

/**
 * Takes the promise itself, so that each action below stays one expression, and keeps nothing but
 * the answer.
 */
const resultOf = async (told: Promise<Told<unknown>>): Promise<SkillResult> => toSkillResult((await told).answer)

export const setSkillEnabled = (api: EngineHost, name: string, enabled: boolean): Promise<SkillResult> =>
  resultOf(ask(api, 'POST /v1/skills/{name}', { params: { name }, body: { enabled } }))

/** What the person has seen: the Engine leaves a skill alone that is another by now. */
function seenOf(audit: SkillAudit | null) {
  // What isn't known is left out rather than sent as null. A scope other than these two is dropped
  // as well, so without an audit the result is `{}`.
  const { scope, digest } = audit ?? {}
  return {
    ...((scope === 'project' || scope === 'global') && { scope }),
    ...(digest?.value && { expected_digest: digest.value }),
  }
}

export const trustSkill = (api: EngineHost, name: string, audit: SkillAudit | null): Promise<SkillResult> =>
  resultOf(ask(api, 'POST /v1/skills/{name}/trust', { params: { name }, body: seenOf(audit) }))

export const updateSkill = (api: EngineHost, name: string, audit: SkillAudit | null): Promise<SkillResult> =>
  resultOf(ask(api, 'POST /v1/skills/{name}/update', { params: { name }, body: seenOf(audit) }))

/**
 * Here the same fields travel in the query, where the other actions put them in the body.
 */
export const removeSkill = (api: EngineHost, name: string, audit: SkillAudit | null): Promise<SkillResult> =>
  resultOf(ask(api, 'DELETE /v1/skills/{name}', { params: { name }, query: seenOf(audit) }))

export const installSkill = (api: EngineHost, source: string, scope: 'global' | 'project'): Promise<SkillResult> =>
  resultOf(ask(api, 'POST /v1/skills/install', { body: { source, scope } }))
