/** What can be done with a plugin from its menu. */
import { chordBinding } from '#core/keys/chords.ts'
import { selectPlugin } from '#renderer/foundation/state/shared/customize.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'

const onPlugin = { on: ['plugin'], group: 71, palette: false } as const

/** On its page, where that is asked for. */
export function showPlugin(name: string, intent: 'review' | 'remove' | null = null): void {
  selectPlugin(name, intent)
  openCustomize('plugins')
}

const deeds = () => import('./pluginDeeds.ts')

export const pluginActions: readonly Action<'plugin'>[] = [
  {
    ...onPlugin,
    id: 'plugin.turn_off',
    label: 'connectors.turn_off',
    letter: 'O',
    when: (_, { enabled }) => enabled,
    run: async (context, target) => (await deeds()).turnOff(context, target),
  },
  {
    ...onPlugin,
    id: 'plugin.turn_on',
    label: 'connectors.turn_on',
    letter: 'O',
    when: (_, { enabled }) => !enabled,
    run: async (context, target) => (await deeds()).turnOn(context, target),
  },
  {
    ...onPlugin,
    id: 'plugin.update',
    label: 'plugins.update',
    letter: 'U',
    run: async (context, target) => (await deeds()).update(context, target),
  },
  {
    ...onPlugin,
    id: 'plugin.review',
    label: 'plugins.action.review',
    letter: 'A',
    run: (_, { name }) => showPlugin(name, 'review'),
  },
  {
    ...onPlugin,
    id: 'plugin.revoke',
    label: 'plugins.stop_trusting',
    letter: 'T',
    group: 79,
    when: (_, { trusted }) => trusted,
    run: async (context, target) => (await deeds()).stopTrusting(context, target),
  },
  {
    ...onPlugin,
    id: 'plugin.remove',
    label: 'plugins.action.remove',
    menuKeys: chordBinding('Mod+Backspace'),
    group: 80,
    danger: true,
    run: (_, { name }) => showPlugin(name, 'remove'),
  },
]
