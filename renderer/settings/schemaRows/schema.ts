/** Settings that the Engine keeps. Pages hold no copy of a value: they show what was read last, and read after each change. */
import type { SettingsSchemaRow } from '#core/engine/settings.ts'
import { type ConfigWriteResult, setConfigValue } from '#renderer/foundation/engine/config.ts'
import { toastConfigResult } from '#renderer/foundation/engine/configToasts.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'

/** Null while the Engine has no such setting, or hasn't said. */
export function useSchemaRow(key: string): SettingsSchemaRow | null {
  const { schema } = useSettingsWindow()
  return schema?.find((row) => row.key === key) ?? null
}

/** Tells the person how the change ended, where the page doesn't show it; answers whether it holds. */
export function useConfigReport(): (change: Promise<ConfigWriteResult>) => Promise<boolean> {
  const { reload } = useSettingsWindow()
  const toasts = useToastManager()
  return async (change) => {
    const result = await change
    toastConfigResult(toasts, result)
    // Whoever has changed something has also told everybody to read.
    if (result.kind !== 'applied') reload()
    return result.kind === 'applied'
  }
}

export function useConfigWriter(): (key: string, value: string) => Promise<boolean> {
  const { api } = useSettingsWindow()
  const report = useConfigReport()
  return (key, value) => report(setConfigValue(api, key, value))
}

export const schemaRowValue = (row: SettingsSchemaRow | null): string | null => row?.value ?? row?.default ?? null

const isSchemaRowPersisted = ({ persisted, value }: SettingsSchemaRow) => persisted ?? typeof value === 'string'

/** Who has set it: the person, nobody, or somebody who doesn't let it be changed here. */
export function settingOrigin(row: SettingsSchemaRow): 'elsewhere' | 'saved' | 'default' | 'unknown' {
  if (!row.editable) return 'elsewhere'
  if (row.persisted) return 'saved'
  return row.persisted === false && schemaRowValue(row) === row.default ? 'default' : 'unknown'
}

/** The value to which it can be set back, or null. */
export function defaultToWrite(row: SettingsSchemaRow): string | null {
  const usual = row.default ?? null
  if (!row.editable || usual === null || !isSchemaRowPersisted(row)) return null
  const value = schemaRowValue(row) ?? ''
  const isSame = row.kind === 'float' ? Number(value) === Number(usual) : value === usual
  return isSame ? null : usual
}

/** The usual mode is no value of its own: only the Engine can forget the chosen one. */
export const isForgotten = ({ key, can_reset, scope }: SettingsSchemaRow): boolean =>
  key === 'default_mode' && can_reset === true && scope === 'engine_settings'
