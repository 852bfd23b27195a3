/*
 * Draws one labelled settings row with a switch whose state belongs to the caller: checked comes
 * in, and a click goes out through onChange.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'

interface SwitchRowProps {
  /**
   * The id completes the text keys, so keep_awake needs both settings.row.keep_awake and
   * settings.row.keep_awake.line.
   */
  id: 'keep_awake' | 'keep_awake_battery' | 'gh_account_lookup'
  checked: boolean
  disabled?: boolean
  onChange(checked: boolean): void
}

/** Something of the application that is on or off. */
export function SwitchRow({ id, checked, disabled, onChange }: SwitchRowProps): ReactNode {
  const label = translate(`settings.row.${id}`)
  return (
    <SettingRow
      {...{ id, label }}
      line={translate(`settings.row.${id}.line`)}
      control={<Switch aria-label={label} {...{ checked, disabled }} onCheckedChange={onChange} />}
    />
  )
}
