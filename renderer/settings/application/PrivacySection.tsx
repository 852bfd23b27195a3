/** What the application may find out about the person elsewhere. */
import type { ReactNode } from 'react'
import type { AppPrefs } from '#core/records/preferences.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { RowsSection } from '#renderer/settings/window/RowsSection.tsx'
import { SwitchRow } from './SwitchRow.tsx'
import { useHostRecord } from './useHostRecord.ts'

export function PrivacySection(): ReactNode {
  const { api } = useSettingsWindow()
  const { value, change } = useHostRecord<AppPrefs>(api.appPrefs)
  // Null while the first read runs and also when it failed, so the section stays out in both cases
  // and no placeholder shows.
  if (!value) return null
  // Only this one field goes to change, which merges it into a freshly read record, so the other
  // preferences keep their values.
  const row = (
    <SwitchRow
      id="gh_account_lookup"
      checked={value.ghAccountLookup}
      onChange={(next) => void change({ ghAccountLookup: next })}
    />
  )
  return <RowsSection title="settings.section.privacy" rows={{ gh_account_lookup: row }} />
}
