/** What can be done with one conversation: under the second mouse button, and behind the row's own button. */
import { useEffect } from 'react'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useCloudFailureNotices } from '#renderer/foundation/state/conversations/cloudFailure.ts'
import { openGroupDialog } from '#renderer/foundation/state/shared/groups.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import { MenuDivider, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { ActionMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import { useShortcutLabel } from '#renderer/shell/actions/shortcuts/bindings.ts'
import { useSessionActions } from '#renderer/sidebar/actions/useSessionActions.ts'
import { conversationRole } from '#renderer/sidebar/people/role.ts'
import type { SessionRowProps } from './rowProps.ts'

/**
 * Reports itself through `menuOpened` when it is mounted, and again if the id changes; what that
 * call returns is handed to React as the effect's result. Archived rows get a fixed list of items,
 * others get those that apply to them, followed by the shared conversation actions.
 */
export function RowMenu(row: SessionRowProps) {
  const { menuOpened } = useSessionActions()
  useEffect(() => menuOpened(row.id), [menuOpened, row.id])
  return row.archived ? <ArchivedMenu {...row} /> : <ListedMenu {...row} />
}

/**
 * Spread into an item, this disables it for a busy conversation and gives the reason as its
 * detail. Otherwise `detail` is just `false`.
 */
const whileBusy = (busy: boolean) => ({ disabled: busy, detail: busy && translate('sessions.still_working') })

function ListedMenu({
  id,
  title,
  local,
  agent,
  busy,
  current,
  state,
  hiddenFromSidebar,
  hasFailureNotice,
}: SessionRowProps) {
  const { stop, makeRoom, hide } = useSessionActions()
  const notices = useCloudFailureNotices(useHost(({ state }) => state.account.person?.id ?? null))
  // `dismiss` takes the listed conversation itself and not its id, so it is looked up here.
  // Without a match the item for the failure notice is left out.
  const row = useApp(({ conversations }) => conversations.find((one) => one.id === id))
  // A conversation that is already `stopping` isn't offered the item a second time.
  const canStop = local && state?.state === 'running'
  const canMakeRoom = local && !agent
  // `false` is an answer too: it stands for a row that is shown now and may be hidden. Only
  // `undefined` leaves the item out, so a plain truth test here would lose the hiding and keep
  // just the restoring.
  const canHide = hiddenFromSidebar !== undefined
  return (
    <>
      {hasFailureNotice && row && (
        <MenuItem label={translate('sessions.clear_failure_notice')} onClick={() => notices.dismiss([row])} />
      )}
      {canStop && <MenuItem label={translate('action.stop')} onClick={() => stop(id)} />}
      {canMakeRoom && (
        <MenuItem
          label={translate('sessions.make_room')}
          shortcut="K"
          {...whileBusy(busy)}
          onClick={() => makeRoom(id)}
        />
      )}
      {canHide && (
        <MenuItem
          label={translate(hiddenFromSidebar ? 'sessions.restore_to_sidebar' : 'sessions.hide_from_sidebar')}
          onClick={() => hide(id, !hiddenFromSidebar)}
        />
      )}
      {(hasFailureNotice || canStop || canMakeRoom || canHide) && <MenuDivider />}
      {!local && !current && <GroupInviteMenuItems id={id} />}
      <ActionMenu target={{ kind: 'conversation', ids: [id] }} name={title} />
    </>
  )
}

/**
 * The id goes into the link unescaped, so only 1 to 128 letters, digits, underscores and hyphens
 * pass. An id such as `a/b` gets no link item but can still be copied as it is.
 */
const linkable = /^[\w-]{1,128}$/

/**
 * The shortcut labels come from a hook that is called within the markup. Those items must
 * therefore stay unconditional; the link item may come and go because its shortcut is a fixed
 * letter.
 */
function ArchivedMenu({ id, busy }: SessionRowProps) {
  const { archiveSession, edit, askDelete } = useSessionActions()
  const toasts = useToastManager()

  // The toast depends on what `copyText` returns, so nothing is announced when it reports no
  // success.
  function copy(text: string) {
    if (copyText(text)) toasts.add({ title: translate('action.copied') })
  }

  // A field or a question takes the focus only after the menu has given it back.
  return (
    <>
      <MenuItem
        label={translate('sessions.unarchive')}
        shortcut={useShortcutLabel('conversation.archive')}
        onClick={() => archiveSession(id, false)}
      />
      <MenuItem
        label={translate('menu.rename')}
        shortcut={useShortcutLabel('conversation.rename')}
        onClick={() => afterTask(() => edit(id))}
      />
      {linkable.test(id) && (
        <MenuItem label={translate('copy.link')} shortcut="L" onClick={() => copy(`ridavuz://c/${id}`)} />
      )}
      <MenuItem label={translate('copy.conversation_id')} shortcut="I" onClick={() => copy(id)} />
      <MenuDivider />
      <MenuItem
        tone="danger"
        label={translate('sessions.delete')}
        shortcut={useShortcutLabel('conversation.delete')}
        {...whileBusy(busy)}
        onClick={() => afterTask(() => askDelete(id))}
      />
    </>
  )
}

/** The owner invites people; everybody else can leave. Both happen in the conversation, which opens for it. */
export function GroupInviteMenuItems({ id }: { id: string }) {
  const open = useApp(({ open }) => open)
  const isActive = useApp(({ activeId }) => activeId === id)
  // The group dialog goes by this id, whereas `id` is the one that the app opens conversations
  // with. The two must not be swapped.
  const conversationId = useConversationPart(({ meta }) => meta.conversationId, id)
  const role = useConversationPart(conversationRole, id)
  // Nothing is offered until both the conversation's id and the person's role are known. Without
  // this check a missing role would fall into the second branch below and offer to leave.
  if (!conversationId || !role) return null

  // Switches to the conversation unless it is active already, and asks for the dialog in the next
  // animation frame, after the click and the switch have been handled.
  const ask = (kind: 'invite' | 'leave') => {
    if (!isActive) open(id)
    requestAnimationFrame(() => openGroupDialog({ kind, conversationId }))
  }
  return (
    <>
      {role === 'owner' ? (
        <MenuItem label={translate('groups.invite_people')} shortcut="S" onClick={() => ask('invite')} />
      ) : (
        <MenuItem tone="danger" label={translate('groups.leave')} shortcut="L" onClick={() => ask('leave')} />
      )}
      <MenuDivider />
    </>
  )
}
