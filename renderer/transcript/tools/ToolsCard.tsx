/** One call, or the routine calls that followed each other under one header. */
import { memo, type ReactNode, useEffect, useRef, useState } from 'react'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { liveLabel, summarizeSteps } from '#renderer/foundation/thread/receiptsSteps.ts'
import { toolCategory } from '#renderer/foundation/thread/tools.ts'
import type { ApprovalView, ToolRow as Row } from '#renderer/foundation/thread/types.ts'
import { useAnimatedHeight } from '#renderer/kit/layout/pieces/useAnimatedHeight.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { ActionContextMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import { rememberOnce } from '#renderer/transcript/messages/once.ts'
import { useCurrentThreadId, useThreadScopedState } from '#renderer/transcript/messages/rowState.ts'
import { useToolDetails } from '#renderer/transcript/threadInfo/toolDetails.ts'
import { currentRow, liveSubcall, type StateWord } from '#renderer/transcript/toolFacts/toolFacts.ts'
import { expandedWorkKeys } from './expandedWork.ts'
import { Chevron, ToolCategoryIcon } from './pieces.tsx'
import { ToolRow } from './ToolRow.tsx'
import styles from './tools.module.css'

/** What a call says while the approval behind it waits. */
export type Asking = StateWord

export interface ToolsCardProps {
  rows: readonly Row[]
  /**
   * Allows one shared header, but only for two rows or more: a single routine call is drawn as a
   * plain row, and so is each row when this is false.
   */
  routine: boolean
  asking?: Asking | null | undefined
  /** By the id of the row that was asked about. */
  decisions?: ReadonlyMap<string, ApprovalView> | null | undefined
  /** Its turn has finished, and isn't held open. */
  settled?: boolean
  /** The person has just opened its turn. */
  workExpanded?: boolean
}

/**
 * `memo` compares props by identity, so changed calls have to arrive in a new `rows` array; one
 * that was altered in place would not be drawn again.
 */
export const ToolsCard = memo(function ToolsCard(props: ToolsCardProps): ReactNode {
  const { rows, routine, asking, decisions, settled = false, workExpanded = false } = props
  useLocale()
  const [first] = rows
  // Stands before the return for empty `rows`, because hooks must run in the same order on each
  // draw. The key, such as "t1:list_dir", begins with the turn so that `forgetExpandedWork` can
  // find it by that prefix.
  const enters = useEntrance(first && `${first.item.turn_id}:${first.id}`, workExpanded)
  if (!first) return null

  const isGroup = routine && rows.length > 1
  const current = isGroup ? currentRow(rows) : undefined
  // Redacted once, here, so that the section's name, the visible header, its title and the menu's
  // name all get the same cleaned text.
  const label = redactCredentials(isGroup ? headerLabel(rows, current) : first.receipt.label)
  const drawRow = (row: Row) => (
    <ToolRow key={row.id} row={row} asking={asking} decision={decisions?.get(row.id)} settled={settled} />
  )
  return (
    <section
      aria-label={label}
      className={styles.card}
      data-tools-card=""
      data-find-section="tools"
      data-turn={first.item.turn_id}
      data-tools-group={isGroup ? '' : undefined}
      data-active={current ? '' : undefined}
      data-work-expanded={enters || undefined}
    >
      {isGroup ? <Group {...{ rows, current, label, asking, drawRow }} /> : rows.map(drawRow)}
    </section>
  )
})

/** A card comes in once when its turn is opened, not each time that the list draws it again. */
function useEntrance(key: string | undefined, workExpanded: boolean): boolean {
  // Only looks into the set and leaves the recording to the effect. A card that enters thus has
  // its mark from the first draw, and one that was remembered earlier starts without it.
  const [enters, setEnters] = useState(() => workExpanded && key !== undefined && !expandedWorkKeys.has(key))
  useEffect(() => {
    // Records the key after drawing. If it was already there, nothing is set, so a card that is
    // just entering keeps its mark when the effect runs again. Leaving the opened state clears the
    // mark but not the key: that is up to `forgetExpandedWork`.
    if (!workExpanded || !key) setEnters(false)
    else if (rememberOnce(expandedWorkKeys, key)) setEnters(true)
  }, [key, workExpanded])
  return enters
}

/** What is being done, and afterwards the sum of it. */
function headerLabel(rows: readonly Row[], current: Row | undefined): string {
  // With no current row the steps are summed up, or the first label serves if there is no summary.
  // `rows[0]!` holds because `ToolsCard` draws nothing for an empty list.
  if (!current) return summarizeSteps(rows.map(({ item }) => item)) ?? rows[0]!.receipt.label
  // The live wording is for a call in progress. A current row in another state, such as a queued
  // one, or one without a live label, falls through to its receipt.
  return (current.item.status === 'in_progress' && liveLabel(current.item)) || current.receipt.label
}

interface GroupProps extends Pick<ToolsCardProps, 'rows' | 'asking'> {
  current: Row | undefined
  label: string
  drawRow(row: Row): ReactNode
}

function Group({ rows, current, label, asking, drawRow }: GroupProps): ReactNode {
  const { steps } = useToolDetails()
  const [choice, setChoice] = useThreadScopedState<boolean | null>(useCurrentThreadId(), null)
  // Null means that the person hasn't chosen, and then the default is worked out on each draw: a
  // group that is folded by default opens when one of its rows gets an `autoReviewBlock`. After a
  // click the choice wins, and a later block no longer opens it.
  const open = choice ?? (steps || rows.some((row) => row.autoReviewBlock))
  // Negates what is shown and not `choice`: for a group that is open by default, `!null` would be
  // true, and the first click would change nothing.
  const toggle = () => setChoice(!open)
  const list = useRef<HTMLDivElement>(null)
  useAnimatedHeight(list, open)
  const subcall = liveSubcall(rows, label, open)

  // A function, so that the texts of all rows are joined when it is called and not on each draw.
  // Null and empty details are dropped before joining, and if none remain, `output` becomes null
  // instead of an empty string.
  const menuTarget = () => {
    const joined = (texts: (string | null)[]) => redactCredentials(texts.filter(Boolean).join('\n'))
    const text = joined(rows.map(({ receipt }) => receipt.label))
    const output = joined(rows.map(({ receipt }) => receipt.detail)) || null
    return { kind: 'tools', text, output, command: false, open, toggle } as const
  }

  return (
    <>
      <ActionContextMenu target={menuTarget} name={label}>
        <button type="button" className={styles.step} aria-expanded={open} onClick={toggle}>
          <ToolCategoryIcon kind={toolCategory((current ?? rows[0]!).item)} />
          <bdi className={styles.label} title={label}>
            {label}
          </bdi>
          <span className={styles.end}>
            {current && asking && <StatusLine {...asking} size={12} />}
            {current?.item.status === 'queued' && !asking && <span>{translate('fleet.run.queued')}</span>}
            <span>{translatePlural('transcript.step_count', rows.length)}</span>
            <Chevron />
          </span>
        </button>
      </ActionContextMenu>
      {subcall && (
        <div aria-hidden className={styles.subcall} data-tool-live-subcall="" data-mono={subcall.mono ? '' : undefined}>
          <i className={styles.dot} />
          <span className="cut">{redactCredentials(subcall.text)}</span>
        </div>
      )}
      {open && (
        <div ref={list} className={styles.members}>
          {rows.map(drawRow)}
        </div>
      )}
    </>
  )
}
