/** All commands of the main window, and whether one can run. */
import { chordBinding, type KeyBinding } from '#core/keys/chords.ts'
import { isActionAvailable } from '#renderer/foundation/page/host.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { applicationActions } from './lists/application.ts'
import { conversationActions, exportAction } from './lists/conversations.ts'
import { messageActions } from './lists/messages.ts'
import { navigationActions, searchActions } from './lists/navigation.ts'
import { toolActions } from './lists/tools.ts'
import { vuzezActions } from './lists/vuzez.ts'
import type { Action, ActionTarget, Availability, CommandContext, SubmenuId } from './types.ts'

/** The order is behaviour: the first action with a key or a slash name gets it, and menus list them as they stand here. */
export const ACTIONS: readonly Action[] = [
  ...searchActions,
  exportAction,
  ...navigationActions,
  ...vuzezActions,
  ...applicationActions,
  ...conversationActions,
  ...messageActions,
  ...toolActions,
]

const byId = new Map(ACTIONS.map((action) => [action.id, action]))

export const findAction = (id: string): Action | undefined => byId.get(id)

/** Whether this window has the command at all: the host can do it, the person's layout shows it, it leads somewhere. */
export const isActionOffered = ({ id, opens }: Action): boolean => isActionAvailable(id) && (!opens || isFilled(opens))

/** Whether the target's kind is among the action's is for the caller to check. */
export function actionAvailability(action: Action, context: CommandContext, target: ActionTarget): Availability {
  if (!isActionOffered(action)) return false
  if (target.kind === 'conversation' && target.ids.length > 1 && !action.many) return false
  if (target.kind === 'message' && action.roles && !action.roles.includes(target.role)) return false
  return action.when?.(context, target) ?? true
}

/** Runs it unless something speaks against it. */
export function runIfAvailable(action: Action, context: CommandContext, target: ActionTarget): void {
  if (actionAvailability(action, context, target) === true) void action.run?.(context, target)
}

export const MESSAGE_ACTION_LABELS: Record<SubmenuId, { label: TextKey; letter: string }> = {
  copy: { label: 'action.copy', letter: 'C' },
  fork: { label: 'actions.fork', letter: 'F' },
}

/** Shown beside the shortcuts. They are no actions, and can't be changed. */
export const COMPOSER_KEY_HINTS: readonly { label: TextKey; keys: KeyBinding }[] = [
  { label: 'actions.key_send', keys: chordBinding('Enter') },
  { label: 'actions.key_newline', keys: chordBinding('Shift+Enter') },
  { label: 'actions.key_steer', keys: chordBinding('Mod+Enter') },
  { label: 'actions.key_stop', keys: chordBinding('Escape') },
  { label: 'actions.key_slash', keys: chordBinding('/') },
  { label: 'actions.key_complete', keys: chordBinding('Tab') },
  { label: 'actions.key_menu', keys: chordBinding('Shift+F10') },
  { label: 'actions.key_undo', keys: chordBinding('Mod+Z') },
]
