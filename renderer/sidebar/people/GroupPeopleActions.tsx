/** What the header of a shared conversation offers about its people, and the sheets that are asked for from anywhere. */
import { type ReactNode, useRef, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import { type GroupDialogRequest, openGroupDialog, useGroupDialog } from '#renderer/foundation/state/shared/groups.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { PopoverContentPart, PopoverRoot, PopoverTitle } from '#renderer/kit/popover/popoverParts.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { GroupPeopleList } from './GroupPeopleList.tsx'
import { InviteSheet } from './InviteSheet.tsx'
import sheet from '#renderer/shell/pieces/smallSheet.module.css'
import { useGroupDraftPresence } from './presence.ts'
import { conversationRole } from './role.ts'

/** They were removed, as far as this page knows: the list is read without them, or the platform tells them nothing more. */
const isOut = ({ state }: Parameters<typeof conversationRole>[0]) =>
  state.connection.state === 'blocked' || (state.me !== null && state.people.size > 0 && !state.people.has(state.me))

/**
 * Picks the header buttons by role: an owner can invite, another member can see the members or
 * leave, and without a role there are no buttons. The members sheet and the leave dialog are there
 * for any role, since a request can also come from elsewhere, such as the faces in the header.
 * They share one request, so asking for one kind replaces another.
 */
export function GroupPeopleActions(): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const conversationId = useConversationPart(({ meta }) => meta.conversationId)
  // Anything but a plain false counts as gone, so a missing answer takes away the role too, and
  // with it the buttons.
  const isGone = useConversationPart(isOut) !== false
  const known = useConversationPart(conversationRole)
  const role = isGone ? null : known
  // Stays above the early return, as hooks must. Once the person is out it gets no conversation,
  // and for a viewer the last argument is false.
  useGroupDraftPresence(api, isGone ? null : conversationId, role !== null && role !== 'viewer')
  const request = useGroupDialog()
  if (conversationId === null) return null

  // A request names its conversation; one for another opens no sheet here.
  const asked = request?.conversationId === conversationId ? request.kind : null
  const isOwner = role === 'owner'
  return (
    <>
      {isOwner && (
        <SheetButton kind="invite" {...{ asked, conversationId }} data-invite-open="">
          {translate('action.invite')}
        </SheetButton>
      )}
      {role && !isOwner && (
        <>
          <SheetButton kind="members" {...{ asked, conversationId }} data-members-open="">
            {translate('groups.members')}
          </SheetButton>
          <Button variant="ghost" data-leave-open="" onClick={() => openGroupDialog({ kind: 'leave', conversationId })}>
            {translate('groups.leave_confirm')}
          </Button>
        </>
      )}
      {isOwner && <InviteSheet open={asked === 'invite'} conversationId={conversationId} />}
      <MembersSheet open={asked === 'members'} conversationId={conversationId} role={role} />
      <LeaveGroupConfirm request={request?.conversationId === conversationId ? request : null} />
    </>
  )
}

interface SheetToggle {
  kind: 'invite' | 'members'
  conversationId: string
  /** What is open now. */
  asked: GroupDialogRequest['kind'] | null
}

/** Props of a button that opens a sheet and closes it again: the press outside the sheet has closed it before the click. */
export function useSheetToggle({ kind, conversationId, asked }: SheetToggle) {
  const isOpen = asked === kind
  // Null means that no pointer press came before the click, as with the keyboard; the click then
  // goes by what is open now.
  const wasOpen = useRef<boolean | null>(null)
  return {
    'aria-haspopup': 'dialog',
    'aria-expanded': isOpen,
    onPointerDown() {
      wasOpen.current = isOpen
    },
    // Say the sheet is open and its button is pressed: the press notes true, the sheet closes and
    // `isOpen` turns false, yet the click still asks for null. Going by `isOpen` alone would open
    // the sheet again.
    onClick() {
      openGroupDialog((wasOpen.current ?? isOpen) ? null : { kind, conversationId })
      // Forgotten after use, or a later click by key would go by this old press.
      wasOpen.current = null
    },
  } as const
}

function SheetButton({ kind, conversationId, asked, ...props }: SheetToggle & { children: ReactNode }) {
  // The toggle's props come last, so that a caller can't replace its handlers. The data attributes
  // in `props` are what the members sheet looks for as its anchor.
  return <Button variant="ghost" {...props} {...useSheetToggle({ kind, conversationId, asked })} />
}

interface MembersSheetProps {
  open: boolean
  conversationId: string
  role: ReturnType<typeof conversationRole>
}

function MembersSheet({ open, conversationId, role }: MembersSheetProps) {
  const close = () => openGroupDialog(null)
  // Without a role this is 'leave' as well, but the footer then has no button that uses it.
  const kind = role === 'owner' ? 'invite' : 'leave'
  // This sheet gives the focus back first: one that is open by then would close for it.
  function goOn() {
    close()
    afterTask(() => openGroupDialog({ kind, conversationId }))
  }
  return (
    <PopoverRoot open={open} onOpenChange={(next) => next || close()}>
      <PopoverContentPart
        className={joinClasses(classes.overlay, classes.anchored, sheet.sheet)}
        // The first of them that is there.
        anchor="[data-group-people-trigger], [data-members-open], [data-invite-open]"
        side="bottom"
        align="end"
        sideOffset={12}
        collisionPadding={16}
        data-members-sheet=""
      >
        <PopoverTitle className={sheet.title}>{translate('overview.people')}</PopoverTitle>
        <GroupPeopleList />
        <footer className={sheet.actions}>
          {role && (
            <Button
              variant="ghost"
              data-members-invite={kind === 'invite' ? '' : undefined}
              data-members-leave={kind === 'leave' ? '' : undefined}
              onClick={goOn}
            >
              {translate(kind === 'invite' ? 'action.invite' : 'groups.leave_confirm')}
            </Button>
          )}
          <Button onClick={close}>{translate('action.close')}</Button>
        </footer>
      </PopoverContentPart>
    </PopoverRoot>
  )
}

/**
 * Leaving and removing somebody are the same command with a different person, so one dialog serves
 * both. Requests of other kinds leave it closed.
 */
function LeaveGroupConfirm({ request }: { request: GroupDialogRequest | null }) {
  const commands = useConversationPart(({ commands }) => commands)
  const title = useConversationPart(({ state, meta }) => conversationTitle(state, meta))
  const me = useConversationPart(({ state }) => state.me)
  const startNew = useApp(({ startNew }) => startNew)
  const refresh = useApp(({ refresh }) => refresh)
  const toasts = useToastManager()
  const cancel = useRef<HTMLButtonElement>(null)
  const [isWorking, setWorking] = useState(false)
  const parting = request?.kind === 'leave' || request?.kind === 'remove' ? request : null
  /** The dialog says the same while it leaves. */
  const [last, setLast] = useState(parting)
  // Set during the render, so React renders again before it shows anything. The comparison ends
  // this, as `last` then equals `parting`.
  if (parting && parting !== last) setLast(parting)
  // Once the request is cleared, the words stay those of the last one, so a removal doesn't switch
  // to the text for leaving while the dialog closes.
  const shown = parting ?? last

  async function part() {
    const person = parting?.kind === 'remove' ? parting.personId : me
    // Nothing is sent while the person or the commands aren't known, nor for a second press once
    // the dialog shows that it is working.
    if (!person || !commands || isWorking) return
    setWorking(true)
    const { kind, message } = await commands.removePerson(person)
    setWorking(false)
    // Closes after a failure too, whose message, if any, goes to a toast. `parting` below is still
    // the request that was clicked, since this call keeps the values of its render.
    openGroupDialog(null)
    if (kind !== 'done') {
      if (message) toasts.add({ title: message })
    } else if (parting?.kind === 'leave') {
      // Only one's own leaving gives up the conversation on screen; after removing somebody else
      // it stays.
      startNew()
      void refresh()
    }
  }

  const isRemoval = shown?.kind === 'remove'
  // The focus starts on cancel, so that Enter pressed at once doesn't confirm.
  return (
    <ModalDialog
      open={parting !== null}
      onOpenChange={(open) => open || openGroupDialog(null)}
      title={
        isRemoval
          ? translate('groups.remove_title', { name: shown.name })
          : translate('groups.leave_title', { title: title ?? '' })
      }
      description={translate(isRemoval ? 'groups.remove_body' : 'groups.leave_body')}
      closeLabel={translate('action.cancel')}
      initialFocus={cancel}
      actions={
        <>
          <Button ref={cancel} data-confirm-cancel="" onClick={() => openGroupDialog(null)}>
            {translate('action.cancel')}
          </Button>
          <Button variant="danger" loading={isWorking} data-confirm-people={shown?.kind} onClick={() => void part()}>
            {translate(isRemoval ? 'groups.remove_confirm' : 'groups.leave_confirm')}
          </Button>
        </>
      }
    />
  )
}
