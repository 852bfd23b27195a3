/** How each language is written. A translation that breaks this is a fault, which the check finds. */
import type { Locale } from '#core/locales.ts'
import { ca } from './languages/ca.ts'
import { cs } from './languages/cs.ts'
import { de } from './languages/de.ts'
import { es } from './languages/es-419.ts'
import { fr } from './languages/fr.ts'
import { hi } from './languages/hi.ts'
import { id } from './languages/id.ts'
import { it } from './languages/it.ts'
import { ja } from './languages/ja.ts'
import { ko } from './languages/ko.ts'
import { nl } from './languages/nl.ts'
import { pl } from './languages/pl.ts'
import { ptBR } from './languages/pt-BR.ts'
import { ru } from './languages/ru.ts'
import { sv } from './languages/sv.ts'
import { tr } from './languages/tr.ts'
import { uk } from './languages/uk.ts'
import { vi } from './languages/vi.ts'
import { zhHans } from './languages/zh-Hans.ts'
import { zhHant } from './languages/zh-Hant.ts'
import type { Writing } from './languages/writing.ts'

/**
 * A locale that is added to Locale without an entry here fails the type check, and so does a key
 * that is no locale. English has no entry, as it is what the others are translated from. The keys
 * are the exact locale codes, and those with a hyphen are quoted because no import can have such a
 * name.
 */
export const languages: Record<Exclude<Locale, 'en'>, Writing> = {
  ca,
  cs,
  de,
  'es-419': es,
  fr,
  hi,
  id,
  it,
  ja,
  ko,
  nl,
  pl,
  'pt-BR': ptBR,
  ru,
  sv,
  tr,
  uk,
  vi,
  'zh-Hans': zhHans,
  'zh-Hant': zhHant,
}
