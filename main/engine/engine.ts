/**
 * Which Engine serves which window. Every folder that a window shows has one, shared by all its windows and stopped a
 * minute after the last has left, unless it is busy. A developer can name one Engine for all windows instead.
 */
import type { ShellWindow } from '#desktop/shell.ts'
import { withTimeout } from '#main/quit/timeLimit.ts'
import { createAccountEngine } from './account.ts'
import { folderKey, sameFolder } from './folders.ts'
import { isEngineTokenShape, loopbackEngineUrl } from './handshake.ts'
import { createIdleStops } from './idle.ts'
import { findLeftEngines } from './left.ts'
import type { EngineNeeds } from './needs.ts'
import { createEngineSupervisor, type EngineSupervisor } from './supervisor.ts'

export { engineRuntimeDir } from './runtimeFolder.ts'
export type { EngineSupervisor }

/** What must be known of a main window. */
export interface EngineWindow {
  readonly window: Pick<ShellWindow, 'closed' | 'visible' | 'minimized'>
  readonly folder: string | null
  readonly engine: EngineSupervisor | null
}

export interface EngineRegistryNeeds<Window extends EngineWindow> extends EngineNeeds {
  /** The registered main windows. */
  windows(): Iterable<Window>
  isQuitting(): boolean
  /** Gives a window the Engine of a folder, and starts it. */
  switchWindowFolder(window: Window, folder: string | null): void
  broadcastHostState(): void
  /** Whether pages have to hear of what runs by itself, though nobody sees them. */
  runsByItself(): boolean
  /** The Engines whose account is asked for again and again. */
  setAccountRefreshScope(engines: ReadonlySet<EngineSupervisor>): void
  /** Withdraws the browser companion's target that was published for an Engine, or for any. */
  releaseChromeTarget(engine: EngineSupervisor | null): Promise<void>
}

/** How long settings wait for Engines that are just starting. */
const startPatienceMs = 15_000

export type EngineRegistry<Window extends EngineWindow = EngineWindow> = ReturnType<typeof createEngineRegistry<Window>>

export function createEngineRegistry<Window extends EngineWindow>(needs: EngineRegistryNeeds<Window>) {
  const { clock, environment, texts, services, isQuitting, releaseChromeTarget } = needs
  const REPLAY_MODE = environment.RIDAVUZ_REPLAY === '1' && !needs.build.packaged
  const folders = new Map<string, { folder: string; engine: EngineSupervisor }>()
  let configured: { engine: EngineSupervisor | null; error: string | null } | null = null
  let restarting: Promise<void> | null = null
  let endApplyPoll: (() => void) | null = null

  const account = createAccountEngine({ ...needs, never: REPLAY_MODE, updateHealthPauses })
  const idle = createIdleStops({
    clock,
    services,
    mayStop: (engine) => !isQuitting() && !engineInUse(engine) && folderOfEngine(engine) !== null,
    async stop(engine) {
      for (const [key, entry] of folders) if (entry.engine === engine) folders.delete(key)
      await engine.stop()
      updateHealthPauses()
    },
  })

  /** The Engine that a developer names, worked out once; `error` says why it was refused. */
  function configuredEngine() {
    configured ??= readConfiguredEngine()
    return configured
  }

  function readConfiguredEngine() {
    const url = environment.RIDAVUZ_ENGINE_URL?.trim() ?? ''
    const token = environment.RIDAVUZ_ENGINE_TOKEN?.trim() ?? ''
    if (!REPLAY_MODE && !url && !token) return { engine: null, error: null }
    const endpoint = loopbackEngineUrl(url.endsWith('/') ? url : `${url}/`)
    if (!endpoint || !(REPLAY_MODE ? token : isEngineTokenShape(token))) {
      return { engine: null, error: texts.hostTranslate('engine.ridavuz_rejected_the_connection_http') }
    }
    const kind = REPLAY_MODE ? 'replay' : 'attach'
    return { engine: createEngineSupervisor({ kind, endpoint, token }, needs), error: null }
  }

  /** The Engine of a folder; made when there is none, and started by who uses it. */
  function folderEngine(folder: string | null): EngineSupervisor | null {
    const { engine, error } = configuredEngine()
    if (engine || error !== null) return engine
    return folder === null ? null : ownEngine(folder)
  }

  function ownEngine(folder: string) {
    const key = folderKey(folder)
    const known = folders.get(key)
    idle.cancel(known?.engine ?? null)
    if (known && known.engine.view.state !== 'stopped') return known.engine
    const made = createEngineSupervisor({ kind: 'launch', workspace: folder }, needs)
    folders.delete(key)
    folders.set(key, { folder, engine: made })
    return made
  }

  /**
   * What a killed run left at work in folders that no window shows now: it ends its work, and then like any other
   * Engine that nobody uses. The account's stays, as it would have without the kill.
   */
  async function takeOverLeftEngines() {
    const lookedAfter = allEngines().flatMap(({ mode }) => (mode.kind === 'launch' ? [mode.workspace] : []))
    for (const folder of await findLeftEngines(lookedAfter, needs)) {
      if (isQuitting()) return
      if (!REPLAY_MODE && sameFolder(folder, account.folder)) account.takeOver()
      else {
        const engine = ownEngine(folder)
        engine.start('left')
        idle.schedule(engine)
      }
    }
    updateHealthPauses()
  }

  const allEngines = () =>
    [configured?.engine, ...[...folders.values()].map(({ engine }) => engine), account.current()].filter(
      (engine) => engine != null,
    )

  const folderOfEngine = (engine: EngineSupervisor) =>
    [...folders.values()].find((entry) => entry.engine === engine)?.folder ?? null

  const engineInUse = (engine: EngineSupervisor) =>
    [...needs.windows()].some((window) => !window.window.closed && window.engine === engine)

  const isWindowVisible = ({ window }: EngineWindow) => !window.closed && window.visible && !window.minimized

  /** Engines are asked for their health and their account while somebody looks at them. */
  function updateHealthPauses() {
    const shown = new Set<EngineSupervisor>()
    const own = account.current()
    for (const window of needs.windows()) {
      if (!isWindowVisible(window)) continue
      if (window.engine) shown.add(window.engine)
      if (own && own.view.state !== 'stopped' && !window.engine?.launched) shown.add(own)
    }
    const hidden = [...needs.windows()].find(({ window, engine }) => engine && !window.closed)?.engine
    // All Engines know the same of it.
    const listened = shown.size === 0 && needs.runsByItself() ? hidden : null
    for (const engine of allEngines()) engine.setHealthPaused(!shown.has(engine) && engine !== listened)
    needs.setAccountRefreshScope(shown)
  }

  /** What would end with the Engines: work that finishes by itself, and commands, such as a server, that may never do. */
  async function whatRuns() {
    const launched = allEngines().filter((engine) => engine.launched)
    const [works, commands] = await Promise.all([
      Promise.all(launched.map((engine) => engine.runningWork())),
      Promise.all(launched.map((engine) => engine.runningJobs())),
    ])
    return { starts: allEngines().some(isStarting), works: works.includes(true), commands: commands.flat() }
  }

  async function anyRunningWork() {
    const { works, commands } = await whatRuns()
    return works || commands.length > 0
  }

  /** It has read its settings already, and can't say yet whether it works, or whether it is ours to stop. */
  const isStarting = ({ mode, launched, view }: EngineSupervisor) =>
    mode.kind === 'launch' && !launched && (view.state === 'starting' || view.state === 'reconnecting')

  const whenStarted = (engine: EngineSupervisor) =>
    new Promise<void>((done) => {
      const look = () => {
        if (isStarting(engine)) return
        off()
        done()
      }
      const off = engine.onChange(look)
      look()
    })

  const anyUnfinished = async () => allEngines().some(isStarting) || (await anyRunningWork())

  /** Lets the Engines read what they read only at their start: at once, or as soon as none of them works. */
  async function restartEnginesToApply(): Promise<'now' | 'later' | 'none'> {
    if (restarting) {
      // The new Engines haven't read anything yet.
      await restarting
      return isQuitting() ? 'none' : 'now'
    }
    await withTimeout(clock, Promise.all(allEngines().map(whenStarted)), startPatienceMs, null)
    if (isQuitting() || !allEngines().some((engine) => engine.launched || isStarting(engine))) return 'none'
    const busy = await anyUnfinished()
    if (isQuitting()) return 'none'
    if (busy) {
      if (!endApplyPoll) pollToApply()
      return 'later'
    }
    await restartAllEngines()
    return 'now'
  }

  function pollToApply() {
    let over = false
    endApplyPoll = () => {
      over = true
      cancel()
      endApplyPoll = null
    }
    const cancel = clock.after(5000, async () => {
      if (isQuitting()) return endApplyPoll?.()
      const busy = await anyUnfinished()
      if (over) return
      if (busy) return pollToApply()
      endApplyPoll?.()
      restartAllEngines().catch((error) => services.logError('engine restart', error))
    })
  }

  /** One at a time: a second one would forget the Engines that the first has just started. */
  function restartAllEngines() {
    restarting ??= (async () => {
      idle.clear()
      await Promise.all(allEngines().map((engine) => engine.stop()))
      if (!isQuitting()) resetEngines()
    })().finally(() => {
      restarting = null
    })
    return restarting
  }

  /** Forgets all Engines, which were stopped before, and gives every window a fresh one. */
  function resetEngines() {
    idle.clear()
    endApplyPoll?.()
    releaseChromeTarget(null).catch((error) => services.logError('chrome target', error))
    for (const engine of allEngines()) {
      // A window may have opened another folder while the others were being stopped.
      if (engine.view.state !== 'stopped') void engine.stop()
    }
    account.forget()
    configured = null
    folders.clear()
    for (const window of [...needs.windows()]) needs.switchWindowFolder(window, window.folder)
    updateHealthPauses()
  }

  return {
    REPLAY_MODE,
    configuredEngine,
    allEngines,
    folderEngine,
    takeOverLeftEngines,
    folderOfEngine,
    engineInUse,
    isWindowVisible,
    updateHealthPauses,
    scheduleIdleStop: idle.schedule,
    cancelIdleStop: idle.cancel,
    clearIdleStops: idle.clear,
    accountEngineFor: account.accountEngineFor,
    ensureAccountEngine: account.ensureAccountEngine,
    whatRuns,
    anyRunningWork,
    restartEnginesToApply,
    restartAllEngines,
    resetEngines,
    releaseChromeTarget,
  }
}
