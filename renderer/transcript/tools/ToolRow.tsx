/** One call in one line, and under it what it was given and what it brought. */
import { useLiveClock } from '#renderer/foundation/page/useLiveClock.ts'
import { memo, type ReactNode, useMemo } from 'react'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { formatDuration, formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { execState } from '#renderer/foundation/thread/receipts.ts'
import { isToolRefused } from '#renderer/foundation/thread/titles.ts'
import { isLeftRunning, isLive, itemApprovalState, toolCategory } from '#renderer/foundation/thread/tools.ts'
import type { ApprovalView, ToolRow as Row } from '#renderer/foundation/thread/types.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { ActionContextMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import { outOfDiskNotice } from '#renderer/transcript/cells/statusLines.ts'
import { useCurrentThreadId, useThreadScopedState } from '#renderer/transcript/messages/rowState.ts'
import { useToolDetails } from '#renderer/transcript/threadInfo/toolDetails.ts'
import { toolLineCounts } from '#renderer/transcript/toolFacts/lineCounts.ts'
import {
  failedExitCode,
  shownLabel,
  shownText,
  type StateWord,
  toolStateWord,
} from '#renderer/transcript/toolFacts/toolFacts.ts'
import { Chevron, ToolCategoryIcon } from './pieces.tsx'
import { ToolBody } from './ToolBody.tsx'
import { ToolLinks } from './ToolLinks.tsx'
import styles from './tools.module.css'
import { useToolApp } from './useToolApp.ts'

export interface ToolRowProps {
  row: Row
  /**
   * A word that takes the place of the call's own state while it waits on somebody. It also stops
   * the row from counting as running.
   */
  asking?: StateWord | null | undefined
  /** The approval that was decided for this call. */
  decision?: ApprovalView | undefined
  /**
   * Whether the turn is over. It stops the running mark and lets a failed call fold.
   */
  settled: boolean
}

/**
 * Secrets are taken out here once, and the body, the menu and the details all get the cleaned
 * texts. The memo holds only as long as row, asking and decision keep their identity.
 */
export const ToolRow = memo(function ToolRow({ row, asking, decision, settled }: ToolRowProps): ReactNode {
  const { id, item, receipt } = row
  // The result isn't used. A memoised row with unchanged props isn't redrawn by its parent, so it
  // listens for the language itself.
  useLocale()
  const app = useToolApp(row, settled)
  const threadId = useCurrentThreadId()
  const { steps } = useToolDetails()

  const { label, command, detail } = useMemo(
    () => ({
      label: shownLabel(receipt),
      command: receipt.command ? shownText(receipt.command) : null,
      detail: receipt.detail ? redactCredentials(receipt.detail) : null,
    }),
    [receipt],
  )

  // What went wrong shows by itself while the turn goes on; afterwards only to who wants all the details.
  const wentWrong = ['failed', 'blocked'].includes(execState(item).state)
  // Null means that the person hasn't chosen yet, which is not the same as false: a choice of
  // false keeps the row folded even where it would open by itself.
  const [choice, setChoice] = useThreadScopedState<boolean | null>(threadId, null)
  // A failed call is open while the turn goes on. Once the turn is settled it folds, unless steps
  // is on. A call stopped by the reviewer stays open either way, and a choice by hand outranks all
  // of this.
  const expanded = choice ?? (row.autoReviewBlock !== undefined || (wentWrong && (!settled || steps)))
  // Turns round what is seen, not what was stored. On a row that opened by itself the choice is
  // null, so the first click stores false and folds it.
  const toggle = () => setChoice(!expanded)
  // An item may still say in_progress after its turn has ended, so settled is checked as well;
  // otherwise its clock would go on.
  const running = !asking && !settled && item.status === 'in_progress'

  // Taken from the command itself and only stripped of secrets, without the spelled-out marks that
  // shownText adds for the eye, since those would change what is pasted. Without a command the
  // label is copied.
  const copied = receipt.command ? redactCredentials(receipt.command) : label
  return (
    <ActionContextMenu
      target={{ kind: 'tools', text: copied, output: detail, command: command !== null, open: expanded, toggle }}
      name={label}
    >
      <div
        className={styles.row}
        aria-busy={running || undefined}
        data-tool-row={id}
        data-tool-status={item.status}
        data-expanded={expanded ? '' : undefined}
      >
        <div className={styles.line}>
          <button
            type="button"
            className={styles.step}
            aria-expanded={expanded}
            data-tone={receipt.tone}
            onClick={toggle}
          >
            <ToolCategoryIcon kind={toolCategory(item)} />
            <bdi className={styles.label} data-mono={receipt.monospace ? '' : undefined}>
              {outOfDiskNotice(label) ?? label}
            </bdi>
            <DiffStats item={item} detail={detail} />
            <span className={styles.end}>
              <Ending item={item} asking={isLive(item) ? asking : null} decision={decision} running={running} />
              <Chevron />
            </span>
          </button>
          <ToolLinks item={item} app={app} />
        </div>
        <ToolBody {...{ row, label, command, detail, app, threadId, expanded, running }} />
      </div>
    </ActionContextMenu>
  )
})

/**
 * Memoised so that opening and folding the row doesn't count the lines again. A side with zero is
 * left out: 3 added and 0 removed shows only +3.
 */
const DiffStats = memo(function DiffStats({ item, detail }: { item: EngineItem; detail: string | null }): ReactNode {
  const counts = toolLineCounts(item, detail)
  if (!counts) return null
  return (
    <span className={styles.stats} data-tool-diff-stats="">
      {counts.added > 0 && <span className={styles.added}>+{formatNumber(counts.added)}</span>}
      {counts.removed > 0 && <span className={styles.removed}>-{formatNumber(counts.removed)}</span>}
    </span>
  )
})

/**
 * Here asking is null for an item that is no longer live, so a stale request can't hide how the
 * call ended.
 */
interface EndingProps extends Pick<ToolRowProps, 'asking' | 'decision'> {
  item: EngineItem
  running: boolean
}

/** How the call stands, who allowed it, and how long it took. Only this is drawn again as the clock goes on. */
function Ending({ item, asking, decision, running }: EndingProps): ReactNode {
  // The clock is asked to go only for a running call; others take their end from the item.
  const now = useLiveClock(running)
  // A missing time parses to NaN, and NaN >= 1000 is false, so such a call shows no duration. The
  // same test drops anything under a second: 999 ms shows nothing, 1000 ms is formatted.
  const elapsed = (running ? now : Date.parse(item.ended_at ?? '')) - Date.parse(item.started_at ?? '')
  // What never ran took only the person's time, and how long the others take nobody knows yet.
  const duration = elapsed >= 1000 && !isToolRefused(item) && !isLeftRunning(item) ? formatDuration(elapsed) : null
  // A pending request comes before the call's own state. Null means that there is nothing to tell,
  // as for a call that went well.
  const state = asking ?? toolStateWord(item)
  // Chooses between two forms of the same word. A failed call with code 2 gets the capsule; a
  // state without a code, or any request, gets the status line. The duration goes inside whichever
  // is drawn.
  const exitCode = asking ? null : failedExitCode(item)
  // Used only when no decision was handed in, so a call never carries two stamps. With a stamp and
  // no state word, the duration is left out.
  const isAllowed = itemApprovalState(item) === 'allowed'

  return (
    <>
      {running && <StatusLine state="running" word={translate('state.running')} markOnly size={12} />}
      {state && exitCode !== null && (
        <span className={styles.capsule} data-exit-capsule="true" data-tool-exit-capsule={exitCode}>
          <i className={styles.dot} />
          <span>
            {state.word}
            {duration && <time> · {duration}</time>}
          </span>
        </span>
      )}
      {state && exitCode === null && <StatusLine {...state} detail={duration} size={12} />}
      {decision && (
        <span className={styles.stamp} data-approval={decision.id} data-state={decision.state}>
          {decision.status ?? decision.heading}
        </span>
      )}
      {!decision && isAllowed && (
        <span className={styles.stamp} data-approval-stamp="allowed">
          {translate('tool.allowed')}
        </span>
      )}
      {!state && !decision && !isAllowed && duration && <time>{duration}</time>}
    </>
  )
}
