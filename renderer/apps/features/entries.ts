/** Features of the program that are switched like plugins, as pages show them. */
import type { EngineFeature, PluginCatalogEntry } from '#core/engine/plugins.ts'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

export interface PluginCatalog {
  builtin: PluginCatalogEntry[]
  experimental: PluginCatalogEntry[]
  more: PluginCatalogEntry[]
  /** 'fallback': made of the Engine's settings, because it has no catalog. */
  source: 'catalog' | 'fallback'
}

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
  return (
    names.some((name) => badgeIds.includes(name) || name.includes('badge-skill')) || names[0]!.includes('badge_skill')
  )
}

const translation = {
  title: 'Machine translation of reasoning',
  description: 'Translate model reasoning traces into your preferred language (requires per-host network approval).',
}
const browser = {
  title: 'Browser',
  description: 'Built-in browser beside your session for inspecting pages and working in web apps.',
}

/** Those that come without words of their own. */
const known = new Map([
  ['cot-translation', translation],
  ['cot_translation', translation],
  ['cot-translation-bundle', translation],
  ['ridavuz-browser', browser],
  ['ridavuz_browser', browser],
])

export function normalizeCatalogEntry(entry: PluginCatalogEntry): PluginCatalogEntry {
  const usual = known.get(entry.id.trim().toLowerCase())
  const title = entry.title.trim() || usual?.title || humanizeIdentifier(entry.id)
  return { ...entry, title, description: usual ? entry.description?.trim() || usual.description : entry.description }
}

export const normalizeCatalogList = (entries: readonly PluginCatalogEntry[]): PluginCatalogEntry[] =>
  entries.filter(({ id, bmh_package }) => !isBadgeSkillBundle(id, bmh_package)).map(normalizeCatalogEntry)

const plain = {
  unavailable_reason: null,
  settings_schema: null,
  settings: null,
  bmh_package: null,
} satisfies Partial<PluginCatalogEntry>

export const subagentsCatalogEntry = (enabled: boolean): PluginCatalogEntry => ({
  ...plain,
  ...{ id: 'subagents', title: 'Subagent', icon: 'subagents', backing: 'native', enabled },
  description: 'Delegate bounded tasks to focused child agents with isolated context.',
  ...{ experimental: false, available: true, managed_by_config: false, restart_required: false },
})

export const featureCatalogEntry = (feature: EngineFeature): PluginCatalogEntry => {
  const { key, label, description, enabled, editable, restart_required } = feature
  return normalizeCatalogEntry({
    ...plain,
    ...{ id: key, title: label ?? '', icon: key, backing: 'feature', enabled, restart_required },
    ...{ description: description ?? null, experimental: true, available: editable, managed_by_config: !editable },
  })
}

export const catalogUnavailableReason = (entry: PluginCatalogEntry): string | null =>
  entry.managed_by_config ? translate('plugins.managed_by_config') : (entry.unavailable_reason ?? null)
