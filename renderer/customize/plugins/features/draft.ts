/** What the person changes in a feature's settings, until it is saved. */
import type { CatalogSettingsField } from '#renderer/apps/features/settingsFields.ts'

export type Draft = Readonly<Record<string, unknown>>

export const isSame = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b)

/** As they are stored, and as they would be where nothing is. */
export function storedValues(settings: Draft | null | undefined, fields: readonly CatalogSettingsField[]): Draft {
  const missing = fields.filter(({ key, default: usual }) => usual !== undefined && !Object.hasOwn(settings ?? {}, key))
  return Object.fromEntries([
    ...Object.entries(settings ?? {}),
    ...missing.map(({ key, default: usual }) => [key, usual] as const),
  ])
}

export function settingValueText(value: unknown): string {
  if (typeof value === 'number') return Number.isFinite(value) ? `${value}` : ''
  return typeof value === 'string' || typeof value === 'boolean' ? `${value}` : ''
}

/** What was typed into a field for numbers. The text itself while the person still writes: "1." becomes 1.5. */
export const typedNumber = (text: string): number | string => (`${Number(text)}` === text ? Number(text) : text)

/** What can be sent. Null while something that must be a number isn't; one that was emptied is left out. */
export function settingsToSave(draft: Draft, fields: readonly CatalogSettingsField[]): Record<string, unknown> | null {
  const settings = { ...draft }
  for (const { key, kind } of fields) {
    if (kind !== 'number') continue
    const text = settingValueText(draft[key]).trim()
    if (!Number.isFinite(Number(text))) return null
    if (text) settings[key] = Number(text)
    else delete settings[key]
  }
  return settings
}
