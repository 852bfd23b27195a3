/** What can be done with a plugin from its menu. */
import { chordBinding } from '#core/keys/chords.ts'
import { selectPlugin } from '#renderer/foundation/state/shared/customize.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { turnOn } from './turnOn.ts'

/**
 * Removal and the end of trust set their own group after this spread, 80 and 79, and so stand
 * apart from the rest in 71.
 */
const onPlugin = { on: ['plugin'], group: 71, palette: false } as const

/** On its page, which then does or asks what is wanted. */
export function showPlugin(name: string, intent: 'review' | 'remove' | 'update' | 'revoke' | null = null): void {
  // Selection and intent first, then the page, so that it opens on this plugin. A call without an
  // intent passes null and only shows it.
  selectPlugin(name, intent)
  openCustomize('plugins')
}

export const pluginActions: readonly Action<'plugin'>[] = [
  {
    ...onPlugin,
    id: 'plugin.turn_off',
    label: 'connectors.turn_off',
    letter: 'O',
    // Turning off goes straight through the target, without opening the page. Its condition is the
    // opposite of the one for turning on, so both can use the letter O.
    when: (_, { enabled }) => enabled,
    run: (_, { turn }) => turn(false),
  },
  {
    ...onPlugin,
    id: 'plugin.turn_on',
    label: 'connectors.turn_on',
    letter: 'O',
    when: (_, { enabled }) => !enabled,
    run: (context, target) => turnOn(context, target, 'plugins.now_on'),
  },
  {
    ...onPlugin,
    id: 'plugin.update',
    label: 'plugins.update',
    letter: 'U',
    // Like review, revoke and remove, this only opens the page with an intent; the work is left to
    // the page.
    run: (_, { name }) => showPlugin(name, 'update'),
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
    // Hidden for a plugin that isn't trusted, as there is no trust to withdraw.
    when: (_, { trusted }) => trusted,
    run: (_, { name }) => showPlugin(name, 'revoke'),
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
