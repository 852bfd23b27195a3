/*
 * Lists what a plugin brings as a table with one row for each addition: its label, its id if it
 * has one, its translated kind and a button if it can be opened. It keeps no state; the button
 * calls the row's own open.
 */
import type { ReactNode } from 'react'
import { capitalized } from '#renderer/foundation/texts/names.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import styles from './additions.module.css'

/** Something that a plugin brings. */
export interface Addition {
  label: string
  /** By what it is called, if it can be. */
  id: string
  kind: TextKey
  open?(): void
}

/**
 * Inside the map, label is the row's and hides the table's. Kind, id and label together form the
 * key, since an id may be empty. The button's spoken name then falls back to the label.
 */
export const AdditionsTable = ({ label, rows }: { label: string; rows: readonly Addition[] }): ReactNode => (
  <table className={styles.adds} aria-label={label}>
    <tbody>
      {rows.map(({ label, id, kind, open }) => (
        <tr key={`${kind} ${id} ${label}`}>
          <th scope="row">
            <span title={label}>{capitalized(label)}</span>
          </th>
          <td>{id && <code>{id}</code>}</td>
          <td>{translate(kind)}</td>
          <td>
            {open && (
              <Button
                variant="ghost"
                data-size="compact"
                aria-label={translate('plugins.open_named', { name: id || label })}
                onClick={open}
              >
                {translate('plugins.open')}
              </Button>
            )}
          </td>
        </tr>
      ))}
    </tbody>
  </table>
)
