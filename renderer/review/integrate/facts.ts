/** What can be done where a conversation works, from all that is known of the place. */
import type { GitFileStatus } from '#core/engine/git.ts'
import type { JobOperation } from '#core/engine/jobs.ts'
import type { GhPullRequestView, PullRequestViewAnswer } from '#core/pullRequests/single.ts'
import { pathWithin } from '#renderer/foundation/page/paths.ts'
import type { EngineJob } from '#renderer/foundation/state/polled/resources.ts'
import { isTrackedWorktreeChange } from '#renderer/foundation/workspace/git.ts'
import { isInTheWay, isJobOperationActive } from '#renderer/foundation/workspace/jobs/active.ts'
import { jobsOfCheckout, lastingJobs } from '#renderer/review/integrateActions/folderJobs.ts'
import type { IntegratePanelData } from './data.ts'
import type { Marks } from './useMarks.ts'

// The work ---------------------------------------------------------------------------------------------------------------

export interface Work {
  branch: string | null
  /** Where the work is to go; null when nobody knows. */
  base: string | null
  /** There is a way to go: not in the repository's first checkout while that shows the base itself. */
  hasWay: boolean
  staged: readonly GitFileStatus[]
  /** A staged file that was changed again is in both. */
  unstaged: readonly GitFileStatus[]
  /** How many files are in no commit; null when git can't say. */
  dirtyCount: number | null
  ahead: number
  behind: number
  canPush: boolean
  /** None of its commits is missing in the branch that it is for. */
  isNothingNew: boolean
}

export function workOf({ status, tree, parentBranch, preview }: IntegratePanelData): Work {
  const branch = status.branch || null
  const base = (typeof status.default_branch === 'string' && status.default_branch) || parentBranch
  const isOnBase = base ? branch === base : branch === 'main' || branch === 'master'
  const follows = Boolean(status.upstream) && typeof status.ahead === 'number'
  const ahead = Math.max(0, (follows ? status.ahead : (preview?.ahead ?? status.ahead)) ?? 0)
  const isKnown = !status.status_unavailable
  return {
    ...{ branch, base, ahead },
    hasWay: !tree.main || (branch !== null && !isOnBase),
    staged: isKnown ? status.files.filter(({ staged }) => staged) : [],
    unstaged: isKnown ? status.files.filter((file) => !file.staged || isTrackedWorktreeChange(file)) : [],
    dirtyCount: isKnown ? status.files.length : (preview?.dirtyFiles ?? null),
    behind: Math.max(0, (follows ? status.behind : (preview?.behind ?? status.behind)) ?? 0),
    // A branch that was sent is compared with itself, which says nothing of where it is to go.
    isNothingNew:
      preview?.ahead === 0 && !status.remotes.some((remote) => preview.baseBranch === `${remote}/${branch}`),
    // What nobody has sent yet has nothing to be compared with.
    canPush: branch !== null && status.remotes.length > 0 && (follows ? ahead > 0 : preview ? ahead > 0 : true),
  }
}

// Its pull request -------------------------------------------------------------------------------------------------------

export interface Pull {
  found: GhPullRequestView | null
  isOpen: boolean
  isMerged: boolean
  /** There is none, and one can be opened. */
  canOpen: boolean
}

export function pullOf(lookup: PullRequestViewAnswer | null): Pull {
  const found = lookup?.kind === 'found' ? lookup.pr : null
  const [isOpen, isMerged] = [found?.state === 'OPEN', found?.state === 'MERGED']
  return { found, isOpen, isMerged, canOpen: lookup?.kind === 'none' || (found !== null && !isOpen && !isMerged) }
}

// What is in the way -----------------------------------------------------------------------------------------------------

export interface Place {
  threadId: string
  /** Null while nobody knows where the conversation works. */
  folder: string | null
  marks: Marks
  /** Null when nobody can say. */
  operations: readonly JobOperation[] | null
  /** Those in the folder, and with those around it. Null when nobody can say. */
  jobs: { inside: readonly EngineJob[] | null; around: readonly EngineJob[] | null }
}

export interface Traffic {
  /** What pages have started there, as far as it is worth telling. */
  related: readonly JobOperation[]
  /** Commands in the folder, and in those that hold it. */
  inside: readonly EngineJob[]
  around: readonly EngineJob[]
  areJobsKnown: boolean
  /** Nothing that changes the folder may begin. */
  isBlocked: boolean
  canRun: boolean
  canRemove: boolean
  /** Earlier work may not be over. */
  isLost: boolean
  /** The conversation's folder, whose script for putting it away has run; null when there is none. */
  leftFolder: string | null
}

const isLostArchive = ({ purpose, status, job_status, exit_code }: JobOperation) =>
  purpose === 'archive' && status === 'completed' && job_status === 'Completed' && exit_code === 0

export function trafficOf({ threadId, folder, marks, operations, jobs }: Place): Traffic {
  const isAbout = ({ workspace, cwd }: JobOperation) =>
    folder !== null && [workspace, cwd].some((path) => pathWithin(folder, path, true))
  // A folder that was put away is another conversation's matter. What only looks something up is nobody's.
  const related = (operations ?? []).filter(
    (one) => one.purpose !== 'command' && (one.thread_id === threadId || (isAbout(one) && !isLostArchive(one))),
  )
  const lasting = (all: readonly EngineJob[] | null) => lastingJobs(all ?? [], operations ?? [])
  const inside = folder === null ? [] : jobsOfCheckout(lasting(jobs.inside), folder)
  const around = lasting(jobs.around)

  const isMarked = marks.intent !== null || marks.isBeingPutAway
  const isTaken = (one: JobOperation) => folder !== null && isInTheWay(one, { threadId, workspace: folder })
  const areJobsKnown = jobs.inside !== null && jobs.around !== null
  const isFree = operations !== null && !isMarked
  const isUnknown = related.some((one) => one.status === 'unknown' && isTaken(one))
  return {
    ...{ related, inside, around, areJobsKnown },
    isBlocked: !isFree || isUnknown,
    canRun: isFree && areJobsKnown && inside.length === 0 && !related.some(isTaken),
    canRemove: isFree && areJobsKnown && around.length === 0 && !related.some(isJobOperationActive),
    leftFolder: related.find(isLostArchive)?.workspace ?? null,
    isLost: marks.isBeingPutAway || marks.claim !== null || marks.isStuck || isUnknown || related.some(isLostArchive),
  }
}
