/** What the person may do in a conversation. In one of their own computer it is everything. */
import type { PersonRef } from '#core/records/open.ts'
import type { MemberRole } from '#renderer/foundation/wire/platform.ts'
import type { ThreadState } from './types.ts'

/** `role` is what the list of conversations says; the people of the conversation itself may not be known yet. */
const roleIn = ({ me, people }: ThreadState, role?: MemberRole | null) =>
  role ?? (me === null ? undefined : people.get(me)?.role)

const isLocal = ({ conversationId }: ThreadState) => conversationId === null

export const mayApprove = (role: MemberRole | undefined) => role === 'owner' || role === 'can_approve'

/** Approvals, and the agent's questions. */
export const canAnswer = (state: ThreadState, role?: MemberRole | null): boolean =>
  isLocal(state) || mayApprove(roleIn(state, role))

export function canStopTurn(state: ThreadState, role?: MemberRole | null): boolean {
  const author = state.turns.get(state.activeTurnId ?? '')?.author
  return isLocal(state) || roleIn(state, role) === 'owner' || (Boolean(author) && author?.id === state.me)
}

/** May let through what the automatic reviewer stopped. */
export const isReviewOwner = (state: ThreadState, role?: MemberRole | null): boolean =>
  isLocal(state) && (roleIn(state, role) ?? 'owner') === 'owner'

/** Where nobody is named it was the person, if nobody else is there. */
export const isAuthorMe = (state: ThreadState, actor: PersonRef | null): boolean =>
  actor ? actor.id === state.me : isLocal(state)
