/**
 * The end of the application. Nothing that the person wrote may be lost, no work stops without a question, and it ends
 * even when something hangs.
 *
 * - `quitWithConfirmation` asks, and can be called off until the last moment;
 * - `forceQuit` is the system's order: it asks nobody, and is over within 14 s;
 * - `shutdownForUpdate` makes way for an installer, and comes back when that fails.
 */
import type { Handlers } from '#core/channels/types.ts'
import type { Shell } from '#desktop/shell.ts'
import type { EngineRegistry } from '#main/engine/engine.ts'
import { describeFailure } from '#main/engine/handshake.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createDrafts, type DraftsNeeds } from './drafts.ts'
import { windowInSight } from './inSight.ts'
import { withTimeout } from './timeLimit.ts'

/** This process, as the system sees it. */
export type OwnProcess = Pick<NodeJS.Process, 'on' | 'exit' | 'pid'>

export interface QuitNeeds extends DraftsNeeds {
  shell: Pick<Shell, 'app' | 'windows' | 'dialogs'>
  texts: Pick<HostTexts, 'hostTranslate' | 'hostTranslatePlural'>
  process: OwnProcess
  engines(): Pick<
    EngineRegistry<WindowContext>,
    'allEngines' | 'anyRunningWork' | 'whatRuns' | 'resetEngines' | 'releaseChromeTarget'
  >
  services: QuitServices
}

/** What others must stop or take away. */
export interface QuitServices {
  /** Gives up a sign-in that waits for the person. */
  abandonSignIn(): unknown
  stopComputerUse(): Promise<void>
  stopAllTerminals(): Promise<void>
  /** The names of what runs in the terminals of all windows. */
  programsInTerminals(): string[]
  destroyTray(): void
  noteProblem(kind: string, detail: string): void
  logError(context: string, error: unknown): void
}

/** Why an update has to wait. With `commands`, only these still run, and nobody knows whether they ever end. */
export interface UpdateHold {
  commands: string[]
}

export interface ComingUpdate {
  /** Commands that run don't hold it. */
  endsCommands: boolean
  /** Calls it off. */
  signal: AbortSignal
  /** What takes time, while the person can still write. */
  prepare(): Promise<unknown>
  /** Puts the new version in place, and asks for the end of this one. */
  install(): void
}

export type Quit = ReturnType<typeof createQuit>

/** Engines are asked what they do; one that doesn't say counts as busy. */
const workLimitMs = 2000
/** More than any stop takes that isn't stuck. */
const stopsLimitMs = 15_000
const forced = { draftsMs: 3000, stopsMs: 5000, closingMs: 3000, exitMs: 3000 }

export function createQuit(needs: QuitNeeds) {
  const { shell, clock, texts, engines, services } = needs
  const { app, windows, dialogs } = shell
  const drafts = createDrafts(needs)
  const { checkDraftsSaved, confirmDraftsSaved } = drafts
  /** The shell may end now. */
  let confirmed = false
  /** Somebody is being asked, or an update makes its way. */
  let underWay = false
  let stopping = false
  let stoppedForUpdate = false
  let forcedQuit: Promise<void> | null = null
  /** The stops that have begun. */
  let stops: Promise<unknown> = Promise.resolve()

  const isForced = () => forcedQuit !== null
  const isQuitting = () => confirmed || isForced()

  const hasRunningWork = async () =>
    services.programsInTerminals().length > 0 ||
    (await withTimeout(clock, engines().anyRunningWork(), workLimitMs, true))

  async function activeAutomationCount() {
    const launched = engines()
      .allEngines()
      .filter((engine) => engine.launched)
    const ids = Promise.all(launched.map((engine) => engine.activeAutomationIds()))
    return new Set((await withTimeout(clock, ids, workLimitMs, [])).flat()).size
  }

  /** Stops all that works for the windows, and answers what went wrong. */
  async function stopWork(limitMs: number): Promise<unknown[]> {
    const before = stops
    const all = [
      ...engines()
        .allEngines()
        .map((engine) => () => engine.stop()),
      () => engines().releaseChromeTarget(null),
      services.stopComputerUse,
      services.stopAllTerminals,
      // What an earlier call is stopping can't be stopped again, only waited for.
      () => before,
    ]
    const settled = Promise.allSettled(all.map(async (stop) => stop()))
    stops = settled
    const results = await withTimeout(clock, settled, limitMs, null)
    if (results === null) return [new Error(`not stopped within ${limitMs / 1000} s`)]
    return results.flatMap((result) => (result.status === 'rejected' ? [result.reason] : []))
  }

  function stopEnginesNow() {
    for (const engine of engines().allEngines()) engine.stopNow()
  }

  const endSignIn = async () => services.abandonSignIn()

  /** Asks whatever must be asked before anything is stopped. */
  async function mayStop() {
    const status = await confirmDraftsSaved(null)
    if (!status || isForced()) return false
    const [works, automations] = await Promise.all([hasRunningWork(), activeAutomationCount()])
    if (isForced()) return false
    if (!status.active && !works && automations === 0) return true
    const [message, button] =
      automations > 0
        ? [texts.hostTranslatePlural('workspace.automations_wont_run', automations), texts.hostTranslate('action.quit')]
        : [texts.hostTranslate('workspace.stop_running_tasks_and_quit'), texts.hostTranslate('workspace.stop_and_quit')]
    const note = texts.hostTranslate('render.home.my_work_local_note')
    const answer = await dialogs.message(windowInSight(windows), {
      kind: 'warning',
      title: 'Ridavuz',
      message,
      detail: `${note}\n\n${texts.hostTranslate('composer.saved_on_return')}`,
      buttons: [button, texts.hostTranslate('action.cancel')],
      default: 1,
      cancel: 1,
    })
    // What was written while the question stood is stored too.
    return answer === 0 && !isForced() && (await confirmDraftsSaved(null)) !== null && !isForced()
  }

  async function quitWithConfirmation() {
    if (isQuitting() || underWay) return
    underWay = true
    try {
      if (await mayStop()) await stopAndQuit()
    } catch (error) {
      services.logError('quit', error)
    } finally {
      underWay = false
    }
  }

  async function stopAndQuit() {
    stopping = true
    try {
      await withTimeout(clock, endSignIn(), workLimitMs, null)
      for (const failure of await stopWork(stopsLimitMs)) services.logError('quit', failure)
      if (isForced() || !(await confirmDraftsSaved(null)) || isForced()) return
      confirmed = true
      clock.after(0, app.quit)
    } finally {
      stopping = false
      // The person stays, and every window needs its Engine again.
      if (!isQuitting()) engines().resetEngines()
    }
  }

  /** Ends the application whatever anybody says. */
  function forceQuit(): Promise<void> {
    forcedQuit ??= (async () => {
      endSignIn().catch((error) => services.logError('quit', error))
      // The answers change nothing, but the question makes the pages store what they have.
      await withTimeout(clock, checkDraftsSaved(null), forced.draftsMs, null)
      await stopWork(forced.stopsMs)
      stopEnginesNow()
      services.destroyTray()
      confirmed = true
      clock.after(forced.closingMs, () => {
        for (const window of windows.all()) void window.destroy()
        app.quit()
        clock.after(forced.exitMs, () => needs.process.exit(0))
      })
      app.quit()
    })()
    return forcedQuit
  }

  /**
   * Null when nobody writes or waits for an answer, and nothing runs that would end with the application. With
   * `endsCommands`, the person has said that commands may.
   */
  async function findHold(endsCommands: boolean): Promise<UpdateHold | null> {
    const { saved, active } = await checkDraftsSaved(null)
    const runs = await withTimeout(clock, engines().whatRuns(), workLimitMs, null)
    if (!saved || active || !runs || runs.starts || runs.works || isForced()) return { commands: [] }
    const commands = [...services.programsInTerminals(), ...runs.commands]
    return commands.length > 0 && !endsCommands ? { commands } : null
  }

  /** A person who is asked whether to quit decides first. */
  const holdsUpdate = async (endsCommands: boolean) => (underWay ? { commands: [] } : findHold(endsCommands))

  /**
   * Makes way for an update. 'busy': the application goes on, because somebody is at work or has called it off. 'ending':
   * the new version is in place, and this one ends. Throws what a step of the update throws; the application goes on then.
   */
  async function shutdownForUpdate(update: ComingUpdate): Promise<'busy' | 'failed' | 'ending'> {
    if (isQuitting() || underWay) return 'busy'
    underWay = true
    try {
      if ((await findHold(update.endsCommands)) || update.signal.aborted) return 'busy'
      stoppedForUpdate = true
      return await stopAndInstall(update)
    } finally {
      underWay = false
      // Every window needs its Engine again.
      if (stoppedForUpdate && !isQuitting()) engines().resetEngines()
      stoppedForUpdate = false
    }
  }

  async function stopAndInstall({ signal, prepare, install }: ComingUpdate) {
    await withTimeout(clock, endSignIn(), workLimitMs, null)
    const [failure] = await stopWork(stopsLimitMs)
    if (failure !== undefined) {
      services.noteProblem('Update shutdown', describeFailure(failure))
      return 'failed'
    }
    if (!signal.aborted) await prepare()
    // Last, because the person could go on writing until now.
    const { saved, active } = await checkDraftsSaved(null)
    if (signal.aborted || isForced() || active) return 'busy'
    if (!saved) return 'failed'
    install()
    confirmed = true
    return 'ending'
  }

  /** Before the shell is there, so that no signal is missed. */
  function installQuitHandlers() {
    app.onQuitRequest((request) => {
      if (confirmed) return
      request.refuse()
      void quitWithConfirmation()
    })
    app.onWillQuit(() => {
      services.destroyTray()
      stopEnginesNow()
    })
    needs.process.on('exit', stopEnginesNow)
    for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) {
      needs.process.on(signal, () => void (app.ready ? forceQuit() : endBeforeStart()))
    }
  }

  /** There is no window yet, so there is nothing to save. */
  async function endBeforeStart() {
    stopEnginesNow()
    clock.after(forced.exitMs, () => needs.process.exit(0))
    await app.exit(0)
  }

  /** Loads a window's page anew, and gives an Engine that had given up another try. */
  async function reloadWindow(context: WindowContext) {
    if (!(await confirmDraftsSaved(context)) || context.window.closed) return
    context.engine?.retry()
    await context.window.page.reload()
  }

  return {
    ...drafts,
    isQuitting,
    /** The Engines are stopped or being stopped: who starts the application now means its next run. */
    isStopping: () => stopping || stoppedForUpdate || isQuitting(),
    hasRunningWork,
    activeAutomationCount,
    quitWithConfirmation,
    forceQuit,
    holdsUpdate,
    shutdownForUpdate,
    installQuitHandlers,
    reloadWindow,
    handlers: {
      'vl:drafts-checked': drafts.receiveDraftsChecked,
      'vl:reload': reloadWindow,
    } satisfies Partial<Handlers<WindowContext>>,
  }
}
