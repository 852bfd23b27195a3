/*
 * Puts a row among the settings that changes nothing itself: its button leaves for the plugins
 * page of the customize area, where the plugins themselves are dealt with.
 */
import type { ReactNode } from 'react'
import { navigateTo } from '#renderer/foundation/routes/navigation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'

export const PluginsRow = (): ReactNode => (
  <SettingRow
    id="plugins"
    label={translate('settings.row.plugins')}
    line={translate('settings.row.plugins.line')}
    control={
      <Button data-open-customize="plugins" onClick={() => navigateTo({ kind: 'customize', page: 'plugins' })}>
        {translate('plugins.action.open')}
      </Button>
    }
  />
)
