/*
 * Turns the feature catalog into what the plugins page lists, and gives each entry its name and
 * its line. A catalog that isn't there yet yields empty lists. Titles, descriptions and the search
 * fall back or combine here, so that rows and the settings page agree on them.
 */
import type { PluginCatalogEntry } from '#core/engine/plugins.ts'
import { readableId } from '#renderer/foundation/texts/names.ts'
import type { PluginCatalog } from '#renderer/apps/features/entries.ts'
import { catalogUnavailableReason } from '#renderer/apps/features/entries.ts'
import { catalogSettingsFields } from '#renderer/apps/features/settingsFields.ts'
import { matchesEveryWord } from '#renderer/customize/shared/texts.ts'

/**
 * Holds only while nothing is searched for; a search shows all that it finds.
 */
const MOST_SHOWN = 3

export const featureName = ({ id, title }: PluginCatalogEntry): string => title || readableId(id)

/** Why it can't be had, or else what it is. */
export const featureLine = (entry: PluginCatalogEntry): string | null =>
  (!entry.available && catalogUnavailableReason(entry)) || (entry.description ?? null)

export const hasSettings = ({ settings_schema }: PluginCatalogEntry): boolean =>
  catalogSettingsFields(settings_schema).length > 0

export interface Features {
  builtin: readonly PluginCatalogEntry[]
  experimental: readonly PluginCatalogEntry[]
  /** Of the experimental ones, those for the list. */
  shown: readonly PluginCatalogEntry[]
}

export function findFeatures(catalog: PluginCatalog | null, search: string): Features {
  const { builtin = [], experimental: first = [], more = [] } = catalog ?? {}
  const all = [...first, ...more]
  // The first entry with an id wins and order is kept: a, b followed by b, c gives a, b, c.
  const experimental = all.filter(({ id }, at) => all.findIndex((other) => other.id === id) === at)
  const isFound = ({ id, title, description }: PluginCatalogEntry) => matchesEveryWord(search, [id, title, description])
  // `experimental` stays unfiltered, whatever the search. With a blank search `shown` takes up to
  // three of the catalog's experimental ones, or of the further ones if it has none.
  return {
    builtin: builtin.filter(isFound),
    experimental,
    shown: search.trim() ? experimental.filter(isFound) : (first.length ? first : experimental).slice(0, MOST_SHOWN),
  }
}
