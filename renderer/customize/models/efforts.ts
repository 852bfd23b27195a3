/** How hard new conversations may think. */
import type { SettingsSchemaRow } from '#core/engine/settings.ts'
import { effortLabel } from '#renderer/foundation/engine/modelChoice.ts'
import { effortLevelsOf, isEffortLevel } from '#renderer/foundation/models/records.ts'

export const effortChoiceLabel = (value: string): string => (isEffortLevel(value) ? effortLabel(value) : value)

export function currentEffort(configured: string | null, row: SettingsSchemaRow): string {
  return [configured, row.value].find(isEffortLevel) ?? 'auto'
}

/** `levels`: those of the model, null where nobody knows them. */
export function effortChoices(
  levels: readonly string[] | null,
  row: SettingsSchemaRow,
  current: string,
): { value: string; label: string }[] {
  const offered = levels ? effortLevelsOf(levels) : (row.options ?? []).map(({ value }) => value)
  const values = new Set(['auto', ...offered.filter((value) => value !== '' && value !== 'default'), current])
  return [...values].map((value) => ({ value, label: effortChoiceLabel(value) }))
}
