/*
 * Offers the languages the application has texts for, and the system's as the first choice. The
 * choice is read from the 'locale' preference and written back there. Choosing the system's stores
 * null instead of a name.
 */
import type { ReactNode } from 'react'
import { isLocale, LOCALE_NAMES } from '#core/locales.ts'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { spokenLocales } from '#renderer/foundation/texts/files.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { settingsKitStyles as styles } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { AppearanceOrigin } from './AppearanceOrigin.tsx'

/**
 * Stands for "no language chosen" in the list and in isChoice. It is no locale, so onValueChange
 * turns it into null.
 */
const system = 'system'
/**
 * Judges what the preference holds, since a stored value can be anything: only 'system' or a known
 * locale counts as a choice.
 */
const isChoice = (value: unknown) => value === system || isLocale(value)

/** Each language under its own name, for whoever can't read the one that shows. */
export function LanguageRow(): ReactNode {
  const [chosen] = usePref('locale', isChoice, system)
  const label = translate('settings.row.language')
  return (
    <SettingRow
      id="language"
      label={label}
      line={translate('settings.row.language.line')}
      origin={<AppearanceOrigin saved={chosen !== system} />}
      control={
        <Select
          className={styles.value}
          label={label}
          value={chosen}
          onValueChange={(value) => writePref('locale', isLocale(value) ? value : null)}
          options={[
            { value: system, label: translate('settings.language.system') },
            ...spokenLocales.map((locale) => ({ value: locale, label: LOCALE_NAMES[locale] })),
          ]}
        />
      }
    />
  )
}
