import { join } from 'node:path'
import { systemClock } from '#core/clock.ts'
import { redactSecrets } from '#core/secrets/redact.ts'
import { createBox } from '#engine/account/box.ts'
import { accountRoutes, openAccount } from '#engine/account/routes.ts'
import { createLocalAgent } from '#engine/agent/agent.ts'
import type { Turn } from '#engine/agent/provider.ts'
import { createKeeper } from '#engine/changes/keeper.ts'
import { hasChangedIn } from '#engine/changes/records.ts'
import { createComputer } from '#engine/computer/computer.ts'
import { createPersonScreen } from '#engine/computer/person.ts'
import { createComputerTool } from '#engine/computer/tool.ts'
import { createBrowserTools } from '#engine/connectors/browserTools.ts'
import { createConnectors } from '#engine/connectors/connectors.ts'
import { createDesktopBrowser } from '#engine/connectors/desktopBrowser.ts'
import { signIn } from '#engine/connectors/login.ts'
import { createModelTools } from '#engine/connectors/modelTools.ts'
import { connectorRoutes } from '#engine/connectors/routes.ts'
import { createCrew } from '#engine/crew/crew.ts'
import { crewRoutes } from '#engine/crew/routes.ts'
import { createHooks } from '#engine/hooks/hooks.ts'
import { hookRoutes } from '#engine/hooks/routes.ts'
import { createToolHooks, createTurnHooks } from '#engine/hooks/toolHooks.ts'
import { ownCommands } from '#engine/http/commands.ts'
import { createMemory } from '#engine/memory/memory.ts'
import { limitsIn } from '#engine/models/mind/limits.ts'
import { createMind } from '#engine/models/mind/mind.ts'
import { createPrograms } from '#engine/models/programs/programs.ts'
import type { Post } from '#engine/missions/mail.ts'
import type { Missions } from '#engine/missions/missions.ts'
import { profileRoutes } from '#engine/missions/profileRoutes.ts'
import { createProfiles } from '#engine/missions/profiles.ts'
import { createAgentTool, createReports, createWorkerTools } from '#engine/missions/tools.ts'
import { createPlacement, newFoldersIn } from '#engine/placement/placement.ts'
import { createAskPlatform } from '#engine/placement/platform.ts'
import { cloudPlacementRoutes, placementRoutes } from '#engine/placement/routes.ts'
import { createHaulage } from '#engine/placement/work.ts'
import { createPlugins } from '#engine/plugins/plugins.ts'
import { pluginRoutes } from '#engine/plugins/routes.ts'
import { createRoutineTools, createRunTools, makeRoutine } from '#engine/schedule/tools.ts'
import { createSchedule, type Schedule } from '#engine/schedule/schedule.ts'
import { settingsPath } from '#engine/settings/file.ts'
import { createSettings } from '#engine/settings/settings.ts'
import { createSkillTools } from '#engine/skills/modelTools.ts'
import { skillRoutes } from '#engine/skills/routes.ts'
import { createSkills } from '#engine/skills/skills.ts'
import { createSlash } from '#engine/skills/slash.ts'
import { standingRoutes } from '#engine/skills/standing.ts'
import type { Store } from '#engine/store/store.ts'
import { terminalRoutes } from '#engine/terminals/routes.ts'
import { titleOf } from '#engine/threads/threads.ts'
import { enterFenced } from '#engine/tools/fence/fence.ts'
import { createRenewal } from '#engine/tools/renewal.ts'
import { createToolbox } from '#engine/tools/toolbox.ts'
import { gitRoutes } from '#engine/workspace/gitRoutes.ts'
import { workspaceRoutes } from '#engine/workspace/routes.ts'
import { homeFolder } from '#engine/workspace/own.ts'
import { createRuleFile } from '#engine/workspace/ruleFile.ts'
import { voiceRoutes } from '#engine/voice/routes.ts'
import { createVoice } from '#engine/voice/voice.ts'
import { createWorktrees } from '#engine/workspace/worktrees.ts'
import { worktreeRoutes } from '#engine/workspace/worktreesRoutes.ts'
import { createWorkspaces } from '#engine/workspace/workspaces.ts'
import { runEngine } from './run.ts'
import { createTurnTools } from './turnTools.ts'

await runEngine(({ keys, runtime, workspace, log }) => {
  const inCloud = process.env.RIDAVUZ_PLACE === 'cloud'
  const { forTurns, hasTools } = createTurnTools({ inCloud })
  const settings = createSettings(join(runtime, 'settings'))
  const allowsCommands = () => settings.value('allow_shell') === 'true'
  const workspaces = createWorkspaces({
    ...{ environment: process.env, keys, runtime, allowsCommands },
    shown: (folder) => skills.places(folder),
  })
  workspaces.files.clear().catch((error) => log(`Drafts of dead Engines stay where they are: ${String(error)}`))
  // In a folder of its own: nothing but the store itself may touch the store's files.
  const accountFolder = join(runtime, 'account')
  const box = createBox({
    run: workspaces.run,
    clock: systemClock,
    folder: accountFolder,
    asFile: keys.RIDAVUZ_SECRET_BACKEND === 'file',
  })
  const account = openAccount({ environment: process.env, folder: accountFolder, box, log })
  const browser = createDesktopBrowser({ folder: workspace, publicKey: keys.RIDAVUZ_BROWSER_OWNER_PUBLIC_KEY })
  const mayBrowse = () => settings.value('use_browser') === 'true'
  const agentBrowser = { server: () => (mayBrowse() ? browser.server() : null) }
  const plugins = createPlugins({
    ...{ folder: join(runtime, 'plugins'), workspace, workspaces, clock: systemClock, log },
  })
  const connectors = createConnectors({
    ...{ workspaces, workspace, box, keys, log, clock: systemClock, environment: process.env },
    folder: join(runtime, 'connectors'),
    plugins: plugins.active,
    patience: Number(process.env.RIDAVUZ_CONNECTOR_PATIENCE) || 1,
  })
  connectors.hideKeys().catch((error) => log(`Keys of connectors stay as they are: ${String(error)}`))
  const skills = createSkills({ environment: process.env, folder: join(runtime, 'skills'), plugins: plugins.active })
  const slash = createSlash({ skills, plugins: plugins.active, taken: ownCommands })
  const hooks = createHooks({
    ...{ folder: join(runtime, 'hooks'), settingsFile: settingsPath(process.env), plugins: plugins.active },
    ...{ workspaces, clock: systemClock, log, isEnabled: () => settings.value('hooks.enabled') === 'true' },
  })
  const profiles = createProfiles({ workspaces, workspace, environment: process.env, plugins: plugins.active })
  const connectorTools = createModelTools({ connectors, workspaces })
  const worktrees = createWorktrees(workspaces)
  const renewal = createRenewal(worktrees)
  const memory = createMemory({
    ...{ folder: workspace, clock: systemClock, isTrusted: workspaces.isTrusted },
    isOn: () => settings.value('memory_enabled') === 'true',
  })
  const ownMemory = forTurns('memory', memory.tools)
  /** There as soon as the Engine has its store. */
  let schedule: Schedule | null = null
  let made: { missions: Missions; post: Post; store: Store } | null = null
  const aboutMissions = {
    ...{ missions: () => made!.missions, store: () => made!.store },
    isOn: () => settings.value('subagents_enabled') === 'true',
  }
  const nameOf = (thread: string) => made!.store.read((sql) => titleOf(sql, thread))
  const computer = createComputer({ workspaces, clock: systemClock, titleOf: nameOf })
  const person = createPersonScreen({
    ...{ run: workspaces.run, clock: systemClock, environment: process.env, keys, titleOf: nameOf },
    plugins: plugins.active,
  })
  const more = [
    ownMemory,
    renewal.tools,
    forTurns('browser', createBrowserTools(browser, mayBrowse)),
    forTurns('screen', createComputerTool({ computer, person, workspaces, clock: systemClock })),
    connectorTools,
    createSkillTools({ skills, slash }),
    forTurns(
      'routines',
      createRoutineTools(() => schedule!),
    ),
    forTurns(
      'overview',
      createRunTools(() => schedule!),
    ),
    {
      toolsFor: async () => [],
      before: (turn: Turn, words: readonly string[]) => made!.post.tools.before(turn, words),
    },
    forTurns('workers', createAgentTool(aboutMissions)),
    forTurns('reports', createReports(aboutMissions)),
    forTurns('report', createWorkerTools(aboutMissions)),
    createTurnHooks(hooks),
  ]
  const { around, heard } = createToolHooks(hooks)
  const toolbox = createToolbox({
    ...{ workspaces, clock: systemClock, more, around },
    mayRun: (turn) => hasTools(turn, 'commands'),
  })
  async function restoreFolder(folder: string, branch?: string) {
    const made = await renewal.restore(folder, branch)
    return made && 'why' in made ? redactSecrets(made.message) : null
  }
  return {
    guide: createLocalAgent({
      ...{ workspaces, clock: systemClock, heard },
      makeRoutine: async (turn, given) =>
        hasTools(turn, 'routines')
          ? makeRoutine(schedule!, { turn }, given)
          : { how: 'failed', error: new Error('No automation is made here.') },
    }),
    model: ({ catalog }) =>
      createMind({
        ...{ catalog, clock: systemClock, toolbox },
        roomLimit: () =>
          settings.value('auto_compact') === 'true'
            ? Number(settings.value('auto_compact_threshold_percent')) / 100
            : null,
        limits: limitsIn(process.env),
      }),
    programs: ({ file }) =>
      createPrograms({
        ...{ workspaces, file, clock: systemClock, heard },
        ...{ before: toolbox.before, about: ownMemory.about },
      }),
    voice: (given) => voiceRoutes(createVoice({ ...given, run: workspaces.run, folder: workspace, log })),
    profiles,
    missionsMade(given) {
      made = given
    },
    schedule: (given) =>
      (schedule = createSchedule({
        ...{ ...given, clock: systemClock, workspace, hooks: hooks.listening, isTrusted: workspaces.isTrusted, log },
        ...{ git: workspaces.git, fenceFor: (folder) => enterFenced(workspaces, folder, 'ask'), restoreFolder },
      })),
    placement(given) {
      const haulage = createHaulage({ workspaces, worktrees })
      const nothing = { begin() {}, stop() {} }
      if (inCloud) return { ...nothing, routes: cloudPlacementRoutes({ ...given, clock: systemClock, haulage }) }
      const platform = createAskPlatform(account)
      const placements = createPlacement({
        ...{ ...given, clock: systemClock, platform, haulage, folder: workspace, log },
        newFolders: newFoldersIn(homeFolder(process.env)),
      })
      return { routes: placementRoutes(placements), begin: placements.resume, stop: placements.stop }
    },
    crew(given) {
      const about = { ...given, clock: systemClock, souls: workspaces.souls, workspace }
      const crew = createCrew(about)
      return { instructionsFor: crew.instructionsFor, routes: crewRoutes(about, crew) }
    },
    keeper: ({ store }) => createKeeper({ store, clock: systemClock, workspaces, log }),
    box,
    jobs: { run: workspaces.run, isTrusted: workspaces.isTrusted, commands: workspaces.commands },
    sandbox: workspaces.run.sandbox,
    abilities: [
      'thread_scoped_reads',
      'thread_scoped_file_writes',
      'thread_scoped_git_writes',
      'thread_patch_undo_turn_id',
      'thread_scoped_terminals',
      'worktrees',
      'job_operations',
      'workspace_customizations',
      'fleet_run_create',
      'fleet_local_target',
      'fleet_worker_provider_pins',
      'fleet_worker_model_pool',
      'fleet_mission_board',
    ],
    async lookAtFolder(folder) {
      const status = await workspaces.git.status(folder)
      if (status.kind !== 'known') return { dirty: false }
      return { ...(status.branch ? { branch: status.branch } : {}), dirty: status.files.length > 0 }
    },
    restoreFolder,
    hideFromGit: worktrees.hide,
    threadGone(thread) {
      workspaces.terminals.forget(thread)
      computer.forget(thread)
    },
    upgrades: [computer.watch],
    reload: connectors.reload,
    hooks: hooks.listening,
    slash: slash.list,
    signIn: (server) => signIn(server, { connectors, run: workspaces.run, clock: systemClock }),
    showRules: createRuleFile(workspaces),
    routes: ({ store, threadFolder, threadPosture, occupant, folderGone }) => [
      ...memory.routes(store),
      ...workspaceRoutes({
        ...{ workspaces, folder: workspace, threadFolder, hooks },
        hasChangedIn: (thread, folder) => store.read((sql) => hasChangedIn(sql, thread, folder)),
      }),
      ...gitRoutes({ workspaces, folder: workspace, threadFolder }),
      ...worktreeRoutes({ workspaces, folder: workspace, threadFolder, occupant, folderGone }),
      ...terminalRoutes({ workspaces, folder: workspace, threadFolder, threadPosture }),
      ...browser.routes,
      ...computer.routes,
      ...connectorRoutes({ connectors, browser: agentBrowser, box }),
      ...pluginRoutes({
        ...{ plugins, connectors, skills, hooks, browser, settings, workspace, run: workspaces.run },
        environment: process.env,
        gone: connectors.pluginGone,
      }),
      ...profileRoutes(profiles),
      ...skillRoutes({ skills, plugins, run: workspaces.run, workspace }),
      ...standingRoutes({ workspaces, skills, connectors: connectorTools.costs, threadFolder, workspace }),
      ...hookRoutes({ hooks, workspace }),
      ...accountRoutes(account, log),
    ],
  }
})
