/** Who gets a key that is pressed in a terminal. */
import { canonicalChord } from '#core/keys/chords.ts'
import { chordsOf, type KeyPress } from '#core/keys/press.ts'
import { chordRefusal } from '#core/keys/reserved.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { ACTIONS } from '#renderer/shell/actions/registry.ts'
import { findKeyAction } from '#renderer/shell/keyboard/keyActions.ts'

/**
 * Only "shell" lets the emulator have the key. For "window" passesKey leaves the browser's default
 * alone; for the other two it prevents it.
 */
export type KeyRoute = 'shell' | 'window' | 'find' | 'copy'

const always = ['F6', 'Shift+F6', 'Shift+Tab', 'Ctrl+`']
/** Shells know Ctrl with these; the window has them with Shift as well. */
const control = /^Ctrl\+[A-Z[\\\]/]$/

/**
 * The first match wins, so the order counts. Copy comes before the test for control keys, or
 * Ctrl+C with a selection would reach the shell. Ctrl+K stops at that test even if it is an
 * action.
 */
export function routeTerminalKey(
  press: KeyPress,
  mac: boolean,
  hasSelection: boolean,
  isAction = (pressed: KeyPress) => findKeyAction(ACTIONS, pressed, mac, true, HOST_CAN.desktop) !== null,
): KeyRoute {
  const chords = chordsOf(press, mac)
  const is = (...some: string[]) => some.some((chord) => chords.includes(canonicalChord(chord, mac)!))
  if (is(...always)) return 'window'
  if (hasSelection && is('Mod+C', ...(mac ? [] : ['Shift+Mod+C']))) return 'copy'
  if (mac && is('Mod+F')) return 'find'
  if (!mac && chords.some((chord) => control.test(chord))) return 'shell'
  // The system pastes.
  if (is(mac ? 'Mod+V' : 'Shift+Mod+V', 'Mod+,') || chords.some((chord) => chordRefusal(chord, mac) === 'zoom')) {
    return 'window'
  }
  const { key, code, ctrlKey, metaKey, altKey } = press
  const isOurs =
    isAction(press) || (!mac && press.shiftKey && isAction({ key, code, ctrlKey, metaKey, altKey, shiftKey: false }))
  // Without Ctrl or Meta a key stays with the shell even if an action has it, so plain typing
  // isn't caught.
  return (ctrlKey || metaKey) && isOurs ? 'window' : 'shell'
}
