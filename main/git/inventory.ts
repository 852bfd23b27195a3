/** Lists what a repository has, and keeps that in step with its remotes. */
import type { FetchOutcome, PruneOutcome, WorktreeInventory } from '#core/records/worktrees.ts'
import { isRepository } from '#core/records/environments.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { AskGit } from './askGit.ts'
import { messageOf } from './messages.ts'
import { isFolder, type Repositories, type RepositoryLayout } from './repository.ts'

export interface InventoryNeeds {
  askGit: AskGit
  repositories: Repositories
}

/** Where heads of pull requests are kept: no branches of the remote, though they lie among them. */
export const pullRequestRef = (remote: string, number: number) => `refs/remotes/${remote}/vl-pr-${number}`

/** Null for a folder, and for whatever else no code host has. */
export function hostedName(address: string): string | null {
  const [, path] = /^(?:(?:https?|ssh|git):\/\/[^/]+\/|[^/:]{2,}:(?!\/\/))(.+)$/.exec(address.trim()) ?? []
  const name = path
    ?.replace(/\/$/, '')
    .replace(/\.git$/, '')
    .split('/')
    .slice(-2)
    .join('/')
  return name && isRepository(name) ? name : null
}

export function createInventory({ askGit, repositories }: InventoryNeeds) {
  const { resolveRepository, listRemotes } = repositories

  async function readWorktreeInventory(
    window: WindowContext,
    repository: string | null,
  ): Promise<WorktreeInventory | null> {
    const found = await resolveRepository(window, repository)
    if (!found) return null
    const [refs, remotes] = await Promise.all([
      askGit.plain(found.main, ['for-each-ref', '--format=%(refname)', 'refs/heads', 'refs/remotes']),
      listRemotes(found.main),
    ])
    if (!refs.ok) return null
    const inventory: WorktreeInventory = {
      repository: found.main,
      worktrees: found.worktrees.map((one) => ({ ...one, prunable: isGone(one) })),
      local: [],
      remote: [],
    }
    for (const ref of refs.stdout.split('\n')) {
      const [, kind, name = ''] = /^refs\/(heads|remotes)\/(.+)$/.exec(ref.trim()) ?? []
      if (kind === 'heads') inventory.local.push(name)
      const remote = kind === 'remotes' && remotes.find((one) => name.startsWith(`${one}/`))
      const branch = remote ? name.slice(remote.length + 1) : ''
      if (remote && branch && branch !== 'HEAD' && !/^vl-pr-\d+$/.test(branch)) {
        inventory.remote.push({ remote, name: branch })
      }
    }
    return inventory
  }

  /** What the code host calls the repository that the window's own comes from. */
  async function readHostedName(window: WindowContext): Promise<string | null> {
    const found = await resolveRepository(window, null)
    const remotes = found ? await listRemotes(found.main) : []
    const origin = remotes.find((name) => name === 'origin') ?? remotes[0]
    return found && origin ? hostedName((await askGit.plain(found.main, ['remote', 'get-url', origin])).stdout) : null
  }

  async function fetchRepository(window: WindowContext, repository: string | null): Promise<FetchOutcome> {
    const found = await resolveRepository(window, repository)
    if (!found) return { ok: false, message: '' }
    const fetched = await askGit.inCheckout(found.main, ({ send }) =>
      send(['fetch', '--all', '--prune', '--no-tags'], 120_000),
    )
    if (!fetched.ok) return { ok: false, message: messageOf(fetched) }
    const inventory = await readWorktreeInventory(window, repository)
    return inventory ? { ok: true, inventory } : { ok: false, message: '' }
  }

  /** Has git forget worktrees whose folder is gone. */
  async function pruneWorktrees(window: WindowContext, repository: string | null): Promise<PruneOutcome> {
    const before = await resolveRepository(window, repository)
    if (!before) return { ok: false, message: '' }
    const pruned = await askGit.plain(before.main, ['worktree', 'prune'], 30_000)
    if (!pruned.ok) return { ok: false, message: messageOf(pruned) }
    const after = await resolveRepository(window, repository)
    return { ok: true, pruned: Math.max(0, countGone(before) - countGone(after)) }
  }

  return { readWorktreeInventory, readHostedName, fetchRepository, pruneWorktrees }
}

const isGone = ({ prunable, path }: RepositoryLayout['worktrees'][number]) => prunable || !isFolder(path)

const countGone = (repository: RepositoryLayout | null) => repository?.worktrees.filter(isGone).length ?? 0
