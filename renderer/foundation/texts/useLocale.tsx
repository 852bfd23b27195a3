import { type ReactElement, useSyncExternalStore } from 'react'
import type { KnownKey, TextValues } from './createTexts.ts'
import type { Locale } from '#core/locales.ts'
import { getLocale, localeVersion, subscribeLocale, translate } from './texts.ts'

/** The current language. The component draws again when another is chosen, and when its texts arrive. */
export function useLocale(): Locale {
  useSyncExternalStore(subscribeLocale, localeVersion)
  return getLocale()
}

/** A text for those who keep what they are given, such as toasts: it follows the language while it is shown. */
export function translateLive<Key extends string>(key: KnownKey<Key>, values?: TextValues): ReactElement {
  return <LiveText textKey={key} values={values} />
}

function LiveText({ textKey, values }: { textKey: string; values: TextValues | undefined }) {
  useLocale()
  return translate(textKey, values)
}
