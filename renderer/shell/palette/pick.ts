/** What choosing a row leads to. */
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { markFinishedSeen } from '#renderer/foundation/notices/desktop.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import type { SessionRoster } from '#renderer/foundation/state/conversations/types.ts'
import { isPlaceholderTitle } from '#renderer/foundation/thread/titles.ts'
import { actionAvailability, findAction } from '#renderer/shell/actions/registry.ts'
import type { CommandContext } from '#renderer/shell/actions/types.ts'
import { keepTypingThere, keepTypingUntilTold } from '#renderer/shell/keyboard/typingAhead.ts'
import type { PaletteOverlayState } from '#renderer/shell/stores/palette.ts'
import { openFileInEditor, workPaneScopeKey } from '#renderer/shell/stores/workPane.ts'
import { runAction } from './actionItems.ts'
import type { ConversationItem, PaletteItem } from './items.ts'

interface Scene {
  context: CommandContext
  host: HostView
  registry: SessionRoster
  /**
   * Set while the palette asks for a conversation: `action` is the command that will act on it.
   */
  picker: PaletteOverlayState['picker']
}

/** `effect` runs once the palette has gone. */
export type Picked = { effect(): unknown } | { askFor: string } | { showMore: number } | null

/**
 * Decides at the moment of choosing and leaves the doing to `effect`. Null means that the row
 * leads nowhere.
 */
export function pick(item: PaletteItem, scene: Scene): Picked {
  const { context, picker } = scene
  switch (item.kind) {
    case 'more':
      // Everything that can be had is shown already.
      return item.limit === null ? null : { showMore: item.limit }
    case 'action': {
      const { action, target, reason } = item
      if (reason !== null) return null
      return target ? { effect: thenType(() => runAction(action, context, target)) } : { askFor: action.id }
    }
    case 'conversation':
      // The picker of `app.open_conversation` asks for nothing but opening, so it goes the same
      // way as no picker.
      return {
        effect: picker && picker.action !== 'app.open_conversation' ? actOn(item, scene) : opening(item, context),
      }
    case 'file':
      keepTypingUntilTold()
      return { effect: () => openFile(item.path, scene) }
    default:
      return { effect: () => item.run(context) }
  }
}

/** What is typed until it has run isn't for the place that the person leaves. */
function thenType(effect: () => unknown) {
  const goOn = keepTypingUntilTold()
  return () => {
    void effect()
    goOn()
  }
}

/**
 * The part before the returned function runs at the choice, while the palette is still there; the
 * rest runs once it has gone.
 */
function opening({ id, label, found, archived, needsYou }: ConversationItem, { app, s }: CommandContext) {
  markFinishedSeen(id)
  // What waits for an answer takes the keys itself.
  const arrive = needsYou || id === app.activeId ? null : keepTypingThere()
  // A found conversation outside the archive takes the first branch even if it needs the person. A
  // placeholder title is passed on as null. `reveal` returns early, so the composer doesn't take
  // the focus from what waits for an answer.
  return () => {
    arrive?.()
    // What lies in the archive is listed for as long as the person is in it.
    if (found && !archived) app.openResumed(id, isPlaceholderTitle(label) ? null : label)
    else if (needsYou) return app.reveal(id)
    else app.open(id)
    s.focusComposer()
  }
}

/**
 * Only called with a picker. Whether the action applies is checked here, as the conversation
 * wasn't known when the palette asked. If it doesn't, a toast says why: a string is itself the
 * text key, while false or an unknown action gets the general reason.
 */
function actOn({ id }: ConversationItem, { context, picker }: Scene) {
  const action = findAction(picker!.action)
  const target = { kind: 'conversation', ids: [id] } as const
  const availability = action ? actionAvailability(action, context, target) : false
  if (action && availability === true) return () => runAction(action, context, target)
  const reason = typeof availability === 'string' ? availability : 'actions.not_for_session'
  return () => context.s.toast(context.s.says(reason))
}

/**
 * The scope is worked out when the effect runs, from the conversation open then. Where the host
 * can't handle files, nothing opens.
 */
function openFile(path: string, { context, host, registry }: Scene) {
  const { app, openPane } = context
  const scope = workPaneScopeKey(host.state, app, registry.get(app.activeId)?.meta)
  if (HOST_CAN.files) openFileInEditor(openPane, path, scope)
}
