/*
 * Finds the branches that a new workspace can start from, and which of them to preselect. The
 * host's own inventory is asked first, the Engine's git status second, and an empty result stands
 * for neither.
 */
import { useEffect, useState } from 'react'
import type { WorktreeInventory } from '#core/records/worktrees.ts'
import { readGitStatus, resolveGitScope } from '#renderer/foundation/workspace/git.ts'
import type { WorkspaceNeeds } from './needs.ts'

export interface BaseBranches {
  options: readonly string[]
  /** Where the repository stands. */
  usual: string
}

const none: BaseBranches = { options: [], usual: '' }

export function basesOf({ worktrees, local, remote }: WorktreeInventory): BaseBranches {
  const main = worktrees.find((tree) => tree.main)?.branch
  const others = [...local, ...remote.map(({ remote, name }) => `${remote}/${name}`)]
  // The main checkout's branch leads and the Set drops its repetition: main, then local dev and
  // main, then origin/main give main, dev, origin/main.
  const options = [...new Set([...(main ? [main] : []), ...others])]
  return { options, usual: main ?? options[0] ?? '' }
}

/** Not every host can look at the repository; the Engine knows the branches of this computer. */
export async function readBaseBranches({ api, state }: WorkspaceNeeds): Promise<BaseBranches> {
  const inventory = await api.worktrees?.inspect(null).catch(() => null)
  if (inventory) return basesOf(inventory)
  const folder = state().workspace
  if (!folder) return none
  const told = await readGitStatus(api, await resolveGitScope(api, null, folder))
  if (!told.ok || !told.value.git_repo) return none
  const { branches, branch } = told.value
  return { options: branches, usual: branch && branches.includes(branch) ? branch : (branches[0] ?? '') }
}

export function useBaseBranches(needs: WorkspaceNeeds): BaseBranches {
  const [bases, setBases] = useState(none)
  useEffect(() => {
    // The caller has to keep the needs object stable: a new one on every render would start a new
    // read each time.
    void readBaseBranches(needs).then((read) => needs.isAlive() && setBases(read))
  }, [needs])
  return bases
}
