/** What a person can answer to an approval, and the keys for it. */
import type { ApprovalView } from '#renderer/foundation/thread/types.ts'
import { chordHint, keyMatches } from '#renderer/kit/core/page/chords.ts'
import { isApplePlatform, isComposing } from '#renderer/kit/core/page/dom.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

export type DecisionChoice = 'allow' | 'allow_conversation' | 'allow_repo' | 'deny'

/** A rule that lasts is never saved by one key. */
export type KeyedChoice = Exclude<DecisionChoice, 'allow_repo'>

export const choiceLabels: Record<DecisionChoice, TextKey> = {
  allow: 'approval.allow_once',
  allow_conversation: 'approval.allow_conversation',
  allow_repo: 'approval.allow_repo',
  deny: 'approval.deny',
}

export const choiceNumbers: Record<KeyedChoice, string> = { allow: '1', allow_conversation: '2', deny: '3' }

const choiceLetters: Record<KeyedChoice, string[]> = { allow: ['Y'], allow_conversation: ['A'], deny: ['D', 'N'] }

const keyedChoices = Object.keys(choiceNumbers) as KeyedChoice[]

/** In the order in which a card shows them. */
export const offeredChoices = ({ options, canSaveRule }: ApprovalView): DecisionChoice[] => [
  ...options.filter((option) => option !== 'deny'),
  ...(canSaveRule ? ['allow_repo' as const] : []),
  ...options.filter((option) => option === 'deny'),
]

export const altHint = (choice: KeyedChoice) => chordHint(`Alt+${choiceNumbers[choice]}`, isApplePlatform())

/** A key that is held down would go on to answer the next approval as well. */
const isFreshPress = (event: KeyboardEvent) => !event.repeat && !event.defaultPrevented && !isComposing(event)

export function choiceOfKey(event: KeyboardEvent, { options }: ApprovalView): KeyedChoice | undefined {
  if (!isFreshPress(event) || event.metaKey || event.ctrlKey || event.altKey) return undefined
  return options.find((choice) =>
    [choiceNumbers[choice], ...choiceLetters[choice]].some((key) => keyMatches(event, key)),
  )
}

/** By the place of the key: with Alt held, a Mac types other signs. */
export function choiceOfAltKey(event: KeyboardEvent): KeyedChoice | undefined {
  if (!isFreshPress(event) || !event.altKey || event.metaKey || event.ctrlKey || event.shiftKey) return undefined
  if (!isApplePlatform() && event.getModifierState('AltGraph')) return undefined
  const digit = /^(?:Digit|Numpad)(\d)$/.exec(event.code)?.[1]
  return keyedChoices.find((choice) => choiceNumbers[choice] === digit)
}
