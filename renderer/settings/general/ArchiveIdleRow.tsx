/*
 * Draws the row that sets after how many idle days something is archived, or that it never is. The
 * choice is read as text from a kept preference and turned into days on its way back.
 */
import type { ReactNode } from 'react'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { settingsKitStyles as styles } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { ARCHIVE_IDLE_DAYS, archiveIdleDaysOf, setArchiveIdleDays } from '#renderer/sidebar/archiveIdle/choice.ts'

/**
 * Days become text, as the select and the preference use strings: 7 would be `7`. The literal
 * types let each choice form a known text key.
 */
const choices = ['never', ...ARCHIVE_IDLE_DAYS.map((days) => `${days}` as const)] as const
type Choice = (typeof choices)[number]

/**
 * The list is widened to strings because `includes` on the literal types would not accept an
 * arbitrary text.
 */
const isChoice = (text: string): text is Choice => (choices as readonly string[]).includes(text)

export function ArchiveIdleRow(): ReactNode {
  // Kept text is checked against the present choices, with `never` to fall back on.
  const [chosen] = usePref('archive-idle', isChoice, 'never')
  const label = translate('settings.row.archive_idle')
  return (
    <SettingRow
      id="archive_idle"
      label={label}
      line={translate('settings.row.archive_idle.line')}
      control={
        <Select
          className={styles.value}
          label={label}
          value={chosen}
          options={choices.map((value) => ({ value, label: translate(`settings.archive_idle.${value}`) }))}
          onValueChange={(value) => setArchiveIdleDays(archiveIdleDaysOf(value))}
        />
      }
    />
  )
}
