import { systemClock } from '#core/clock.ts'
import { accountRoutes } from '#engine/account/routes.ts'
import { createLocalAgent } from '#engine/agent/agent.ts'
import { workspaceRoutes } from '#engine/workspace/routes.ts'
import { createRuleFile } from '#engine/workspace/ruleFile.ts'
import { createWorkspaces } from '#engine/workspace/workspaces.ts'
import { runEngine } from './run.ts'

await runEngine(({ keys, runtime, workspace, log }) => {
  const workspaces = createWorkspaces({ environment: process.env, keys, runtime })
  workspaces.files.clear().catch((error) => log(`Drafts of dead Engines stay where they are: ${String(error)}`))
  return {
    provider: createLocalAgent({ workspaces, clock: systemClock }),
    sandbox: workspaces.run.sandbox,
    abilities: ['thread_scoped_reads'],
    async lookAtFolder(folder) {
      const status = await workspaces.git.status(folder)
      if (status.kind !== 'known') return { dirty: false }
      return { ...(status.branch ? { branch: status.branch } : {}), dirty: status.files.length > 0 }
    },
    showRules: createRuleFile(workspaces),
    routes: ({ threadFolder }) => [
      ...workspaceRoutes({ workspaces, folder: workspace, threadFolder }),
      ...accountRoutes({ environment: process.env, keys, runtime, run: workspaces.run, log }),
    ],
  }
})
