/**
 * Updates of the application: when it looks for them by itself, what pages see of them and may ask for, and the channel
 * that the person has chosen. What happens to one update is the matter of `coordinator.ts`.
 */
import { join } from 'node:path'
import { type Clock, onTheBeat } from '#core/clock.ts'
import type { UpdateCommand } from '#core/records/application.ts'
import type { UpdateState } from '#core/records/hostState.ts'
import type { Shell } from '#desktop/shell.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import { readOwnFile, writePrivateFile } from '#main/files/files.ts'
import type { Quit } from '#main/quit/quit.ts'
import type { Environment } from '#main/run/run.ts'
import { runningProgram, type ThisBuild } from '#main/start/settings.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import { createUpdateClient } from './client.ts'
import { createUpdateCoordinator, type UpdateCoordinator } from './coordinator.ts'
import { chooseUpdateChannel, readUpdateFeed } from './feed.ts'
import { createUpdateMenu } from './menu.ts'
import type { Channel } from './release.ts'
import { createTrial } from './trial.ts'

/**
 * The whole object is also handed to the menu, the trial, the client and the coordinator, so a
 * field that isn't used in this file may still be needed by one of them.
 */
export interface UpdatesNeeds {
  shell: Pick<Shell, 'app' | 'windows' | 'dialogs'>
  clock: Clock
  fetch: Fetch
  environment: Environment
  userData: string
  build: ThisBuild
  texts: Pick<HostTexts, 'hostTranslate'>
  quit: Pick<Quit, 'holdsUpdate' | 'shutdownForUpdate'>
  broadcastHostState(): void
  noteProblem(kind: string, detail: string): void
  logError(context: string, error: unknown): void
}

export type Updates = ReturnType<typeof createUpdates>

const firstCheckMs = 10_000
/**
 * Four hours, 14,400,000 ms.
 */
const nextCheckMs = 4 * 60 * 60 * 1000

export function createUpdates(needs: UpdatesNeeds) {
  const { clock, environment, userData, build, broadcastHostState } = needs
  const channelFile = join(userData, 'update', 'channel')
  const feed = readUpdateFeed(build, environment)
  // The file ends with a line break, hence the trim. Without a saved choice the environment and
  // the version decide.
  let channel = chooseUpdateChannel(build.version, environment, readOwnFile(channelFile)?.trim())
  /** Null where the application doesn't update itself. */
  let coordinator: UpdateCoordinator | null = null
  let menuChanged = () => {}
  // The coordinator is asked for through a function because it doesn't exist yet; `initUpdates`
  // sets it later or leaves it null.
  const menu = createUpdateMenu({ ...needs, version: build.version, coordinator: () => coordinator })
  /** What the windows' icons show. */
  let progress: number | null = null

  // Runs after each change of state. The icons and the menu come before the broadcast, so whoever
  // reacts to that finds them up to date.
  function publish() {
    const state = coordinator?.state()
    // At least 0.01, so that a download at 0 percent already shows a bar; 25 percent gives 0.25.
    // Null takes the bar away.
    const part = state?.phase === 'downloading' ? Math.max(0.01, state.percent / 100) : null
    if (part !== progress) needs.shell.windows.setProgress(part)
    progress = part
    menuChanged()
    broadcastHostState()
  }

  function initUpdates(changed: () => void) {
    menuChanged = changed
    const program = runningProgram(build, environment)
    if (program === null) return
    const trial = createTrial(needs)
    // Comes before the look at the feed: a version that was just installed has to be put to the
    // test even where no feed is set up. The result is the version that failed, or null.
    const failed = trial.begin(program)
    if (!feed) return
    coordinator = createUpdateCoordinator(
      {
        ...needs,
        client: createUpdateClient({ ...needs, feed, version: build.version }),
        trial,
        // A function, since the channel can change while the coordinator lives.
        channel: () => channel,
        publish,
      },
      failed === null ? undefined : { phase: 'error', problem: 'install', version: failed },
    )
    // Until here pages were told null. This shows them that updates are on, or that the last one
    // failed, without waiting for the first check.
    publish()
    clock.after(firstCheckMs, look)
  }

  function look() {
    // False marks a check that nobody asked for. It isn't awaited, so the next one is planned
    // whatever becomes of it.
    void coordinator?.check(false)
    clock.after(onTheBeat(clock, nextCheckMs), look)
  }

  function updateStateForPages(): UpdateState | null {
    const state = coordinator?.state()
    if (!state) return null
    // Each phase has its own fields, and pages get one flat shape: what a phase lacks becomes
    // null, `commands` is there just while waiting, and the channel `latest` is called `stable`.
    return {
      phase: state.phase,
      version: 'version' in state ? (state.version ?? null) : null,
      current: build.version,
      percent: state.phase === 'downloading' ? state.percent : null,
      channel: channel === 'beta' ? 'beta' : 'stable',
      problem: state.phase === 'error' ? state.problem : null,
      ...(state.phase === 'waiting' && { commands: state.commands }),
      latest: state.phase === 'idle' && state.isLatest === true,
    }
  }

  /** Throws when the choice can't be kept; the old one then still holds. */
  function chooseChannel(next: Channel) {
    // Written before anything in memory changes, so an error here leaves the old channel in force.
    writePrivateFile(channelFile, `${next}\n`)
    channel = next
    // Must follow the assignment, because the coordinator reads the channel through its function
    // when it begins anew.
    coordinator?.startOver()
    publish()
  }

  async function handleUpdateCommand(command: UpdateCommand) {
    if (!coordinator) return
    const state = coordinator.state()
    switch (command.op) {
      case 'check':
        await coordinator.check(true)
        break
      // The page follows the state; nobody waits for the end of these.
      case 'download':
        // A second click, or one on a page that lags behind, finds another phase and does nothing.
        if (state.phase === 'available') void coordinator.download(state.version)
        break
      case 'restart':
        // Pages have no dialog for this, so the question of what to do while work goes on is
        // answered with waiting.
        void coordinator.restartWhenQuiet(async () => 'wait')
        break
      case 'end_commands':
        coordinator.endCommands()
        break
      case 'cancel':
        coordinator.cancelWaiting()
        break
      case 'channel':
        chooseChannel(command.channel === 'beta' ? 'beta' : 'latest')
    }
  }

  return {
    initUpdates,
    updateStateForPages,
    handleUpdateCommand,
    updateMenuItem: menu.updateMenuItem,
    /** A line for the diagnostics. */
    describeUpdates() {
      if (!feed || !coordinator) return 'not set up; off'
      // Protocol and host alone; the path of the feed stays out of the diagnostics.
      const from = `${feed.url.protocol}//${feed.url.host}, ${channel === 'beta' ? 'beta' : 'stable'} channel`
      return `${from}; ${coordinator.state().phase}`
    },
  }
}
