/** The Engine's own settings. */
import type { SettingChange } from '#core/engine/settings.ts'
import { ask, type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { announceConfigChanged } from './configChanged.ts'

/** How a change of the settings ended. */
export type ConfigWriteResult =
  | { kind: 'applied' }
  /** Stored, but the Engine still works with the old value. */
  | { kind: 'saved_pending_apply'; retry(): Promise<boolean> }
  /** Refused, mostly with a reason. */
  | { kind: 'unchanged'; message: string | null }
  /** Nobody knows. */
  | { kind: 'unconfirmed' }

/** The first line of what a program says, short enough for a person. */
export const firstLine = (text: string | null | undefined): string | null =>
  /^.*/
    .exec(text?.trim() ?? '')?.[0]
    .trim()
    .slice(0, 280) || null

type Change = Omit<SettingChange, 'persist'>

const post = (host: EngineHost, change: Change) => ask(host, 'POST /v1/config', { body: { ...change, persist: true } })

export async function writeEngineConfig(host: EngineHost, change: Change): Promise<ConfigWriteResult> {
  const told = await post(host, change)
  // Somebody has set another value meanwhile: there is nothing left to reset.
  if (told.answer?.status === 409 && 'reset_if_value' in change) return { kind: 'unchanged', message: null }
  if (told.kind !== 'done' || !told.body) return { kind: 'unconfirmed' }
  const { persisted, requires_reload, message } = told.body
  if (!persisted) return { kind: 'unchanged', message: firstLine(message) }
  if (requires_reload) {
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

/** Answers the value that holds now, whoever has set it. */
export async function setConfigIfUnset(host: EngineHost, key: string, value: string): Promise<string | null> {
  const told = await post(host, { key, if_unset: value })
  if (told.kind === 'done') return (told.body?.persisted && told.body.value) || null
  if (told.answer?.status !== 409) return null
  const schema = await look(host, 'GET /v1/settings/schema')
  return schema?.settings.find((row) => row.key === key)?.value ?? null
}

/** Makes the Engine work with what is stored. */
export async function reloadEngineConfig(host: EngineHost): Promise<boolean> {
  const { kind } = await ask(host, 'POST /v1/config/reload')
  if (kind === 'done') announceConfigChanged()
  return kind === 'done'
}
