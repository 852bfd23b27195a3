/** The conversations in which the Vuzez and its specialists are at home. A specialist has one in each folder. */
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import { ask, type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { codeOf } from '#renderer/foundation/failure/failure.ts'
import { crewKeyIn, readCrew, updateCrew } from '#renderer/foundation/notices/crew.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { openAccountHome, recycleAccountHome } from './accountHomes.ts'
import { failed, type HomeNeeds, type HomeRecycleResult } from './homeResult.ts'
import { patchVuzezIdentity } from './registry.ts'
import { introduce, syncCrew } from './sync.ts'

interface Attempt {
  key: OperationKey
  running: Promise<HomeRecycleResult> | null
}

const attempts = new WeakMap<EngineHost, Map<string, Attempt>>()

/** Who asks twice gets one home; who asks again because nobody answered gets the one that was made. */
function once(api: EngineHost, what: string, run: (key: OperationKey) => Promise<HomeRecycleResult>) {
  const all = attempts.get(api) ?? new Map<string, Attempt>()
  attempts.set(api, all)
  const attempt = all.get(what) ?? { key: newOperationKey(), running: null }
  all.set(what, attempt)
  attempt.running ??= run(attempt.key)
    .then((result) => {
      if (result.id !== null) all.delete(what)
      return result
    })
    .finally(() => {
      attempt.running = null
    })
  return attempt.running
}

/** The Engine sets it up as the Vuzez is. Null stands for the Vuzez itself, which is at home in that folder. */
async function beginHome(
  { api, state }: HomeNeeds,
  member: VuzezIdentity | null,
  operationKey: OperationKey,
  workspace?: string | null,
): Promise<HomeRecycleResult> {
  const told = await ask(api, 'POST /v1/ossels/{id}/recycle', {
    params: { id: member?.id ?? 'default' },
    body: workspace ? { workspace } : {},
    operationKey,
    expectedWorkspace: state.workspace,
  })
  if (told.body) return { id: told.body.home_thread_id }
  if (told.kind !== 'refused') return failed
  if (codeOf(told.answer) === 'saved_vuzez_not_found') return { id: null, missing: true }
  return member && [404, 405, 501].includes(told.answer.status) ? beginPlainHome(api, member, operationKey) : failed
}

/** Where the Engine keeps no specialists, their conversation says what they are. */
async function beginPlainHome(api: EngineHost, one: VuzezIdentity, operationKey: OperationKey) {
  const { model, providerId, externalAgentId: agent } = one
  const brain = agent
    ? { executor: { kind: 'acp', agent_id: agent, ...(model && { config: { model } }) } }
    : model && { model, ...(providerId && { model_provider_id: providerId }) }
  const { body } = await ask(api, 'POST /v1/threads', {
    operationKey,
    body: {
      title: one.name,
      ...(one.instructions && { system_prompt: one.instructions }),
      ...(one.permissionPosture && { permission_posture: one.permissionPosture }),
      ...brain,
    },
  })
  return body?.id ? { id: body.id } : failed
}

/** Whether its conversation is still there, and neither put away nor somebody else's. Undefined: nobody can say. */
async function isHome(api: EngineHost, thread: string, id: string): Promise<boolean | undefined> {
  const threads = await look(api, 'GET /v1/threads/summary', { query: { thread_ids: thread } })
  if (!threads) return undefined
  const home = threads.find((one) => one.id === thread)
  return home !== undefined && !home.archived && (home.vuzez_id ?? id) === id
}

const settleIn = ({ updateCrew }: HomeNeeds, { id }: VuzezIdentity, home: string) =>
  updateCrew((crew) => patchVuzezIdentity(crew, id, { homeThreadId: home, engineHomeThreadId: home }))

/** From a window without a folder they are at home in the scratch folder, as the Vuzez itself is. Null: there is no Engine. */
async function moveToEngine<Needs extends HomeNeeds>(needs: Needs): Promise<Needs | null> {
  const { api, app, state: before } = needs
  if (before.workspace !== null) return needs
  if (!(await app.hasEngine())) return null
  const state = await api.state()
  // Who has a home there keeps it.
  await syncCrew({ api, state })
  return { ...needs, state, updateCrew: (change) => updateCrew(crewKeyIn(state), change) }
}

const asKnownIn = ({ state }: HomeNeeds, member: VuzezIdentity) =>
  readCrew(crewKeyIn(state)).crew.ossels.find(({ id }) => id === member.id) ?? member

const engineHomeOf = ({ engineHomeThreadId, accountAgentId, homeThreadId }: VuzezIdentity) =>
  engineHomeThreadId ?? (accountAgentId ? null : homeThreadId)

/** Answers the conversation, or null when it can't be opened. Who has gone elsewhere meanwhile stays there. */
export async function openVuzezHome(given: HomeNeeds, one: VuzezIdentity): Promise<string | null> {
  const isWaiting = given.app.waiting()
  if (one.accountAgentId && one.homeThreadId !== engineHomeOf(one)) return openAccountHome(given, one)
  const needs = await moveToEngine(given)
  if (!needs) return null
  const { api, app, state } = needs
  const member = needs === given ? one : asKnownIn(needs, one)
  const home = engineHomeOf(member)

  const isThere = home ? await isHome(api, home, member.id) : false
  if (isThere === undefined) return null
  const found = isThere
    ? { id: home! }
    : await once(api, `open ${member.id} ${home} ${state.workspace}`, (key) => moveIn(needs, member, key))
  if (found.id === null) return null
  if (!isThere) settleIn(needs, member, found.id)
  if (isWaiting()) app.openResumed(found.id, member.name)
  return found.id
}

/** One that the Engine hasn't heard of yet is told to it first. */
async function moveIn(needs: HomeNeeds, member: VuzezIdentity, key: OperationKey): Promise<HomeRecycleResult> {
  const begun = await beginHome(needs, member, key)
  if (begun.id !== null || !begun.missing) return begun
  return (await introduce(needs.api, member)) ? beginHome(needs, member, key) : failed
}

export interface Recycling extends HomeNeeds {
  /** Null for the Vuzez itself. */
  member: VuzezIdentity | null
}

/** A fresh conversation in place of the old one, which stays as one like any other. */
export async function recycleVuzezHome(given: Recycling): Promise<HomeRecycleResult> {
  const isWaiting = given.app.waiting()
  const { member } = given
  if (member?.accountAgentId && member.homeThreadId !== member.engineHomeThreadId) {
    return recycleAccountHome(given, member)
  }
  const recycling = await moveToEngine(given)
  if (!recycling) return failed
  const { api, app, state } = recycling
  const folder = state.scratchFolder ?? state.homeDir ?? state.workspace
  const what = `recycle ${member?.id} ${member?.homeThreadId} ${state.workspace}`
  const result = await once(api, what, (key) => beginHome(recycling, member, key, member ? null : folder))
  if (result.id === null) return result
  if (member) settleIn(recycling, member, result.id)
  else app.setHome(result.id)
  if (isWaiting()) app.openResumed(result.id, member?.name ?? null)
  return result
}
