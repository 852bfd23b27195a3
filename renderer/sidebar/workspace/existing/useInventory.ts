/*
 * Keeps what is known of a repository's branches and worktrees in React state, and refreshes it by
 * a fetch or a prune. Both of these run through one wrapper, which marks what is running, clears
 * the earlier error and reports a new one. A failed reading becomes part of the inventory itself,
 * whereas a refused fetch or prune goes to `onError` and leaves the list as it was. A second hook
 * looks up how a single worktree stands, by its path.
 */
import { useEffect, useState } from 'react'
import type { WorktreeInventory, WorktreePreview } from '#core/records/worktrees.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { WorkspaceNeeds } from '#renderer/sidebar/workspace/needs.ts'

export type Inventory =
  { kind: 'loading' } | { kind: 'ready'; inventory: WorktreeInventory } | { kind: 'problem'; message: string }

async function read({ api }: WorkspaceNeeds): Promise<Inventory> {
  if (!api.worktrees) return { kind: 'problem', message: translate('workspace.unsupported') }
  try {
    const inventory = await api.worktrees.inspect(null)
    return inventory
      ? { kind: 'ready', inventory }
      : { kind: 'problem', message: translate('workspace.open.refused_not_repo') }
  } catch {
    return { kind: 'problem', message: translate('workspace.failed') }
  }
}

/** The branches and worktrees of the window's repository, and what can be done to the list. */
export function useInventory(needs: WorkspaceNeeds, onError: (message: string | null) => void) {
  const [inventory, setInventory] = useState<Inventory>({ kind: 'loading' })
  const [isAt, setAt] = useState<'fetch' | 'prune' | null>(null)

  useEffect(() => {
    // Runs again whenever `needs` is another object, so it has to stay the same between renders,
    // as `useWorkspaceNeeds` sees to with its memo.
    void read(needs).then((now) => needs.isAlive() && setInventory(now))
  }, [needs])

  /** `work` answers why it failed, or null. */
  async function during(what: 'fetch' | 'prune', work: () => Promise<string | null>) {
    setAt(what)
    onError(null)
    const problem = await work().catch(() => '')
    if (!needs.isAlive()) return
    setAt(null)
    // Work that threw has no text of its own and gets the general one. Null is success and reports
    // nothing.
    if (problem !== null) onError(problem || translate('workspace.failed'))
  }

  return {
    inventory,
    isAt,
    /** Asks the remotes what is new. */
    fetch: () =>
      during('fetch', async () => {
        const told = await needs.api.worktrees!.fetch(null)
        if (!told.ok) return told.message
        setInventory({ kind: 'ready', inventory: told.inventory })
        return null
      }),
    /** Has git forget the worktrees whose folders are gone. */
    prune: () =>
      during('prune', async () => {
        const told = await needs.api.worktrees!.prune(null)
        if (!told.ok) return told.message
        // A fetch brings the new list along in its answer; here it is read again.
        setInventory(await read(needs))
        return null
      }),
  }
}

/** How the worktree stands that would be opened. Null while nobody knows. */
export function usePreview({ api }: WorkspaceNeeds, path: string | null): WorktreePreview | 'loading' | null {
  const [preview, setPreview] = useState<{ path: string; value: WorktreePreview } | null>(null)
  useEffect(() => {
    if (path === null) return
    let isOver = false
    const take = (value: WorktreePreview) => {
      if (!isOver) setPreview({ path, value })
    }
    api.worktrees?.preview(path).then(take, () => take({ kind: 'unavailable' }))
    return () => {
      // An answer that comes after the path has changed or the component has gone is dropped.
      isOver = true
    }
  }, [api, path])
  if (path === null || !api.worktrees) return null
  // Right after a change of path the state still holds the former worktree's preview. Comparing
  // the paths shows `loading` in its stead.
  return preview?.path === path ? preview.value : 'loading'
}
