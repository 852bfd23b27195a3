/*
 * Draws the popover in which somebody is invited to a conversation by email, with the unanswered
 * invitations below it. `Invite` switches between the form and a confirmation: a successful send
 * fills `sent`, and asking for another clears it. The pending list and its `reload` come from
 * `useGroupPeople` and are shared by sending and by `Waiting`, so both show the same list after a
 * change. Whether the popover is open is held outside, and closing goes through
 * `openGroupDialog(null)`.
 */
import { type FormEvent, type ReactNode, type RefObject, useId, useLayoutEffect, useRef, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { openGroupDialog, rememberedInviteEmail } from '#renderer/foundation/state/shared/groups.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { Invitation } from '#renderer/foundation/wire/platform.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { PopoverContent, PopoverRoot, PopoverTitle } from '#renderer/kit/popover/popoverParts.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { copyAloud } from '#renderer/shell/pieces/useCopied.ts'
import {
  cancelInvite,
  EMAIL_PATTERN,
  formatInviteExpiry,
  INVITE_ROLES,
  type InviteRole,
  inviteLink,
  type Sent,
  sendInvite,
  useGroupPeople,
} from './invites.ts'
import sheet from '#renderer/shell/pieces/smallSheet.module.css'
import styles from './people.module.css'

interface InviteSheetProps {
  open: boolean
  conversationId: string
}

const close = () => openGroupDialog(null)

export function InviteSheet({ open, conversationId }: InviteSheetProps): ReactNode {
  useLocale()
  // Shared with `Invite`: the popover focuses this field when it opens, and the form returns to it
  // after a bad address or a finished invitation.
  const field = useRef<HTMLInputElement>(null)
  // `next || close()` acts on closing alone. Opening is up to whoever passes `open`.
  return (
    <PopoverRoot open={open} onOpenChange={(next) => next || close()}>
      <PopoverContent
        className={joinClasses(classes.overlay, classes.anchored, sheet.sheet)}
        anchor="[data-invite-open]"
        side="bottom"
        align="end"
        sideOffset={12}
        collisionPadding={16}
        initialFocus={field}
        data-invite-sheet=""
      >
        <PopoverTitle className={sheet.title}>{translate('groups.invite_title')}</PopoverTitle>
        <Invite conversationId={conversationId} field={field} />
      </PopoverContent>
    </PopoverRoot>
  )
}

function Invite({ conversationId, field }: { conversationId: string; field: RefObject<HTMLInputElement | null> }) {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  // Sent along with the invitation, so that the platform can refuse it when the people have
  // changed since this page read them.
  const revision = useConversationPart(({ state }) => state.membershipRevision)
  const reloadConversation = useConversationPart(({ reload }) => reload)
  const { invites, reload } = useGroupPeople(conversationId, true)
  const isHere = useIsHere()
  const [email, setEmail] = useState('')
  const [role, setRole] = useState<InviteRole>('member')
  const [isSending, setSending] = useState(false)
  const [problem, setProblem] = useState<TextKey | null>(null)
  const [sent, setSent] = useState<Sent | null>(null)
  const roleId = useId()
  // Held by one button of the confirmation: the copy button when there is a link, otherwise the
  // one that invites another.
  const next = useRef<HTMLButtonElement>(null)
  // Tells the first drawing apart from a return to the form. At first `sent` is null and this is
  // false, so the effect moves no focus and leaves that to the popover.
  const hasSent = useRef(false)
  // The button that was pressed is gone with the form, or the form is back.
  useLayoutEffect(() => {
    if (sent) next.current?.focus()
    else if (hasSent.current) field.current?.focus()
    // Written after the comparison above, which needs the value from the run before.
    hasSent.current = sent !== null
  }, [sent, field])

  async function send(event: FormEvent) {
    event.preventDefault()
    // The form can be submitted again while a request is under way, and a second pass would post
    // the same invitation twice.
    if (isSending) return
    const address = email.trim()
    if (!EMAIL_PATTERN.test(address)) {
      setProblem('groups.email_invalid')
      return field.current?.focus()
    }
    setSending(true)
    setProblem(null)
    // `invites` is the list from before the send. `sendInvite` compares it with the reloaded one
    // when the answer doesn't name the new invitation.
    const result = await sendInvite(api, { conversationId, email: address, role, revision, invites, reload })
    const isRefused = 'problem' in result
    // The next try is made to the people as they are now.
    if (isRefused && result.problem === 'outcome.stale') void reloadConversation?.(person)
    // The conversation is reloaded above this check because it needs the new people even if the
    // sheet has closed meanwhile. What follows is state of the sheet itself and is skipped once it
    // is gone.
    if (!isHere()) return
    setSending(false)
    if (isRefused) setProblem(result.problem)
    else setSent(result)
  }

  // The chosen role is kept for the next person. Clearing `sent` brings the form back, and the
  // layout effect then puts the focus into the empty field.
  function another() {
    setEmail('')
    setProblem(null)
    setSent(null)
  }

  // `Waiting` stands outside the switch between form and confirmation, so the pending invitations
  // stay in view in both, and the section is left out when there are none.
  return (
    <>
      {sent ? (
        <div role="status" className={styles.form} data-invite-sent="">
          <p>{translate(sent.link ? 'groups.link_ready' : 'groups.invited', { email: sent.email })}</p>
          {sent.link && (
            <code className={styles.link} data-invite-link="">
              {sent.link}
            </code>
          )}
          <footer className={sheet.actions}>
            <Button ref={sent.link ? undefined : next} variant="ghost" onClick={another}>
              {translate('groups.invite_another')}
            </Button>
            {sent.link && (
              <Button ref={next} variant="primary" data-copy-link="" onClick={() => copyAloud(sent.link!)}>
                {translate('groups.copy_link')}
              </Button>
            )}
          </footer>
        </div>
      ) : (
        <form noValidate className={styles.form} onSubmit={(event) => void send(event)}>
          <TextField
            ref={field}
            type="email"
            label={translate('groups.email')}
            value={email}
            onValueChange={setEmail}
            autoComplete="off"
            spellCheck={false}
            data-invite-email=""
          />
          <div className={fields.field}>
            <span id={roleId} className={fields.label}>
              {translate('groups.role')}
            </span>
            <SegmentedControl<InviteRole>
              aria-labelledby={roleId}
              value={role}
              onValueChange={setRole}
              options={INVITE_ROLES.map((value) => ({ value, label: translate(`role.${value}`) }))}
            />
            <p className={fields.description}>{translate(`groups.role_hint.${role}`)}</p>
          </div>
          {problem && (
            <p role="status" className={fields.error}>
              {translate(problem)}
            </p>
          )}
          <footer className={sheet.actions}>
            <Button variant="ghost" onClick={close}>
              {translate('action.cancel')}
            </Button>
            <Button variant="primary" type="submit" loading={isSending} data-invite-send="">
              {translate('action.invite')}
            </Button>
          </footer>
        </form>
      )}
      {invites.length > 0 && <Waiting {...{ invites, conversationId, reload }} />}
    </>
  )
}

interface WaitingProps {
  invites: readonly Invitation[]
  conversationId: string
  reload(): Promise<unknown>
}

function Waiting({ invites, conversationId, reload }: WaitingProps) {
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  const heading = useId()

  // The list is reloaded after a failure as well, since the invitation may have been answered or
  // withdrawn elsewhere. The toast comes first and doesn't wait for that reload.
  async function cancel(id: string) {
    if (!(await cancelInvite(api, conversationId, id))) toasts.add({ title: translate('actions.not_done') })
    await reload()
  }

  return (
    <section aria-labelledby={heading} className={styles.waiting}>
      <h3 id={heading} className={fields.label}>
        {translate('groups.waiting')}
      </h3>
      <ul>
        {invites.map((invite) => {
          const { id, role, expiresAt } = invite
          // The address comes from what `sendInvite` remembered under this id. An invitation with
          // nothing remembered gets the general wording instead.
          const who = rememberedInviteEmail(id) ?? translate('groups.someone_invited')
          // Without a link in the invitation or in memory this is null, and the row offers
          // cancelling but no copying.
          const link = inviteLink(invite)
          return (
            <li key={id} className={styles.invited} data-waiting-invite={id}>
              <span className={styles.who}>
                <bdi>{translate('common.pair', { a: who, b: translate(`role.${role}`) })}</bdi>
                {expiresAt && <small>{translate('groups.until', { date: formatInviteExpiry(expiresAt) })}</small>}
              </span>
              {link && (
                <Button variant="ghost" data-size="compact" data-waiting-copy="" onClick={() => copyAloud(link)}>
                  {translate('groups.copy_link')}
                </Button>
              )}
              <Button variant="ghost" data-size="compact" data-invite-cancel="" onClick={() => void cancel(id)}>
                {translate('groups.cancel_invite')}
              </Button>
            </li>
          )
        })}
      </ul>
    </section>
  )
}
