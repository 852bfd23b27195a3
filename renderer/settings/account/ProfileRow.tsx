/*
 * Shows who is signed in and lets the person sign in, cancel that or sign out. The account comes
 * from the settings window and the course of a sign-in from `useSignIn`; together they choose the
 * face, the name, the line and the buttons. Signing out goes through `leaveAccount`, and its
 * problem appears in a toast, whereas a problem with signing in stays below the row. Nothing is
 * kept here, so the row changes when the account or the sign-in does.
 */
import type { ReactNode } from 'react'
import type { AccountPerson } from '#core/records/hostState.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useOrganizationName } from '#renderer/foundation/state/shared/organizationName.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Avatar } from '#renderer/kit/styled/avatar/Avatar.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { leaveAccount } from '#renderer/shell/signIn/signOut.ts'
import styles from './account.module.css'
import { useSignIn } from './useSignIn.ts'

/** Who signs in or out leaves one button, and the next one is in its place. */
const handsFocus = handsFocusWithin('[data-setting]', 'button')

/** Signs the person in and out. */
export function ProfileRow(): ReactNode {
  const { api, host } = useSettingsWindow()
  const { signedIn, person, expired } = host.account
  const toasts = useToastManager()
  const signIn = useSignIn()
  // An expired account keeps its face and name, so that it is clear who is to sign in again. When
  // neither flag is set, a person who is still in the state is not shown.
  const known = signedIn || expired ? person : null

  // Null means that it worked, and the row then changes through `host.account`. Anything else is
  // the text to show.
  async function signOut() {
    const problem = await leaveAccount(api)
    if (problem !== null) toasts.add({ title: problem })
  }

  // The order matters: an expired person who is already signing in reads that it is waiting, not
  // that they should sign in again.
  function line() {
    if (signedIn) return translate(HOST_CAN.thisComputer ? 'account.keeps_local' : 'settings.row.sign_in.line')
    if (signIn.isWaiting) return translate('signin.waiting')
    return translate(known ? 'account.sign_in_again_line' : 'settings.row.sign_in.line')
  }

  // While waiting, the sign-in button stays and loads, with a way to cancel before it. The
  // problem's wrapper has the role of an alert, so the notice inside has `announce` off and is not
  // read out twice.
  return (
    <SettingRow
      id="sign_in"
      mark={known && <Face person={known} />}
      label={known ? <Name person={known} /> : translate('settings.row.sign_in')}
      line={<span role="status">{line()}</span>}
      control={
        signedIn ? (
          <Button ref={handsFocus} data-sign-out="" onClick={() => void signOut()}>
            {translate('settings.sign_out')}
          </Button>
        ) : (
          <>
            {signIn.isWaiting && (
              <Button ref={handsFocus} variant="ghost" onClick={signIn.cancel}>
                {translate('action.cancel')}
              </Button>
            )}
            <Button
              ref={handsFocus}
              variant="primary"
              loading={signIn.isWaiting}
              data-sign-in=""
              onClick={() => void signIn.begin()}
            >
              {translate(known ? 'account.sign_in_again' : 'settings.row.sign_in')}
            </Button>
          </>
        )
      }
      below={
        !signedIn &&
        signIn.problem !== null && (
          <div role="alert">
            <Notice tone="error" announce={false}>
              {signIn.problem}
            </Notice>
          </div>
        )
      }
    />
  )
}

/**
 * `decorative` because the name stands next to it as text. Empty initials are passed on as no
 * children at all.
 */
const Face = ({ person: { id, name, initials } }: { person: AccountPerson }) => (
  <Avatar decorative id={id} name={name} size={28} className={styles.face}>
    {initials || undefined}
  </Avatar>
)

/**
 * `bdi` keeps a name written from right to left from changing the order of what follows it.
 * Without an organization the name stands alone.
 */
function Name({ person }: { person: AccountPerson }) {
  const org = useOrganizationName(person)
  return (
    <>
      <bdi>{person.name}</bdi> {org && <small className={styles.org}>{org}</small>}
    </>
  )
}
