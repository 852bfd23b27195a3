/** What the window does with a key that nothing inside it has taken, and with the commands of the host's menu. */
import type { HostState } from '#core/records/hostState.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { singleRow } from '#renderer/shell/actions/facts.ts'
import { runActionHandlers } from '#renderer/shell/actions/handlers.ts'
import {
  ACTIONS,
  actionAvailability,
  findAction,
  isActionOffered,
  runIfAvailable,
} from '#renderer/shell/actions/registry.ts'
import { focusedRowId, ROW_ACTIONS, showSessionList } from '#renderer/shell/actions/rowCommands.ts'
import type { Action, ActionTarget, CommandContext } from '#renderer/shell/actions/types.ts'
import { isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import { getPaletteOverlay, setPaletteOverlay } from '#renderer/shell/stores/palette.ts'
import { isEditableTarget, TERMINAL } from './editable.ts'
import { chordStep, type GoChord, goToTargetByKey } from './goTo.ts'
import { actsUnseen, findKeyAction, keyActionTarget } from './keyActions.ts'
import { isGoChordStart, isNewSessionKey, isShortcutSheetKey, pressedLetter } from './keyTests.ts'
import { searchCommands, showSwitcher } from './searchCommands.ts'
import { isSyntheticKeyPress } from './syntheticPress.ts'

/** The window at the moment of the key. */
export interface KeyScene {
  context: CommandContext
  host: HostState
  chord: GoChord
}

/** Menus, lists and dialogs keep their keys; these two don't. */
const OPEN_TO_KEYS = '[data-palette], [data-drawer]'

const isPicking = () => getPaletteOverlay().palette || getPaletteOverlay().switcher

/** Before everybody else: the key after a G. */
export function handleChordKey(event: KeyboardEvent, { context, chord }: KeyScene): void {
  if (!chord.pending.getState()) return
  const typing = isEditableTarget(document.activeElement)
  const step = isOverlayOpen('[data-palette]') ? 'pass' : chordStep(event, typing, goToTargetByKey)
  if (step === 'wait') return
  chord.end()
  if (step === 'pass') return
  event.preventDefault()
  event.stopImmediatePropagation()
  if (step === 'run') goToTargetByKey(pressedLetter(event)!)?.run(context)
}

/** After everybody else. */
export function handleKey(event: KeyboardEvent, scene: KeyScene): void {
  if (isComposing(event) || isSyntheticKeyPress() || event.defaultPrevented) return
  const effect = effectOf(event, scene)
  if (!effect) return
  event.preventDefault()
  scene.chord.end()
  effect()
}

/** Null leaves the key to others. */
type Effect = (() => void) | null

function effectOf(event: KeyboardEvent, scene: KeyScene): Effect {
  const typing = isEditableTarget(document.activeElement)
  const closesSheet = isShortcutSheetKey(event) && getPaletteOverlay().shortcuts && !typing
  if (closesSheet && !isOverlayOpen('[data-shortcuts], [data-drawer]')) return toggleShortcutSheet

  const action = actionOf(event, typing)
  // Looking for overlays lays the page out, which a letter in the composer shouldn't cost.
  if ((!action && typing) || isOverlayOpen(OPEN_TO_KEYS)) return null
  if (!action) return bareKeyEffect(event, scene)
  if (actsUnseen(action)) return () => {}
  const effect = actionEffect(action, scene)
  return effect && event.repeat && !action.repeats ? () => {} : effect
}

function actionOf(event: KeyboardEvent, typing: boolean): Action | null {
  const action = findKeyAction(ACTIONS, event, isMac, typing, HOST_CAN.desktop)
  if (action || isMac || !event.shiftKey || !document.activeElement?.closest(TERMINAL)) return action
  // A terminal needs Ctrl+K and the like for its shell: there they are ours with Shift.
  const { key, code, ctrlKey, metaKey, altKey } = event
  const altGraph = event.getModifierState('AltGraph')
  const unshifted = { key, code, ctrlKey, metaKey, altKey, altGraph, shiftKey: false }
  return findKeyAction(ACTIONS, unshifted, isMac, typing, HOST_CAN.desktop)
}

function actionEffect(action: Action, { context, host }: Omit<KeyScene, 'chord'>): Effect {
  const search = searchCommands[action.id]
  if (search) return search.isPossible?.(context, host) === false ? null : () => search.run(context)

  const target = isPicking() ? null : keyActionTarget(action, context)
  if (!target) return null
  if (target.kind === 'conversation' && ROW_ACTIONS.has(action.id)) return rowEffect(action, context, target)
  // A command that can't run now still has its key.
  return () => runIfAvailable(action, context, target)
}

/** The list shows its field or its question; nothing is renamed or deleted unseen. */
function rowEffect(action: Action, context: CommandContext, target: ActionTarget<'conversation'>): Effect {
  const isOnRow = focusedRowId() !== null
  if (!isOnRow && isOverlayOpen('[data-side="left"][data-drawer]')) return null
  // The window doesn't list what is in the archive: of such a row only the list knows what can be done with it.
  const isArchived = isOnRow && singleRow(context, target) === null
  if (!isArchived && actionAvailability(action, context, target) !== true) return null
  return async () => {
    if (!context.layout.leftOpen) await showSessionList(context, action.id)
    runActionHandlers(action.id, { id: target.ids[0], synthetic: false })
  }
}

const toggleShortcutSheet = () => setPaletteOverlay({ shortcuts: !getPaletteOverlay().shortcuts })

function bareKeyEffect(event: KeyboardEvent, { context, chord }: KeyScene): Effect {
  if (isPicking()) return null
  if (isShortcutSheetKey(event)) return toggleShortcutSheet
  if (getPaletteOverlay().shortcuts || isOverlayOpen('[data-palette]')) return null
  if (isGoChordStart(event)) return chord.start
  // With a pull request selected, C copies its address.
  if (!isNewSessionKey(event) || document.querySelector('[data-pull-selected="true"]')) return null
  return () => runIfAvailable(findAction('app.new')!, context, { kind: 'app' })
}

/** From the application menu or the tray. As with keys, nothing happens behind a dialog. */
export function runHostAction(id: string, { context, host }: KeyScene): void {
  const action = findAction(id)
  if (!action?.on.includes('app') || !isActionOffered(action) || actsUnseen(action)) return
  if (isOverlayOpen(`${OPEN_TO_KEYS}, [data-thread-switcher]`)) return
  // Its key only opens it: pressed again, that moves the selection inside.
  if (id === 'app.switcher') showSwitcher(!getPaletteOverlay().switcher)
  else if (searchCommands[action.id]) actionEffect(action, { context, host })?.()
  else runIfAvailable(action, context, { kind: 'app' })
}
