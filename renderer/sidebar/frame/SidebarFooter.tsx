/*
 * Draws the foot of the sidebar, which depends on whether a person is known, whether settings
 * exist and whether the sign-in has expired. With a person there is an account menu, a note when
 * offline and a small settings button; without one, settings get a full row. Signing in and out
 * goes through the host's API, and what fails is told in a toast. The new account state isn't kept
 * here: it comes back through the host state that the footer reads.
 */
import { useState } from 'react'
import type { AccountPerson } from '#core/records/hostState.ts'
import { openSettings } from '#renderer/foundation/routes/navigation.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useOrganizationName } from '#renderer/foundation/state/shared/organizationName.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { SettingsIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuDivider, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { Avatar } from '#renderer/kit/styled/avatar/Avatar.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { leaveAccount } from '#renderer/shell/signIn/signOut.ts'
import { SettingsSlot } from '#renderer/shell/slots.ts'
import { useWebOffline } from '#renderer/sidebar/slots.ts'
import { sessionRowStyles as styles } from '#renderer/sidebar/styles.ts'
import { SidebarNavButton } from './SidebarNavButton.tsx'
import { ariaKeyShortcuts, SETTINGS_SHORTCUT_LABEL } from './shortcuts.ts'

/**
 * The callback runs first, so a drawer is closed by the time settings open. Without a page, the
 * choice of page is left to the navigation.
 */
function showSettings(before?: () => void, page?: string) {
  before?.()
  openSettings(page)
}

/**
 * It can be used without the callback, and then only opens settings.
 */
export const SettingsToolButton = ({ onDone }: { onDone?(): void }) => (
  <IconButton
    label={translate('nav.settings')}
    shortcut={SETTINGS_SHORTCUT_LABEL}
    aria-keyshortcuts={ariaKeyShortcuts(SETTINGS_SHORTCUT_LABEL)}
    icon={<SettingsIcon />}
    onClick={() => showSettings(onDone)}
    data-open-settings
  />
)

export function SidebarFooter({ person, onNavigate }: { person: AccountPerson | null; onNavigate(): void }) {
  const isWebOffline = useWebOffline()
  // Either of the two is enough for the offline note: the web slot's answer or the state of the
  // conversation's connection.
  const isLineOffline = useConversationPart(({ state }) => state.connection.state === 'offline')
  // An expiry counts only while nobody is signed in. It is asked apart from the person, so the
  // button can stand above either form of the footer.
  const hasExpired = useHost(({ state }) => !state.account.signedIn && state.account.expired === true)
  // Where nothing fills the settings slot, no button is drawn that would open nothing.
  const hasSettings = isFilled(SettingsSlot)

  return (
    <>
      {hasExpired && <SignInAgain />}
      {person && (
        <div className={styles.footer}>
          <AccountMenu person={person} onNavigate={onNavigate} />
          {(isWebOffline || isLineOffline) && (
            <span role="status" className={styles.end} data-account-offline>
              {translate('state.offline')}
            </span>
          )}
          {hasSettings && <SettingsToolButton onDone={onNavigate} />}
        </div>
      )}
      {!person && hasSettings && (
        <div className={styles.footer}>
          <SidebarNavButton
            icon={<SettingsIcon />}
            label={translate('nav.settings')}
            shortcut={SETTINGS_SHORTCUT_LABEL}
            onClick={() => showSettings(onNavigate)}
            data-open-settings
          />
        </div>
      )}
    </>
  )
}

/**
 * The trigger shows name and organization, while its label puts the word for the account in front,
 * so that a screen reader says what the button is for.
 */
function AccountMenu({ person, onNavigate }: { person: AccountPerson; onNavigate(): void }) {
  const { id, name, initials } = person
  const org = useOrganizationName(person)
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  // Without an organization the name stands alone, so the label has no empty second half.
  const who = org ? translate('common.pair', { a: name, b: org }) : name
  const account = translate('settings.page.account')
  const trigger = (
    <button
      type="button"
      className={styles.account}
      aria-label={translate('common.pair', { a: account, b: who })}
      data-ring="inside"
      data-account
    >
      <Avatar decorative id={id} name={name} size={24}>
        {initials || undefined}
      </Avatar>
      <span className="cut">
        <bdi>{name}</bdi> {org && <small dir="auto">{org}</small>}
      </span>
    </button>
  )
  return (
    <Menu side="top" align="start" trigger={trigger}>
      <MenuItem label={account} onClick={() => showSettings(onNavigate, 'account')} />
      <MenuDivider />
      <MenuItem
        label={translate('nav.sign_out')}
        onClick={async () => {
          // Null means that it worked; anything else is the text for the toast.
          const problem = await leaveAccount(api)
          if (problem !== null) toasts.add({ title: problem })
        }}
      />
    </Menu>
  )
}

/** The sign-in has run out by itself. */
function SignInAgain() {
  // Asked for here and not in the footer, so the waiting state lives and ends with this button.
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  const [isWaiting, setWaiting] = useState(false)

  async function signIn() {
    setWaiting(true)
    // A rejected call becomes null and is treated like an answer without an account. Thus the next
    // line is reached either way, and the button doesn't keep on loading.
    const account = (await api.signIn({}).catch(() => null))?.account
    setWaiting(false)
    // The host's own message comes before the general one. Success says nothing here: the button
    // goes when the host state no longer reports an expired sign-in.
    if (!account?.signedIn) toasts.add({ title: account?.message ?? translate('sessions.not_done') })
  }
  return (
    <Button className={styles.signIn} loading={isWaiting} onClick={signIn}>
      {translate('account.sign_in_again')}
    </Button>
  )
}
