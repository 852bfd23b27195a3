/** One table, by locale; English first. */
import { english } from './english.ts'
import { ca } from './locales/ca.ts'
import { cs } from './locales/cs.ts'
import { de } from './locales/de.ts'
import { es } from './locales/es-419.ts'
import { fr } from './locales/fr.ts'
import { hi } from './locales/hi.ts'
import { id } from './locales/id.ts'
import { it } from './locales/it.ts'
import { ja } from './locales/ja.ts'
import { ko } from './locales/ko.ts'
import { nl } from './locales/nl.ts'
import { pl } from './locales/pl.ts'
import { ptBR } from './locales/pt-BR.ts'
import { ru } from './locales/ru.ts'
import { sv } from './locales/sv.ts'
import { tr } from './locales/tr.ts'
import { uk } from './locales/uk.ts'
import { vi } from './locales/vi.ts'
import { zhHans } from './locales/zh-Hans.ts'
import { zhHant } from './locales/zh-Hant.ts'

export const locales = {
  en: english,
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
