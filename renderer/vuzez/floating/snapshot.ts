/** What this window tells the small one on the desktop. */
import type { FloatingSnapshot } from '#core/records/floating.ts'
import type { SessionRoster } from '#renderer/foundation/state/conversations/types.ts'
import { isAnswerableApproval } from '#renderer/foundation/state/conversations/approvals.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { attentionRank, sortByAttention } from '#renderer/foundation/thread/attention.ts'
import type { ApprovalView, RowState } from '#renderer/foundation/thread/types.ts'
import { approvalSubject, isToldByDetails } from '#renderer/transcript/approvals/approvalTexts.ts'
import type { FloatingFile } from './messages.ts'

/**
 * Lists keep their first entries, so their order decides what stays. A subject is not shortened:
 * one above 400 is left out whole.
 */
const MOST = { rows: 8, folders: 12, files: 50, subject: 400 }

export interface Around {
  color: string | null
  folder: string | null
  folders: readonly string[]
  files: readonly FloatingFile[]
  /** The person can call the Vuzez. */
  calls: boolean
}

const cut = (text: string, length: number) => text.slice(0, length)

/**
 * Reads the state of the moment and subscribes to nothing, so a change needs a new call. Agents is
 * the larger of two counts, not their sum, and at most 99: 3 agents and 5 running jobs give 5.
 */
export function buildFloatingSnapshot(
  { vuzez, conversations }: Pick<AppState, 'vuzez' | 'conversations'>,
  registry: Pick<SessionRoster, 'view' | 'get'>,
  { color, folder, folders, files, calls }: Around,
): FloatingSnapshot {
  const { name, caption, label, mark, act, state, agents, runningJobs, unread, signal } = vuzez
  // An empty or null value passes through the && below as it is, so cut only meets text. Of the
  // spans the last 32 stay, not the first.
  const { kind, turn, spans, failed } = signal
  return {
    name: cut(name, 120) || 'Vuzez',
    caption: cut(caption, 400),
    label: cut(label, 600),
    ...{ mark, act, state, unread, color, calls },
    agents: Math.min(99, Math.max(agents, runningJobs)),
    kind: kind && cut(kind, 32),
    turn: turn && cut(turn, 256),
    spans: spans.slice(-32).map(({ kind, sinceMs }) => ({ kind: cut(kind, 32), sinceMs })),
    failed: failed && { id: cut(failed.id, 256), kind: cut(failed.kind, 32) },
    folder,
    // Part of a path would be another one.
    folders: folders.filter(({ length }) => length <= 4096).slice(0, MOST.folders),
    mentions: files.filter(({ path }) => path.length <= 512).slice(0, MOST.files),
    rows: rowsOf({ vuzez, conversations }, registry),
  }
}

function rowsOf(
  { vuzez, conversations }: Pick<AppState, 'vuzez' | 'conversations'>,
  registry: Pick<SessionRoster, 'view' | 'get'>,
): FloatingSnapshot['rows'] {
  // Should an id have two endings, the later one in the list wins.
  const endings = new Map(vuzez.endings.map(({ id, kind }) => [id, kind]))
  const shown = conversations.flatMap(({ id, title, row, needs }) => {
    const ending = endings.get(id)
    // Ranks up to that of 'stopping' count as at work, so moving a state across it in the ranking
    // changes which rows are shown.
    const isAtWork = attentionRank(row.state) <= attentionRank('stopping')
    if (!isAtWork && !ending) return []
    // Work that goes on wins over a recorded ending: a conversation that ended as 'ready' and runs
    // again shows its present row.
    const told: RowState = isAtWork || !ending ? row : endedRow(ending)
    // The need is dropped for other states, because below it would take the place of the word.
    return [{ id, title, ...told, needs: told.state === 'needs_you' ? needs : null }]
  })
  // Sorted before the cut: of ten rows, the two that fall away are the last by attention.
  return sortByAttention(shown, ({ state }) => state)
    .slice(0, MOST.rows)
    .map(({ id, title, state, mark, word, needs }) => ({
      id,
      title: cut(title, 200),
      state,
      mark,
      word: cut(needs ?? word, 80),
      ...(state === 'needs_you' && approvalOf(registry, id)),
    }))
}

const endedRow = (ending: 'ready' | 'blocked'): RowState =>
  ending === 'ready'
    ? { state: ending, mark: 'ready', word: translate('state.ready') }
    : { state: ending, mark: 'danger', word: translate('state.blocked') }

/** What can be allowed without opening the conversation. */
function approvalOf(registry: Pick<SessionRoster, 'view' | 'get'>, id: string) {
  const approval = registry.view(id)?.approvals.find(({ answerable }) => answerable)
  const state = registry.get(id)?.conv.store.getState()
  // An approval that takes more than a yes or no gets no approvalId, so its row can only be
  // opened. Spreading the null adds no fields to the row.
  if (!approval || !state || isAnswerableApproval(state, approval.id)) return null
  // Without a whole subject the approval is still offered, just without that text.
  const subject = wholeSubject(approval)
  return { approvalId: approval.id, ...(subject && { subject }) }
}

/** All that would be allowed, or null when it takes more than these words to tell. */
function wholeSubject(approval: ApprovalView): string | null {
  // A diff of nothing but blanks counts as none.
  if (approval.routine || approval.diff?.trim() || isToldByDetails(approval)) return null
  const subject = approvalSubject(approval)
  // Cutting a long command would hide its end from the person who allows it.
  return subject && subject.length <= MOST.subject ? subject : null
}
