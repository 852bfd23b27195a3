import type { TextValues } from '#renderer/foundation/texts/createTexts.ts'
import { hasTranslation, translate } from '#renderer/foundation/texts/texts.ts'

/** For a text that may be in no catalog, and brings its own English. */
export function translateWithFallback(key: string, english: string, values: TextValues = {}): string {
  if (hasTranslation(key)) return translate(key, values)
  return english.replace(/\{(\w+)\}/g, (written, name) => (Object.hasOwn(values, name) ? `${values[name]}` : written))
}
