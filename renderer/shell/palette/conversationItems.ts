/** The conversations in the palette: those of the window, and those that the Engine has found. */
import { worktreeRepoRoot } from '#core/records/worktrees.ts'
import { externalAgentModelName } from '#renderer/foundation/engine/agentOptions.ts'
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { folderLabel, worktreeBranchLabel } from '#renderer/foundation/state/list/folders.ts'
import { prettyModelName } from '#renderer/foundation/state/list/modelNames.ts'
import { threadExecutor } from '#renderer/foundation/state/summaries/executor.ts'
import { rowStateFromSummary } from '#renderer/foundation/state/summaries/rowState.ts'
import type { SummaryIndex, ThreadSummary } from '#renderer/foundation/state/summaries/summaries.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ConversationItem } from './items.ts'
import { paletteScore, rank } from './score.ts'

export interface Surroundings {
  rows: readonly RosterRow[]
  summaries: SummaryIndex
  /** The window's folder, and the one that stands for none. */
  folder: string | null
  scratchFolder: string | null
  activeId: string | null
  /** Not to be listed: the Vuzez's own, and what is being deleted. */
  isWithheld(id: string): boolean
}

type Place = Pick<Surroundings, 'folder' | 'scratchFolder'>

/**
 * Without a summary, or without a workspace in it, the window's folder stands in. The scratch
 * folder gives no place at all, and neither does an empty label. Only an 'acp' seat has a model to
 * show.
 */
function whereabouts(summary: ThreadSummary | undefined, { folder, scratchFolder }: Place) {
  const seat = threadExecutor(summary)
  const root = worktreeRepoRoot(summary?.workspace ?? folder)
  return {
    seat,
    modelLabel: seat.kind === 'acp' ? prettyModelName(externalAgentModelName(seat.id, seat.model)) : null,
    place: root === scratchFolder ? null : folderLabel(root, scratchFolder) || null,
    branch: summary ? worktreeBranchLabel(summary) : null,
  }
}

/**
 * A group's row shows its project as the place and names no one who works on it, even if there is
 * a summary.
 */
const ofGroup = ({ project }: RosterRow) => ({ seat: null, modelLabel: null, place: project, branch: null })

/**
 * Title, group and the detail of the need come from the row; archive flag, seat and branch come
 * from the summary. Whether it needs the person is worked out from both.
 */
function listedItem(
  row: RosterRow,
  { summaries, ...place }: Pick<Surroundings, 'summaries'> & Place,
): ConversationItem {
  // May be missing: the item then counts as not archived and takes the window's folder as its
  // place.
  const summary = summaries.get(row.id)
  const state = rowStateFromSummary(row.row.state, row.ended?.failed ?? null, summary)
  return {
    ...{ kind: 'conversation', value: `c:${row.id}`, id: row.id, label: row.title, found: false },
    archived: summary?.archived ?? false,
    ...(row.group ? ofGroup(row) : whereabouts(summary, place)),
    needsYou: state === 'needs_you',
    needDetail: row.needs,
  }
}

/**
 * There is no row to ask, so title and need come from the summary alone. An archived conversation
 * doesn't count as waiting, whatever attention is pending, and what it waits for stays unknown.
 */
export const foundItem = (summary: ThreadSummary, place: Place): ConversationItem => ({
  ...{ kind: 'conversation', value: `c:${summary.id}`, id: summary.id, found: true },
  label: conversationTitle(null, summary),
  archived: summary.archived,
  ...whereabouts(summary, place),
  needsYou: !summary.archived && summary.pendingAttention > 0,
  needDetail: null,
})

/**
 * Keeps the order of the rows; `rank` and the sort in `needsYouItems` preserve it among equals.
 */
export const listedItems = (around: Surroundings): ConversationItem[] =>
  around.rows.map((row) => listedItem(row, around))

/** Also those that the window doesn't list. The open one comes last: the person is there already. */
export function needsYouItems(listed: readonly ConversationItem[], around: Surroundings): ConversationItem[] {
  // A conversation that is both listed and in the summaries is taken once, as the listed item,
  // which knows the detail of its need.
  const isListed = new Set(listed.map(({ id }) => id))
  const others = [...around.summaries.values()]
    .filter(({ id }) => !isListed.has(id) && !around.isWithheld(id))
    .map((summary) => foundItem(summary, around))
  // The `needs:` prefix gives the item another `value` than its `c:` twin, so both can be in the
  // palette at once. The sort compares 0 with 1: the open conversation moves to the end, and the
  // others keep their order.
  return [...listed, ...others]
    .filter(({ needsYou }) => needsYou)
    .map((item) => ({ ...item, value: `needs:${item.id}` }))
    .sort((a, b) => Number(a.id === around.activeId) - Number(b.id === around.activeId))
}

/** Who works on it, and where. */
export function metaOf({ seat, modelLabel, place, branch }: ConversationItem): (string | null)[] {
  // Nulls stay in the list; whoever joins or shows it has to leave them out, as `metaText` does.
  return [seat?.kind === 'acp' ? seat.name : null, modelLabel, place, branch]
}

/**
 * Scored as `english`, so a word found in the branch or place counts less than one in the title:
 * 2.5 or 2 instead of 4 or 3.
 */
const metaText = (item: ConversationItem) => metaOf(item).filter(Boolean).join(' ')

/** What the Engine has found stays, whatever it has found it by. */
export const rankConversations = (items: readonly ConversationItem[], query: string): ConversationItem[] =>
  rank(
    items,
    (item) => paletteScore(query, { label: item.label, english: metaText(item) }) ?? (item.found ? 0 : null),
  ).map(({ item }) => item)

/**
 * Matched by their beginnings, in English whatever the window's language: 'appr' finds each
 * waiting conversation.
 */
const needTerms = ['needs', 'you', 'approval', 'approve', 'waiting', 'answer']

/**
 * Keeps the scores, unlike `rankConversations`, and drops what doesn't match even if it was found
 * by the Engine.
 */
export const rankNeeds = (items: readonly ConversationItem[], query: string) =>
  rank(items, (item) => {
    const english = [metaText(item), item.needDetail, translate('state.needs_you')].filter(Boolean).join(' ')
    return paletteScore(query, { label: item.label, english, terms: needTerms })
  })
