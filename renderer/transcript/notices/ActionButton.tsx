/*
 * Draws a button that runs a promised action, shows itself loading until that settles, and puts
 * whatever message comes back into a toast.
 */
import { type ReactNode, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, type ButtonProps } from '#renderer/kit/button/Buttons.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'

/** Answers what the person should be told, if anything. */
export type RunAction = () => Promise<string | null | undefined>

export interface NoticeAction {
  label: string
  run: RunAction
}

/** Busy while its action runs. */
export function ActionButton({ action, ...props }: ButtonProps & { action: NoticeAction }): ReactNode {
  const toasts = useToastManager()
  const [loading, setLoading] = useState(false)

  async function run() {
    setLoading(true)
    // A rejection becomes a message too, so the lines below still run and the button doesn't stay
    // loading.
    const message = await action.run().catch(() => translate('actions.not_done'))
    setLoading(false)
    if (message) toasts.add({ title: message })
  }

  // `loading` and `onClick` come after the caller's props and win over them; variant and size come
  // before and can be replaced.
  return (
    <Button variant="ghost" data-size="compact" {...props} loading={loading} onClick={run}>
      {action.label}
    </Button>
  )
}
