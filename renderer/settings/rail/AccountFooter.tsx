/** Who is signed in, at the foot of the rail: the way to the page about it. */
import { type ReactNode, useEffect, useState } from 'react'
import { orNull, read, record, words } from '#core/records/open.ts'
import { asPerson, askPlatform } from '#renderer/foundation/cloud/call.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { PersonIcon } from '#renderer/kit/icons/icons.ts'
import { Avatar } from '#renderer/kit/styled/avatar/Avatar.tsx'
import { useWebOffline } from '#renderer/sidebar/slots.ts'
import { sessionRowStyles as rows } from '#renderer/sidebar/styles.ts'
import styles from './rail.module.css'

/**
 * Reads no more than the email, which may be null.
 */
const Me = record(() => ({ user: record(() => ({ email: orNull(words) })) }))

/** By person, for as long as the page lasts. */
const emails = new Map<string, string>()

/**
 * Gives the email kept for the person, and asks for it when there is none. A failed or empty
 * answer isn't kept, so a later mount asks again.
 */
function useEmail(person: string | null): string | null {
  const api = useHost(({ api }) => api)
  // The value is never read. Setting it makes the component render again, which a change to the
  // map alone would not.
  const [, setRead] = useState(person)
  useEffect(() => {
    if (person === null || emails.has(person)) return
    void askPlatform(api, 'GET', '/api/me', asPerson(person)).then((answer) => {
      const email = answer && isDone(answer) ? read(Me, answer.body)?.user.email?.trim() : null
      if (!email) return
      // Kept under the person it was asked for, so an answer that comes after a change of account
      // can't show for the new one.
      emails.set(person, email)
      setRead(email)
    })
  }, [api, person])
  return (person !== null && emails.get(person)) || null
}

export function AccountFooter({ isCurrent, onOpen }: { isCurrent: boolean; onOpen(): void }): ReactNode {
  const { signedIn, expired, person } = useHost(({ state }) => state.account)
  const isOffline = useWebOffline()
  // Null while signed out or expired, and then nothing is asked.
  const email = useEmail(signedIn ? (person?.id ?? null) : null)
  // An expired sign-in still shows whose it was, with the line to sign in again.
  const known = signedIn || expired ? person : null

  // The first case that fits wins: nobody known, then an expired sign-in, then being offline,
  // which hides the email. The organization stands in while there is no email, and null leaves the
  // line out.
  function line() {
    if (!known) return translate('settings.footer.sign_in_line')
    if (!signedIn) return translate('account.sign_in_again')
    return isOffline ? translate('state.offline') : (email ?? known.org ?? null)
  }
  const words = line()
  return (
    <button
      type="button"
      className={`${rows.row} ${styles.account}`}
      aria-current={isCurrent ? 'page' : undefined}
      data-settings-account-footer=""
      data-person={known ? '' : undefined}
      data-ring="inside"
      onClick={onOpen}
    >
      {known ? (
        <Avatar decorative id={known.id} name={known.name} size={28}>
          {known.initials || undefined}
        </Avatar>
      ) : (
        <PersonIcon />
      )}
      <span>
        <span className="cut">{known ? <bdi>{known.name}</bdi> : translate('settings.row.sign_in')}</span>
        {words && <small className="cut">{words}</small>}
      </span>
    </button>
  )
}
