/** Features of the program that are switched like plugins, as pages show them. */
import type { EngineFeature, PluginCatalogEntry } from '#core/engine/plugins.ts'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import { ownLine, ownName } from '#renderer/foundation/texts/ownWords.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/**
 * The entry lists of one answer, in one shape for both ways of loading them. Keep `source` beside
 * an entry taken from here, because setCatalogEntryEnabled decides by it which request goes first.
 */
export interface PluginCatalog {
  builtin: PluginCatalogEntry[]
  experimental: PluginCatalogEntry[]
  more: PluginCatalogEntry[]
  /** 'fallback': made of the Engine's settings, because it has no catalog. */
  source: 'catalog' | 'fallback'
}

/**
 * In lower case, because ids and packages are lowered before they are compared. 'bmh-badge' counts
 * only as a whole: 'bmh-badge-x' doesn't match.
 */
const badgeIds = [
  'badge-skill-bundle',
  'badge_skill_bundle',
  'badge-skill',
  'badge_skill',
  'bmh-badge',
  'bmh_badge',
  '@bmh/plugin-badge-skill-bundle',
]

/** That one is part of others, and never shown by itself. */
export function isBadgeSkillBundle(id: string, bmhPackage?: string | null): boolean {
  const names = [id, bmhPackage ?? ''].map((text) => text.trim().toLowerCase())
  // Two tests reach further than the list: 'badge-skill' anywhere in the id or the package, but
  // 'badge_skill' anywhere in the id alone.
  return (
    names.some((name) => badgeIds.includes(name) || name.includes('badge-skill')) || names[0]!.includes('badge_skill')
  )
}

/** Those that come without words of their own, and their names in the catalog of texts. */
export const wordlessFeatures: ReadonlyMap<string, string> = new Map([
  ['cot-translation', 'translation'],
  ['cot_translation', 'translation'],
  ['cot-translation-bundle', 'translation'],
  ['ridavuz-browser', 'browser'],
  ['ridavuz_browser', 'browser'],
  ['subagents', 'subagents'],
])

function inWords(entry: PluginCatalogEntry): PluginCatalogEntry {
  const own = wordlessFeatures.get(entry.id.trim().toLowerCase())
  // `||` lets a title of mere spaces fall through like an empty one. 'cot_translation' then gets
  // its name from the texts, while 'myTool', which isn't in the map, becomes 'My tool'.
  const title = entry.title.trim() || (own && ownName('plugins.features', own)) || humanizeIdentifier(entry.id)
  return {
    ...entry,
    title,
    description: entry.description?.trim() || (own && ownLine('plugins.features', own)) || null,
  }
}

/** Whoever keeps these keeps the language, too. */
export const catalogInWords = ({ builtin, experimental, more, source }: PluginCatalog): PluginCatalog => ({
  builtin: builtin.map(inWords),
  experimental: experimental.map(inWords),
  more: more.map(inWords),
  source,
})

const plain = {
  unavailable_reason: null,
  settings_schema: null,
  settings: null,
  bmh_package: null,
} satisfies Partial<PluginCatalogEntry>

/**
 * The title stays empty until inWords finds 'subagents' among the wordless features. The id
 * matters as well: setCatalogEntryEnabled switches this one through the config, not as a flag.
 */
export const subagentsCatalogEntry = (enabled: boolean): PluginCatalogEntry => ({
  ...plain,
  ...{ id: 'subagents', title: '', icon: 'subagents', backing: 'native', enabled, description: null },
  ...{ experimental: false, available: true, managed_by_config: false, restart_required: false },
})

/**
 * A flag that isn't editable becomes both unavailable and managed by config, so
 * setCatalogEntryEnabled turns it down with that reason before asking the Engine.
 */
export const featureCatalogEntry = (feature: EngineFeature): PluginCatalogEntry => {
  const { key, label, description, enabled, editable, restart_required } = feature
  return {
    ...plain,
    ...{ id: key, title: label ?? '', icon: key, backing: 'feature', enabled, restart_required },
    ...{ description: description ?? null, experimental: true, available: editable, managed_by_config: !editable },
  }
}

/**
 * Management by config wins over a reason of the entry's own. Null leaves the wording to the
 * caller.
 */
export const catalogUnavailableReason = (entry: PluginCatalogEntry): string | null =>
  entry.managed_by_config ? translate('plugins.managed_by_config') : (entry.unavailable_reason ?? null)
