/** The one way to change a conversation's state, and the store that holds it. */
import { createStore } from 'zustand/vanilla'
import { applyAgentRun } from './agentRuns.ts'
import { agentKeyOf, ensureDispatchEntry, nameAgent, newThreadAgent, putAgent, removeAgent } from './agents.ts'
import { approvalOver, approvalRefused, patchApproval } from './approvals.ts'
import { approveDone } from './autoReview.ts'
import { hydrateThread } from './hydrate.ts'
import { reduceEngineEvent } from './reduceEngine.ts'
import { reducePlatformEvent } from './reducePlatform.ts'
import { asOneChange, initialThreadState, type ThreadOptions } from './state.ts'
import { recordSentSteer } from './steers.ts'
import type { ThreadAction, ThreadState, ThreadStore } from './types.ts'

/** Pure. Answers the very same object when nothing changed. */
export function reduceThreadAction(state: ThreadState, action: ThreadAction): ThreadState {
  // Each case hands back `state` itself when there is nothing to do, because the store tells its
  // listeners of any new object. There is no default: with strict null checks, an action type
  // without a case fails to compile.
  switch (action.type) {
    case 'engine':
      return reduceEngineEvent(state, action.event)
    case 'hydrate':
      return hydrateThread(state, action)
    case 'platform':
      return reducePlatformEvent(state, action.event, action.actor, action.membershipRevision, action.cursor)
    case 'connection': {
      // A missing reason becomes null, so going live without one also clears the reason of an
      // earlier break.
      const { state: word, reason = null } = action
      const same = state.connection.state === word && state.connection.reason === reason
      return same ? state : { ...state, connection: { state: word, reason } }
    }
    case 'search_consent':
      return state.searchConsentSupported === action.supported
        ? state
        : { ...state, searchConsentSupported: action.supported }

    case 'auto_review.blocks': {
      // They are read again after every call that fails, and are nearly always the same.
      const same = JSON.stringify(action.blocks) === JSON.stringify(state.autoReviewBlocks)
      // The texts are compared, so the same blocks in another order count as a change.
      return same ? state : { ...state, autoReviewBlocks: action.blocks }
    }
    case 'auto_review.approving':
      // The set is copied before it grows, since listeners also get the previous state and must
      // find it as it was.
      return state.autoReviewApproving.has(action.target)
        ? state
        : { ...state, autoReviewApproving: new Set(state.autoReviewApproving).add(action.target) }
    case 'auto_review.approve_done':
      return approveDone(state, action)

    case 'approval.sending': {
      const approval = state.approvals.get(action.approvalId)
      // One answer at a time: a second click while the first is on its way changes nothing, nor
      // does an answer to an unknown or settled approval.
      if (approval?.state !== 'waiting' || approval.sending) return state
      return patchApproval(state, approval.id, { sending: action.decision, sent: false })
    }
    case 'approval.sent':
      // The answer was taken; only the Engine's event says what became of it.
      return state.approvals.get(action.approvalId)?.sending
        ? patchApproval(state, action.approvalId, { sent: true })
        : state
    case 'approval.refused':
      return approvalRefused(state, action.approvalId, action.by)
    case 'approval.over':
      return approvalOver(state, action.approvalId)
    case 'approval.unsent':
      // Clearing `sending` lets the person answer again; 'approval.sending' turns away any
      // decision while it is set.
      return state.approvals.get(action.approvalId)?.sending
        ? patchApproval(state, action.approvalId, { sending: null, sent: false })
        : state

    case 'steer.sent':
      return recordSentSteer(state, action)
    case 'steer.returned': {
      // `filter` makes a new array even when it drops nothing, so the lengths decide whether
      // anything changed.
      const sentSteers = state.sentSteers.filter(({ key }) => !action.keys.includes(key))
      return sentSteers.length < state.sentSteers.length ? { ...state, sentSteers } : state
    }

    case 'agent.starting':
      return agentStarting(state, action)
    case 'agent.started':
      return agentStarted(state, startKey(action.operationKey), action.agentId)
    case 'agent.start_failed':
      return removeAgent(state, startKey(action.operationKey))
    case 'agent.stopping': {
      // An agent that has completed can't be marked as stopping again.
      const agent = state.agents.get(action.key)
      return agent && !agent.completed && !agent.stopping ? putAgent(state, { ...agent, stopping: true }) : state
    }
    case 'agent.run':
      return applyAgentRun(state, action.run)
  }
}

/** Names an agent that this page starts until the Engine does. */
const startKey = (operationKey: string) => `start:${operationKey}`

function agentStarting(
  state: ThreadState,
  { operationKey, name, title = null }: Extract<ThreadAction, { type: 'agent.starting' }>,
): ThreadState {
  const key = startKey(operationKey)
  // The same operation key means the same start, so a repeated request keeps the first
  // placeholder.
  if (state.agents.has(key)) return state
  // The agent is put into the state first, so that its transcript entry is made from a state that
  // knows it.
  return ensureDispatchEntry(putAgent(state, { ...newThreadAgent(key, null), operationKey, name, title }), key)
}

/** The Engine may have told of the agent before it answered. */
function agentStarted(state: ThreadState, key: string, agentId: string): ThreadState {
  // Without a placeholder there is nothing to rename: the start has failed, or the agent already
  // goes by the Engine's id.
  if (!state.agents.has(key)) return state
  const known = agentKeyOf(state, agentId)
  if (known === key) return state
  // If another entry already has this id, the placeholder goes, or the agent would be listed
  // twice. Otherwise it is renamed and keeps its place.
  return known ? removeAgent(state, key) : nameAgent(state, key, agentId)
}

export function createThreadStore(options: ThreadOptions): ThreadStore {
  const store = createStore<ThreadState>(() => initialThreadState(options))
  return {
    getState: store.getState,
    subscribe: store.subscribe,
    dispatch(...actions) {
      const [only] = actions
      // The actions run in order, each on the state that the one before it left. They start from
      // the current state, so an empty list yields that same state.
      const next = () => actions.reduce(reduceThreadAction, store.getState())
      // True replaces the whole state instead of merging, as the reducer answers complete states.
      // When it answers the same object, Zustand calls no listener.
      store.setState(actions.length === 1 ? reduceThreadAction(store.getState(), only!) : asOneChange(next), true)
    },
  }
}
