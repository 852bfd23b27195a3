/** The Engine's own settings. */
import { z } from '#core/schema.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { lenient, orAbsent, orNull, record, words } from '#renderer/foundation/wire/fields.ts'
import { announceConfigChanged } from './configChanged.ts'
import { askEngine, type EngineHost, firstLine, getEngine, readAnswer } from './requests.ts'

const flag = orNull(z.boolean())
const text = orNull(words)

export const EngineConfig = record(() => ({
  model: text,
  model_available: flag,
  provider: text,
  reasoning_effort: text,
  approval_mode: text,
  default_mode: text,
  show_tool_details: flag,
  subagents_enabled: flag,
  search_provider: text,
  search_provider_source: text,
  search_third_party: text,
  search_third_party_source: text,
  search_providers: orNull(z.array(z.unknown())),
}))
export type EngineConfig = z.infer<typeof EngineConfig>

export const loadEngineConfig = async (host: EngineHost): Promise<EngineConfig | null> =>
  readAnswer(EngineConfig, await getEngine(host, '/v1/config'))

/** A setting as the Engine offers it; settings pages draw themselves from these. */
export const SettingsSchemaRow = record(() => ({
  key: words,
  kind: words.catch('string'),
  tab: words.catch(''),
  row: words.catch('setting'),
  can_reset: orAbsent(z.literal(true)),
  scope: orAbsent(z.literal('engine_settings')),
  persisted: orAbsent(z.boolean()),
  default: text,
  value: text,
  editable: z.boolean().catch(false),
  visible: z.boolean().catch(true),
  options: orNull(lenient(record(() => ({ value: words })))),
}))
export type SettingsSchemaRow = z.infer<typeof SettingsSchemaRow>

const SettingsSchema = record(() => ({ settings: lenient(SettingsSchemaRow).default([]) }))

export const loadSettingsSchema = async (host: EngineHost): Promise<SettingsSchemaRow[] | null> =>
  readAnswer(SettingsSchema, await getEngine(host, '/v1/settings/schema'))?.settings ?? null

/** How a change of the settings ended. */
export type ConfigWriteResult =
  | { kind: 'applied' }
  /** Stored, but the Engine still works with the old value. */
  | { kind: 'saved_pending_apply'; retry(): Promise<boolean> }
  /** Refused, mostly with a reason. */
  | { kind: 'unchanged'; message: string | null }
  /** Nobody knows. */
  | { kind: 'unconfirmed' }

const Written = record(() => ({ persisted: z.boolean(), requires_reload: z.boolean(), message: orAbsent(words) }))

const post = (host: EngineHost, body: object) =>
  askEngine(host, { method: 'POST', path: '/v1/config', body: { ...body, persist: true } })

export async function writeEngineConfig(host: EngineHost, body: object): Promise<ConfigWriteResult> {
  const answer = await post(host, body)
  // Somebody has set another value meanwhile: there is nothing left to reset.
  if (answer?.status === 409 && 'reset_if_value' in body) return { kind: 'unchanged', message: null }
  const written = readAnswer(Written, answer)
  if (!written) return { kind: 'unconfirmed' }
  if (!written.persisted) return { kind: 'unchanged', message: firstLine(written.message) }
  if (written.requires_reload) {
    const retry = () => reloadEngineConfig(host)
    return (await retry()) ? { kind: 'applied' } : { kind: 'saved_pending_apply', retry }
  }
  announceConfigChanged()
  return { kind: 'applied' }
}

export const setConfigValue = (host: EngineHost, key: string, value: unknown): Promise<ConfigWriteResult> =>
  writeEngineConfig(host, { key, value })

/** Back to the usual mode, if it is still `value`. */
export const resetDefaultMode = (host: EngineHost, value: string): Promise<ConfigWriteResult> =>
  writeEngineConfig(host, { key: 'default_mode', reset_if_value: value })

const WrittenValue = Written.extend({ persisted: z.literal(true), value: words.min(1) })

/** Answers the value that holds now, whoever has set it. */
export async function setConfigIfUnset(host: EngineHost, key: string, value: string): Promise<string | null> {
  const answer = await post(host, { key, if_unset: value })
  if (answer?.status !== 409) return readAnswer(WrittenValue, answer)?.value ?? null
  return (await loadSettingsSchema(host))?.find((row) => row.key === key)?.value ?? null
}

/** Makes the Engine work with what is stored. */
export async function reloadEngineConfig(host: EngineHost): Promise<boolean> {
  const answer = await askEngine(host, { method: 'POST', path: '/v1/config/reload', body: {} })
  const isReloaded = answer !== null && isDone(answer)
  if (isReloaded) announceConfigChanged()
  return isReloaded
}
