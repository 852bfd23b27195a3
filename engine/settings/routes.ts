import type { Provider } from '#engine/agent/provider.ts'
import { type Answer, fields, ok, problem, type Route, text } from '#engine/http/route.ts'
import { isSettingKey, SETTINGS, type SettingKey, type Settings } from './settings.ts'

const refused = (message: string) => ok({ persisted: false, requires_reload: false, message })
const notSaved = (error: unknown) => refused(`The setting could not be saved: ${(error as Error).message}`)
const changedMeanwhile = () => problem(409, 'setting_changed', 'This setting has another value by now.')

/** How the Engine is set up, and changing that. */
export function configRoutes(settings: Settings, provider: Provider): Route[] {
  const model = provider.models[0]?.id

  const rowOf = (key: SettingKey) => ({
    key,
    kind: 'string',
    value: settings.value(key),
    default: SETTINGS[key].default,
    options: SETTINGS[key].options.map((value) => ({ value })),
    editable: true,
    visible: true,
    persisted: settings.stored(key) !== null,
    can_reset: true,
    scope: 'engine_settings',
  })

  function keep(key: SettingKey, value: string | null): Answer {
    settings.set(key, value)
    return ok({ persisted: true, requires_reload: false, value: settings.value(key) })
  }

  function write({ key, value, if_unset, reset_if_value }: Record<string, unknown>): Answer {
    if (!isSettingKey(key)) return refused('This version of Ridavuz has no such setting.')
    const stored = settings.stored(key)
    if (reset_if_value !== undefined) return stored === reset_if_value ? keep(key, null) : changedMeanwhile()
    if (if_unset !== undefined && stored !== null) return changedMeanwhile()
    const wanted = text(if_unset ?? value) ?? ''
    const { options } = SETTINGS[key]
    return options.includes(wanted) ? keep(key, wanted) : refused(`"${key}" is one of ${options.join(', ')}.`)
  }

  return [
    {
      method: 'GET',
      path: '/v1/config',
      handle: () =>
        ok({
          provider: provider.id,
          model_available: model !== undefined,
          ...(model ? { model } : {}),
          approval_mode: settings.value('permission_posture'),
          default_mode: settings.value('default_mode'),
        }),
    },
    {
      method: 'POST',
      path: '/v1/config',
      handle: ({ body }) => settings.alone(async () => write(fields(body))).catch(notSaved),
    },
    // Nothing is held in memory that could be read again.
    { method: 'POST', path: '/v1/config/reload', handle: () => ok() },
    {
      method: 'GET',
      path: '/v1/settings/schema',
      handle: () => ok({ settings: Object.keys(SETTINGS).filter(isSettingKey).map(rowOf) }),
    },
  ]
}
