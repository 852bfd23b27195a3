/**
 * What a window's page knows of its host: its Engine, its folder, who is signed in, and whatever else concerns it. One
 * record says it all, and each change sends it anew.
 */
import type { Handlers } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import type { EngineView, HostState, UpdateState } from '#core/records/hostState.ts'
import type { Page, Shell } from '#desktop/shell.ts'
import type { EngineRegistry } from '#main/engine/engine.ts'
import { liveContexts, type WindowContext, type WindowContexts } from '#main/windows/context.ts'
import type { StateAccount } from './account.ts'
import { createDiskSpace, type DiskSpaceNeeds } from './diskSpace.ts'
import { createIncarnations } from './incarnation.ts'
import { createLastPerson, type LastPersonNeeds } from './lastPerson.ts'

export interface HostStatesNeeds extends LastPersonNeeds, Pick<DiskSpaceNeeds, 'statfs'> {
  shell: { app: Pick<Shell['app'], 'assistiveTech' | 'onWake'> }
  clock: Clock
  uuid(): string
  windowContexts: WindowContexts
  engines: Pick<EngineRegistry<WindowContext>, 'REPLAY_MODE' | 'configuredEngine' | 'accountEngineFor'>
  account: StateAccount
  folders: { scratchFolder(): string | null; canonicalHomeDir(): string | null }
  services: {
    updateStateForPages(): UpdateState | null
    lastRunUnexpected(): boolean
    unreadableSessionCount(): number
    hasCompanion(): boolean
    /** Withdraws what plugins' interfaces in a page may do, where window, Engine or account are others now. */
    retireInactiveGrants(page: Page): void
  }
}

export type HostStates = ReturnType<typeof createHostStates>

/**
 * Builds each window's state record and pushes it to the page. hostStateFor assembles the record,
 * sendHostState pushes one, and broadcastHostState does so for each live window. They share the
 * revision counters, the last person and the disk figures, so everything here must come from one
 * call of this function.
 */
export function createHostStates(needs: HostStatesNeeds) {
  const { shell, clock, userData, windowContexts, engines, account, folders, services } = needs
  const { accountEngineFor, REPLAY_MODE } = engines
  // Weak keys let a counter go together with its window's context. A window that isn't in here yet
  // begins at 1.
  const revisions = new WeakMap<WindowContext, number>()
  const lastPerson = createLastPerson(needs)
  const accountIncarnation = createIncarnations({ accountEngineFor, account, uuid: needs.uuid })
  const disk = createDiskSpace({
    clock,
    userData,
    statfs: needs.statfs,
    // Read anew at each call, so it follows windows that open, close or change folder. Two windows
    // on one folder give one entry, and a window without a folder gives none.
    folders: () => new Set(liveContexts(windowContexts).flatMap(({ folder }) => (folder === null ? [] : [folder]))),
    changed(folder) {
      // Free space concerns one folder, so windows on other folders get no new record and use up
      // no revision.
      for (const window of liveContexts(windowContexts)) if (window.folder === folder) sendHostState(window)
    },
  })

  // No timer has run while the computer slept.
  shell.app.onWake(() => {
    // refreshDiskSpaceNow is a const declared further down, so this callback must not run before
    // createHostStates has got past that line.
    for (const window of liveContexts(windowContexts)) void refreshDiskSpaceNow(window)
  })

  const refreshDiskSpaceNow = ({ folder }: WindowContext) => disk.refreshDiskSpace(folder, true)

  // The window's own Engine answers first. Without one, the configuration decides: no error means
  // 'stopped', and an error means 'unavailable' with that error as the message.
  function engineView({ engine }: WindowContext): EngineView {
    if (engine) return engine.view
    const { error } = engines.configuredEngine()
    const none = { commit: null, version: null }
    if (error === null) return { ...none, state: 'stopped', source: null, message: null }
    return { ...none, state: 'unavailable', source: REPLAY_MODE ? 'replay' : 'attached', message: error }
  }

  // Joins the account's view with the last person on record. It also writes that record, so
  // building a state is more than a read.
  function accountState(window: WindowContext): HostState['account'] {
    const engine = accountEngineFor(window)
    const view = account.accountView(engine)
    const known = account.isAccountKnown(engine)
    const last = lastPerson.get()
    // While the account isn't known yet, the last person stands in, so the page needn't show
    // nobody in the meantime. The incarnation stays null, as this person isn't confirmed. This
    // must return before the next line.
    if (view.person === null && !known && last) return { ...view, person: last, incarnation: null }
    // Someone signed in is stored, and a known account without a person clears the record with
    // null. While the account is unknown, the record stays as it is.
    if (view.signedIn || (view.person === null && known)) lastPerson.set(view.person)
    // An incarnation is given only when the person shown is also the one whose account id the
    // Engine has; otherwise it is null.
    const own = view.signedIn && view.person?.id === account.accountIdOf(engine)
    return { ...view, incarnation: own ? accountIncarnation(window) : null }
  }

  /** The state at this moment. Each one has a higher number than the one before, so that a page can keep the latest. */
  function hostStateFor(window: WindowContext): HostState {
    // Answers to 'vl:state' and pushed records draw on the same counter: if a page asks first and
    // gets 1, the next push carries 2.
    const stateRevision = (revisions.get(window) ?? 0) + 1
    revisions.set(window, stateRevision)
    const scratchFolder = folders.scratchFolder()
    const homeDir = folders.canonicalHomeDir()
    const unreadableSessions = services.unreadableSessionCount()
    const freeBytes = disk.freeSpaceOf(window.folder)
    return {
      replay: REPLAY_MODE,
      engine: engineView(window),
      account: accountState(window),
      stateRevision,
      ...(account.platformBaseUrl() !== null && { platform: true }),
      workspace: window.folder,
      ...(scratchFolder !== null && { scratchFolder }),
      ...(scratchFolder !== null && scratchFolder === window.folder && { homeFolder: true }),
      ...(homeDir !== null && { homeDir }),
      updatedEngine: window.updated,
      update: services.updateStateForPages(),
      lastRun: services.lastRunUnexpected() ? 'unexpected' : null,
      ...(unreadableSessions > 0 && { unreadableSessions }),
      ...(freeBytes !== null && { disk: { freeBytes } }),
      ...(shell.app.assistiveTech === true && { assistiveTech: true }),
      ...(services.hasCompanion() && { chromeCompanion: true }),
    }
  }

  function sendHostState(window: WindowContext) {
    const { closed, page } = window.window
    // Checked before the state is built, so a closed window uses up no revision and nothing is
    // pushed to its page.
    if (closed) return
    const state = hostStateFor(window)
    // Grants are withdrawn before the push, so they are already gone when the page hears of the
    // change.
    services.retireInactiveGrants(page)
    page.push('vl:state-changed', state)
  }

  function broadcastHostState() {
    for (const window of liveContexts(windowContexts)) sendHostState(window)
  }

  return {
    hostStateFor,
    sendHostState,
    broadcastHostState,
    accountIncarnation,
    readFreeSpace: disk.readFreeSpace,
    freeSpaceOf: disk.freeSpaceOf,
    refreshDiskSpace: disk.refreshDiskSpace,
    refreshDiskSpaceNow,
    startDiskSpaceTimer: disk.startDiskSpaceTimer,
    handlers: { 'vl:state': hostStateFor } satisfies Partial<Handlers<WindowContext>>,
  }
}
