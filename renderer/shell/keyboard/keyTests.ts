/** Keys that mean something without a modifier. */
import { chordsOf, type KeyPress } from '#core/keys/press.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'

type Press = KeyPress & { readonly repeat?: boolean }

export const hasCommandModifier = ({ metaKey, ctrlKey, altKey }: Press): boolean => metaKey || ctrlKey || altKey

/** The capital of the letter that was pressed, alone or with Shift. In other scripts: of the letter at that place. */
export const pressedLetter = (event: Press): string | null =>
  /^(?:Shift\+)?([A-Z])$/.exec(chordsOf(event, isMac)[0] ?? '')?.[1] ?? null

const isBare = (letter: string) => (event: Press) => !event.repeat && !event.shiftKey && pressedLetter(event) === letter

export const isGoChordStart = isBare('G')
export const isNewSessionKey = isBare('C')
export const isShortcutSheetKey = (event: Press): boolean =>
  event.key === '?' && !event.repeat && !hasCommandModifier(event)
