/** Who the person is here, and what belongs to their account. */
import type { ReactNode } from 'react'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { OrgLockedSettings } from '#renderer/settings/organization/policies/OrgLockedSettings.tsx'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { RowsSection } from '#renderer/settings/window/RowsSection.tsx'
import { SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { CloudEnvironmentsRow } from './CloudEnvironmentsRow.tsx'
import { DataPrivacySection } from './DataPrivacySection.tsx'
import { ProfileRow } from './ProfileRow.tsx'

/**
 * Each part asks `visible` by the id of a row. The locked settings of both 'account' and
 * 'environments' hang on 'sign_in', so those of the environments can show without the row for
 * them.
 */
export function AccountPage(): ReactNode {
  useLocale()
  const { visible, host } = useSettingsWindow()
  // Privacy needs both of these, as a person can be there without being signed in. That section is
  // keyed by the person's id because it makes its store once; without the key, another person
  // would get the store of the one before.
  const { signedIn, person } = host.account
  return (
    <>
      <RowsSection title="settings.section.profile" rows={{ sign_in: <ProfileRow /> }} />
      {visible('sign_in') && <OrgLockedSettings page="account" />}
      {visible('cloud_environments') && (
        <SettingsSection>
          <CloudEnvironmentsRow />
        </SettingsSection>
      )}
      {visible('sign_in') && <OrgLockedSettings page="environments" />}
      {signedIn && person && visible('data_privacy') && <DataPrivacySection key={person.id} person={person.id} />}
    </>
  )
}
