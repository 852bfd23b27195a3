/** Ends the application without asking anybody, until there is something that asks. */
import type { DraftsStatus } from '#core/records/application.ts'
import type { Shell } from '#desktop/shell.ts'
import type { EngineSupervisor } from '#main/engine/supervisor.ts'
import type { WindowContext } from '#main/windows/context.ts'

export interface Quit {
  isQuitting(): boolean
  /** The Engines are being stopped: whoever starts the application now means its next run. */
  isStopping(): boolean
  confirmDraftsSaved(window: WindowContext | null): Promise<DraftsStatus | null>
  quitWithConfirmation(): Promise<void>
  forceQuit(): Promise<void>
  installQuitHandlers(): void
}

/**
 * Both ways to quit are the same function here, and nothing comes between asking and stopping, so
 * `isQuitting` and `isStopping` change together.
 */
export function createPlainQuit(needs: { shell: Pick<Shell, 'app'>; allEngines(): EngineSupervisor[] }): Quit {
  const { app } = needs.shell
  let ending: Promise<void> | null = null

  const end = () => {
    // A second call gets the first one's promise: SIGTERM and then SIGINT stop the Engines once.
    // An Engine whose stop is rejected doesn't keep the application from ending.
    ending ??= Promise.allSettled(needs.allEngines().map((engine) => engine.stop())).then(() => app.exit(0))
    return ending
  }

  return {
    isQuitting: () => ending !== null,
    isStopping: () => ending !== null,
    confirmDraftsSaved: async () => ({ saved: true, active: false }),
    quitWithConfirmation: end,
    forceQuit: end,
    installQuitHandlers() {
      app.onQuitRequest((request) => {
        // Stopping takes time, so the request is refused, and `end` leaves by itself afterwards.
        request.refuse()
        void end()
      })
      // Node waits for nothing asynchronous in an `exit` handler, hence `stopNow`. It may run for
      // both events.
      const stopNow = () => {
        for (const engine of needs.allEngines()) engine.stopNow()
      }
      app.onWillQuit(stopNow)
      process.on('exit', stopNow)
      // With a listener, Node no longer ends at once on these signals.
      for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => void end())
    },
  }
}
