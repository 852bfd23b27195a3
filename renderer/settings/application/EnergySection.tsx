/** Whether the computer may sleep while agents work. */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { RowsSection } from '#renderer/settings/window/RowsSection.tsx'
import { SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SwitchRow } from './SwitchRow.tsx'
import { useHostRecord } from './useHostRecord.ts'

export function EnergySection(): ReactNode {
  const { api, visible } = useSettingsWindow()
  // The hook's change takes a part of the record, so each switch below sends its own field and
  // leaves the other as stored.
  const { value: prefs, isUnreadable, change } = useHostRecord(api.keepAwake)
  // True only while no value has ever arrived. A later read that fails keeps the rows on screen.
  if (isUnreadable) return null
  if (!prefs) {
    return (
      <SettingsSection title={translate('settings.section.general')}>
        <div role="status" aria-busy aria-label={translate('settings.loading')}>
          {['keep_awake', 'keep_awake_battery'].filter(visible).map((id) => (
            <Skeleton key={id} height={44} delay={0} />
          ))}
        </div>
      </SettingsSection>
    )
  }
  // With on false and battery true, the battery switch is disabled and unchecked, yet battery
  // stays true in the record. Switching on again brings the earlier choice back.
  const { on, battery } = prefs
  return (
    <RowsSection
      title="settings.section.general"
      rows={{
        keep_awake: <SwitchRow id="keep_awake" checked={on} onChange={(next) => void change({ on: next })} />,
        keep_awake_battery: (
          <SwitchRow
            id="keep_awake_battery"
            checked={on && battery}
            disabled={!on}
            onChange={(next) => void change({ battery: next })}
          />
        ),
      }}
    />
  )
}
