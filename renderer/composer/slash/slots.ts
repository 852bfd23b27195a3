/** What the menu needs to know of skills and plugins. Without them it has no rows for skills. */
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { slot } from '#renderer/foundation/slots.ts'

export interface SkillRow {
  name: string
  label: string
  enabled: boolean
  invocation: string
  group: 'yours' | 'plugin' | 'other_apps' | 'project' | 'built_in'
  /** The name of the plugin that brought it. */
  plugin: string | null
}

export interface PluginRow {
  id: string
  name: string
  display_name?: string | null
}

export const listSkills = slot(
  async (_api: EngineHost, _folder: string | null): Promise<{ rows: readonly SkillRow[] } | null> => null,
)
export const listPlugins = slot(async (_api: EngineHost): Promise<readonly PluginRow[] | null> => null)
