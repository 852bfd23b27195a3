/** A worktree that was removed is made anew when its conversation goes on. Whoever works there hears what it lacks. */
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { createWorktrees, Made, Refused } from '#engine/workspace/worktrees.ts'
import type { MoreTools } from './tool.ts'

/** What a repository wants done in its new worktrees. */
const recipes = ['worktrees.toml', 'scripts.json'].map((name) => `.ridavuz/${name}`)

export function createRenewal({ restore }: Pick<ReturnType<typeof createWorktrees>, 'restore'>) {
  const renewed = new Map<string, Made>()

  const tools: MoreTools = {
    toolsFor: async () => [],
    async before({ workspace }) {
      const made = renewed.get(workspace ?? '')
      if (!made) return []
      renewed.delete(made.path)
      const there = await Promise.all(recipes.map((name) => stat(join(made.path, name)).catch(() => null)))
      const recipe = recipes.find((_, at) => there[at])
      const how = recipe
        ? ` ${recipe} says how it is set up: do that first, as far as you need it. RIDAVUZ_WORKSPACE_PATH stands there for ${made.path}, RIDAVUZ_ROOT_PATH for ${made.repository}, and RIDAVUZ_WORKSPACE_NAME for ${made.branch}.`
        : ''
      return [
        `[Your folder was removed, and has just been made anew from its branch. It lacks what git doesn’t keep, such as installed packages.${how}]`,
      ]
    },
  }

  return {
    tools,
    async restore(folder: string, branch?: string): Promise<Made | Refused | null> {
      const made = await restore(folder, branch)
      if (made && 'path' in made) renewed.set(made.path, made)
      return made
    },
  }
}
