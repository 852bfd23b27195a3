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
  const { value: prefs, isUnreadable, change } = useHostRecord<NotificationPrefs>(api.notificationPrefs)
  const shown = rowIds.filter(visible)
  if (isUnreadable) return null
  if (!prefs) {
    return (
      <SettingsSection>
        <div role="status" aria-busy aria-label={translate('settings.loading')}>
          {shown.map((id) => (
            <Skeleton key={id} height={44} delay={0} />
          ))}
        </div>
      </SettingsSection>
    )
  }
  return (
    <SettingsSection>
      {visible('notifications_system_settings') && <SystemSettingsRow />}
      {shown.map((id) => (
        <SwitchRow
          key={id}
          id={id}
          checked={prefs[switches[id]]}
          onChange={(on) => void change({ [switches[id]]: on })}
        />
      ))}
    </SettingsSection>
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
