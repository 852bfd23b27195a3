/** What can be done with a connector from its menu. */
import { chordBinding } from '#core/keys/chords.ts'
import { focusConnector } from '#renderer/foundation/state/shared/customize.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { showPlugin } from './plugins.ts'
import { turnOn } from './turnOn.ts'

/**
 * Spread first into each action, so that an entry can override it: removal sets group 80 after the
 * spread and thereby leaves group 72.
 */
const onConnector = { on: ['connector'], group: 72, palette: false } as const

/**
 * The connector and the intent are stored before the page is opened, so that the page finds them
 * when it first draws. Without an intent, null is passed along, which keeps an earlier edit or
 * removal from being asked for again.
 */
function show(name: string, intent: 'edit' | 'remove' | null = null) {
  focusConnector(name, intent)
  openCustomize('connectors')
}

export const connectorActions: readonly Action<'connector'>[] = [
  {
    ...onConnector,
    id: 'connector.reconnect',
    label: 'connectors.reconnect',
    letter: 'R',
    // Offered only when a new connection can be tried at once: not while the connector is off,
    // waits for a sign-in or is being checked.
    when: (_, { enabled, needsSignIn, checking }) => enabled && !needsSignIn && !checking,
    async run({ s }, { label, reconnect }) {
      // The target brings its own way to reconnect, so the menu needs no request of its own. The
      // problem it reports is shown if there is one, else a general sentence.
      const { ok, problem } = await reconnect()
      s.toast(ok ? s.says('connectors.reconnected', { name: label }) : (problem ?? s.says('actions.not_done')))
    },
  },
  {
    ...onConnector,
    id: 'connector.turn_off',
    label: 'connectors.turn_off',
    letter: 'O',
    // Shares the letter O with turning on. The two conditions differ in enabled and can't both
    // hold, so the letter is never claimed twice in one menu.
    when: (_, { writable, enabled }) => writable && enabled,
    run: (_, { turn }) => turn(false),
  },
  {
    ...onConnector,
    id: 'connector.turn_on',
    label: 'connectors.turn_on',
    letter: 'O',
    when: (_, { writable, enabled }) => writable && !enabled,
    run: (context, target) => turnOn(context, target, 'connectors.now_on'),
  },
  {
    ...onConnector,
    id: 'connector.sign_in',
    label: 'connectors.sign_in_button',
    letter: 'S',
    when: (_, { needsSignIn }) => needsSignIn,
    run: (_, { name }) => show(name),
  },
  {
    ...onConnector,
    id: 'connector.tools',
    label: 'connectors.action.tools',
    letter: 'T',
    run: (_, { name }) => show(name),
  },
  {
    ...onConnector,
    id: 'connector.edit',
    label: 'customize.action.edit',
    letter: 'E',
    // A connector that belongs to a plugin can't be edited here, even if it is writable; it gets
    // the way to its plugin below instead.
    when: (_, { writable, plugin }) => writable && plugin === null,
    run: (_, { name }) => show(name, 'edit'),
  },
  {
    ...onConnector,
    id: 'connector.open_plugin',
    label: 'plugins.action.open_one',
    // This condition is what allows the assertion in run.
    when: (_, { plugin }) => plugin !== null,
    run: (_, { plugin }) => showPlugin(plugin!),
  },
  {
    ...onConnector,
    id: 'connector.remove',
    label: 'connectors.action.remove',
    menuKeys: chordBinding('Mod+Backspace'),
    group: 80,
    danger: true,
    when: (_, { writable }) => writable,
    // Nothing is removed from the menu itself: the page opens with the intent to remove.
    run: (_, { name }) => show(name, 'remove'),
  },
]
