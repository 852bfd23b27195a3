/**
 * The ways of a plugin that take several steps: on, anew and away. None switches on what the person hasn't seen. The Engine
 * pins its yes to the content, and these look again before each step that needs it.
 */
import type { PluginDetail } from '#core/engine/plugins.ts'
import { notifyConnectorsChanged } from '#renderer/apps/connectors/changes.ts'
import type { AppsResult } from '#renderer/apps/records/answers.ts'
import {
  installedContentHash,
  installOutcome,
  needsPluginReview,
  pluginUnsupported,
} from '#renderer/apps/records/plugins.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { notifyPluginsChanged } from './changes.ts'
import { deletePlugin, readPluginDetail, requestPluginUpdate, setPluginEnabled, trustPlugin } from './requests.ts'

export type PluginFlowResult =
  /** 'review': the person has to look at it first. 'no_change': there is no newer one. */
  | { kind: 'on' | 'review' | 'no_change'; detail: PluginDetail | null }
  | {
      kind: 'error'
      detail: PluginDetail | null
      problem: string | null
      refused?: boolean
      approvalHost?: string | null
    }

/** A plugin can bring connectors. */
function tellEverybody() {
  notifyPluginsChanged()
  notifyConnectorsChanged()
}

const nothingDone: AppsResult = { ok: false, problem: null, refused: false, approvalHost: null }

/**
 * Switches on what is trusted already, or what the person has just reviewed: then with the tokens of what they saw. Nothing
 * happens when it is another by now.
 */
export async function trustAndEnablePlugin(
  api: EngineHost,
  name: string,
  reviewToken?: string | null,
  hostServicesToken?: string | null,
): Promise<AppsResult> {
  const detail = await readPluginDetail(api, name)
  if (!detail || pluginUnsupported(detail)) return nothingDone
  const { review, staged } = detail
  if (reviewToken && reviewToken !== review.token) return nothingDone
  if (hostServicesToken && hostServicesToken !== review.host_services?.token) return nothingDone

  const isTrusted = detail.trust_status === 'trusted'
  if (!isTrusted && !reviewToken) return nothingDone
  if (!isTrusted || (reviewToken && !staged)) {
    const trusted = await trustPlugin(api, name, review.token, hostServicesToken)
    if (!trusted.ok) return trusted
  }
  const result = await setPluginEnabled(api, name, true)
  tellEverybody()
  return result
}

/** `expectedContentHash`: that of what was just installed. */
export async function turnOnPlugin(
  api: EngineHost,
  name: string,
  expectedContentHash?: string | null,
): Promise<PluginFlowResult> {
  const detail = await readPluginDetail(api, name)
  if (!detail || needsPluginReview(detail) || pluginUnsupported(detail)) return { kind: 'review', detail }
  if (expectedContentHash && expectedContentHash !== detail.content_hash) return { kind: 'review', detail }
  const { ok, problem } = await trustAndEnablePlugin(api, name, detail.review.token)
  return ok ? { kind: 'on', detail } : { kind: 'error', problem, detail }
}

/** What was on stays on when the new one can do no more than the old. */
export async function updatePlugin(api: EngineHost, name: string): Promise<PluginFlowResult> {
  const before = await readPluginDetail(api, name)
  const update = await requestPluginUpdate(api, name)
  if (!update.ok) {
    const { problem, refused, approvalHost } = update
    return { kind: 'error', problem, refused, approvalHost, detail: null }
  }
  const result = await afterUpdate(api, name, before, update.body)
  tellEverybody()
  return result
}

async function afterUpdate(
  api: EngineHost,
  name: string,
  before: PluginDetail | null,
  answer: unknown,
): Promise<PluginFlowResult> {
  const detail = await readPluginDetail(api, name)
  if (!detail || mustBeSeen(detail)) return { kind: 'review', detail }
  const isTrusted = detail.trust_status === 'trusted'
  if (installOutcome(answer) !== 'updated') return { kind: isTrusted ? 'no_change' : 'review', detail }
  if (isTrusted) return { kind: 'on', detail }

  const wasOn = before?.trust_status === 'trusted' && before.enabled
  // Only the hash proves that what is there is what was fetched.
  const isFetched = installedContentHash(answer) === detail.content_hash
  if (detail.trust_status !== 'content-changed' || !wasOn || !isFetched) return { kind: 'review', detail }
  const { ok, problem } = await trustPlugin(api, name, detail.review.token)
  if (!ok) return { kind: 'error', problem, detail }
  return { kind: 'on', detail: (await readPluginDetail(api, name)) ?? detail }
}

const mustBeSeen = (detail: PluginDetail) =>
  pluginUnsupported(detail) ||
  detail.scope === 'workspace' ||
  detail.state === 'unstaged' ||
  detail.trust_status === 'capabilities-changed' ||
  !!detail.review.host_services?.lines.length

/** One that is on is switched off first, so that nothing of it runs when its files go. */
export async function removePlugin(api: EngineHost, name: string): Promise<AppsResult> {
  const detail = await readPluginDetail(api, name)
  if (detail?.enabled) {
    const off = await setPluginEnabled(api, name, false)
    if (!off.ok) return off
  }
  const result = await deletePlugin(api, name)
  tellEverybody()
  return result
}
