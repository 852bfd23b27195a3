/** Where a dialog about worktrees stands, from what the person fills in to the commands that make the worktree ready. */
import type { SetupSource } from '#renderer/foundation/workspace/setup/commands.ts'
import type { ManifestError } from '#renderer/foundation/workspace/setup/manifest.ts'

/** A worktree with the conversation that was begun in it. */
export interface Workspace {
  threadId: string
  path: string
  repository: string
  branch: string
}

export interface SetupOffer {
  commands: readonly string[]
  source: SetupSource
  /** They run in each. */
  workspaces: readonly Workspace[]
}

export type WorkspaceStep =
  | { kind: 'form' }
  | { kind: 'creating' }
  | { kind: 'failed'; message: string }
  | { kind: 'setup_confirm'; offer: SetupOffer }
  /** Nobody has said yet that these files can be trusted. */
  | { kind: 'setup_untrusted'; offer: SetupOffer }
  | { kind: 'setup_parse_error'; source: SetupSource; error: ManifestError }
  | { kind: 'setup' }
  | { kind: 'setup_refused'; message: string }
  | { kind: 'setup_failed'; log: string }
  | { kind: 'setup_unconfirmed'; jobId: string | null }

/** Something runs that can't be left. */
export const isUnderWay = ({ kind }: WorkspaceStep): boolean => kind === 'creating' || kind === 'setup'

export const refused = (message: string): WorkspaceStep => ({ kind: 'setup_refused', message })
