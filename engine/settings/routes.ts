import { type SettingChange, type SettingChanged, settingLines } from '#core/engine/settings.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, problem, type Route, text } from '#engine/http/route.ts'
import type { FullCatalog } from '#engine/models/catalog.ts'
import { isSettingKey, refusalOf, SETTINGS, settingOf, type SettingKey, type Settings } from './settings.ts'

const refused = (message: string) => ok<SettingChanged>({ persisted: false, requires_reload: false, message })
const notSaved = (error: unknown) => refused(`The setting could not be saved: ${(error as Error).message}`)
const changedMeanwhile = () => problem(409, 'setting_changed', 'This setting has another value by now.')

/** How the Engine is set up, and changing that. */
export function configRoutes(
  settings: Settings,
  catalog: Pick<FullCatalog, 'thinking'>,
  reload: () => void = () => {},
): Route[] {
  function rowOf(key: SettingKey) {
    const { default: usual, options } = settingOf(key)
    return {
      key,
      kind: 'string',
      value: settings.value(key),
      default: usual,
      ...(options && { options: options.map((value) => ({ value })) }),
      editable: true,
      visible: true,
      persisted: settings.stored(key) !== null,
      can_reset: true as const,
      scope: 'engine_settings' as const,
    }
  }

  function keep(key: SettingKey, value: string | null) {
    settings.set(key, value)
    return ok<SettingChanged>({ persisted: true, requires_reload: false, value: settings.value(key) })
  }

  function write({ key, value, if_unset, reset_if_value }: Partial<Record<keyof SettingChange, unknown>>) {
    if (!isSettingKey(key)) return refused('This version of Ridavuz has no such setting.')
    const stored = settings.stored(key)
    if (reset_if_value !== undefined) return stored === reset_if_value ? keep(key, null) : changedMeanwhile()
    if (if_unset !== undefined && stored !== null) return changedMeanwhile()
    const wanted = text(if_unset ?? value) ?? ''
    const refusal = refusalOf(key, wanted)
    // An emptied text is as if it had never been set.
    return refusal === null ? keep(key, wanted.trim() || null) : refused(refusal)
  }

  return answers(settingLines, {
    'GET /v1/config'() {
      const { provider, model, available } = catalog.thinking()
      return ok({
        ...(provider && { provider }),
        ...(model && { model }),
        model_available: available,
        reasoning_effort: settings.value('reasoning_effort'),
        show_tool_details: settings.value('show_tool_details') === 'true',
        approval_mode: settings.value('permission_posture'),
        default_mode: settings.value('default_mode'),
        subagents_enabled: settings.value('subagents_enabled') === 'true',
      })
    },
    'POST /v1/config': ({ body }) => settings.alone(async () => write(body)).catch(notSaved),
    'POST /v1/config/reload'() {
      reload()
      return ok({})
    },
    'GET /v1/settings/schema': () => ok({ settings: Object.keys(SETTINGS).filter(isSettingKey).map(rowOf) }),
  })
}
