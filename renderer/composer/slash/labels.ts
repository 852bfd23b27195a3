/** Where a command comes from, for the person. */
import type { EngineCommand } from '#core/engine/commands.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { PluginRow, SkillRow } from './slots.ts'

/** "mcp_server.name" and "myTool" as words: "Mcp server name", "My tool". */
function readable(identifier: string): string {
  // Separators become spaces before the camel case is split, and the trim drops those that stood
  // at either end.
  const spaced = identifier
    .replace(/[-_.:]+/g, ' ')
    .replace(/(?<=\p{Ll})(?=\p{Lu})/gu, ' ')
    .trim()
  // An identifier made of separators alone, such as "--", leaves nothing to show, so it comes back
  // unchanged.
  return spaced ? spaced.charAt(0).toUpperCase() + spaced.slice(1).toLowerCase() : identifier
}

function fromPlugin(id: string, plugins: readonly PluginRow[]): string {
  const name = id.slice(id.lastIndexOf('/') + 1)
  // An exact id wins over a name, since two plugins may share a name. For "hub/ship-tools" the
  // names tried are the whole id and "ship-tools".
  const plugin = plugins.find((one) => one.id === id) ?? plugins.find((one) => one.name === id || one.name === name)
  // A blank display name counts as none: "ship-tools" then reads "Ship tools".
  return translate('plugins.from', { name: plugin?.display_name?.trim() || readable(plugin?.name ?? name) })
}

export function commandSourceLabel(command: EngineCommand, plugins: readonly PluginRow[]): string | null {
  if (command.plugin_id) return fromPlugin(command.plugin_id, plugins)
  return command.workspace_sourced ? translate('skills.group.project') : null
}

export const skillSourceLabel = ({ plugin, group }: SkillRow, plugins: readonly PluginRow[]): string =>
  `${translate('plugins.kind.skill')} · ${plugin ? fromPlugin(plugin, plugins) : translate(`skills.group.${group}`)}`
