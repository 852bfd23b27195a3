/*
 * Draws one colour of a theme as a picker, a text field and a button back to the usual colour. It
 * keeps no colour itself: all three hand their text to onCommit, and the owner decides whether it
 * is accepted and passes the value back.
 */
import type { ReactNode } from 'react'
import { normalizeHex } from '#renderer/foundation/page/look/colours.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CommittedInput } from '#renderer/shell/pieces/settings/inputs.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import styles from './appearance.module.css'

interface ThemeColourRowProps {
  id: string
  /** As it was chosen; it need not be a colour. */
  value: string
  /** That of the theme. */
  usual: string
  onCommit(text: string): void
}

export function ThemeColourRow({ id, value, usual, onCommit }: ThemeColourRowProps): ReactNode {
  const label = translate(`settings.row.${id}`)
  // Nothing when the text is no colour. With the value 'blu' and the usual '#112233', the picker
  // shows #112233, the field still shows 'blu' to be corrected, and the reset button appears
  // because 'blu' differs from the usual. The field's judge lets such text through, for the owner
  // to refuse, and turns an empty one into the usual colour.
  const colour = normalizeHex(value)
  return (
    <SettingRow
      id={id}
      label={label}
      line={translate(`settings.row.${id}.line`)}
      control={
        <>
          {(colour ?? value) !== usual && (
            <Button variant="ghost" data-reset={id} onClick={() => onCommit(usual)}>
              {translate('settings.reset')}
            </Button>
          )}
          <span className={styles.colour}>
            <input
              type="color"
              aria-label={translate('settings.appearance.color_picker', { label })}
              value={colour ?? usual}
              onChange={({ target }) => onCommit(target.value)}
            />
            <CommittedInput
              label={translate('settings.appearance.color_hex', { label })}
              value={value}
              judge={(typed) => ({ text: normalizeHex(typed) ?? (typed || usual) })}
              onCommit={onCommit}
              data-hex=""
            />
          </span>
        </>
      }
    />
  )
}
