/** Engines that a test moves by hand, one for each folder. */
import type { EngineView } from '#core/records/hostState.ts'
import { createSignal } from '#core/signal.ts'
import type { EngineSupervisor } from '#main/engine/supervisor.ts'
import type { WindowContext, WindowContexts } from '#main/windows/context.ts'

export interface HandMovedEngine extends EngineSupervisor {
  becomes(view: Partial<EngineView>): void
  readonly log: string[]
}

export function createHandMovedEngine(workspace: string): HandMovedEngine {
  const changed = createSignal<[EngineView]>()
  // There is no connection in this state; a test must call `becomes({ state: 'ready' })` first.
  let view: EngineView = { state: 'starting', source: null, commit: null, version: null, message: null }
  const log: string[] = []
  const endpoint = new URL('http://127.0.0.1:7000/')
  return {
    mode: { kind: 'launch', workspace },
    log,
    // A getter, because `becomes` replaces the object; a plain property would keep showing the
    // first view.
    get view() {
      return view
    },
    // Follows the view's source, so it is false until a test sets `source: 'launched'`;
    // `accountEngineFor` depends on it.
    get launched() {
      return view.source === 'launched'
    },
    pid: null,
    onChange: changed.on,
    connection: () => (view.state === 'ready' ? { endpoint, token: 'token' } : null),
    // Starting and retrying are just noted; the state stays as it is until the test calls
    // `becomes`.
    start: () => void log.push('start'),
    retry: () => void log.push('retry'),
    async stop() {
      log.push('stop')
      // Unlike `stopNow`, this also moves the view and tells listeners. It goes through `this`, so
      // `stop` must be called on the engine, not passed on loose.
      this.becomes({ state: 'stopped' })
    },
    stopNow: () => void log.push('stopNow'),
    setHealthPaused() {},
    runningCount: async () => 0,
    runningWork: async () => false,
    runningJobs: async () => [],
    activeAutomationIds: async () => [],
    hasSchedule: async () => false,
    browserRegistration: () => null,
    browserUnavailable() {},
    browserNeedsRestart() {},
    chromeSource: () => null,
    becomes(patch) {
      // Fields not in the patch keep their value. The view is replaced before listeners hear of
      // it, so one that reads `engine.view` finds the new state.
      view = { ...view, ...patch }
      changed.tell(view)
    },
  }
}

/** As much of the registry as windows need. */
export function createHandMovedEngines(windowContexts: WindowContexts) {
  // One engine for a folder, made on first request: windows on the same folder share it, and so
  // share what a test does to it.
  const engines = new Map<string, HandMovedEngine>()
  const released: (string | null)[] = []
  const idle = new Set<HandMovedEngine>()
  const folderOf = (engine: EngineSupervisor | null) => (engine?.mode.kind === 'launch' ? engine.mode.workspace : null)
  return {
    of: (folder: string) => engines.get(folder)!,
    /** The folders whose Engine is to be stopped when nobody comes back. */
    idle: () => [...idle].map(folderOf),
    released,
    REPLAY_MODE: false,
    configuredEngine: () => ({ engine: null, error: null }),
    folderEngine(folder: string | null) {
      if (folder === null) return null
      if (!engines.has(folder)) engines.set(folder, createHandMovedEngine(folder))
      return engines.get(folder)!
    },
    engineInUse: (engine: EngineSupervisor) =>
      [...windowContexts.values()].some((one) => !one.window.closed && one.engine === engine),
    // No time runs here: the engine stays in the set until `cancelIdleStop` takes it out, and
    // scheduling it twice keeps one entry.
    scheduleIdleStop: (engine: EngineSupervisor | null) => void idle.add(engine as HandMovedEngine),
    cancelIdleStop: (engine: EngineSupervisor | null) => void idle.delete(engine as HandMovedEngine),
    updateHealthPauses() {},
    releaseChromeTarget: async (engine: EngineSupervisor | null) => void released.push(folderOf(engine)),
    accountEngineFor: ({ engine }: Pick<WindowContext, 'engine'>) => (engine?.launched ? engine : null),
  }
}
