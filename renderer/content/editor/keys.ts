/** The editor's keys, without those that the window has for its own commands. */
import type { KeyBinding } from '@codemirror/view'
import { canonicalChord } from '#core/keys/chords.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { ACTIONS } from '#renderer/shell/actions/registry.ts'
import { actionBindings } from '#renderer/shell/actions/shortcuts/bindings.ts'

/** Finding means the text in which one stands, and what erases belongs to whoever is writing. */
const staysHere = /(?:^|\+)(?:Backspace|Delete)$|^(?:Ctrl|Mod)\+F$/

function windowChords(): Set<string> {
  const actions = ACTIONS.filter(({ on }) => on.includes('app') || on.includes('conversation'))
  const chords = actions.flatMap(({ id }) => actionBindings(id)).map((binding) => canonicalChord(binding, isMac))
  return new Set(chords.filter((chord) => chord !== null && !staysHere.test(chord)) as string[])
}

const chordOf = (key: string) => canonicalChord(key.replace(/-(?=.)/g, '+'), isMac)

export function withoutWindowKeys(bindings: readonly KeyBinding[]): KeyBinding[] {
  const taken = windowChords()
  const isTaken = (key: string) => taken.has(chordOf(key) ?? '')
  return bindings.flatMap((binding) => {
    const key = (isMac ? binding.mac : (binding.linux ?? binding.win)) ?? binding.key
    if (!key) return binding
    const { run, shift, ...rest } = binding
    // One entry can hold a key and the same with Shift, and the window may have either.
    const own = { ...rest, ...(run && !isTaken(key) && { run }), ...(shift && !isTaken(`Shift-${key}`) && { shift }) }
    return own.run || own.shift || own.any ? own : []
  })
}
