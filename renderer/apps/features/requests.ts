/** Reads and changes the features that the Engine offers beside plugins. */
import type { EngineFeature, PluginCatalogEntry } from '#core/engine/plugins.ts'
import { isRecord } from '#core/records/open.ts'
import { notifyPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import { type AppsResult, toAppsResult } from '#renderer/apps/records/answers.ts'
import { setConfigValue } from '#renderer/foundation/engine/config.ts'
import { ask, bodyOf, type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { type Answer, isDone } from '#renderer/foundation/failure/failure.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import {
  catalogUnavailableReason,
  featureCatalogEntry,
  isBadgeSkillBundle,
  type PluginCatalog,
  subagentsCatalogEntry,
} from './entries.ts'

/** The Engine doesn't know the question. */
const isUnknown = (answer: Answer) => answer === null || answer.status === 404

/** Null when the catalog can't be read now. An Engine without one has flags, which are shown like it. */
export async function loadPluginCatalog(api: EngineHost): Promise<PluginCatalog | null> {
  const { answer } = await ask(api, 'GET /v1/apps/plugins/catalog')
  if (answer && isDone(answer)) {
    // Some Engines put it into a record of its own.
    const body = isRecord(answer.body) && isRecord(answer.body.catalog) ? answer.body.catalog : answer.body
    // The unwrapped body is read again in the endpoint's form. If that gives nothing, the result
    // is null and not the flags, since this Engine did answer for its catalog.
    const lists = bodyOf('GET /v1/apps/plugins/catalog', { ...answer, body })
    if (!lists) return null
    const shown = (entries: PluginCatalogEntry[]) =>
      entries.filter(({ id, bmh_package }) => !isBadgeSkillBundle(id, bmh_package))
    const { builtin, experimental, more } = lists
    return { builtin: shown(builtin), experimental: shown(experimental), more: shown(more), source: 'catalog' }
  }
  // A 404 leads to the flags, but a 500 gives null, on which usePluginCatalog keeps what it showed
  // before.
  return isUnknown(answer) ? catalogOfFlags(api) : null
}

/** So many stand on the page itself, the others behind "More". */
const MOST_SHOWN = 6

async function catalogOfFlags(api: EngineHost): Promise<PluginCatalog> {
  // Neither needs the other, so they are asked together. Unread features leave both flag lists
  // empty and don't take the subagents with them.
  const [features, config] = await Promise.all([listEngineFeatures(api), look(api, 'GET /v1/config')])
  // Undefined isn't taken for off: without a boolean no entry is made, as its switch would show a
  // state that was never read.
  const enabled = config?.subagents_enabled
  const flags = (features ?? []).map(featureCatalogEntry)
  return {
    builtin: typeof enabled === 'boolean' ? [subagentsCatalogEntry(enabled)] : [],
    experimental: flags.slice(0, MOST_SHOWN),
    more: flags.slice(MOST_SHOWN),
    source: 'fallback',
  }
}

/** Those that are tried out. */
export async function listEngineFeatures(api: EngineHost): Promise<EngineFeature[] | null> {
  // Null when the features couldn't be read, which differs from the empty list of an Engine
  // without experimental ones.
  const all = (await look(api, 'GET /v1/features'))?.features
  return all?.filter(({ key, stage }) => stage === 'experimental' && !isBadgeSkillBundle(key)) ?? null
}

/**
 * Announces success only, so a failed change causes no reload. usePluginCatalog listens for it and
 * reads the catalog again if the page is visible.
 */
const told = (result: AppsResult): AppsResult => {
  if (result.ok) notifyPluginsChanged()
  return result
}

/**
 * Announces nothing by itself; setCatalogEntryEnabled wraps it in `told` for that.
 */
export const setEngineFeature = async (api: EngineHost, key: string, enabled: boolean): Promise<AppsResult> =>
  toAppsResult((await ask(api, 'POST /v1/features/{key}', { params: { key }, body: { enabled } })).answer)

async function setSubagents(api: EngineHost, enabled: boolean): Promise<AppsResult> {
  const result = await setConfigValue(api, 'subagents_enabled', `${enabled}`)
  // A value that is saved but not yet applied counts as success. Of the failures, only 'unchanged'
  // brings a message; the others leave `problem` null.
  const ok = result.kind === 'applied' || result.kind === 'saved_pending_apply'
  return { ok, problem: result.kind === 'unchanged' ? result.message : null, refused: false, approvalHost: null }
}

/** `source`: that of the catalog which the entry is from. */
export async function setCatalogEntryEnabled(
  api: EngineHost,
  entry: PluginCatalogEntry,
  enabled: boolean,
  source: PluginCatalog['source'] = 'catalog',
): Promise<AppsResult> {
  const { id, available } = entry
  // Checked first, so that nothing is sent for an unavailable entry.
  if (!available) {
    const problem = catalogUnavailableReason(entry) ?? translate('plugins.not_available')
    return { ok: false, problem, refused: false, approvalHost: null }
  }
  if (source === 'catalog') {
    const line = enabled ? 'POST /v1/apps/plugins/catalog/{id}/enable' : 'POST /v1/apps/plugins/catalog/{id}/disable'
    const { answer } = await ask(api, line, { params: { id } })
    // Only a null answer or a 404 goes on to the flag or the config. Any other failure ends here,
    // so a change that was turned down isn't tried again by another way.
    if (!isUnknown(answer)) return told(toAppsResult(answer))
  }
  return told(await (id === 'subagents' ? setSubagents(api, enabled) : setEngineFeature(api, id, enabled)))
}

/**
 * There is no second way as there is for switching: a 404 here is the result. Entries made of
 * flags carry neither a schema nor settings.
 */
export const saveCatalogSettings = async (
  api: EngineHost,
  id: string,
  settings: Record<string, unknown>,
): Promise<AppsResult> =>
  told(
    toAppsResult(
      (await ask(api, 'PUT /v1/apps/plugins/catalog/{id}/settings', { params: { id }, body: { settings } })).answer,
    ),
  )
