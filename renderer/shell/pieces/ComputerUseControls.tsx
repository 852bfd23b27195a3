import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import type { ComputerUse } from '#renderer/shell/stores/computerUse.ts'

const texts = {
  pause: 'computer_use.pause',
  resume: 'computer_use.resume',
  stop: 'computer_use.stop',
  revoke: 'computer_use.revoke',
} as const

/** What the person can do about an agent that uses their screen. */
export function ComputerUseControls({ state, busy, run }: Pick<ComputerUse, 'state' | 'busy' | 'run'>): ReactNode {
  return ([state?.mode === 'paused' ? 'resume' : 'pause', 'stop', 'revoke'] as const).map((action) => (
    <Button
      // The button that pauses is the one that resumes: the focus stays on it.
      key={action === 'resume' ? 'pause' : action}
      variant={action === 'revoke' ? 'ghost' : 'glass'}
      disabled={busy}
      focusableWhenDisabled
      data-computer-use-bar-action={action}
      onClick={() => void run(({ control }) => control(action))}
    >
      {translate(texts[action])}
    </Button>
  ))
}
