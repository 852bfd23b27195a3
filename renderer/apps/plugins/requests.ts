/** What pages ask of the Engine about plugins and their catalogs. A plugin goes by its name: its id holds slashes. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { Marketplace, PluginDetail, PluginRecord } from '#core/engine/plugins.ts'
import { type AppsResult, responseProblemText, toAppsResult } from '#renderer/apps/records/answers.ts'
import { ask, type EngineHost, look, type Told } from '#renderer/foundation/failure/ask.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

export const listPlugins = async (api: EngineHost): Promise<PluginRecord[] | null> =>
  (await look(api, 'GET /v1/apps/plugins'))?.plugins ?? null

export const readPluginDetail = (api: EngineHost, name: string): Promise<PluginDetail | null> =>
  look(api, 'GET /v1/apps/plugins/{name}', { params: { name } })

/** `withOurs`: those that come with the application are made known to the Engine first. */
export async function listMarketplaces(api: HostApi, withOurs: boolean): Promise<Marketplace[] | null> {
  if (withOurs) await api.ensureMarketplace?.().catch(() => false)
  return (await look(api, 'GET /v1/apps/marketplaces'))?.marketplaces ?? null
}

const resultOf = async (told: Promise<Told<unknown>>): Promise<AppsResult> => toAppsResult((await told).answer)

export const setPluginEnabled = (api: EngineHost, name: string, enabled: boolean): Promise<AppsResult> => {
  const line = enabled ? 'POST /v1/apps/plugins/{name}/enable' : 'POST /v1/apps/plugins/{name}/disable'
  return resultOf(ask(api, line, { params: { name } }))
}

/** The tokens are those of the review that the person has seen: nothing else is trusted. */
export const trustPlugin = (
  api: EngineHost,
  name: string,
  token: string,
  hostServicesToken?: string | null,
): Promise<AppsResult> =>
  resultOf(
    ask(api, 'POST /v1/apps/plugins/{name}/trust', {
      params: { name },
      body: { token, ...(hostServicesToken && { host_services_token: hostServicesToken }) },
    }),
  )

export const revokePluginTrust = (api: EngineHost, name: string): Promise<AppsResult> =>
  resultOf(ask(api, 'POST /v1/apps/plugins/{name}/revoke', { params: { name } }))

export const requestPluginUpdate = (api: EngineHost, name: string): Promise<AppsResult> =>
  resultOf(ask(api, 'POST /v1/apps/plugins/{name}/update', { params: { name } }))

export const deletePlugin = (api: EngineHost, name: string): Promise<AppsResult> =>
  resultOf(ask(api, 'DELETE /v1/apps/plugins/{name}', { params: { name } }))

/** With a hash, only that very content is installed. */
export const installPlugin = (
  api: EngineHost,
  source: string,
  expectedContentHash?: string | null,
): Promise<AppsResult> =>
  resultOf(
    ask(api, 'POST /v1/apps/plugins/install', {
      body: { source, ...(expectedContentHash && { expected_content_hash: expectedContentHash }) },
    }),
  )

/** Names stand in paths, where only these characters may: "My tools" becomes "My-tools". */
export const safeMarketplaceName = (name: string): string =>
  name
    .trim()
    .replace(/[^\w.-]+/g, '-')
    .replace(/\.{2,}/g, '.')

export const addMarketplace = (api: EngineHost, name: string, path: string): Promise<AppsResult> =>
  resultOf(ask(api, 'POST /v1/apps/marketplaces', { body: { name: safeMarketplaceName(name), path } }))

export const removeMarketplace = (api: EngineHost, name: string): Promise<AppsResult> =>
  resultOf(ask(api, 'DELETE /v1/apps/marketplaces/{name}', { params: { name } }))

export const installMarketplaceCandidate = (
  api: EngineHost,
  marketplace: string,
  candidate: string,
): Promise<AppsResult> =>
  resultOf(
    ask(api, 'POST /v1/apps/marketplaces/{name}/install', { params: { name: marketplace }, body: { candidate } }),
  )

export interface NetworkAllowResult {
  ok: boolean
  /** The Engine has no such question: only the terminal can allow it. */
  unsupported: boolean
  problem: string | null
}

export async function allowNetworkHost(api: EngineHost, host: string): Promise<NetworkAllowResult> {
  const { kind, answer } = await ask(api, 'POST /v1/network/allow', { body: { host } })
  if (kind === 'done') return { ok: true, unsupported: false, problem: null }
  const unsupported = answer !== null && [404, 405, 501].includes(answer.status)
  const problem = unsupported ? null : (responseProblemText(answer) ?? translate('network.allow_failed', { host }))
  return { ok: false, unsupported, problem }
}
