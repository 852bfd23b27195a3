/** What the person has git do. One thing at a time, wherever in the review it is asked for. */
import { createStore } from 'zustand/vanilla'
import type { GitStatus } from '#core/engine/git.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { type EngineFailure, type EngineResult, failed } from '#renderer/foundation/workspace/engineCall.ts'
import type { GitScope } from '#renderer/foundation/workspace/git.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import type { ReviewGit } from '#renderer/review/changes/useReviewGitStatus.ts'
import { hookOf } from '#renderer/shell/stores/hook.ts'

/** Asked before changes are lost, or carried to another branch. `seen`: how it stood when the person was asked. */
export type GitQuestion =
  | { kind: 'discard'; path: string; staged: boolean; seen: GitStatus }
  | { kind: 'switch'; branch: string; count: number; seen: GitStatus }

interface GitWork {
  /** Where; null while nobody has looked at any folder. */
  scope: GitScope | null
  /** What is being done, with what it is about. */
  busy: string | null
  /** `doubt`: how it stood when nobody could tell how it ended. */
  said: { tone: 'done' | 'problem'; text: string; doubt?: string } | null
  question: GitQuestion | null
  /** The person is about to commit: each file shows whether it goes along. */
  committing: boolean
}

const idle: GitWork = { scope: null, busy: null, said: null, question: null, committing: false }

const Work = createStore<GitWork>(() => idle)
export const useGitWork = hookOf(Work)

export const changeGitWork = (change: Partial<Pick<GitWork, 'question' | 'committing' | 'said'>>): void =>
  Work.setState(change)
/** What was done in one folder is no news in another. */
export function enterGitWork(scope: GitScope | null): void {
  if (scope && scope !== Work.getState().scope) Work.setState({ ...idle, scope })
}

/** Nobody knows how it ended. The host doesn't wait for a hook that runs all tests, but git does. */
const isUncertain = ({ status, message }: EngineFailure) => status === 0 || (status >= 500 && !message)

export function gitProblemText(failure: EngineFailure): string {
  const { code, files, message } = failure
  if (code === 'git_named_push_unavailable') return translate('review.git.push_unavailable')
  if (code === 'unguarded' && files[0]) return translate('review.git.unguarded', { path: files[0] })
  if (code === 'unguarded') return translate('review.git.unguarded_tree')
  if (code === 'git_state_changed' || code === 'workspace_changed') return translate('review.git.changed')
  if (isUncertain(failure)) return translate('integrate.uncertain')
  return message ? translate('review.git.refused', { reason: message.trim() }) : translate('integrate.failed')
}

/** Another one when something has come of what was asked of git. */
export const gitStateOf = ({ head_oid, index_token, ahead, branch }: GitStatus): string =>
  JSON.stringify([head_oid, index_token, ahead, branch])

export interface GitActor {
  api: EngineHost
  /** As it is at that moment. */
  git(): ReviewGit
  /** Lets everybody in the window know. */
  refreshChanges(): Promise<void>
}

export type GitOperation = (api: EngineHost, scope: GitScope, status: GitStatus) => Promise<EngineResult<GitStatus>>

function saidOf(
  told: EngineResult<GitStatus>,
  before: GitStatus,
  done: (status: GitStatus) => string,
): GitWork['said'] {
  if (told.ok) return { tone: 'done', text: done(told.value) }
  const doubt = isUncertain(told) && { doubt: gitStateOf(before) }
  return { tone: 'problem', text: gitProblemText(told), ...doubt }
}

/** Answers whether it was done. `done` says so, from how it stands then. */
export async function runGitAction(
  { api, git, refreshChanges }: GitActor,
  busy: string,
  operation: GitOperation,
  done: (status: GitStatus) => string,
): Promise<boolean> {
  const { scope, status } = git()
  if (!scope || !status || Work.getState().busy) return false
  Work.setState({ busy, said: null })
  const told = await operation(api, scope, status).catch(() => failed(0, null))
  // The person may look at another folder by now.
  if (Work.getState().scope === scope && git().scope === scope) {
    if (told.ok) git().take(told.value)
    Work.setState({ busy: null, said: saidOf(told, status, done) })
  } else if (!told.ok) pageToasts.toaster.error(gitProblemText(told))
  void refreshChanges()
  return told.ok
}
