/**
 * Brings one copy of the application from the question whether there is a newer version to the moment in which that one
 * takes over. It knows nothing of dialogs, menus and pages: they follow its state.
 */
import { type Clock, pause } from '#core/clock.ts'
import type { UpdateState } from '#core/records/hostState.ts'
import type { Shell } from '#desktop/shell.ts'
import { describeFailure } from '#main/engine/handshake.ts'
import type { Quit, UpdateHold } from '#main/quit/quit.ts'
import { redactSecrets } from '#main/secrets/redaction.ts'
import type { UpdateClient } from './client.ts'
import { type Channel, cleanReleaseNotes, type Release } from './release.ts'
import type { Trial } from './trial.ts'

export type CoordinatorState =
  /** `isLatest`: this channel was asked, and has nothing newer. */
  | { phase: 'idle'; isLatest?: boolean }
  | { phase: 'checking' }
  | { phase: 'available'; version: string; notes: string }
  | { phase: 'downloading'; version: string; percent: number }
  | { phase: 'ready' | 'installing'; version: string }
  | ({ phase: 'waiting'; version: string } & UpdateHold)
  | { phase: 'error'; problem: NonNullable<UpdateState['problem']>; version?: string }

export interface CoordinatorNeeds {
  shell: Pick<Shell, 'app'>
  clock: Clock
  client: UpdateClient
  trial: Trial
  channel(): Channel
  quit: Pick<Quit, 'holdsUpdate' | 'shutdownForUpdate'>
  noteProblem(kind: string, detail: string): void
  publish(state: CoordinatorState): void
}

/** Whether to wait for what holds the restart: 'end' ends the commands. Null: not now. */
export type WaitChoice = 'wait' | 'end' | null

export type UpdateCoordinator = ReturnType<typeof createUpdateCoordinator>

const quietPollMs = 3000

const shortened = (command: string) => {
  const shown = redactSecrets(command).replace(/\s+/g, ' ').trim()
  return shown.length > 60 ? `${shown.slice(0, 59)}…` : shown
}

export function createUpdateCoordinator(needs: CoordinatorNeeds, first: CoordinatorState = { phase: 'idle' }) {
  const { shell, clock, client, trial, quit, noteProblem } = needs
  let state = first
  let release: Release | null = null
  /** Of the check, the download or the installation that runs. */
  let work = new AbortController()
  let checking: Promise<CoordinatorState> | null = null
  /** Somebody waits for the check that runs. */
  let isAsked = false
  /** A request to restart is being looked at. */
  let isRestarting = false
  /** The new version is in place. Nothing stops it any more. */
  let isHandedOver = false

  function set(next: CoordinatorState) {
    state = next
    needs.publish(state)
    return state
  }

  const isAt = (phase: 'available' | 'ready', version: string) => state.phase === phase && state.version === version

  /** What went wrong with an update stays to be read, until the person asks again or there is another one. */
  const mustStay = () => !isAsked && state.phase === 'error' && state.version !== undefined

  /** By the person, or by itself. All who ask at the same time share one answer. */
  function check(byPerson: boolean): Promise<CoordinatorState> {
    if (!['idle', 'checking', 'error'].includes(state.phase)) return Promise.resolve(state)
    isAsked ||= byPerson
    if (!mustStay() && state.phase !== 'checking') set({ phase: 'checking' })
    if (checking) return checking
    const own = runCheck().finally(() => {
      if (checking !== own) return
      checking = null
      isAsked = false
    })
    checking = own
    return own
  }

  async function runCheck() {
    const { signal } = work
    const outcome = await client.check(needs.channel(), signal)
    if (signal.aborted) return state
    if (outcome.kind === 'found' && (isAsked || outcome.release.version !== trial.unfitVersion())) {
      release = outcome.release
      return set({ phase: 'available', version: release.version, notes: cleanReleaseNotes(release.notes) })
    }
    if (outcome.kind === 'failed') noteProblem('update check', outcome.detail)
    if (mustStay()) return state
    if (outcome.kind === 'failed') return set({ phase: 'error', problem: outcome.reason })
    return set({ phase: 'idle', isLatest: outcome.kind === 'none' })
  }

  async function download(version: string) {
    if (!release || !isAt('available', version)) return state
    const { signal } = work
    let last = 0
    set({ phase: 'downloading', version, percent: 0 })
    const outcome = await client.download(release, signal, (exact) => {
      const percent = Math.min(100, Math.floor(exact))
      if (signal.aborted || percent === last) return
      last = percent
      set({ phase: 'downloading', version, percent })
    })
    if (signal.aborted) return state
    if (outcome.kind === 'done') return set({ phase: 'ready', version })
    noteProblem('update download', outcome.detail)
    return set({ phase: 'error', problem: outcome.reason, version })
  }

  /** With its commands as people are shown them. */
  async function findHold(endsCommands: boolean): Promise<UpdateHold | null> {
    const hold = await quit.holdsUpdate(endsCommands)
    return hold && { commands: hold.commands.map(shortened) }
  }

  /**
   * Installs as soon as nobody is at work. If somebody is, `confirm` says whether to wait for that; then the answer comes
   * when the wait is over.
   */
  async function restartWhenQuiet(confirm: (hold: UpdateHold) => Promise<WaitChoice>): Promise<CoordinatorState> {
    if (isRestarting || state.phase !== 'ready') return state
    const { version } = state
    isRestarting = true
    let choice: WaitChoice = 'wait'
    try {
      const hold = await findHold(false)
      if (hold) choice = await confirm(hold)
    } finally {
      isRestarting = false
    }
    return choice && isAt('ready', version) ? installWhenFree(version, choice === 'end') : state
  }

  /** With `endsCommands`, it doesn't wait for these if there is nothing else to wait for now. */
  async function installWhenFree(version: string, endsCommands: boolean): Promise<CoordinatorState> {
    const wait = (commands: string[]) => {
      const waiting = { phase: 'waiting', version, commands } as const
      set(waiting)
      return waiting
    }
    // Whoever sets another state ends this wait.
    for (let own = wait([]), ends = endsCommands; state === own; ends = false) {
      const held = await findHold(ends)
      if (state !== own) break
      if (!held) {
        if (!(await install(version, ends))) break
        own = wait([])
      } else if (`${held.commands}` !== `${own.commands}`) own = wait(held.commands)
      await pause(clock, quietPollMs)
    }
    return state
  }

  /** Answers whether it has to wait once more, because somebody has begun to work. */
  async function install(version: string, endsCommands: boolean) {
    const { signal } = work
    const own = set({ phase: 'installing', version })
    const outcome = await quit
      .shutdownForUpdate({
        endsCommands,
        signal,
        prepare: () => client.verify(release!),
        install() {
          const next = client.install(release!, () => trial.willTry(version))
          isHandedOver = true
          shell.app.relaunch({ ...next, arguments: [] })
          clock.after(0, shell.app.quit)
        },
      })
      .catch((error) => {
        trial.wontTry()
        noteProblem('update install', describeFailure(error))
        return 'failed' as const
      })
    if (state !== own) return false
    if (outcome === 'failed') set({ phase: 'error', problem: 'install', version })
    return outcome === 'busy'
  }

  /** Ends what is under way, as long as that can be ended. */
  function callOff() {
    if (isHandedOver) return false
    work.abort()
    work = new AbortController()
    return true
  }

  return {
    state: () => state,
    check,
    download,
    restartWhenQuiet,
    endCommands() {
      if (state.phase === 'waiting') void installWhenFree(state.version, true)
    },
    cancelWaiting() {
      if (state.phase !== 'waiting' && state.phase !== 'installing') return
      if (callOff()) set({ phase: 'ready', version: state.version })
    },
    /** Another channel counts. */
    startOver() {
      if (!callOff()) return
      checking = null
      isAsked = false
      if (state.phase !== 'idle') set({ phase: 'idle' })
    },
  }
}
