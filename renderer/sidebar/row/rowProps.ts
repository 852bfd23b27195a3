/** What a row is given: plain values, so that it is drawn again only when it has something else to show. */
import { externalAgentModelName } from '#renderer/foundation/engine/agentOptions.ts'
import { useAppearance } from '#renderer/foundation/kept/appearance.ts'
import { useApp, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { useCloudFailureNotices } from '#renderer/foundation/state/conversations/cloudFailure.ts'
import { folderLabel, shortPath } from '#renderer/foundation/state/list/folders.ts'
import { duplicateKeys } from '#renderer/foundation/state/list/groups.ts'
import { prettyModelName } from '#renderer/foundation/state/list/modelNames.ts'
import { pullRequestForBranch, type WorkerRepository } from '#renderer/foundation/state/workers/pullRequests.ts'
import { useCenterCovered } from '#renderer/shell/stores/center.ts'
import type { RowMarks } from '#renderer/sidebar/actions/marks.ts'
import { isFolderSection } from '#renderer/sidebar/list/grouping.ts'
import type { Session } from '#renderer/sidebar/list/session.ts'
import type { DragOrder, DropPosition } from '#renderer/sidebar/list/useDragOrder.ts'
import type { ListView } from '#renderer/sidebar/list/useListView.ts'
import type { RowFocus } from '#renderer/sidebar/list/useRowFocus.ts'
import { usePullRequestRepositories } from '#renderer/sidebar/slots.ts'
import type { RowLooks } from './rowView.tsx'

/**
 * `useRowProps` builds all of this except `arrived`, `focus`, `order` and `dropPosition`, which
 * whoever draws the row has to add.
 */
export interface SessionRowProps extends RowLooks {
  id: string
  /** An agent from outside does the work. */
  agent: boolean
  busy: boolean
  current: boolean
  editing: boolean
  confirming: boolean
  /** Missing where the row can't be hidden. */
  hiddenFromSidebar: boolean | undefined
  hasFailureNotice: boolean
  depth: number
  exiting: boolean
  arrived?: boolean
  focus?: RowFocus
  /** Given while the row can be moved. */
  order?: DragOrder
  dropPosition?: DropPosition
}

/**
 * The same for all rows of one drawing, and so worked out once in `useRowProps` and not for each
 * row.
 */
interface Places {
  scratchFolder: string | null
  /** Names that several folders have. */
  ambiguous: ReadonlySet<string>
}

/**
 * Says where a conversation belongs, or `null` where that would tell nothing new. One that isn't
 * local passes its shared place on unchanged, whatever section it stands in.
 */
export function rowPlaceLabel(
  { local, folder, sharedPlace }: Pick<Session, 'local' | 'folder' | 'sharedPlace'>,
  sectionKey: string,
  { scratchFolder, ambiguous }: Places,
): string | null {
  if (!local) return sharedPlace
  // The heading of a folder's section has said it.
  if (!folder || folder === scratchFolder || isFolderSection(sectionKey)) return null
  // If two listed folders are both labelled `app`, that label is in `ambiguous` and their rows
  // show the short path instead. A label that isn't in the set stays as it is.
  const label = folderLabel(folder, scratchFolder)
  return ambiguous.has(label) ? shortPath(folder) : label
}

/**
 * Finds the repository whose root or one of whose worktrees is exactly the session's workspace,
 * then asks it for the branch's pull request. A folder further down inside a worktree doesn't
 * match. Only an open pull request gives a number; any other result gives `null`.
 */
function pullNumber({ summary, branch }: Session, repositories: readonly WorkerRepository[]): number | null {
  const isThere = ({ root, worktrees }: WorkerRepository) =>
    root === summary?.workspace || worktrees.some(({ path }) => path === summary?.workspace)
  const found = pullRequestForBranch(repositories.find(isThere), branch)
  return found.kind === 'open' ? found.pull.number : null
}

/**
 * For an agent from outside the model is taken from the seat, for all others from the summary,
 * which may be missing.
 */
const modelOf = ({ seat, summary }: Session) =>
  prettyModelName(seat.kind === 'acp' ? externalAgentModelName(seat.id, seat.model) : summary?.model)

/**
 * Reads all stores once and returns a plain function that turns a session into props. That
 * function calls no hooks, so it may run in a loop or for a changing number of rows. Keep it so:
 * whatever needs a hook belongs above the `return`.
 */
export function useRowProps({ listed, hidden, depths, now, preferences }: ListView, marks: RowMarks) {
  const registry = useRegistry()
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const scratchFolder = useHost(({ state }) => state.scratchFolder ?? null)
  const activeId = useApp(({ activeId }) => activeId)
  const inView = useApp(({ inView }) => inView)
  // Then what covers it is the current page, and the conversation waits below.
  const isCovered = useCenterCovered()
  const notices = useCloudFailureNotices(person)
  const repositories = usePullRequestRepositories()
  const { sessionDensity } = useAppearance()
  // The empty array drops a session from the result. Left out are shared conversations, those
  // without a folder and those in the scratch folder, so none of these can make a label ambiguous.
  const folders = listed.flatMap(({ local, folder }) => (local && folder && folder !== scratchFolder ? folder : []))
  const places = { scratchFolder, ambiguous: duplicateKeys(folders, (folder) => folderLabel(folder, scratchFolder)) }

  return function buildSessionRowProps(session: Session, sectionKey: string): SessionRowProps {
    const { id, title, local, archived, busy, failed, state, seat, branch, updatedAt } = session
    // An archived session counts as having no listed conversation. So the fields read from `row`
    // below fall back to false or zero, and it can neither be hidden nor show a failure notice.
    const row = archived ? undefined : session.conversation
    // Only a shared conversation without an outside agent can be hidden, and only when the
    // registry holds it under the person who is signed in now. The check for `null` comes first,
    // so that nobody being signed in is never taken for a match.
    const mayHide = row && !local && !row.agent && person !== null && registry.get(id)?.me === person
    // A session in `marks.marking` shows nothing unread at once, whatever its listing still says.
    // `hiddenFromSidebar` has three values: `undefined` where hiding isn't possible, otherwise
    // whether it is hidden now. `saidAbove` compares keys: a session in state `running` has it set
    // in the section `status:running` and in no other.
    return {
      ...{ id, title, local, archived, busy, failed, state, seat, branch, updatedAt, now },
      agent: row?.agent ?? false,
      current: id === activeId && !isCovered,
      editing: id === marks.editing,
      confirming: id === marks.confirming,
      exiting: marks.exiting.has(id),
      depth: depths.get(id) ?? 0,
      unread: marks.marking.has(id) ? 0 : (row?.unread ?? 0),
      cutShort: session.summary?.status === 'interrupted',
      inView: id === inView,
      unreachable: row?.unreachable ?? false,
      hiddenFromSidebar: mayHide ? hidden.includes(session) : undefined,
      acknowledged: row ? notices.acknowledged(row) : false,
      hasFailureNotice: row ? notices.pending(row) : false,
      dated: !archived,
      saidAbove: sectionKey === `status:${state?.state}`,
      display: preferences.view.display,
      density: sessionDensity,
      modelLabel: modelOf(session),
      prNumber: pullNumber(session, repositories),
      place: rowPlaceLabel(session, sectionKey, places),
    }
  }
}
