/** Makes worktrees with a conversation in each: all of them, or none. */
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { cachedAgentModels, cachedThoughtLevels } from '#renderer/foundation/engine/agentOptions.ts'
import { isOkStatus } from '#renderer/foundation/failure/failure.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { deleteThread, patchThread } from '#renderer/foundation/threadActions/changes.ts'
import { agentBranchName } from '#renderer/foundation/workspace/branches.ts'
import { createWorktree, removeWorktree, supportsWorktrees } from '#renderer/foundation/workspace/worktrees.ts'
import type { WorkspaceNeeds } from './needs.ts'
import { offerSetup } from './setup.ts'
import type { Workspace, WorkspaceStep } from './steps.ts'

export interface WantedAgent {
  /** Null for the Engine itself. */
  id: string | null
  /** Null: as it likes. */
  model: string | null
  level: string | null
}

export interface Wanted {
  branch: string
  base: string
  agents: readonly WantedAgent[]
  /** Whom the composer would give the next conversation. */
  usual: WantedAgent
}

/** Of that model, where the agent has told; else those of the model that it uses by itself. */
export function thoughtLevelChoicesFor(agent: string, model: string | null) {
  const isUsual = !model || model === cachedAgentModels(agent)?.current
  // The agent's own levels stand in only when no model is named or the named one is its current
  // one. For another model the answer is null, since those levels may not apply to it.
  return cachedThoughtLevels(agent, model) ?? (isUsual ? cachedThoughtLevels(agent) : null)
}

/** Undefined: as the composer would begin it. */
function executorOf({ id, model, level }: WantedAgent, usual: WantedAgent) {
  // This comparison must come before the null check: the Engine as the usual choice gives
  // undefined, the Engine chosen against another usual one gives null. createWorkspaces leaves the
  // key out for undefined but passes null on.
  if (id === usual.id && model === usual.model && level === usual.level) return undefined
  if (id === null) return null
  const chosen = model ?? cachedAgentModels(id)?.current
  // A level that the chosen model doesn't offer is left out of the request. The same goes for the
  // model when neither the person nor the cache names one.
  const isOffered = thoughtLevelChoicesFor(id, chosen ?? null)?.choices.some(({ value }) => value === level)
  return {
    executor: {
      ...{ kind: 'acp', agent_id: id },
      ...(isOffered && { thought_level: level }),
      ...(chosen && { config: { model: chosen } }),
    },
  }
}

/**
 * The threadId is missing as long as the worktree exists without its conversation; rollback then
 * removes just the folder.
 */
interface Made {
  path: string
  threadId?: string
}

/** The latest first. Answers the folders that are still there. */
export async function rollbackWorkspaceCreation(api: EngineHost, made: readonly Made[]): Promise<string[]> {
  const left: string[] = []
  for (const { path, threadId } of made.toReversed()) {
    const removal = await removeWorktree(api, path, threadId)
    // A folder that can't be removed is noted and the loop goes on, so one failure doesn't keep
    // the others from being undone.
    if (!removal.ok) left.push(path)
    if (!threadId) continue
    const status = await deleteThread(api, threadId)
    // A null status counts as failure too. A conversation that can't be deleted is archived
    // instead.
    if (status === null || !isOkStatus(status)) await patchThread(api, threadId, { archived: true })
  }
  return left
}

/** Null when there is nothing more to do. */
export async function createWorkspaces(needs: WorkspaceNeeds, wanted: Wanted): Promise<WorkspaceStep | null> {
  const { api, app } = needs
  const made: Made[] = []

  // Undoes everything in `made` before it answers, so the message can name the folders that
  // stayed. The list is refreshed only if something had been made, and nobody waits for it.
  async function fail(message: string): Promise<WorkspaceStep> {
    const left = await rollbackWorkspaceCreation(api, made)
    if (made.length > 0) void app().refresh()
    const leftover = left.length > 0 ? ` ${translate('workspace.rollback_partial', { paths: left.join(', ') })}` : ''
    return { kind: 'failed', message: message + leftover }
  }

  try {
    if (!(await supportsWorktrees(api))) return await fail(translate('workspace.unsupported'))
    const workspaces: Workspace[] = []
    for (const agent of wanted.agents) {
      const branch = agentBranchName(wanted.branch, agent.id, wanted.agents.length)
      const tree = await createWorktree(api, branch, null, wanted.base)
      if (!tree.ok) {
        // A 404 gets its own words; otherwise the message that came back is used, and an empty one
        // gives way to the general text.
        const known = tree.status === 404 ? translate('workspace.not_repo') : tree.message
        return await fail(known || translate('workspace.failed'))
      }
      const { path } = tree.value
      const record: Made = { path }
      // Noted before the conversation is begun, so that a failure in createIn still takes this
      // worktree back. The same record gets its threadId further down.
      made.push(record)
      const executor = executorOf(agent, wanted.usual)
      // Only the first conversation is opened: `workspaces` grows at the end of each round, so its
      // length is 0 in the first and 1 in the second.
      const open = workspaces.length === 0
      const threadId = await app().createIn(path, { open, ...(executor !== undefined && { executor }) })
      if (!threadId) return await fail(translate('workspace.thread_failed', { path }))
      record.threadId = threadId
      workspaces.push({ threadId, path, repository: tree.value.repository, branch: tree.value.branch })
    }
    const [first, ...others] = workspaces
    // Awaited inside the try, so a rejection from offerSetup also ends in the catch and takes all
    // the worktrees back. Without agents there is no first one, and the answer is null.
    return first ? await offerSetup(needs, [first, ...others]) : null
  } catch (error) {
    console.warn('[ridavuz] a workspace could not be created', error)
    return fail(translate('workspace.failed'))
  }
}
