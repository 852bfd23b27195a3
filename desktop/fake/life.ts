/*
 * Keeps the state of the application's process in memory: whether it is ready, how it ends, and
 * what the system reports to it. The host works with `host`, which takes orders and offers signals
 * to listen to; what is returned beside it lets a test play the system, mostly by telling those
 * same signals. Both sides share `ready`: `start` can set it, while `end` and `die` clear it and
 * close the windows through `needs.closeAll`.
 */
import { createRefusable, createSignal, type Refusable } from '#core/signal.ts'
import type { AppLife, GoneReason, Relaunch, StartOutcome, StartSwitches, Unsupported } from '#desktop/shell.ts'
import { soon } from './clock.ts'

export interface LifeNeeds {
  dataFolder: string
  languages: string[]
  instance: 'granted' | 'refused'
  start: StartOutcome
  ready: boolean
  unsupported(what: 'dark' | 'assistiveTech' | 'links'): Unsupported | null
  closeAll(): void
}

/** What became of the process. */
export interface Ending {
  code: number
  /** What it starts anew once it has ended. */
  relaunch: Relaunch | null
}

export function createFakeLife(needs: LifeNeeds) {
  let ready = needs.ready
  let dark = false
  let assistiveTech = false
  let ending: Promise<void> | null = null
  let ended: Ending | null = null
  let relaunch: Ending['relaunch'] = null
  let switches: StartSwitches | null = null
  const onDark = createSignal<[boolean]>()
  const onAssistiveTech = createSignal<[boolean]>()
  const secondInstance = createSignal<[{ arguments: string[]; folder: string }]>()
  const openUrl = createSignal<[string]>()
  const gone = createSignal<[GoneReason]>()
  const helperLost = createSignal<[{ name: string; reason: string; exitCode: number | null }]>()
  const wake = createSignal<[{ asleepMs: number }]>()
  const activate = createSignal()
  const allClosed = createSignal()
  const quitRequest = createSignal<[Refusable]>()
  const willQuit = createSignal()

  // Listeners of `onWillQuit` hear it inside the call of `exit`, before any window is closed here.
  // `relaunch` is read last, so what they ask for at that point still counts.
  async function end(code: number) {
    willQuit.tell()
    await soon()
    needs.closeAll()
    ready = false
    ended = { code, relaunch }
  }

  const host: AppLife = {
    dataFolder: needs.dataFolder,
    versions: { shell: '1.0.0', web: '156.0.0.0', script: process.versions.node },
    languages: needs.languages,
    get dark() {
      return needs.unsupported('dark') ?? dark
    },
    onDarkChange: onDark.on,
    get assistiveTech() {
      return needs.unsupported('assistiveTech') ?? assistiveTech
    },
    onAssistiveTechChange: onAssistiveTech.on,
    crashDumps: null,
    pageStorage: { folder: `${needs.dataFolder}/browser/Default/Local Storage/leveldb`, origin: 'app://ridavuz' },
    claimSingleInstance: async () => needs.instance,
    onSecondInstance: secondInstance.on,
    onOpenUrl: openUrl.on,
    registerLinks: async () => needs.unsupported('links') ?? true,
    async start(given = {}) {
      await soon()
      switches = given
      // Any other outcome leaves `ready` as it was.
      if (needs.start.kind === 'ready') ready = true
      return needs.start
    },
    get ready() {
      return ready
    },
    onGone: gone.on,
    onHelperLost: helperLost.on,
    onWake: wake.on,
    onActivate: activate.on,
    onAllWindowsClosed: allClosed.on,
    onQuitRequest: quitRequest.on,
    onWillQuit: willQuit.on,
    quit() {
      if (ending) return
      const request = createRefusable()
      quitRequest.tell(request)
      if (!request.refused) void host.exit(0)
    },
    // The first code stands: `exit(0)` followed by `exit(3)` answers both with the same promise,
    // and `ended` gets code 0.
    exit: (code) => (ending ??= end(code)),
    relaunch: (options = {}) => {
      // Adds to what was asked before. Without options it still leaves an empty object, which
      // tells a wanted relaunch from none (null).
      relaunch = { ...relaunch, ...options }
    },
  }
  return {
    host,
    ended: () => ended,
    switches: () => switches,
    allClosed: allClosed.tell,
    secondInstance: secondInstance.tell,
    openUrl: openUrl.tell,
    helperLost: helperLost.tell,
    wake: wake.tell,
    activate: activate.tell,
    setDark(on: boolean) {
      // Only a change is told: `dark` begins false, so a first `setDark(false)` is heard by
      // nobody.
      if (on === dark) return
      dark = on
      onDark.tell(on)
    },
    setAssistiveTech(on: boolean) {
      if (on === assistiveTech) return
      assistiveTech = on
      onAssistiveTech.tell(on)
    },
    die(reason: GoneReason) {
      if (!ready) return
      // Listeners of `onGone` already find `ready` false. `ended` stays as it is, because losing
      // the browser doesn't end the process; that takes `exit`.
      ready = false
      needs.closeAll()
      gone.tell(reason)
    },
  }
}
