/** Where a conversation's work is finished, and how a step of that has ended. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { EngineWorktree, GitStatus } from '#core/engine/git.ts'
import { redactSecrets } from '#core/secrets/redact.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { EngineFailure } from '#renderer/foundation/workspace/engineCall.ts'
import type { GitScope } from '#renderer/foundation/workspace/git.ts'

export interface Site {
  api: HostApi
  threadId: string
  /** Where the Engine keeps what pages have started; null when it keeps nothing. */
  storeId: string | null
  scope: GitScope
  tree: EngineWorktree
  /** The folder of the repository's first checkout, and the branch that it shows. */
  repository: string
  parentBranch: string | null
  /** Also while git rebases it. Without one, the commit that is checked out: what needs a branch isn't offered there. */
  branch: string
  /** As the person has seen it. */
  status: GitStatus
  /** Whoever asked is still there. */
  isHere(): boolean
}

export interface Conflict {
  branch: string
  parentBranch: string | null
  detail: string
}

export interface IntegrateOutcome {
  tone: 'done' | 'problem'
  /** Empty when there is nothing to say. */
  text: string
  /** What a program has said about it. */
  detail: string | null
  conflict?: Conflict
}

const longest = 2000

/** The end of what a program has said, as a person may see it. */
export const saidBy = (...texts: (string | null | undefined)[]): string | null =>
  redactSecrets(texts.filter(Boolean).join('\n').trim()).slice(-longest) || null

export const done = (text: string, detail: string | null = null): IntegrateOutcome => ({ tone: 'done', text, detail })

export const problem = (text: string, detail: string | null = null): IntegrateOutcome => ({
  tone: 'problem',
  text,
  detail,
})

/** Something else is under way in the folder, or nobody can say that it isn't. */
export const inTheWay = (): IntegrateOutcome => problem(translate('integrate.recovery_required'))

export function integrateErrorText({ status, code, message }: EngineFailure): string {
  if (code === 'git_state_changed' || code === 'workspace_changed') return translate('integrate.changed')
  // The host doesn't wait for a hook that runs all tests, but git does.
  if (status === 0 || (status >= 500 && !message)) return translate('integrate.uncertain')
  return saidBy(message) ?? translate('integrate.failed')
}
