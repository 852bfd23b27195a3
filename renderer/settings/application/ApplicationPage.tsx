/** What belongs to the application rather than to the agent. The host keeps it, so none of it needs an Engine. */
import { type ReactNode, useState } from 'react'
import { useAppInfo } from '#renderer/foundation/page/useAppInfo.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CheckIcon } from '#renderer/kit/icons/icons.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { AdvancedRows, RowsSection } from '#renderer/settings/window/RowsSection.tsx'
import { SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import styles from './application.module.css'
import { ComputerUseSection } from './ComputerUseSection.tsx'
import { EnergySection } from './EnergySection.tsx'
import { PrivacySection } from './PrivacySection.tsx'
import { UpdateRows } from './UpdateRows.tsx'

/**
 * Each section is drawn if the window's `visible` lets one of its rows through, so a heading does
 * not stand over nothing. The energy section holds two such rows and appears for either. The
 * result of `useLocale` is not used: the hook ties this page to the language, as `translate` is a
 * plain function.
 */
export function ApplicationPage(): ReactNode {
  useLocale()
  const { visible, api, host } = useSettingsWindow()
  // The app's own information comes first, then the version the updater reports. If neither is
  // known, the version stays null and its row is left out.
  const version = useAppInfo(api)?.version ?? host.update?.current ?? null
  // Also decides who carries the version heading. If the version row is there, it has the heading
  // and the advanced rows below go without; otherwise they take it over.
  const hasVersion = version !== null && visible('app_version')
  return (
    <>
      {(visible('keep_awake') || visible('keep_awake_battery')) && <EnergySection />}
      {visible('this_computer') && <ComputerUseSection />}
      {visible('gh_account_lookup') && <PrivacySection />}
      {hasVersion && (
        <RowsSection title="settings.section.version" rows={{ app_version: <VersionRow version={version} /> }} />
      )}
      <AdvancedRows rows={['updates', 'update_channel', 'diagnostics']}>
        <SettingsSection title={hasVersion ? undefined : translate('settings.section.version')}>
          <UpdateRows />
          {visible('diagnostics') && <DiagnosticsRow />}
        </SettingsSection>
      </AdvancedRows>
    </>
  )
}

/**
 * Takes a plain string, so the null check has to happen before it is drawn.
 */
const VersionRow = ({ version }: { version: string }) => (
  <SettingRow
    id="app_version"
    label={translate('settings.row.app_version')}
    line={translate('settings.row.app_version.line')}
    control={<code className={styles.version}>{version}</code>}
  />
)

function DiagnosticsRow() {
  const { api } = useSettingsWindow()
  // Follows the latest attempt. The host answers with a boolean, so a false answer takes the check
  // mark away again just as a failed call does. The line has the role `status`, which lets a
  // screen reader hear the change of words.
  const [isCopied, setCopied] = useState(false)
  const label = translate('diagnostics.copy')
  // The host shows first what it would copy.
  const copy = () => api.copyDiagnostics().then(setCopied, () => setCopied(false))
  return (
    <SettingRow
      id="diagnostics"
      label={label}
      line={
        <span role="status" className={styles.copied}>
          {isCopied && <CheckIcon size={14} />}
          {translate(isCopied ? 'diagnostics.copied' : 'diagnostics.copied_detail')}
        </span>
      }
      control={<Button onClick={copy}>{label}</Button>}
    />
  )
}
