/** What git says of the place where a conversation works, and of the repository that it belongs to. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { EngineWorktree, GitStatus } from '#core/engine/git.ts'
import type { WorktreePreview } from '#core/records/worktrees.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'
import { readGitSummary } from '#renderer/foundation/workspace/gitSummary.ts'
import { readScriptsManifest, type ScriptsManifest } from '#renderer/foundation/workspace/setup/commands.ts'
import { listWorktrees, supportsWorktrees } from '#renderer/foundation/workspace/worktrees.ts'

export interface IntegratePanelData {
  status: GitStatus
  tree: EngineWorktree
  /** The folder of the repository's first checkout, and the branch that it shows. */
  repository: string
  parentBranch: string | null
  branches: readonly string[]
  /** Compares with the branch that this one is for. Null where the host can't. */
  preview: Extract<WorktreePreview, { kind: 'ready' }> | null
  scripts: ScriptsManifest | null
}

/** For an Engine that gives no mark of its own. */
const marksOf = ({ workspace, head_oid, branch, revision, upstream, ahead, behind, branches }: GitStatus) =>
  JSON.stringify([workspace, head_oid, branch, revision, upstream, ahead, behind, branches])

const isSame = (now: GitStatus, last: GitStatus) =>
  now.unchanged === true || (now.mark ? now.mark === last.mark : marksOf(now) === marksOf(last))

/**
 * Null when there is nothing to tell, or nobody can. `last`: what was read before. As long as git says the same of the
 * folder, the rest isn't asked for again.
 */
export async function readIntegrateData(
  api: HostApi,
  threadId: string,
  last: IntegratePanelData | null,
): Promise<IntegratePanelData | null> {
  const told = await readGitSummary(api, threadId, last?.status.mark)
  if (!told.ok || !told.value.git_repo) return null
  const status = told.value
  if (last && isSame(status, last.status)) return last

  if (!(await supportsWorktrees(api))) return null
  const [list, scripts] = await Promise.all([listWorktrees(api, threadId), readScriptsManifest(api, threadId)])
  const { worktrees = [], repository = '' } = list.ok ? list.value : {}
  const tree = worktrees.find(({ path }) => status.workspace && samePath(path, status.workspace))
  if (!tree) return null
  const [preview, inventory] = await Promise.all([
    tree.main ? null : api.worktrees?.preview(tree.path).catch(() => null),
    status.branches.length > 0 ? null : api.worktrees?.inspect(repository).catch(() => null),
  ])
  return {
    ...{ status, tree, repository, scripts },
    parentBranch: worktrees.find(({ main }) => main)?.branch ?? null,
    branches: status.branches.length > 0 ? status.branches : (inventory?.local ?? []),
    preview: preview?.kind === 'ready' ? preview : null,
  }
}
