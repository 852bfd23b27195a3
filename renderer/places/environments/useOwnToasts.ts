import { useContext } from 'react'
import { HostContext, useHost } from '#renderer/foundation/state/contexts.ts'
import { type ToastNotice, useToastManager } from '#renderer/kit/toast/toastManager.ts'

/** For what is known only after a wait: it is told to the person who has asked for it, and to nobody who came after them. */
export function useOwnToasts() {
  const host = useContext(HostContext)
  const toasts = useToastManager()
  const person = useHost(({ state }) => state.account.person?.id)
  return (notice: ToastNotice): void => {
    if (host?.getState().state.account.person?.id === person) toasts.add(notice)
  }
}
