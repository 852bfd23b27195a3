/**
 * Words for what programs call by an id. What comes with this one brings English words, which agents read as well. People
 * read them in their own language: the catalog has a name and a line for each, by its id.
 */
import type { TextKey } from '#renderer/locales/en/index.ts'
import { hasTranslation, translate } from './texts.ts'

type Kind = 'skills' | 'plugins' | 'plugins.features' | 'customize.profiles' | 'connectors'

const word = (key: string) => (hasTranslation(key) ? translate(key) : undefined)

/** For a key that may be in no catalog. */
export const translateWithFallback = (key: string, otherwise: string): string => word(key) ?? otherwise

/** The id itself where the table lacks it. */
export const named = (table: Readonly<Record<string, TextKey>>, id: string): string =>
  Object.hasOwn(table, id) ? translate(table[id]!) : id

/** Undefined for what the catalog doesn't know: a newer Engine may bring more. */
export const ownName = (kind: Kind, id: string): string | undefined => word(`${kind}.own.${id}.name`)
export const ownLine = (kind: Kind, id: string): string | undefined => word(`${kind}.own.${id}.line`)

const parts: Readonly<Record<string, TextKey>> = {
  agents: 'customize.agents',
  commands: 'slash.title',
  connectors: 'customize.connectors',
  hooks: 'customize.hooks',
  mcp: 'customize.connectors',
  mcp_servers: 'customize.connectors',
  mcp_tool_schemas: 'settings.project.mcp_tools',
  mcp_tools: 'settings.project.mcp_tools',
  memory: 'your_vuzez.memory',
  native: 'plugins.bmh_native',
  skills: 'customize.skills',
}

/** What an Engine calls by an id: the parts of a plugin, and what goes along with a conversation. Each name once. */
export const partNames = (ids: readonly string[]): string[] => [...new Set(ids.map((id) => named(parts, id)))]
