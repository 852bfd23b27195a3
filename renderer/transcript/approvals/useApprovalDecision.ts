/** Deciding one approval, from a card or from the band. Both are made anew for each approval, and this state with them. */
import { useRef, useState } from 'react'
import type { ApprovalView, CommandOutcome, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { useArmed } from '#renderer/kit/button/useArmed.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { type DecisionChoice, offeredChoices } from './choices.ts'

export type ApprovalCommands = Pick<ThreadCommands, 'decideApproval'>

/** The band appears where the person's hands are. A key or click that was meant for something else must not answer it. */
export const BAND_ARMING_MS = 400

export interface ApprovalDecision {
  /** It has been on the screen long enough to be answered. */
  armed: boolean
  /** Why the last answer didn't arrive. */
  outcome: CommandOutcome | null
  /** The answer that is on its way. */
  choosing: DecisionChoice | null
  decide(choice: DecisionChoice, searchProvider?: string): void
  retry(): void
  /** Whether a control for these choices can't be used now. */
  isLocked(...choices: DecisionChoice[]): boolean
}

function optionsOf(choice: DecisionChoice, searchProvider?: string) {
  if (choice === 'allow_repo') return { remember: true, rememberScope: 'workspace' } as const
  return { remember: choice === 'allow_conversation', ...(searchProvider && { searchProvider }) }
}

export function useApprovalDecision(
  approval: ApprovalView,
  commands: ApprovalCommands,
  canAct: boolean,
  armingMs = 0,
): ApprovalDecision {
  const armed = useArmed(armingMs)
  const [outcome, setOutcome] = useState<CommandOutcome | null>(null)
  const [chosen, setChosen] = useState<DecisionChoice | null>(null)
  const isUnderWay = useRef(false)
  // The Engine's event settles an approval, not its answer to us: the chosen control stays busy until then.
  const choosing = approval.sending ? chosen : null

  async function send(request: () => Promise<CommandOutcome>) {
    if (isUnderWay.current || approval.sending) return
    isUnderWay.current = true
    setOutcome(null)
    const answer = await request().finally(() => {
      isUnderWay.current = false
    })
    // The approval is gone by then, and with it the place where anything could be said about it.
    if (answer.kind === 'already' && answer.by && answer.message) pageToasts.add({ title: answer.message })
    if (answer.kind !== 'sent' && answer.kind !== 'already') setOutcome(answer)
  }

  return {
    armed,
    outcome,
    choosing,
    decide(choice, searchProvider) {
      if (!armed || !canAct || !offeredChoices(approval).includes(choice)) return
      void send(() => {
        setChosen(choice)
        const decision = choice === 'deny' ? 'deny' : 'allow'
        return commands.decideApproval(approval.id, decision, optionsOf(choice, searchProvider))
      })
    },
    retry() {
      if (outcome?.retry) void send(outcome.retry)
    },
    isLocked: (...choices) => !armed || (approval.sending && !choices.some((choice) => choice === choosing)),
  }
}
