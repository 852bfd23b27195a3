import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import { isOutsideAgent } from '#renderer/foundation/state/summaries/executor.ts'
import { rowStateOf, withSummaryRowState } from '#renderer/foundation/state/summaries/rowState.ts'
import type { ThreadSummary } from '#renderer/foundation/state/summaries/summaries.ts'
import { remembered } from '#renderer/foundation/thread/identity.ts'
import { formatDay } from './days.ts'
import type { RosterRow } from './types.ts'

/** A window follows only the newest conversations. Of the others it knows what the Engine's list says. */
export const rowOfUnfollowed = remembered(
  (summary: ThreadSummary): RosterRow => ({
    id: summary.id,
    title: conversationTitle(null, summary),
    group: false,
    dayLabel: formatDay(summary.updatedAt),
    updatedAt: summary.updatedAt,
    // How it ended is news until the person has read it.
    row: withSummaryRowState(rowStateOf('resting'), null, summary, summary.unread ? undefined : null),
    ended: null,
    needId: null,
    needs: null,
    unread: summary.unread ? 1 : 0,
    agent: isOutsideAgent(summary.executor),
    project: null,
    computerId: null,
  }),
)
