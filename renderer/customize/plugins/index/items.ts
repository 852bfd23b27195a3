/** The Engine's list of all that is added to the agent: plugins, what they bring, and what the person has besides. */
import type { PluginIndexItem, PluginRecord } from '#core/engine/plugins.ts'
import { connectorDisplayName } from '#renderer/apps/records/connectors.ts'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import { pluginDisplayName, pluginLine, pluginReviewState } from '#renderer/apps/records/plugins.ts'
import { skillLabel } from '#renderer/apps/skills/groups.ts'
import { matchesEveryWord } from '#renderer/customize/shared/texts.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { named, ownLine, ownName } from '#renderer/foundation/texts/ownWords.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/**
 * An Engine without an index is kept apart from a failed reading, so that a caller can treat the
 * two differently.
 */
export type PluginIndex =
  /** `unavailable`: kinds that could not be read this time. */
  | { kind: 'ready'; items: readonly PluginIndexItem[]; unavailable: readonly string[] }
  /** This Engine has none. */
  | { kind: 'absent' | 'failed' }

export async function readPluginIndex(api: EngineHost): Promise<PluginIndex> {
  const { kind, answer, body } = await ask(api, 'GET /v1/apps/plugin-index')
  // Must come before the check of `kind`, or an Engine that doesn't know this request would be
  // reported as a failure.
  if (answer && [404, 405, 501].includes(answer.status)) return { kind: 'absent' }
  if (kind !== 'done') return { kind: 'failed' }
  // A request that went through but brought no body counts as having no index.
  if (!body) return { kind: 'absent' }
  // A kind may be reported more than once; the set names it once, so skill, skill, hook becomes
  // skill, hook.
  return {
    kind: 'ready',
    items: body.items,
    unavailable: [...new Set(body.unavailable.map(({ kind }) => kind))],
  }
}

export const PLUGIN_INDEX_GROUPS = {
  needs_you: 'state.needs_you',
  yours: 'skills.group.yours',
  project: 'skills.group.project',
  other_apps: 'skills.group.other_apps',
  built_in: 'skills.group.built_in',
} as const satisfies Record<string, TextKey>
export type IndexGroup = keyof typeof PLUGIN_INDEX_GROUPS

/** By what plugins and others add. */
export const PLUGIN_INDEX_FILTERS = {
  all: 'customize.plugins.all',
  plugin: 'customize.plugins',
  skill: 'customize.skills',
  connector: 'customize.connectors',
  hook: 'customize.hooks',
  command: 'slash.title',
  tool: 'connectors.tools',
  profile: 'customize.profiles',
} as const satisfies Record<string, TextKey>
export type IndexFilter = keyof typeof PLUGIN_INDEX_FILTERS

export const kindName = (kind: string): string => named(PLUGIN_INDEX_FILTERS, kind)

/**
 * Sources that aren't here fall into the group `yours`.
 */
const groupOfSource: Partial<Record<PluginIndexItem['source'], IndexGroup>> = {
  built_in: 'built_in',
  project: 'project',
  other_app: 'other_apps',
}

/**
 * An item of the index with its words worked out, ready to be filtered and drawn.
 */
export interface IndexRow {
  item: PluginIndexItem
  group: IndexGroup
  name: string
  line: string | null
  /** Only the row of a plugin has it. */
  plugin: PluginRecord | null
  /** The plugin that brings it. */
  from: string | null
}

/** Names of parts say in the Engine whose they are; here that stands beside them. */
function nameOf({ kind, name, source }: PluginIndexItem): string {
  // The origin tells the naming helper whether the connector's name comes from a plugin or from
  // the person.
  if (kind === 'connector') return connectorDisplayName({ name, origin: source === 'plugin' ? 'plugin' : 'user' })
  // One without a name is called after its event.
  if (kind === 'hook') return humanizeIdentifier(name)
  if (kind !== 'skill') return name
  // Only built-in skills can have a name in the program's own words; those without one, and all
  // other skills, get their label from the identifier.
  return (source === 'built_in' && ownName('skills', name)) || skillLabel(name)
}

const lineOf = ({ kind, name, source, description }: PluginIndexItem): string | null =>
  (kind === 'skill' && source === 'built_in' && ownLine('skills', name)) || (description ?? null)

/** What of the index is shown, plugins first. These are those of the list, which is newer. */
export function indexRows(items: readonly PluginIndexItem[], plugins: readonly PluginRecord[]): IndexRow[] {
  // Each item gives one row or none, so items are left out and reshaped in a single pass.
  const rows = items.flatMap((item): IndexRow[] => {
    const group = groupOfSource[item.source] ?? 'yours'
    if (item.tier) return []
    if (item.kind !== 'plugin') {
      const needsYou = item.state === 'needs_review' || item.state === 'needs_sign_in'
      const supplier = plugins.find(({ id }) => id === item.plugin)
      // The plugin list is newer than the index, so a part whose plugin is no longer in it is
      // dropped. A part that names no plugin stays, with no supplier.
      if (item.plugin && !supplier) return []
      const from = supplier ? pluginDisplayName(supplier) : null
      const words = { name: nameOf(item), line: lineOf(item) }
      // Waiting for the person outweighs the source: a project's skill that needs review stands
      // under `needs_you`, not under `project`.
      return [{ item, group: needsYou ? 'needs_you' : group, ...words, plugin: null, from }]
    }
    // The index writes a plugin's id with a prefix, so the plugin "notes" is the item
    // "plugin:notes".
    const plugin = plugins.find(({ id }) => `plugin:${id}` === item.id)
    if (!plugin) return []
    const state = pluginReviewState(plugin)
    // The plugin's own record can ask for attention even if the index doesn't yet. Being
    // unsupported doesn't count, as it isn't put to the person as something to do.
    const needsYou = item.state === 'needs_review' || (state !== null && state !== 'not_supported')
    const words = { name: pluginDisplayName(plugin), line: pluginLine(plugin) }
    return [{ item, group: needsYou ? 'needs_you' : group, ...words, plugin, from: null }]
  })
  // Plugins sort as 0 and the rest as 1. The sort is stable, so within each part the order of the
  // index remains.
  return rows.toSorted((a, b) => Number(!a.plugin) - Number(!b.plugin))
}

/**
 * A plugin is labelled with several things, a part only with its own kind.
 */
const labelsOf = ({ kind, labels }: PluginIndexItem): readonly string[] => (kind === 'plugin' ? labels : [kind])

/**
 * A row has to pass the filter first and then match the search in any of its words, among them its
 * supplier and its plugin's author.
 */
export function isRowFound({ item, name, line, plugin, from }: IndexRow, filter: IndexFilter, search: string): boolean {
  const labels = labelsOf(item)
  // A plugin labelled "skill" is found under both `plugin` and `skill`, while a skill is found
  // only under `skill`. The `plugin` filter goes by kind, so it doesn't depend on labels.
  const isOfFilter = filter === 'all' || (filter === 'plugin' ? item.kind === 'plugin' : labels.includes(filter))
  if (!isOfFilter) return false
  const words = [item.id, item.name, name, line, kindName(item.kind), plugin?.author, from]
  // Labels are searched by the names that the filters show, so typing such a name finds the rows
  // that carry the label.
  return matchesEveryWord(search, [...words, ...labels.map(kindName)])
}
