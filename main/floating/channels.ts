/**
 * The channels of the floating window. Its page and the main windows may each use their own; whoever calls one of the
 * others gets the answer that changes nothing.
 */
import { checkValues } from '#core/channels/check.ts'
import type { Answer, FloatingInvocation, Message, Values } from '#core/channels/types.ts'
import type { Caller } from '#desktop/shell.ts'
import { createSenderCheck, type SenderNeeds } from '#main/bridge/sender.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { Panel } from './panel.ts'

export interface FloatingChannelsNeeds extends Omit<SenderNeeds, 'answered'> {
  panel: Pick<Panel, 'window'>
}

/** Answers who calls, or null when it may not. */
type Door<Sender> = (caller: Caller) => Sender | null

export function createFloatingChannels({ shell, windowContexts, isAppUrl, panel }: FloatingChannelsNeeds) {
  const { checkIpcSender } = createSenderCheck({ shell, windowContexts, isAppUrl, answered() {} })

  const mainWindow: Door<WindowContext> = (caller) => {
    try {
      return checkIpcSender(caller)
    } catch {
      return null
    }
  }

  const floatingPage: Door<true> = ({ page, frame, url }) => {
    const isItself = page === panel.window?.page && frame.parent === null && frame.id === page.mainFrame.id
    return isItself && isAppUrl(url) && /^[^#]*#\/floating\/(solid|glass)$/.test(url) ? true : null
  }

  /** Values that don't fit reject the call. */
  function answer<Name extends FloatingInvocation, Sender>(
    name: Name,
    door: Door<Sender>,
    refused: Answer<Name>,
    run: (sender: Sender, ...values: Values<Name>) => Answer<Name> | Promise<Answer<Name>>,
  ) {
    shell.bridge.handle(name, (caller, ...sent) => {
      const sender = door(caller)
      return sender === null ? refused : run(sender, ...checkValues(name, sent))
    })
  }

  /** Values that don't fit are passed over. */
  function hear<Name extends Message, Sender>(
    name: Name,
    door: Door<Sender>,
    run: (sender: Sender, ...values: Values<Name>) => void,
  ) {
    shell.bridge.listen(name, (caller, ...sent) => {
      const sender = door(caller)
      if (sender === null) return
      let values: Values<Name>
      try {
        values = checkValues(name, sent)
      } catch {
        return
      }
      run(sender, ...values)
    })
  }

  return { mainWindow, floatingPage, answer, hear }
}
