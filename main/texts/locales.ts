/** The host speaks the languages that the pages speak. */
export {
  chooseLocale as localeFromSystem,
  isLocale as isHostLocale,
  LOCALES as HOST_LOCALES,
  type Locale as HostLocale,
} from '#core/locales.ts'
