/*
 * Puts into words what a plugin adds and which of its parts can't run here. Both functions only
 * read the record and return text for the review.
 */
import type { PluginDetail, PluginRecord } from '#core/engine/plugins.ts'
import { pluginAdditions, unsupportedPartsMessage } from '#renderer/apps/records/plugins.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { placesOf } from './places.ts'

/** "1 command · 2 skills · Side panel" */
export function pluginAddsSummary(plugin: Pick<PluginRecord, 'inventory' | 'ui'>): string {
  // Counts come first, then the places where it draws. If both lists are empty, the joined text is
  // empty too, and the "nothing" text stands in for it.
  const counts = pluginAdditions(plugin.inventory).map(({ key, n }) => translatePlural(key, n))
  return [...counts, ...placesOf(plugin)].join(' · ') || translate('plugins.adds.nothing')
}

/** Parts of it that this application can't run; null when it can run all. */
export function unsupportedParts({ review, inventory }: PluginDetail): string | null {
  const { unsupported_capabilities } = review
  if (unsupported_capabilities.length === 0) return null
  const { key, parts } = unsupportedPartsMessage(unsupported_capabilities, inventory)
  return translate(key, { parts })
}
