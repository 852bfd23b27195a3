/**
 * Turns on what the person has just looked at. It may have changed while they read: only when no more than its tokens did is
 * it tried again by itself, and nothing is ever trusted that hasn't been on the screen.
 */
import type { PluginDetail } from '#core/engine/plugins.ts'
import { trustAndEnablePlugin } from '#renderer/apps/plugins/flows.ts'
import { readPluginDetail } from '#renderer/apps/plugins/requests.ts'
import { pluginUnsupported } from '#renderer/apps/records/plugins.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

export interface TurnedOn {
  isOn: boolean
  /** As it is now: to be shown. */
  detail: PluginDetail
  problem: string | null
}

const tokensOf = ({ review }: PluginDetail) => [review.token, review.host_services?.token] as const
const turnOn = (api: EngineHost, detail: PluginDetail) => trustAndEnablePlugin(api, detail.name, ...tokensOf(detail))

const whatWasSeen = ({ content_hash, review }: PluginDetail) =>
  JSON.stringify([content_hash, review.capabilities, review.host_services?.lines ?? []])

export async function turnOnReviewed(api: EngineHost, seen: PluginDetail): Promise<TurnedOn> {
  const first = await turnOn(api, seen)
  if (first.ok) return { isOn: true, detail: seen, problem: null }
  const now = await readPluginDetail(api, seen.name)
  if (!now) return { isOn: false, detail: seen, problem: first.problem ?? translate('plugins.blocked') }
  if (pluginUnsupported(now)) return { isOn: false, detail: now, problem: null }
  if (`${tokensOf(now)}` === `${tokensOf(seen)}`) {
    return { isOn: false, detail: seen, problem: first.problem ?? translate('plugins.not_done') }
  }
  if (whatWasSeen(now) !== whatWasSeen(seen)) {
    return { isOn: false, detail: now, problem: translate('plugins.review.token_refreshed') }
  }
  const { ok, problem } = await turnOn(api, now)
  return { isOn: ok, detail: now, problem: ok ? null : (problem ?? translate('plugins.not_done')) }
}
