/** How the Engine is set up, and changing that. */
import {
  anything,
  flagOrFalse,
  flagOrNull,
  flagOrTrue,
  lenient,
  orAbsent,
  orElse,
  orNull,
  record,
  words,
  wordsOrEmpty,
  wordsOrNull,
} from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const EngineConfig = record(() => ({
  model: wordsOrNull,
  model_available: flagOrNull,
  provider: wordsOrNull,
  reasoning_effort: wordsOrNull,
  approval_mode: wordsOrNull,
  default_mode: wordsOrNull,
  show_tool_details: flagOrNull,
  subagents_enabled: flagOrNull,
  search_provider: wordsOrNull,
  search_provider_source: wordsOrNull,
  search_third_party: wordsOrNull,
  search_third_party_source: wordsOrNull,
  search_providers: orNull(z.array(z.unknown())),
}))
export type EngineConfig = z.infer<typeof EngineConfig>

/** A setting as the Engine offers it; settings pages draw themselves from these. */
export const SettingsSchemaRow = record(() => ({
  key: words,
  kind: orElse(words, 'string'),
  tab: wordsOrEmpty,
  row: orElse(words, 'setting'),
  can_reset: orAbsent(z.literal(true)),
  scope: orAbsent(z.literal('engine_settings')),
  persisted: orAbsent(z.boolean()),
  default: wordsOrNull,
  value: wordsOrNull,
  editable: flagOrFalse,
  visible: flagOrTrue,
  options: orNull(lenient(record(() => ({ value: words })))),
}))
export type SettingsSchemaRow = z.infer<typeof SettingsSchemaRow>

/** One of the three says what the setting becomes. */
export const SettingChange = record(() => ({
  key: words,
  value: anything,
  /** Refused with 409 where there is one already. */
  if_unset: words.optional(),
  /** Back to the default, or refused with 409 when it is another by now. */
  reset_if_value: words.optional(),
  persist: z.literal(true),
}))
export type SettingChange = z.infer<typeof SettingChange>

export const SettingChanged = record(() => ({
  persisted: z.boolean(),
  requires_reload: z.boolean(),
  message: orAbsent(words),
  /** What holds now. */
  value: orAbsent(words),
}))
export type SettingChanged = z.infer<typeof SettingChanged>

export const settingLines = {
  'GET /v1/config': { answer: EngineConfig },
  'POST /v1/config': { body: SettingChange, answer: SettingChanged },
  /** Makes the Engine work with what is stored. */
  'POST /v1/config/reload': { answer: anything },
  'GET /v1/settings/schema': { answer: record(() => ({ settings: lenient(SettingsSchemaRow).default([]) })) },
} satisfies Lines
