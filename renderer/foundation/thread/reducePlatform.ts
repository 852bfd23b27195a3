/** Applies an event of the platform to a shared conversation: people, the queue, stops, and what agents publish. */
import type { AgentDispatch } from '#core/engine/agentRuns.ts'
import type { PersonRef } from '#core/records/open.ts'
import type { ConversationCursor, PlatformEvent, PublicationRecord } from '#renderer/foundation/wire/platform.ts'
import { agentKeyOf, markAgentStopping, putAgent } from './agents.ts'
import { addNotice } from './entries.ts'
import { without, withValue } from './state.ts'
import type { NoticeEntry, ThreadState } from './types.ts'

/**
 * Each case starts from `state`, the copy made below, and a case that changes nothing returns that
 * copy and not `previous`. The cursor and the membership revision thus move on even when the event
 * has no other effect here.
 */
export function reducePlatformEvent(
  previous: ThreadState,
  event: PlatformEvent,
  actor: PersonRef | null,
  membershipRevision: number,
  cursor: ConversationCursor,
): ThreadState {
  const state: ThreadState = { ...previous, membershipRevision, envelopeCursor: cursor }
  // The notice takes its id from the cursor, so the id depends on where the event stands in the
  // stream and not on its text. A case may therefore tell one thing at most, since a second notice
  // would carry the same id.
  const tell = (next: ThreadState, key: string, vars: NoticeEntry['vars'] = {}, subject: string | null = null) =>
    addNotice(next, { id: `platform:${cursor}`, key, vars, subject, at: event.timestamp ?? null })

  switch (event.event) {
    case 'member.joined': {
      const { member, invited_by: inviter } = event.payload
      const { id, name } = member
      const joined = { ...state, people: withValue(state.people, id, member) }
      return inviter
        ? tell(joined, 'people.joined_invited', { name, inviter: inviter.name }, id)
        : tell(joined, 'people.joined', { name }, id)
    }
    case 'member.removed': {
      const id = event.payload.member_id
      // Whoever has removed them has read the people anew before this comes.
      const name = state.people.get(id)?.name ?? event.payload.name
      // Messages that the removed person still had waiting leave the queue with them.
      const queue = state.queue.filter(({ author }) => author.id !== id)
      const left = { ...state, people: without(state.people, id), queue }
      // Somebody who is both actor and subject went by themselves. With another actor, or with
      // none known, it reads as a removal.
      const how = actor?.id === id ? 'people.left' : 'people.removed'
      // Without a name from either source the person still goes, only silently.
      return name ? tell(left, how, { name }, id) : left
    }
    case 'member.role_changed': {
      const { member_id: id, role } = event.payload
      const member = state.people.get(id)
      if (!member) return state
      const people = withValue(state.people, id, { ...member, role })
      return tell({ ...state, people }, 'people.role_changed', { name: member.name, role }, id)
    }
    case 'queue.added': {
      const { message } = event.payload
      // A message that is sent again keeps its place and its first content.
      const known = state.queue.some(({ id }) => id === message.id)
      return known ? state : { ...state, queue: [...state.queue, message] }
    }
    case 'queue.started':
      return unqueued(state, event.payload.message_id)
    case 'queue.dropped': {
      const next = unqueued(state, event.payload.message_id)
      // `unqueued` hands back the same object when the message wasn't waiting, and then nothing is
      // told. That happens, for example, to a message that `member.removed` has already taken out
      // with its author.
      return next === state ? state : tell(next, 'queue.dropped')
    }
    case 'stop.requested': {
      const { kind, target_id: target } = event.payload
      if (kind === 'agent') return markAgentStopping(state, target, actor)
      // Only the turn under way can be marked. From then on `textStreamed` in reduceEngine.ts
      // ignores further words of that turn, so a late request for another turn must not set it.
      return target === state.activeTurnId ? { ...state, stoppingTurnId: target } : state
    }
    case 'agent.dispatched':
    case 'agent.dispatch_updated':
      return dispatched(state, event.payload)
    case 'publication.recorded':
      return event.payload.kind === 'git.draft_pr' ? published(state, event.payload) : state
  }
}

/**
 * Callers compare the result with what they passed in, so an unknown id has to return the very
 * same object.
 */
function unqueued(state: ThreadState, messageId: string): ThreadState {
  const queue = state.queue.filter(({ id }) => id !== messageId)
  return queue.length < state.queue.length ? { ...state, queue } : state
}

type Dispatched = Extract<PlatformEvent, { event: 'agent.dispatched' }>['payload']

function dispatched(state: ThreadState, sent: Dispatched): ThreadState {
  const agent = state.agents.get(agentKeyOf(state, sent.agent_id) ?? '')
  if (!agent) return state
  // Fields sent as null or left out are dropped before the merge, so a partial update can't erase
  // what is known. Over `{ branch: 'x' }`, `{ branch: null, base: 'main' }` gives branch 'x' and
  // base 'main'.
  const known = Object.entries(sent.dispatch).filter(([, value]) => value !== null && value !== undefined)
  const dispatch: AgentDispatch = { ...agent.dispatch, ...Object.fromEntries(known) }
  // The run id follows the newest event, while name, title, profile, role, model and requester
  // keep the first value they got.
  return putAgent(state, {
    ...agent,
    dispatch,
    runId: sent.run_id ?? agent.runId,
    name: agent.name ?? sent.agent_name ?? null,
    title: agent.title ?? sent.title ?? null,
    profileId: agent.profileId ?? sent.profile_id ?? null,
    fleetRole: agent.fleetRole ?? sent.fleet_role ?? null,
    model: agent.model ?? sent.model ?? null,
    requester: agent.requester ?? dispatch.requester ?? null,
  })
}

/** A pull request belongs to the agent that made it, else to the thread. */
function published(state: ThreadState, publication: PublicationRecord): ThreadState {
  const { agent_id, run_id, pull_request: pull, url, html_url, number, repository } = publication
  const title = publication.title ?? null
  const byRun = run_id ? [...state.agents.values()].find(({ runId }) => runId === run_id) : undefined
  // The agent's own id decides, and the run is asked only when that id leads to no agent.
  const agent = state.agents.get(agentKeyOf(state, agent_id) ?? '') ?? byRun
  // `title` stands before the spread, so a title within the pull request itself wins. Branch, base
  // and changes have no place on the thread and are not kept.
  if (!agent) return pull ? { ...state, pullRequest: { title, ...pull } } : state

  const { dispatch } = agent
  // An address alone is enough for a link. If a number, a repository or `html_url` came with it
  // but no pull request, the one already known stays.
  const bare = url && !html_url && !number && !repository
  return putAgent(state, {
    ...agent,
    dispatch: {
      ...dispatch,
      pr: pull
        ? { title: publication.title ?? dispatch?.pr?.title ?? null, ...pull }
        : bare
          ? { title, url }
          : (dispatch?.pr ?? null),
      branch: publication.branch ?? dispatch?.branch ?? null,
      base: publication.base ?? dispatch?.base ?? null,
      changes: publication.changes ?? dispatch?.changes ?? null,
    },
  })
}
