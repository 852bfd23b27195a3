/** What an agent does in programs that have windows, by the action that its call names. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { clipFirstLine } from './receiptsText.ts'
import { isWritten, type ToolInput } from './tools.ts'

/** On its own screen, and on the person's. */
const byScreen = new Map<unknown, [own: TextKey, persons: TextKey]>([
  ['look', ['computer_use.step.look', 'computer_use.step.look_yours']],
  ['wait', ['computer_use.step.wait', 'computer_use.step.wait_yours']],
  ['open', ['computer_use.step.open', 'computer_use.step.open_yours']],
])

const byPlace = new Map<unknown, TextKey>([
  ['click', 'computer_use.step.click'],
  ['drag', 'computer_use.step.drag'],
])

/** Null for an action that there are no words for. */
export function screenLabel({ metadata }: EngineItem, input: ToolInput = {}): string | null {
  const { action, screen, amount, x, y } = input
  const text = clipFirstLine(isWritten(input.text) ? input.text : '', 80)
  const named = byScreen.get(action)
  if (named) return translate(named[screen === 'person' ? 1 : 0], { text })
  const key = byPlace.get(action)
  // The Engine says what lies there, where programs tell.
  if (key) return translate(key, { target: isWritten(metadata?.target) ? metadata.target : `${x}, ${y}` })
  if (action === 'type') return translate('computer_use.step.type', { text })
  if (action === 'keys') return translate('computer_use.step.keys', { text })
  if (action !== 'scroll') return null
  return translate(Number(amount) < 0 ? 'computer_use.step.scroll_up' : 'computer_use.step.scroll_down')
}
