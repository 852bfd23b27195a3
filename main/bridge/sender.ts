/** Who may ask the host anything, and how a channel gets its answer. */
import { checkValues } from '#core/channels/check.ts'
import type { Handlers, Values, WindowInvocation } from '#core/channels/types.ts'
import type { Off } from '#core/signal.ts'
import type { Caller, Shell } from '#desktop/shell.ts'
import type { WindowContext, WindowContexts } from '#main/windows/context.ts'

/** What a page must not do. Its call is rejected with this message. */
export class IpcRefusedError extends Error {}

export interface SenderNeeds {
  shell: Pick<Shell, 'bridge'>
  windowContexts: WindowContexts
  /** Whether an address is a page of the application. */
  isAppUrl(url: string): boolean
  /** Hears of each call once it is done, before the page does. */
  answered(name: WindowInvocation): void
}

/**
 * Only the page of a main window itself is heard: no frame inside it, no other window, and no page that has moved on to
 * another address.
 */
export function createSenderCheck({ shell, windowContexts, isAppUrl, answered }: SenderNeeds) {
  function checkIpcSender({ page, frame, url }: Caller): WindowContext {
    const context = windowContexts.get(page.id)
    const fits =
      context &&
      !context.window.closed &&
      context.window.page === page &&
      frame &&
      frame.parent === null &&
      frame.id === page.mainFrame.id &&
      isAppUrl(url)
    if (!fits) throw new IpcRefusedError('Refused')
    return context
  }

  /** Binds the one handler of a channel. It runs only for a caller that may ask, with values that fit the channel. */
  function registerIpcHandler<Name extends WindowInvocation>(name: Name, handler: Handlers<WindowContext>[Name]): Off {
    const answer = handler as (window: WindowContext, ...values: Values<Name>) => unknown
    return shell.bridge.handle(name, async (caller, ...sent) => {
      const context = checkIpcSender(caller)
      const values = checkValues(name, sent)
      try {
        return await answer(context, ...values)
      } finally {
        answered(name)
      }
    })
  }

  return { checkIpcSender, registerIpcHandler }
}
