/** Keys as whoever lists them writes them. */
import { chordBinding, formatKeyBinding, type KeyBinding } from '#core/keys/chords.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { COMPOSER_KEY_HINTS } from '#renderer/shell/actions/registry.ts'

/** A text with a blank is two keys, one after the other. */
export const keyCaps = (keys: KeyBinding, mac: boolean): string[] =>
  (mac ? keys.mac : keys.other).split(' ').map((part) => formatKeyBinding({ mac: part, other: part }, mac))

const sentByModEnter: Partial<Record<TextKey, string>> = {
  'actions.key_send': 'Mod+Enter',
  'actions.key_newline': 'Enter',
  'actions.key_steer': 'Shift+Mod+Enter',
}

/** The keys of the message box, which follow the one that sends. */
export const composerKeyRows = (sendKey: 'enter' | 'mod-enter'): { label: TextKey; keys: KeyBinding }[] =>
  COMPOSER_KEY_HINTS.map(({ label, keys }) => {
    const other = sendKey === 'mod-enter' ? sentByModEnter[label] : undefined
    return { label, keys: other ? chordBinding(other) : keys }
  })
