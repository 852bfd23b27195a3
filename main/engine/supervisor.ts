/**
 * Looks after one Engine and tells everyone in what state it is: takes over or starts the one of a folder, watches it,
 * starts it again when it is lost, and gives up when that doesn't help.
 */
import { createSignal, type Off } from '#core/signal.ts'
import type { Environment } from '#main/run/run.ts'
import { watchAttached } from './attached.ts'
import { engineChildEnv } from './childEnvironment.ts'
import type { Desk, Held } from './desk.ts'
import { isClosedFolder, sameFolder } from './folders.ts'
import { createEngineProbes } from './handshake.ts'
import type { BrowserRegistration, EngineNeeds } from './needs.ts'
import { deleteOwnEngineRecord } from './records.ts'
import { createRest } from './rest.ts'
import { serveEngine } from './serve.ts'
import { EngineStartError, EngineStoppedError } from './startFailure.ts'
import type { EngineConnection, EngineMode, EngineView } from './view.ts'
import { readEngineList, readSchedule } from './work.ts'

/** A program that may be told apart from any other, for the browser's companion. */
export interface ChromeSource {
  executable: string
  workspace: string
  pid: number
  dataDir: string
  env: Environment
  /** Whether all this still holds. */
  valid(): boolean
}

export interface EngineSupervisor {
  readonly mode: EngineMode
  readonly view: EngineView
  /** The process that this run must stop; null when there is none. */
  readonly pid: number | null
  /** This run must stop the Engine, and its work counts when the application quits. */
  readonly launched: boolean
  onChange(listener: (view: EngineView) => void): Off
  connection(): EngineConnection | null
  /**
   * Does nothing while it runs, and nothing ever again once it was stopped. With 'left' it only takes over what a killed
   * run left working here; when there is nothing, or no more, and nobody has started it properly by then, it stops.
   */
  start(only?: 'left'): void
  /** Tries again after it had given up. */
  retry(): void
  stop(): Promise<void>
  /** For the last moment of the process: ends everything without waiting. */
  stopNow(): void
  /** Nobody looks at an Engine whose windows are all hidden. */
  setHealthPaused(paused: boolean): void
  /** How many conversations work; null when it can't be known. */
  runningCount(): Promise<number | null>
  /** What can't be counted counts as busy. */
  runningWork(): Promise<boolean>
  /** The commands that it runs for the person or the agent, such as a server. They would end with it. */
  runningJobs(): Promise<string[]>
  /** Routines, and messages that are to be sent later, of all folders. */
  activeAutomationIds(): Promise<string[]>
  /** Whether any of them are of its own folder. */
  hasSchedule(): Promise<boolean>
  browserRegistration(baseUrl: string): BrowserRegistration | null
  /** The Engine refused the browser tools. */
  browserUnavailable(status: number, text?: string): void
  browserNeedsRestart(): void
  chromeSource(): ChromeSource | null
}

const lossWindowMs = 60_000

export function createEngineSupervisor(mode: EngineMode, needs: EngineNeeds): EngineSupervisor {
  const { clock, texts, services, secrets, processes } = needs
  const rest = createRest(clock)
  const stopping = new AbortController()
  const changed = createSignal<[EngineView]>()
  const held: Held = {
    endpoint: null,
    token: null,
    program: null,
    ownedPid: null,
    record: null,
    launch: null,
    env: engineChildEnv(needs),
    browserIdentity: null,
    browserRecovery: false,
  }
  let view: EngineView = { state: 'starting', source: null, commit: null, version: null, message: null }
  let running: Promise<void> | null = null
  let wanted = false

  if (mode.kind !== 'launch') secrets.registerSecret(mode.token)

  function set(patch: Partial<EngineView>) {
    const next = { ...view, ...patch }
    // What a loop still finds out after the end changes nothing.
    if (stopping.signal.aborted && next.state !== 'stopped') return
    if (JSON.stringify(next) === JSON.stringify(view)) return
    view = next
    changed.tell(view)
  }

  function forgetOwnRecord() {
    if (held.record) deleteOwnEngineRecord(held.record.path, held.record.token)
    held.record = null
  }

  const readyMessage = () => (held.browserRecovery ? texts.hostTranslate('engine.browser_recovery') : null)

  function browserNeedsRestart() {
    if (!held.browserRecovery) {
      services.noteProblem(
        'Browser needs a restart',
        'The retained Engine has no matching browser identity. Keep its active work and reconnect the browser after a normal quit and reopen.',
      )
    }
    held.browserRecovery = true
    if (view.state === 'ready') set({ message: readyMessage() })
  }

  const desk: Desk = {
    held,
    needs,
    probes: createEngineProbes(needs, stopping.signal),
    rest,
    stopping: stopping.signal,
    wanted: () => wanted,
    view: () => view,
    set,
    readyMessage,
    browserNeedsRestart,
    forgetOwnRecord,
  }

  async function supervise(workspace: string) {
    const losses: number[] = []
    while (!stopping.signal.aborted) {
      try {
        const end = await serveEngine(workspace, desk)
        if (end === 'stopped') return
        if (end === 'none') {
          if (wanted) continue
          beginStop()
          set({ state: 'stopped' })
          return
        }
      } catch (error) {
        if (error instanceof EngineStoppedError) return
        const message = error instanceof Error ? error.message : texts.hostTranslate('engine.ridavuz_could_not_start')
        const known = error instanceof EngineStartError ? error : null
        set({
          state: 'unavailable',
          message,
          folder: known?.folderTaken || isClosedFolder(workspace),
          settingsFile: known?.settingsFile ?? undefined,
        })
        return
      }
      const now = clock.elapsed()
      while (losses.length > 0 && now - losses[0]! >= lossWindowMs) losses.shift()
      losses.push(now)
      if (losses.length === 3) {
        set({ state: 'unavailable', message: texts.hostTranslate('engine.ridavuz_keeps_stopping') })
        return
      }
      set({ state: 'reconnecting', message: null })
      await rest.sleep(500 * 2 ** (losses.length - 1))
    }
  }

  function start(only?: 'left') {
    wanted ||= only !== 'left'
    if (running || stopping.signal.aborted) return
    const loop = mode.kind === 'launch' ? supervise(mode.workspace) : watchAttached(mode, desk)
    running = loop
      .catch((error) => {
        services.logError('engine', error)
        set({ state: 'unavailable', message: texts.hostTranslate('engine.ridavuz_could_not_start') })
      })
      .finally(() => {
        running = null
      })
  }

  function beginStop() {
    stopping.abort()
    rest.setPaused(false)
    rest.wakeUp()
  }

  /** Gives up the processes; who calls must end them. */
  function letGo() {
    const { program, ownedPid } = held
    held.program = null
    held.ownedPid = null
    forgetOwnRecord()
    return { program, ownedPid }
  }

  const pid = () => held.ownedPid ?? (view.source === 'launched' ? (held.program?.pid ?? null) : null)
  const connection = () =>
    view.state === 'ready' && held.endpoint && held.token ? { endpoint: held.endpoint, token: held.token } : null

  async function runningCount() {
    return (await readEngineList(connection(), '/v1/threads/running', 'threads', needs))?.length ?? null
  }

  return {
    mode,
    get view() {
      return view
    },
    get pid() {
      return pid()
    },
    get launched() {
      return held.ownedPid !== null || (held.program !== null && view.source === 'launched')
    },
    onChange: changed.on,
    connection,
    start,
    retry() {
      if (running || view.state !== 'unavailable') return
      set({ state: 'starting', message: null, folder: false, settingsFile: undefined })
      start()
    },
    async stop() {
      beginStop()
      set({ state: 'stopped' })
      const { program, ownedPid } = letGo()
      if (program) await processes.killEngineChild(program)
      if (ownedPid !== null) await processes.stopProcess(ownedPid)
      // A start that was under way ends what it had begun.
      await running
      if (held.token) secrets.forgetSecret(held.token)
    },
    stopNow() {
      beginStop()
      const { program, ownedPid } = letGo()
      if (program && !program.exit) processes.killNow(program.pid)
      processes.killNow(ownedPid)
    },
    setHealthPaused: rest.setPaused,
    runningCount,
    runningWork: async () => (await runningCount()) !== 0,
    async runningJobs() {
      const [jobs, terminals] = await Promise.all([
        readEngineList(connection(), '/v1/jobs', 'jobs', needs),
        readEngineList(connection(), '/v1/terminals/running', 'terminals', needs),
      ])
      const fields = (entry: unknown) => (entry ?? {}) as Record<string, unknown>
      // Lists of our Engines have the jobs of all of them.
      const own = (jobs ?? []).map(fields).filter(({ status, here }) => status === 'Running' && here !== false)
      return [...own.map(({ command }) => command), ...(terminals ?? []).map((one) => fields(one)['name'])].map(
        (name) => `${name ?? '…'}`,
      )
    },
    activeAutomationIds: async () => (await readSchedule(connection(), needs)).map(({ id }) => id),
    async hasSchedule() {
      const schedule = await readSchedule(connection(), needs)
      return schedule.some(
        ({ folder }) => folder === null || mode.kind !== 'launch' || sameFolder(folder, mode.workspace),
      )
    },
    browserRegistration(baseUrl) {
      if (mode.kind !== 'launch' || !held.browserIdentity || held.browserRecovery) return null
      return services.makeBrowserRegistration(mode.workspace, baseUrl, held.browserIdentity)
    },
    browserUnavailable(status, text) {
      if (view.source === 'adopted' && (status === 400 || status === 404)) return browserNeedsRestart()
      services.noteProblem(
        'Browser tools unavailable',
        `The Engine refused the desktop browser registration (HTTP ${status}${text ? `: ${text}` : ''}).`,
      )
    },
    browserNeedsRestart,
    chromeSource() {
      const { launch } = held
      const at = connection()
      if (mode.kind !== 'launch' || !launch || !at || pid() !== launch.pid || !launch.same()) return null
      const { executable, dataDir, env } = launch
      return {
        executable,
        workspace: mode.workspace,
        pid: launch.pid,
        dataDir,
        env: { ...env },
        valid() {
          const now = connection()
          return (
            held.launch === launch &&
            pid() === launch.pid &&
            (held.ownedPid === launch.pid || (held.program?.pid === launch.pid && !held.program.exit)) &&
            now?.endpoint === at.endpoint &&
            now.token === at.token &&
            launch.same()
          )
        },
      }
    },
  }
}
