/** What the person writes under a question or a decision in the drawer of needs. */
import { refusal } from '#renderer/composer/sending/delivery.ts'
import type { Outbox } from '#renderer/composer/sending/outbox.ts'
import type { ComposerResult } from '#renderer/foundation/kept/draft.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { buildAnswers, EMPTY_DRAFT, pendingQuestion } from '#renderer/foundation/thread/questions.ts'
import type { ThreadCommands, ThreadState } from '#renderer/foundation/thread/types.ts'
import type { Facts } from './facts.ts'

export const isDecisionId = (id: string): boolean => id.startsWith('decision:')

/** A decision was asked in a reply, and is answered like anything else. */
export async function replyToDecision(facts: Facts, outbox: Outbox, text: string): Promise<ComposerResult> {
  const draft = { text, items: [], operationKey: newOperationKey() }
  if (facts.running) return facts.canSteer ? outbox.steer(text, draft) : refusal('outcome.not_sent')
  return facts.canSend ? outbox.send(text, [], draft) : refusal('outcome.not_sent')
}

/** The agent's question ends only with an answer. One line can answer one question; a set needs its card. */
export async function replyToQuestion(
  state: ThreadState,
  commands: Pick<ThreadCommands, 'answerQuestion'>,
  text: string,
): Promise<ComposerResult> {
  const input = state.userInputs.get(pendingQuestion(state)?.gist?.inputId ?? '')
  const [question, ...more] = input?.questions ?? []
  const option = question?.options.find((option) => option.label === text || option.text === text)
  if (!input || !question || more.length > 0 || !(option || question.other)) return refusal('question.not_sent')

  const draft = { ...EMPTY_DRAFT, ...(option ? { choices: [option.label] } : { other: text }) }
  const answers = buildAnswers([question], new Map([[question.id, draft]]))
  const { kind, message } = await commands.answerQuestion(input.id, answers)
  return kind === 'sent' ? { kind: 'ok' } : { kind: 'error', message }
}
