/*
 * Draws one installed plugin as a row with its mark, a summary, a power switch and a menu. The row
 * keeps no state: selecting and switching go to the parent. The button menu and the context menu
 * are built from one shared target.
 */
import type { ReactNode } from 'react'
import type { PluginRecord } from '#core/engine/plugins.ts'
import { pluginDisplayName, pluginReviewState } from '#renderer/apps/records/plugins.ts'
import { PluginReviewStateWord } from '#renderer/customize/plugins/review/PluginReviewStateWord.tsx'
import { pluginAddsSummary } from '#renderer/customize/plugins/review/texts.ts'
import { PluginMark } from '#renderer/customize/shared/PluginMark.tsx'
import { PowerSwitch } from '#renderer/customize/shared/PowerSwitch.tsx'
import { ThingRow } from '#renderer/customize/shared/ThingRow.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { MoreIcon } from '#renderer/kit/icons/icons.ts'
import { Menu } from '#renderer/kit/menu/Menu.tsx'
import { ActionContextMenu, ActionMenu } from '#renderer/shell/actions/ActionMenus.tsx'

interface PluginRowProps {
  plugin: PluginRecord
  selected: boolean
  onSelect(): void
  /**
   * The row does not wait for the promise when its switch is used. The same function goes into the
   * menu target as turn.
   */
  onSwitch(enabled: boolean): Promise<boolean>
}

export function PluginRow({ plugin, selected, onSelect, onSwitch }: PluginRowProps): ReactNode {
  const { name, enabled, trust_status } = plugin
  const label = pluginDisplayName(plugin)
  const more = translate('customize.more', { name: label })
  // Any status other than 'trusted' counts as not trusted for the menus.
  const trusted = trust_status === 'trusted'
  // Shared by both menus, so they act on the same plugin with the same state. As const keeps kind
  // as the literal 'plugin' instead of a plain string. A plugin whose review state is null gets no
  // status word in the row below.
  const target = { kind: 'plugin', name, label, enabled, trusted, turn: onSwitch } as const
  return (
    <ActionContextMenu target={target} name={more}>
      <ThingRow
        mark={<PluginMark plugin={plugin} size={48} />}
        name={label}
        line={pluginAddsSummary(plugin)}
        status={pluginReviewState(plugin) !== null && <PluginReviewStateWord plugin={plugin} />}
        current={selected}
        onOpen={onSelect}
        data-plugin={name}
      >
        <PowerSwitch name={label} on={enabled} onChange={(on) => void onSwitch(on)} />
        <Menu align="end" trigger={<IconButton label={more} icon={<MoreIcon />} data-size="compact" />}>
          <ActionMenu target={target} name={more} />
        </Menu>
      </ThingRow>
    </ActionContextMenu>
  )
}
