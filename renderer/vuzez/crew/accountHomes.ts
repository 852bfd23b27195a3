/** Homes that a person's account keeps, where other computers find them. */
import { asPerson, askPlatform } from '#renderer/foundation/cloud/call.ts'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { isRecord } from '#core/records/open.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { readOwnedGroupThread } from '#renderer/foundation/state/list/listings.ts'
import { type AccountAgent, readAccountAgent } from './accountAgents.ts'
import { failed, type HomeNeeds, type HomeRecycleResult } from './homeResult.ts'
import { patchVuzezIdentity } from './registry.ts'
import { personIn } from './sync.ts'

/**
 * The home isn't as this try expected it. It is kept apart from `failed` because it ends the
 * attempt, so the next one looks at the account anew.
 */
const changed: HomeRecycleResult = { id: null, changed: true }

/**
 * The crew is written before the app adopts the home. A null revision is left out, so that it
 * doesn't wipe one that is already known.
 */
function settleIn({ updateCrew, app }: HomeNeeds, { id }: VuzezIdentity, home: string, revision: number | null) {
  const seat = { homeThreadId: home, accountHomeConversationId: home }
  updateCrew((crew) => patchVuzezIdentity(crew, id, { ...seat, ...(revision !== null && { revision }) }))
  app.adopt(home)
}

export async function openAccountHome(needs: HomeNeeds, member: VuzezIdentity): Promise<string | null> {
  const { api, state, app } = needs
  const person = personIn(state)
  if (person === null) return null
  // Taken before the requests and asked after them: if the app no longer waits by then, the home
  // is neither noted nor adopted.
  const isWaiting = app.waiting()
  const agent = await readAccountAgent(api, member.accountAgentId!, person)
  const home = agent?.id === member.accountAgentId ? agent?.homeConversationId : null
  if (!home || !(await readOwnedGroupThread(api, person, home)) || !isWaiting()) return null
  settleIn(needs, member, home, agent!.revision)
  return home
}

/** What the tries to begin one anew have seen and done. An answer can be lost although it was. */
interface Attempt {
  /**
   * Home and revision from before the first request to recycle. Later tries compare the account
   * with these.
   */
  seen: Pick<AccountAgent, 'homeConversationId' | 'revision'> | null
  isSent: boolean
  made: string | null
  running: Promise<HomeRecycleResult> | null
}

const attempts = new WeakMap<object, Map<string, Attempt>>()

/**
 * Calls for the same person and agent share one run: a second call while the first is under way
 * gets the same promise and sends nothing.
 */
export function recycleAccountHome(needs: HomeNeeds, member: VuzezIdentity): Promise<HomeRecycleResult> {
  const person = personIn(needs.state)
  if (person === null) return Promise.resolve(failed)
  const all = attempts.get(needs.api) ?? new Map<string, Attempt>()
  attempts.set(needs.api, all)
  const key = JSON.stringify([person, member.accountAgentId])
  const attempt = all.get(key) ?? { seen: null, isSent: false, made: null, running: null }
  all.set(key, attempt)
  attempt.running ??= recycle(needs, member, person, attempt)
    .then((result) => {
      // An attempt outlives only a failure after the account was seen, because its request may
      // have been carried out all the same. The next try needs `seen` and `isSent` to recognise
      // that.
      if (result.id !== null || result.changed || !attempt.seen) all.delete(key)
      return result
    })
    .finally(() => {
      attempt.running = null
    })
  return attempt.running
}

async function recycle(needs: HomeNeeds, member: VuzezIdentity, person: string, attempt: Attempt) {
  const { api } = needs
  const agent = await readAccountAgent(api, member.accountAgentId!, person)
  if (agent?.id !== member.accountAgentId || agent?.revision == null) return failed
  const { homeConversationId: home, revision } = agent
  if (!attempt.seen) {
    // Where this computer knows a home, it must be the one that the account names. Otherwise a
    // home would be replaced that the person hasn't seen here.
    const expected = member.accountHomeConversationId ?? member.homeThreadId
    if (expected && expected !== home) return changed
    if (home && !(await readOwnedGroupThread(api, person, home))) return failed
    attempt.seen = { homeConversationId: home, revision }
  }
  const { seen, made } = attempt
  // This answer is older than what was seen before, so nothing can be concluded from it.
  if (revision < seen.revision!) return failed
  let now = revision
  let isCurrent = false
  if (revision !== seen.revision || home !== seen.homeConversationId) {
    // Unless it was one of our own tries, somebody else has done something with it.
    const isMoved = home && home !== seen.homeConversationId && revision !== seen.revision
    // Say home h1 was seen at revision 4, the request was sent and its answer lost. If the account
    // now names h2 at 5, h2 is taken over and nothing is sent again. If only one of the two has
    // moved, or nothing was sent, it is a change from elsewhere.
    if (!isMoved || !attempt.isSent) return changed
    isCurrent = home !== made
    attempt.made = home
  } else {
    // A new home was already made, yet the account still shows the old state. Sending again could
    // begin a second one.
    if (made) return failed
    const isFirst = !attempt.isSent
    // Set before the request, so that one whose answer is lost counts as sent.
    attempt.isSent = true
    const begun = await beginAnew(api, agent, person)
    // On a repeat the conflict may come from our own earlier request, so the attempt is kept and
    // the next try reads how things stand.
    if (begun === 'conflict') return isFirst ? changed : failed
    if (begun === null) return failed
    attempt.made = begun
    now = revision + 1
  }
  const fresh = attempt.made!
  if (!(await readOwnedGroupThread(api, person, fresh))) return failed
  // The person may have changed during the requests, so the state is asked for anew instead of
  // taken from `needs`.
  const state = await api.state().catch(() => null)
  if (!state || personIn(state) !== person) return failed
  settleIn(needs, member, fresh, now)
  return { id: fresh, ...(isCurrent && { current: true as const }) }
}

/** Nothing of an answer is taken whose parts don't fit together. */
async function beginAnew(api: Pick<HostApi, 'request'>, agent: AccountAgent, person: string) {
  const path = `/api/agents/${encodePathSegment(agent.id)}/recycle`
  const answer = await askPlatform(api, 'POST', path, { ...asPerson(person), ifMatch: agent.revision!, body: {} })
  if (answer?.status === 409 || answer?.status === 412) return 'conflict'
  if (!answer || !isDone(answer) || !isRecord(answer.body)) return null
  const { agent: next, previousConversationId: old, conversationId: fresh } = answer.body
  // From revision 4 with home h1, only an answer with the same agent at exactly 5, a new home h2
  // and h1 as the previous one fits. That is why the caller may count the revision on by one.
  const isNext = isRecord(next) && next.id === agent.id && next.revision === agent.revision! + 1
  const isFresh = typeof fresh === 'string' && fresh !== '' && fresh !== agent.homeConversationId
  const fits = isNext && isFresh && next.homeConversationId === fresh && (old ?? null) === agent.homeConversationId
  return fits ? fresh : null
}
