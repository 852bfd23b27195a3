/** What can be said to a question, here or where it was asked. */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import type { Answering, Decide } from './useAnswers.ts'

/** The same for as long as the page is open. */
export interface RowActions {
  open(session: string): void
  togglePeek(item: string): void
  togglePin(item: string): void
  decide: Decide
  dismissFailure(session: string): void
}

interface AnswersProps {
  approval: string
  actions: Pick<RowActions, 'open' | 'decide'>
  /** The conversation in which it is answered. Without one it is answered here. */
  owner: string | null
  answering: Answering | undefined
}

export function Answers({ approval, actions, owner, answering }: AnswersProps): ReactNode {
  if (owner) {
    return (
      <Button data-size="compact" onClick={() => actions.open(owner)}>
        {translate('work.open_session')}
      </Button>
    )
  }
  const waits = { 'data-size': 'compact', disabled: answering === 'busy', focusableWhenDisabled: true } as const
  return (
    <>
      <Button {...waits} onClick={() => actions.decide(approval, 'allow')}>
        {translate('approval.allow')}
      </Button>
      <Button {...waits} variant="ghost" onClick={() => actions.decide(approval, 'deny')}>
        {translate('approval.deny')}
      </Button>
    </>
  )
}
