/*
 * Decides where an entry of the plugin index leads when it is opened, and which word names that
 * step. wayToItem goes nowhere itself: it hands back a function to run on a press, or null, so a
 * caller knows beforehand whether there is anything to open. Pages are reached through one shared
 * helper, while a command is written into the active composer.
 */
import type { PluginIndexItem, PluginRecord } from '#core/engine/plugins.ts'
import { activeComposer } from '#renderer/foundation/kept/composer.ts'
import { isCustomizePageAvailable } from '#renderer/foundation/page/host.ts'
import type { CustomizePage } from '#renderer/foundation/routes/routes.ts'
import { focusConnector, selectPlugin, selectSkill } from '#renderer/foundation/state/shared/customize.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { closeCustomize, openCustomize } from '#renderer/shell/stores/customize.ts'

/** To the page that manages it, or with a command into the message. Null where there is no such page. */
export function wayToItem(item: PluginIndexItem, plugins: readonly PluginRecord[]): (() => void) | null {
  const { kind, name } = item
  // Availability is checked when the way is asked for, not when it is run. Hooks and profiles pass
  // no select, so their page opens without a chosen item.
  const to = (page: CustomizePage, select?: (name: string) => void) => {
    if (!isCustomizePageAvailable(page)) return null
    return () => {
      select?.(name)
      openCustomize(page)
    }
  }
  switch (kind) {
    case 'skill':
      return to('skills', selectSkill)
    case 'connector':
      return to('connectors', focusConnector)
    case 'hook':
      return to('hooks')
    case 'profile':
      return to('profiles')
    case 'command':
      return () => beginCommand(item, plugins)
    default:
      return null
  }
}

function beginCommand({ name, plugin }: PluginIndexItem, plugins: readonly PluginRecord[]) {
  const composer = activeComposer()
  const supplier = plugins.find(({ id }) => id === plugin)
  // With no composer to write into, the plugin that supplies the command is selected instead.
  if (!composer && supplier) return selectPlugin(supplier.name)
  // Focus is not handed back on closing, because the composer takes it below. A command named
  // 'tidy' arrives there as '/tidy ', with a space ready for its arguments.
  closeCustomize({ restoreFocus: false })
  composer?.insert(`/${name} `)
  composer?.focus()
}

/** The word for what opening it leads to. */
export function onwardWord({ source, kind }: PluginIndexItem): TextKey {
  // A connector from another app gives 'plugins.import' and a skill from there
  // 'plugins.configure', while a skill from elsewhere gives 'plugins.open'.
  if (source === 'other_app') return kind === 'connector' ? 'plugins.import' : 'plugins.configure'
  return ['hook', 'connector', 'profile'].includes(kind) ? 'plugins.configure' : 'plugins.open'
}
