/** What the person hears of while they do something else. The host keeps it, for all windows. */
import type { ReactNode } from 'react'
import type { NotificationPrefs } from '#core/records/preferences.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { useHostRecord } from '#renderer/settings/application/useHostRecord.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { RowsSection } from '#renderer/settings/window/RowsSection.tsx'
import { SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'

const switches = {
  notify_needs_you: 'needsYou',
  notify_finished: 'finished',
  notify_failed: 'failed',
  notify_finished_sound: 'finishedSound',
} as const satisfies Record<string, keyof NotificationPrefs>

const rowIds = Object.keys(switches) as (keyof typeof switches)[]

export function NotificationsPage(): ReactNode {
  useLocale()
  const { api, visible } = useSettingsWindow()
  const { value: prefs, isUnreadable, change } = useHostRecord(api.notificationPrefs)
  if (isUnreadable) return null
  if (!prefs) {
    return (
      <SettingsSection>
        <div role="status" aria-busy aria-label={translate('settings.loading')}>
          {rowIds.filter(visible).map((id) => (
            <Skeleton key={id} height={44} delay={0} />
          ))}
        </div>
      </SettingsSection>
    )
  }
  const own = rowIds.map((id) => {
    const choose = (on: boolean) => void change({ [switches[id]]: on })
    return [id, <SwitchRow key={id} id={id} checked={prefs[switches[id]]} onChange={choose} />]
  })
  return (
    <RowsSection
      title="settings.page.notifications"
      rows={{ notifications_system_settings: <SystemSettingsRow />, ...Object.fromEntries(own) }}
    />
  )
}

interface SwitchRowProps {
  id: keyof typeof switches
  checked: boolean
  onChange(checked: boolean): void
}

function SwitchRow({ id, checked, onChange }: SwitchRowProps) {
  const label = translate(`settings.row.${id}`)
  return (
    <SettingRow
      {...{ id, label }}
      line={translate(`settings.row.${id}.line`)}
      control={<Switch aria-label={label} checked={checked} onCheckedChange={onChange} />}
    />
  )
}

function SystemSettingsRow() {
  const { api } = useSettingsWindow()
  const open = () => void api.notificationPrefs.openSystemSettings().catch(() => {})
  return (
    <SettingRow
      id="notifications_system_settings"
      label={translate('settings.row.notifications_system_settings')}
      line={translate('settings.row.notifications_system_settings.line')}
      control={<Button onClick={open}>{translate('settings.row.notifications_system_settings.action')}</Button>}
    />
  )
}
