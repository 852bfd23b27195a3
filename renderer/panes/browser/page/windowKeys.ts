/** Who types in a page writes there. Only these keys mean the window around it. */
import { canonicalChord } from '#core/keys/chords.ts'
import { chordsOf, type KeyPress } from '#core/keys/press.ts'
import { chordRefusal } from '#core/keys/reserved.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { ACTIONS } from '#renderer/shell/actions/registry.ts'
import { findKeyAction } from '#renderer/shell/keyboard/keyActions.ts'

const always = ['F6', 'Shift+F6', 'Ctrl+`', 'Mod+,', 'Mod+Q']

export function isWindowKey(press: KeyPress, mac: boolean): boolean {
  const chords = chordsOf(press, mac)
  // These go first because F6 and Shift+F6 hold neither Ctrl nor Meta, and the next check would
  // leave them to the page.
  if (always.some((chord) => chords.includes(canonicalChord(chord, mac)!))) return true
  // A plain letter or a chord with Alt alone ends here, so it is never looked up among the
  // window's actions.
  if (!press.ctrlKey && !press.metaKey) return false
  return (
    chords.some((chord) => chordRefusal(chord, mac) === 'zoom') ||
    findKeyAction(ACTIONS, press, mac, true, HOST_CAN.desktop) !== null
  )
}
