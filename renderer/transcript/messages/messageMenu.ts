/** What the context menu of a message is about, and what it is called. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import { start } from '#renderer/foundation/thread/clip.ts'
import type { ActionTarget, MessageRole } from '#renderer/shell/actions/types.ts'
import { menuSelectionText } from '#renderer/shell/keyboard/menuKeyboard.ts'

/** Asked when the menu opens: text that is selected in the message goes before the message. */
export const messageMenuTarget = (id: string, role: MessageRole, text: string) => (): ActionTarget => {
  const selection = menuSelectionText(id)
  return selection ? { kind: 'selection', text: selection } : { kind: 'message', role, id, text }
}

export function messageMenuName(text: string): string {
  const firstLine = /\S.{0,60}/.exec(text)?.[0] ?? ''
  return translate('actions.menu_message', { text: start(firstLine, 60).trimEnd() })
}
