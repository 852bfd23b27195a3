/** The form in which an entry's settings are shown, made of what the Engine says about them. */
import { anything, isRecord, orElse, orNull, read, record, someWords, words, wordsOrNull } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'

/**
 * Lenient about the kind, where 'odd' turns into 'string', but strict about the key: {} is no
 * field.
 */
const CatalogSettingsField = record(() => ({
  key: someWords,
  label: words.default(''),
  description: wordsOrNull,
  kind: orElse(z.enum(['boolean', 'string', 'number', 'select']), 'string'),
  default: anything,
  options: orNull(z.array(record(() => ({ value: words, label: wordsOrNull })))),
}))
export type CatalogSettingsField = z.infer<typeof CatalogSettingsField>

/** Either the fields as they are, or a JSON schema with a property for each. */
export function catalogSettingsFields(schema: unknown): CatalogSettingsField[] {
  // A bare array is taken as the fields themselves, and an array in `fields` wins over
  // `properties`.
  const fields = isRecord(schema) ? schema.fields : schema
  if (Array.isArray(fields)) return fields.flatMap((field) => read(CatalogSettingsField, field) ?? [])
  const properties = isRecord(schema) && isRecord(schema.properties) ? Object.entries(schema.properties) : []
  return properties.flatMap(([key, property]) => (isRecord(property) ? [fieldOf(key, property)] : []))
}

/**
 * Keyed by unknown, so a `type` of whatever shape can be looked up unchecked. For what isn't here,
 * 'string' included, fieldOf decides by the choices.
 */
const kinds = new Map<unknown, CatalogSettingsField['kind']>([
  ['boolean', 'boolean'],
  ['number', 'number'],
  ['integer', 'number'],
])

function fieldOf(key: string, property: Record<string, unknown>): CatalogSettingsField {
  const { title, description, type, enum: choices } = property
  // Choices that aren't text are dropped, not converted: { type: 'integer', enum: [1] } gives the
  // kind 'number' with an empty list of options.
  const options = Array.isArray(choices) ? choices.filter((one) => typeof one === 'string') : null
  return {
    key,
    label: typeof title === 'string' && title.trim() ? title : humanizeIdentifier(key),
    description: typeof description === 'string' ? description : null,
    kind: kinds.get(type) ?? (options ? 'select' : 'string'),
    default: property.default,
    options: options?.map((value) => ({ value, label: value })) ?? null,
  }
}
