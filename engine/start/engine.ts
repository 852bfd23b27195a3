import { join } from 'node:path'
import { systemClock } from '#core/clock.ts'
import { createBox } from '#engine/account/box.ts'
import { accountRoutes } from '#engine/account/routes.ts'
import { createLocalAgent } from '#engine/agent/agent.ts'
import { createKeeper } from '#engine/changes/keeper.ts'
import { createBrowserTools } from '#engine/connectors/browserTools.ts'
import { createDesktopBrowser } from '#engine/connectors/desktopBrowser.ts'
import { limitsIn } from '#engine/models/mind/limits.ts'
import { createMind } from '#engine/models/mind/mind.ts'
import { createPrograms } from '#engine/models/programs/programs.ts'
import { createSettings } from '#engine/settings/settings.ts'
import { terminalRoutes } from '#engine/terminals/routes.ts'
import { createToolbox } from '#engine/tools/toolbox.ts'
import { gitRoutes } from '#engine/workspace/gitRoutes.ts'
import { workspaceRoutes } from '#engine/workspace/routes.ts'
import { createRuleFile } from '#engine/workspace/ruleFile.ts'
import { worktreeRoutes } from '#engine/workspace/worktreesRoutes.ts'
import { createWorkspaces } from '#engine/workspace/workspaces.ts'
import { runEngine } from './run.ts'

await runEngine(({ keys, runtime, workspace, log }) => {
  const settings = createSettings(join(runtime, 'settings'))
  const allowsCommands = () => settings.value('allow_shell') === 'true'
  const workspaces = createWorkspaces({ environment: process.env, keys, runtime, allowsCommands })
  workspaces.files.clear().catch((error) => log(`Drafts of dead Engines stay where they are: ${String(error)}`))
  // In a folder of its own: nothing but the store itself may touch the store's files.
  const account = join(runtime, 'account')
  const box = createBox({
    run: workspaces.run,
    clock: systemClock,
    folder: account,
    asFile: keys.RIDAVUZ_SECRET_BACKEND === 'file',
  })
  const browser = createDesktopBrowser({ folder: workspace, publicKey: keys.RIDAVUZ_BROWSER_OWNER_PUBLIC_KEY })
  const served = createBrowserTools(browser)
  return {
    guide: createLocalAgent({ workspaces, clock: systemClock }),
    model: ({ catalog }) =>
      createMind({
        ...{ catalog, clock: systemClock, toolbox: createToolbox({ workspaces, clock: systemClock, served }) },
        roomLimit: () =>
          settings.value('auto_compact') === 'true'
            ? Number(settings.value('auto_compact_threshold_percent')) / 100
            : null,
        limits: limitsIn(process.env),
      }),
    programs: ({ file }) => createPrograms({ workspaces, file, clock: systemClock }),
    keeper: ({ store }) => createKeeper({ store, clock: systemClock, workspaces, log }),
    box,
    jobs: { run: workspaces.run, isTrusted: workspaces.isTrusted, stopCommand: workspaces.commands.stop },
    sandbox: workspaces.run.sandbox,
    abilities: [
      'thread_scoped_reads',
      'thread_scoped_file_writes',
      'thread_scoped_git_writes',
      'thread_patch_undo_turn_id',
      'thread_scoped_terminals',
      'worktrees',
      'job_operations',
    ],
    async lookAtFolder(folder) {
      const status = await workspaces.git.status(folder)
      if (status.kind !== 'known') return { dirty: false }
      return { ...(status.branch ? { branch: status.branch } : {}), dirty: status.files.length > 0 }
    },
    threadGone: workspaces.terminals.forget,
    showRules: createRuleFile(workspaces),
    routes: ({ threadFolder, threadPosture, occupant, folderGone }) => [
      ...workspaceRoutes({ workspaces, folder: workspace, threadFolder }),
      ...gitRoutes({ workspaces, folder: workspace, threadFolder }),
      ...worktreeRoutes({ workspaces, folder: workspace, threadFolder, occupant, folderGone }),
      ...terminalRoutes({ workspaces, folder: workspace, threadFolder, threadPosture }),
      ...browser.routes,
      ...accountRoutes({ environment: process.env, folder: account, box, log }),
    ],
  }
})
