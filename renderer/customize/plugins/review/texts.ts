import type { PluginDetail, PluginRecord } from '#core/engine/plugins.ts'
import type { PluginFlowResult } from '#renderer/apps/plugins/flows.ts'
import { pluginAdditions, pluginDisplayName, unsupportedPartsMessage } from '#renderer/apps/records/plugins.ts'
import { readableId } from '#renderer/customize/shared/texts.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { placesOf } from './places.ts'

/** "1 command · 2 skills · Side panel" */
export function pluginAddsSummary(plugin: Pick<PluginRecord, 'inventory' | 'ui'>): string {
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

/** How installing or updating has ended, for whoever isn't there any more to be asked anything. `isNew`: it wasn't there before. */
export function endedText(name: string, { kind, detail }: Exclude<PluginFlowResult, { kind: 'error' }>, isNew = false) {
  const label = detail ? pluginDisplayName(detail) : readableId(name)
  switch (kind) {
    case 'no_change':
      return translateLive('plugins.no_update', { name: label })
    case 'on':
      return translateLive(isNew ? 'plugins.now_on' : 'plugins.updated', { name: label })
    case 'review':
      return isNew
        ? translateLive('plugins.installed_off', { name: label })
        : translateLive('common.pair', { a: label, b: translate('plugins.review_again') })
  }
}
