import { fillText, type TextValues } from '#core/fillText.ts'
import { hasTranslation, translate } from '#renderer/foundation/texts/texts.ts'

/** For a text that may be in no catalog, and brings its own English. */
export function translateWithFallback(key: string, english: string, values: TextValues = {}): string {
  if (hasTranslation(key)) return translate(key, values)
  return fillText(english, values)
}
