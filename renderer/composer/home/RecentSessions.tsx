/*
 * Lists ways back into existing conversations, with the home conversation on a row of its own
 * above them. The offered conversations are ordered and cut by `recentRows`, and each row gets its
 * words and mark from the shared summary state. A press on any row hands its id to the app's
 * `open`.
 */
import { useId } from 'react'
import { MarkStatusChip } from '#renderer/content/display/MarkStatusChip.tsx'
import { useApp, useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { withSummaryRowState } from '#renderer/foundation/state/summaries/rowState.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useOfferedConversations } from '#renderer/shell/actions/offered.ts'
import { Creature } from '#renderer/shell/slots.ts'
import styles from './rows.module.css'

const needsPerson = ({ row }: RosterRow) => row.state === 'needs_you'

/** All that wait for the person, and the newest of the others while there is room. */
export function recentRows(rows: readonly RosterRow[]): RosterRow[] {
  // Both filters keep the order they are given, so the newest come first only if `rows` is already
  // sorted that way. The limit is four but grows with those waiting: 1 waiting among 10 gives that
  // one and 3 others, while 6 waiting give all 6 and no others.
  const waiting = rows.filter(needsPerson)
  return [...waiting, ...rows.filter((row) => !needsPerson(row))].slice(0, Math.max(4, waiting.length))
}

/** The way back into conversations, for a window whose sidebar is away. */
export function RecentSessions({ showsRows }: { showsRows: boolean }) {
  const conversations = useOfferedConversations()
  const homeId = useApp(({ homeId }) => homeId)
  const vuzezName = useVuzezStatus(({ name }) => name)
  const open = useApp(({ open }) => open)
  const headingId = useId()
  // While the page is not settled the rows are held back, but the home row does not depend on the
  // flag and may stand alone.
  const rows = showsRows ? recentRows(conversations) : []
  if (homeId === null && rows.length === 0) return null

  return (
    <div className={styles.lists}>
      {homeId !== null && (
        <button type="button" className={styles.row} data-recent-home="" onClick={() => open(homeId)}>
          <Creature size={16} />
          <bdi className="cut">{vuzezName}</bdi>
          <span className={styles.end}>{translate('your_vuzez.action.home')}</span>
        </button>
      )}
      {rows.length > 0 && (
        <nav aria-labelledby={headingId} data-recent="">
          <h3 id={headingId} className={styles.label}>
            {translate('empty.recent')}
          </h3>
          {rows.map((row) => (
            <RecentRow key={row.id} row={row} onOpen={() => open(row.id)} />
          ))}
        </nav>
      )}
    </div>
  )
}

function RecentRow({ row, onOpen }: { row: RosterRow; onOpen(): void }) {
  // A conversation without an ending counts as not failed. The resting state gets no chip, and one
  // that needs the person gets the lantern in place of its usual mark.
  const { state, mark, word } = withSummaryRowState(row.row, row.ended?.failed ?? null, null)
  const isNeeded = needsPerson(row)
  return (
    <button
      type="button"
      className={styles.row}
      data-ring="inside"
      data-recent-row={row.id}
      data-recent-needs={isNeeded ? '' : undefined}
      onClick={onOpen}
    >
      <span className="cut" dir="auto">
        {row.title}
      </span>
      {state !== 'resting' && (
        <span className={styles.end}>
          <MarkStatusChip mark={isNeeded ? 'lantern' : mark} word={word} />
        </span>
      )}
    </button>
  )
}
