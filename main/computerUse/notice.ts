/** An agent's question for a program waits a few minutes. Whoever works elsewhere meanwhile hears of it by a notice. */
import type { ComputerUseState } from '#core/records/computerUse.ts'
import type { Notice, Shell } from '#desktop/shell.ts'
import { liveContexts, type WindowContexts } from '#main/windows/context.ts'
import { comeForward } from '#main/windows/forward.ts'

export interface ConsentNoticeNeeds {
  shell: Pick<Shell, 'notifications' | 'windows'>
  windowContexts: WindowContexts
  logError(context: string, error: unknown): void
}

/** To be told of each state. */
export function createConsentNotice({ shell, windowContexts, logError }: ConsentNoticeNeeds) {
  let shown: { id: string; notice: Notice | null } | null = null
  return ({ pendingConsent }: ComputerUseState) => {
    if (shown?.id === pendingConsent?.id) return
    shown?.notice?.close()
    shown = null
    if (!pendingConsent) return
    const { id, headline: title, reason: body } = pendingConsent
    const isSeen = shell.windows.focused !== null || !shell.notifications.supported
    const notice = isSeen ? null : shell.notifications.show({ title, body, silent: false })
    notice?.onClick(() => {
      const [context] = liveContexts(windowContexts)
      if (context) comeForward(context.window).catch((error) => logError('notification', error))
    })
    shown = { id, notice }
  }
}
