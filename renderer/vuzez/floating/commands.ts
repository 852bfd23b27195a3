/** Asking from the small window on the desktop. */
import { acceleratorKeys } from '#core/keys/accelerators.ts'
import { chordBinding } from '#core/keys/chords.ts'
import { floatingHost, floatingState, setFloatingState } from '#renderer/foundation/state/floating.ts'
import type { Action } from '#renderer/shell/actions/types.ts'

const usual = { ...chordBinding('Ctrl+Alt+Space'), mac: 'Alt+Space' }

export const floatingCommands: readonly Action<'vuzez' | 'app'>[] = [
  {
    id: 'vuzez.ask',
    on: ['vuzez', 'app'],
    label: 'floating.ask',
    letter: 'W',
    group: 0,
    /** Where the system gives them to us they work in every program, and the host hears them. */
    get keys() {
      const { shortcut } = floatingState()
      return shortcut === null ? usual : acceleratorKeys(shortcut)
    },
    when: () => floatingHost() !== null,
    async run() {
      const state = await floatingHost()
        ?.ask()
        .catch(() => null)
      if (state) setFloatingState(state)
    },
  },
]
