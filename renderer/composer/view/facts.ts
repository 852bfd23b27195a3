/** What the parts of a conversation's view know of it. None of it changes while a reply merely grows. */
import { useRef } from 'react'
import type { ComposerApi } from '#renderer/composer/box/types.ts'
import { awaitsAnswer } from '#renderer/composer/sending/drain.ts'
import type { Outbox } from '#renderer/composer/sending/outbox.ts'
import { isAgentConversation, rightsOf } from '#renderer/composer/sending/rights.ts'
import { type ConversationHandle, useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { keepFields } from '#renderer/foundation/thread/identity.ts'
import { pendingQuestion } from '#renderer/foundation/thread/questions.ts'

/** `useConversationPart` for a record of plain values: it is the same object for as long as it says the same. */
export function useConversationFacts<Told extends object>(
  select: (conversation: ConversationHandle) => Told,
  id?: string,
): Told | null {
  const last = useRef<Told>(undefined)
  return useConversationPart((conversation) => (last.current = keepFields(last.current, select(conversation))), id)
}

export function factsOf({ id, state, meta, commands }: ConversationHandle) {
  const { threadId, activeTurnId } = state
  const rights = rightsOf(state, meta)
  const running = activeTurnId !== null
  const isAgent = isAgentConversation(state, meta)
  return {
    ...{ id, threadId, commands, activeTurnId, running, isAgent, ...rights },
    /** An agent from outside is steered by stopping it, which takes a turn on this computer. */
    canSteer: rights.canControlTurn && (!isAgent || (running && !rights.shared)),
    awaitsAnswer: awaitsAnswer(state),
    /** The question that waits for this person. */
    questionId: rights.canAnswer ? (pendingQuestion(state)?.questionId ?? null) : null,
  }
}

export type Facts = ReturnType<typeof factsOf>

export interface ViewProps {
  facts: Facts
  outbox: Outbox
  composer: ComposerApi
}
