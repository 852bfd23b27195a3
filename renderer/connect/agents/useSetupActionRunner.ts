/*
 * Gives back a function that either copies a command, with a toast once that has worked, or types
 * it into a new terminal. The dialog closes only when the command stands there; otherwise it stays
 * open and a toast says so.
 */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { closeConnect } from '#renderer/foundation/routes/connect.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { runInTerminal, type SetupAction } from './setup.ts'

/** Takes a command to where the person can use it. */
export function useSetupActionRunner(api: HostApi) {
  const toasts = useToastManager()
  return async ({ terminal, command }: SetupAction) => {
    if (!terminal) {
      if (copyText(command)) toasts.add({ title: translateLive('action.copied') })
    } else if (await runInTerminal(api, command)) closeConnect()
    else toasts.add({ title: translateLive('actions.not_done') })
  }
}
