/** Which action a key means, and for what. */
import { type KeyPress, keyEventMatches } from '#core/keys/press.ts'
import { floatingState } from '#renderer/foundation/state/floating.ts'
import { isActionOffered } from '#renderer/shell/actions/registry.ts'
import { focusedRowId } from '#renderer/shell/actions/rowCommands.ts'
import { actionBindings, hasShortcutOverride } from '#renderer/shell/actions/shortcuts/bindings.ts'
import type { Action, ActionTarget, CommandContext } from '#renderer/shell/actions/types.ts'
import { LinkStore } from '#renderer/shell/stores/link.ts'

/** The host hears these keys itself, and they would act twice. */
function isHeardByHost({ id }: Action, desktop: boolean): boolean {
  if (id === 'vuzez.ask') return floatingState().shortcut !== null
  return id === 'app.settings' && desktop && !hasShortcutOverride(id)
}

/** A field keeps every key that writes or erases. On a Mac, Alt writes too. */
function reachesOutOfField(action: Action, { key, metaKey, ctrlKey, altKey }: KeyPress, mac: boolean): boolean {
  if (!metaKey && !ctrlKey && !/^F\d/.test(key) && (mac || !altKey)) return false
  const erases = key === 'Backspace' || key === 'Delete'
  return action.id !== 'conversation.delete' && !(erases && action.on.includes('conversation'))
}

export function findKeyAction(
  actions: readonly Action[],
  event: KeyPress,
  mac: boolean,
  typing: boolean,
  desktop: boolean,
): Action | null {
  const isMeant = (action: Action) =>
    (action.on.includes('app') || action.on.includes('conversation')) &&
    // Before the chords are compared: most keys are letters in the composer.
    (!typing || reachesOutOfField(action, event, mac)) &&
    actionBindings(action.id).some((binding) => keyEventMatches(binding, event, mac)) &&
    !isHeardByHost(action, desktop) &&
    isActionOffered(action)
  return actions.find(isMeant) ?? null
}

/** The page about a wrong link covers the window: what a command would do there, nobody could see. */
export const actsUnseen = ({ leadsAway }: Action): boolean => LinkStore.getState().isWrong && !leadsAway

/** A key means the conversation whose row has the focus, else the open one. */
export function keyActionTarget({ on }: Action, { app }: CommandContext): ActionTarget<'app' | 'conversation'> | null {
  if (on.includes('app')) return { kind: 'app' }
  const id = on.includes('conversation') ? (focusedRowId() ?? app.activeId) : null
  return id === null ? null : { kind: 'conversation', ids: [id] }
}
