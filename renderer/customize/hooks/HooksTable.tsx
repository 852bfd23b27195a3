/*
 * Draws the hooks as a table with one body for each group, and keeps no state of its own. The
 * heading row of the first group also carries the column headings, while later groups have one
 * heading cell across all four columns. Each row turns a hook into readable labels beside the raw
 * event, matcher and command. Edit and delete go up through the callbacks with the row's entry,
 * and the caller opens the dialogs.
 */
import type { ReactNode } from 'react'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import { spelledOut } from '#renderer/content/display/unseenMarks.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { PencilIcon, TrashIcon } from '#renderer/kit/icons/icons.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import type { HookEntry } from './hooksFile.ts'
import styles from './hooks.module.css'
import type { HookGroup, HookRow } from './rows.ts'

/**
 * Groups are drawn in the order given, and the first one bears the column headings whichever it
 * is.
 */
interface HooksTableProps {
  groups: readonly [HookGroup, readonly HookRow[]][]
  onEdit(entry: HookEntry): void
  onDelete(entry: HookEntry): void
}

/** One table for all, so that events and commands can be compared. */
export const HooksTable = ({ groups, ...does }: HooksTableProps): ReactNode => (
  <table className={styles.hooks}>
    {groups.map(([group, rows], at) => (
      <tbody key={group} data-hooks-group={group}>
        <tr>
          <th scope={at === 0 ? undefined : 'rowgroup'} colSpan={at === 0 ? 1 : 4}>
            <h2>
              {translate(`hooks.group.${group}`)}
              <CountTicker value={rows.length} />
            </h2>
          </th>
          {at === 0 && (
            <>
              <th scope="col">{translate('hooks.when')}</th>
              <th scope="col">{translate('hooks.matcher')}</th>
              <th scope="col">{translate('hooks.runs')}</th>
            </>
          )}
        </tr>
        {rows.map((row) => (
          <Hook key={row.key} row={row} {...does} />
        ))}
      </tbody>
    ))}
  </table>
)

/**
 * A row without an entry is for reading only: it gets no buttons, as there would be nothing to
 * hand to the callbacks.
 */
function Hook({ row, onEdit, onDelete }: { row: HookRow } & Omit<HooksTableProps, 'groups'>) {
  const { name, event, matcher, command, background, timeout_secs: seconds, entry } = row
  const label = name ? humanizeIdentifier(name) : translate('hooks.unnamed')
  // A hook that isn't in the background and has 30 seconds yields just the timeout. Zero seconds
  // yields no timeout, and with no facts the line stays empty.
  const facts = [
    background && translate('hooks.background'),
    seconds > 0 && translate('hooks.timeout', { n: formatNumber(seconds) }),
  ].filter(Boolean)
  // Used for both the cell and its title, so a command that is cut short can be read in full in
  // the same spelling.
  const shown = spelledOut(command)
  // Adds the hook's label to the button's spoken name; otherwise the buttons of all rows would
  // sound alike.
  const deed = (words: string) => translate('common.pair', { a: words, b: label })
  return (
    <tr data-hook={name || event}>
      <th scope="row">
        <span className="cut">{label}</span>
        <small className="cut">{facts.join(' · ')}</small>
      </th>
      <td>
        <span className="cut">{humanizeIdentifier(event)}</span>
        <small>
          <code className="cut">{event}</code>
        </small>
      </td>
      <td>{matcher && <code className="cut">{matcher}</code>}</td>
      <td>
        <code className="cut" title={shown}>
          {shown}
        </code>
        {entry && (
          <span className={styles.later}>
            <IconButton
              label={translate('hooks.edit')}
              aria-label={deed(translate('hooks.edit'))}
              icon={<PencilIcon size={14} />}
              data-size="compact"
              onClick={() => onEdit(entry)}
            />
            <IconButton
              label={translate('hooks.delete')}
              aria-label={deed(translate('hooks.delete'))}
              icon={<TrashIcon size={14} />}
              data-size="compact"
              onClick={() => onDelete(entry)}
            />
          </span>
        )}
      </td>
    </tr>
  )
}
