import { realpath } from 'node:fs/promises'
import { worktreeLines } from '#core/engine/git.ts'
import { redactSecrets } from '#core/secrets/redact.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route, text } from '#engine/http/route.ts'
import type { Occupant } from '#engine/jobs/folders.ts'
import { begunIn } from './gitState.ts'
import { createScope, type ScopeNeeds } from './scope.ts'
import { createWorktrees } from './worktrees.ts'
import { createWorktreeRemoval, type Loss } from './worktreesRemoval.ts'

export interface WorktreeRoutesNeeds extends ScopeNeeds {
  /** Who is at work in a folder, beside the conversation that gives it up. */
  occupant(folder: string, except: string | null): Occupant | null
  /** To be called once a folder is gone. */
  folderGone(folder: string): Promise<unknown>
}

const noRepository = () => problem(404, 'no_repository', 'This folder belongs to no repository.')

const busy: Record<Occupant, string> = {
  turn: 'An agent is at work in this folder.',
  job: 'A command is still running in this folder.',
  conversation: 'Another conversation works in this folder.',
}

export function worktreeRoutes(needs: WorktreeRoutesNeeds): Route[] {
  const within = createScope(needs)
  const { layoutOf, make } = createWorktrees(needs.workspaces)
  const { ignored, remove } = createWorktreeRemoval(needs.workspaces)

  /** One beside the first folder, by its path. */
  async function find(root: string, path: string | null) {
    const layout = await layoutOf(root)
    if (!layout) return noRepository()
    const real = path && (await realpath(path).catch(() => path))
    const found = layout.worktrees.find(({ path, main }) => !main && path === real)
    return found
      ? { main: layout.main, found }
      : problem(404, 'worktree_not_found', 'The repository has no such folder.')
  }

  return answers(worktreeLines, {
    'GET /v1/worktrees': within(async ({ root }) => {
      const layout = await layoutOf(root)
      if (!layout) return noRepository()
      const worktrees = layout.worktrees.map(async (one) => {
        const { rebasing } = one.branch === null && !one.prunable ? await begunIn(one.path) : {}
        return { ...one, ...(rebasing && { rebasing }) }
      })
      return ok({ repository: layout.main, worktrees: await Promise.all(worktrees) })
    }),

    'POST /v1/worktrees': within(async ({ root }, { body }) => {
      const [branch, base] = [text(body.branch)?.trim(), text(body.base)?.trim() || undefined]
      if (!branch) return problem(400, 'invalid_body', 'Which branch?')
      const layout = await layoutOf(root)
      if (!layout) return noRepository()
      const made = await make(root, layout, branch, base)
      return 'why' in made ? problem(409, made.why, shown(made.message)) : ok(made)
    }),

    'GET /v1/worktrees/ignored': within(async ({ root }, { query }) => {
      const one = await find(root, query.get('path'))
      return 'status' in one ? one : ok({ files: await ignored(one.main, one.found.path) })
    }),

    'POST /v1/worktrees/remove': within(async ({ root }, { body, query }) => {
      const one = await find(root, text(body.path) ?? null)
      if ('status' in one) return one
      const { main, found } = one
      const occupant = needs.occupant(found.path, query.get('thread_id'))
      if (occupant) return problem(409, 'worktree_busy', busy[occupant])
      const given = Array.isArray(body.ignored) ? body.ignored : []
      const left = await remove(main, found.path, found.branch, given)
      if (typeof left === 'string') return problem(409, 'worktree_failed', shown(left))
      if (left) return lossy(left)
      await needs.folderGone(found.path)
      return ok({ ok: true, path: found.path, branch: found.branch })
    }),
  })
}

/** Callers look for the files beside the error. */
const lossy = ({ why, message, files }: NonNullable<Loss>): Answer<never> => ({
  status: 409,
  body: { error: { code: `worktree_${why}`, message }, files } as never,
})

/** Git's words may hold an address with a password in it. */
const shown = (message: string) => redactSecrets(message).slice(-600)
