/** Who has asked the person into a session. What they declined here stays away, whatever the platform still lists. */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { onTheBeat, systemClock } from '#core/clock.ts'
import { orNull, read, record, someWords, words } from '#core/records/open.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { z } from '#core/schema.ts'
import { confirmPlatformAccount } from '#renderer/foundation/cloud/account.ts'
import { askPlatform } from '#renderer/foundation/cloud/call.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { changePrefList, readPrefList } from '#renderer/foundation/kept/prefs.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { joinInvite } from '#renderer/foundation/thread/session.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { PlainSection } from '#renderer/sidebar/list/Section.tsx'
import sheet from '#renderer/shell/pieces/smallSheet.module.css'
import styles from './people.module.css'

/**
 * A malformed thread, conversation or inviter falls back to null and a malformed name to an empty
 * one, so the invitation can still be shown. `id` has no fallback, because joining, declining and
 * the list keys depend on it.
 */
const InboxInvite = record(() => ({
  id: someWords,
  threadId: orNull(someWords).catch(null),
  conversationId: orNull(someWords).catch(null),
  inviter: orNull(record(() => ({ displayName: words.catch('') }))).catch(null),
}))
type InboxInvite = z.infer<typeof InboxInvite>

/**
 * One entry without a usable id fails the whole array, and `load` then shows no invitations at
 * all.
 */
const Inbox = record(() => ({ invites: z.array(InboxInvite) }))

const minute = 60_000
/**
 * Keyed by the outcome kind of `joinInvite`. A kind that isn't listed is told as
 * 'actions.not_done'.
 */
const refusals: Record<string, TextKey> = {
  expired: 'invite.expired_full',
  revoked: 'invite.expired_full',
  wrong_account: 'invite.wrong_account_full',
}
/**
 * Each person has a list of their own, so one account's refusals don't hide invitations from
 * another. Encoding keeps the id one piece after the colon: 'a:b' becomes 'a%3Ab'.
 */
const declinedBy = (person: string) => `declined-invites:${encodeURIComponent(person)}` as const

interface InboxProps {
  /** Where no section of the list stands above it. */
  heading?: string
  onNavigate(): void
}

export function InvitesInbox(props: InboxProps): ReactNode {
  // Signed out, no person and an empty id all come down to null, and then nothing is mounted or
  // asked.
  const person = useHost(({ state: { account } }) => (account.signedIn && account.person?.id) || null)
  // Whatever is under way for somebody else ends with them.
  return HOST_CAN.platform && person !== null ? <Invitations key={person} person={person} {...props} /> : null
}

function Invitations({ person, heading, onNavigate }: InboxProps & { person: string }) {
  useLocale()
  const api = useHost(({ api }) => api)
  const refresh = useApp(({ refresh }) => refresh)
  const open = useApp(({ open }) => open)
  const toasts = useToastManager()
  const isHere = useIsHere()
  // `latest` is handed over as the initializer, so React calls it once and `begin` stays the same
  // for as long as this is mounted.
  const [begin] = useState(latest)
  const [invites, setInvites] = useState<readonly InboxInvite[]>([])
  const [action, setAction] = useState<{ id: string; kind: 'join' | 'decline' } | null>(null)
  // A ref changes at once, so it stops a second click that arrives before React has drawn
  // `action`.
  const isBusy = useRef(false)

  // An effect event sees the current values, so the effect below can set up its timer and
  // listeners once and still call an up-to-date `load`.
  const load = useEffectEvent(async () => {
    const isLatest = begin()
    const answer = await askPlatform(api, 'GET', '/v1/invites', { accountId: person })
    // An answer is dropped when a newer load has begun or the inbox is gone, so a slow one can't
    // overwrite a later list.
    if (!isLatest() || !isHere()) return
    const listed = answer && isDone(answer) ? (read(Inbox, answer.body)?.invites ?? []) : []
    // Read after the answer has come, so that an invitation declined while the request was under
    // way is left out too.
    const declined = readPrefList(declinedBy(person))
    setInvites(listed.filter(({ id }) => !declined.includes(id)))
  })
  useEffect(() => {
    // The timer goes on while the page is hidden, but nothing is asked until it is visible again.
    const look = () => {
      if (document.visibilityState === 'visible') void load()
    }
    void load()
    // Each run sets the next one and replaces `calm`, so the cleanup cancels the timer that is
    // pending then and not the first one.
    let calm = systemClock.after(onTheBeat(systemClock, minute), function again() {
      look()
      calm = systemClock.after(onTheBeat(systemClock, minute), again)
    })
    addEventListener('focus', look)
    document.addEventListener('visibilitychange', look)
    return () => {
      calm()
      removeEventListener('focus', look)
      document.removeEventListener('visibilitychange', look)
    }
  }, [])

  const tell = (key: TextKey) => void toasts.add({ title: translate(key) })
  const take = (id: string) => setInvites((before) => before.filter((one) => one.id !== id))

  /** Joining lists another session, and the inbox may move in the list for it: only the person has to be the same. */
  const isTheirs = async () => {
    // Asks the host afresh instead of trusting the person of the last drawing. A failed read
    // counts as somebody else.
    const state = await api.state().catch(() => null)
    return Boolean(state?.account.signedIn) && state?.account.person?.id === person
  }

  /** One at a time. */
  async function act(id: string, kind: 'join' | 'decline', run: () => Promise<unknown>) {
    // A press during another action is dropped and not queued.
    if (isBusy.current) return
    isBusy.current = true
    setAction({ id, kind })
    // The failure is caught here, so the two lines below run either way and the buttons come free
    // again. It is told only to the person who started it.
    await run().catch(async () => (await isTheirs()) && tell('actions.not_done'))
    isBusy.current = false
    setAction(null)
  }

  async function join({ id }: InboxInvite) {
    if (!(await isTheirs())) return tell('actions.not_done')
    const outcome = await joinInvite(api, id, person)
    // The account may change during any of these waits, so it is checked again before anything is
    // told or opened.
    if (!(await isTheirs())) return
    if (outcome.kind !== 'joined') {
      tell(refusals[outcome.kind] ?? 'actions.not_done')
      // A refused invitation may no longer be listed. Returning the load keeps the buttons busy
      // until the list is new.
      return load()
    }
    await refresh()
    const isConfirmed = await confirmPlatformAccount(api, person)
    if (!(await isTheirs())) return
    if (!isConfirmed) return tell('actions.not_done')
    // The invitation leaves the inbox only once the join and the account are confirmed; until then
    // a failure leaves it there to try again.
    take(id)
    onNavigate()
    open(outcome.joined.threadId)
  }

  // Without a thread or conversation id no address can be built, so the refusal is just kept on
  // this side. The platform's answer isn't looked at either, because the kept list is what hides
  // the invitation from then on.
  async function decline({ id, threadId, conversationId }: InboxInvite) {
    const thread = threadId ?? conversationId
    if (thread) {
      const path = `/v1/threads/${encodePathSegment(thread)}/invites/${encodePathSegment(id)}`
      await askPlatform(api, 'DELETE', path, { accountId: person })
    }
    // Taken out and put at the end, so an id is never listed twice: declining '1' in ['1', '2']
    // gives ['2', '1'].
    changePrefList(declinedBy(person), (before) => [...before.filter((one) => one !== id), id])
    take(id)
    if (isHere()) tell('groups.declined')
  }

  // An empty inbox draws nothing, not even its heading.
  if (invites.length === 0) return null
  const list = (
    <ul className={styles.inbox} data-invites="">
      {invites.map((invite) => {
        const words = translate('groups.invited_you', { name: invite.inviter?.displayName ?? '' })
        // Both buttons of the row under way are disabled, and the pressed one shows the progress.
        const own = action?.id === invite.id ? action.kind : null
        // Adds the sentence to the button's name, as in 'Decline · Bo invited you to a session.',
        // so that the buttons of several rows can be told apart by ear.
        const nameOf = (key: TextKey) => translate('common.pair', { a: translate(key), b: words })
        return (
          <li key={invite.id} className={styles.asked}>
            <p>{words}</p>
            <footer className={sheet.actions}>
              <Button
                variant="ghost"
                data-size="compact"
                aria-label={nameOf('groups.decline')}
                disabled={own !== null}
                loading={own === 'decline'}
                onClick={() => void act(invite.id, 'decline', () => decline(invite))}
              >
                {translate('groups.decline')}
              </Button>
              <Button
                data-size="compact"
                aria-label={nameOf('action.join')}
                disabled={own !== null}
                loading={own === 'join'}
                onClick={() => void act(invite.id, 'join', () => join(invite))}
              >
                {translate('action.join')}
              </Button>
            </footer>
          </li>
        )
      })}
    </ul>
  )
  // The section frame appears only with a heading; otherwise the bare list fits under a section
  // that is already there.
  return heading ? (
    <PlainSection name="invites" label={heading}>
      {list}
    </PlainSection>
  ) : (
    list
  )
}
