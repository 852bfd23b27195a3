/** Rename, archive and delete by key or menu come here: the list has the field, the question and the undo. */
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useApp, useLayout, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { sessionKeysApply } from '#renderer/foundation/state/list/groups.ts'
import { type ActionPayload, useActionHandler } from '#renderer/shell/actions/handlers.ts'
import { focusedRowId } from '#renderer/shell/actions/rowCommands.ts'
import { useCenterCovered } from '#renderer/shell/stores/center.ts'
import { isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import type { Session } from '#renderer/sidebar/list/session.ts'
import { conversationRole } from '#renderer/sidebar/people/role.ts'
import type { SessionActions } from './sessionActions.ts'

/** `reveal` brings a row into the list that a filter keeps out of it. */
export function useRowCommands(
  actions: SessionActions,
  sessions: ReadonlyMap<string, Session>,
  reveal: (session: Session) => void,
): void {
  const registry = useRegistry()
  const activeId = useApp(({ activeId }) => activeId)
  const sidebarShown = useLayout(({ leftOpen }) => leftOpen)
  const centerCovered = useCenterCovered()

  function mayManage({ id, local }: Session) {
    const entry = registry.get(id)
    if (local || !entry) return true
    const role = conversationRole({ meta: entry.meta, state: entry.conv.store.getState() })
    return role === 'owner' || (role === null && !HOST_CAN.thisComputer)
  }

  const withSession = (run: (session: Session) => void) => (payload?: ActionPayload) => {
    const focused = focusedRowId()
    const applies = sessionKeysApply({
      synthetic: payload?.synthetic === true,
      sidebarShown,
      overlay: isOverlayOpen('[data-side="left"][data-drawer]'),
      centerCovered,
      rowFocused: focused !== null,
    })
    const session = sessions.get(payload?.id ?? focused ?? activeId ?? '')
    if (applies && session && mayManage(session)) run(session)
  }

  function rename(session: Session) {
    reveal(session)
    actions.edit(session.id)
  }

  function askDelete(session: Session) {
    if (session.busy) return
    reveal(session)
    actions.askDelete(session.id)
  }

  function toggleArchived({ id, archived }: Session) {
    // Its title is being written: leaving the field keeps that, and lets the row go.
    const focused = document.activeElement
    if (focused instanceof HTMLInputElement && focusedRowId() === id) focused.blur()
    void actions.archiveSession(id, !archived)
  }

  useActionHandler('conversation.rename', withSession(rename))
  useActionHandler('conversation.archive', withSession(toggleArchived))
  useActionHandler('conversation.delete', withSession(askDelete))
}
