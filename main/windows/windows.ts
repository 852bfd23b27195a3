/**
 * The main windows. Each shows one folder, or none, and talks to that folder's Engine. They come back where they were:
 * the open ones with the next start, a closed one with the next window on its folder.
 */
import type { Handlers } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import type { Page, Rectangle, Shell, ShellWindow } from '#desktop/shell.ts'
import type { EngineRegistry, EngineSupervisor } from '#main/engine/engine.ts'
import { type ClosingNeeds, createClosing } from './closing.ts'
import { liveContexts, type WindowContext, type WindowContexts } from './context.ts'
import type { createFolders, FolderHistory } from './folders.ts'
import { cascadeWindowBounds, clampZoom, fitWindowBounds, minimumSize } from './placement.ts'
import { freeSlotKey } from './slots.ts'
import { windowBackgroundColor } from './theme/storedTheme.ts'
import { type OpenWindowEntry, readWindowState, saveOpenWindowList, saveSlotBounds } from './windowFile.ts'

export interface AppWindowsNeeds extends ClosingNeeds {
  shell: Pick<Shell, 'app' | 'windows' | 'displays' | 'dialogs'>
  clock: Clock
  userData: string
  /** The address of the document that every window shows. */
  appEntryUrl: string
  windowContexts: WindowContexts
  engines: Pick<
    EngineRegistry<WindowContext>,
    | 'folderEngine'
    | 'engineInUse'
    | 'scheduleIdleStop'
    | 'cancelIdleStop'
    | 'updateHealthPauses'
    | 'releaseChromeTarget'
  >
  folders: Pick<ReturnType<typeof createFolders>, 'defaultWindowFolder' | 'repositoryOf'>
  history: Pick<FolderHistory, 'canonicalFolder'>
  state: {
    sendHostState(window: WindowContext): void
    refreshDiskSpace(folder: string | null): Promise<void>
    startDiskSpaceTimer(): void
  }
  services: WindowServices
}

/** What other services have in a window. */
export interface WindowServices {
  logError(context: string, error: unknown): void
  /** Withdraws what plugins' interfaces in a page may do. */
  retireWindowGrants(page: Page): void
  resetBrowserScope(window: WindowContext, folder: string | null): void
  closeOtherFolderTerminals(window: WindowContext): void
  runsInTerminal(window: WindowContext): boolean
  watchEngineForBrowserTools(engine: EngineSupervisor): void
  watchEngineForComputerUse(engine: EngineSupervisor): void
}

export interface NewWindowOptions {
  /** The slot whose place it takes. */
  slot?: string
  /** Takes the keyboard when it appears (unless false). */
  focus?: boolean
}

export type AppWindows = ReturnType<typeof createAppWindows>

const saveAfterMs = 400
const lossPatienceMs = 1_000

export function createAppWindows(needs: AppWindowsNeeds) {
  const { shell, clock, userData, windowContexts, engines, folders, history, quit, state, services } = needs
  const closing = createClosing(needs)
  /** Windows that are about to open: their slots, and where they will stand. */
  const coming = new Map<string, Rectangle>()
  /** For each window the moment in which the person sees it. */
  const seen = new WeakMap<ShellWindow, Promise<void>>()
  let restoring = false
  /** Windows of the last run whose folder is away, on a disk that isn't plugged in, say. They may come back next time. */
  let away: Required<OpenWindowEntry>[] = []

  shell.app.onWillQuit(() => {
    for (const context of windowContexts.values()) saveBounds(context)
  })

  const slotsInUse = (but?: WindowContext) =>
    new Set([...coming.keys(), ...liveContexts(windowContexts).flatMap((one) => (one === but ? [] : [one.slot]))])

  /** A place for a window on this folder: one that waits for the folder, or else a free one. */
  function freePlace(folder: string | null, taken: ReadonlySet<string>) {
    const back = away.find(({ workspace }) => workspace === folder)
    away = away.filter((entry) => entry !== back)
    return freeSlotKey(folder, new Set([...taken, ...away.map(({ slot }) => slot)]))
  }

  const otherWindowContexts = (context: WindowContext | null) =>
    liveContexts(windowContexts).filter((other) => other !== context)

  /** Opens a window on a folder, on none (null), or on the one that the person would expect (left out). */
  async function createAppWindow(
    folder: string | null = folders.defaultWindowFolder(),
    hash = '',
    options: NewWindowOptions = {},
  ): Promise<ShellWindow> {
    const taken = slotsInUse()
    const slot = options.slot && !taken.has(options.slot) ? options.slot : freePlace(folder, taken)
    const saved = readWindowState(userData)
    const own = saved.slots[slot]
    const source = own ?? (taken.size === 0 ? saved.primary : null)
    const areas = shell.displays.all().map(({ workArea }) => workArea)
    const fitted = fitWindowBounds(source, areas)
    const others = [...liveContexts(windowContexts).map(({ window }) => window.normalBounds), ...coming.values()]
    const { maximized, ...bounds } = own ? fitted : cascadeWindowBounds(fitted, others, areas)
    coming.set(slot, bounds)
    try {
      const pages = liveContexts(windowContexts).map(({ window }) => window.page)
      const background = await windowBackgroundColor(shell.app, pages, clock)
      return await shell.windows.open({
        url: `${needs.appEntryUrl}${hash}`,
        title: 'Ridavuz',
        bounds,
        maximized,
        minimumSize,
        background,
        zoom: clampZoom(source?.zoomFactor),
        focus: options.focus ?? true,
        prepare(window) {
          coming.delete(slot)
          enter(window, slot, folder)
        },
      })
    } finally {
      coming.delete(slot)
    }
  }

  /** Makes a window known, before its page can ask for anything. */
  function enter(window: ShellWindow, slot: string, folder: string | null) {
    const context: WindowContext = {
      window,
      slot,
      folder,
      engine: null,
      unwatch() {},
      startCommit: undefined,
      updated: false,
      subscriptions: new Map(),
    }
    windowContexts.set(window.page.id, context)
    const sight = new Promise<void>((done) => {
      window.onPainted(done)
      window.onClosed(done)
    })
    seen.set(window, sight)
    window.page.onNavigationStart(({ main, sameDocument }) => {
      if (!main || sameDocument) return
      endWindowStreams(context)
      forgetCommit(context)
    })
    window.page.onCrashed(() => endWindowStreams(context))
    window.onState(engines.updateHealthPauses)

    let cancelSave = () => {}
    const saveSoon = () => {
      cancelSave()
      cancelSave = clock.after(saveAfterMs, () => saveBounds(context))
    }
    for (const on of [window.onBounds, window.onState, window.page.onZoom]) on(saveSoon)
    window.onClose(() => saveBounds(context))

    let asked = false
    closing.watchClose(context, () => {
      asked = true
    })
    window.onClosed(() => {
      cancelSave()
      leave(context, asked)
    })
    switchWindowFolder(context, folder)
    saveOpenWindows()
    state.startDiskSpaceTimer()
  }

  function leave(context: WindowContext, asked: boolean) {
    endWindowStreams(context)
    context.unwatch()
    windowContexts.delete(context.window.page.id)
    if (asked) saveOpenWindows()
    // A browser that dies takes all windows with it. They were not closed, and come back with the next start.
    else clock.after(lossPatienceMs, () => shell.app.ready && saveOpenWindows())
    leaveEngine(context.engine)
    engines.updateHealthPauses()
  }

  function leaveEngine(engine: EngineSupervisor | null) {
    if (!engine || engines.engineInUse(engine)) return
    releaseChrome(engine)
    engines.scheduleIdleStop(engine)
  }

  const releaseChrome = (engine: EngineSupervisor) =>
    engines.releaseChromeTarget(engine).catch((error) => services.logError('chrome target', error))

  function saveBounds(context: WindowContext) {
    const { window, slot } = context
    if (window.closed) return
    const bounds = { ...window.normalBounds, maximized: window.maximized, zoomFactor: clampZoom(window.page.zoom) }
    try {
      saveSlotBounds(userData, slot, bounds, liveContexts(windowContexts)[0] === context)
    } catch {
      // The window opens elsewhere next time.
    }
  }

  /** Remembers which windows are open. What closes while the application ends stays remembered. */
  function saveOpenWindows() {
    if (restoring || quit.isQuitting()) return
    const open = new Map(liveContexts(windowContexts).map(({ slot, folder }) => [slot, { slot, workspace: folder }]))
    try {
      saveOpenWindowList(userData, [...open.values(), ...away])
    } catch {
      // The next start opens what was remembered before.
    }
  }

  function endWindowStreams(context: WindowContext) {
    services.retireWindowGrants(context.window.page)
    for (const subscription of context.subscriptions.values()) subscription.abort()
    context.subscriptions.clear()
  }

  /** From here on another commit of the Engine is news. */
  function forgetCommit(context: WindowContext) {
    const view = context.engine?.view
    context.startCommit = view?.state === 'ready' ? view.commit : undefined
    context.updated = false
  }

  /** Takes a window to a folder; to its own one, to give it that folder's present Engine. */
  function switchWindowFolder(context: WindowContext, folder: string | null) {
    const { engine: oldEngine, folder: oldFolder } = context
    context.unwatch()
    context.unwatch = () => {}
    endWindowStreams(context)
    if (folder !== oldFolder) {
      context.folder = folder
      if (oldFolder !== null) context.slot = freePlace(folder, slotsInUse(context))
      saveOpenWindows()
    }
    services.resetBrowserScope(context, folder)
    services.closeOtherFolderTerminals(context)

    const engine = engines.folderEngine(folder)
    context.engine = engine
    engines.cancelIdleStop(engine)
    if (oldEngine !== engine) leaveEngine(oldEngine)
    engines.updateHealthPauses()
    forgetCommit(context)
    if (engine) {
      services.watchEngineForBrowserTools(engine)
      services.watchEngineForComputerUse(engine)
      context.unwatch = engine.onChange(() => followEngine(context, engine))
      // One that gave up before anybody looked tries again.
      engine.retry()
      engine.start()
    }
    state.sendHostState(context)
    void state.refreshDiskSpace(folder)
  }

  function followEngine(context: WindowContext, engine: EngineSupervisor) {
    const { state: now, commit } = engine.view
    if (now !== 'ready') void releaseChrome(engine)
    else if (context.startCommit === undefined) context.startCommit = commit
    else if (context.startCommit !== commit) context.updated = true
    state.sendHostState(context)
  }

  /** The windows of the last run that can come back; `first` is a folder that this start was given. */
  function restorableWindows(first: string | null = null): OpenWindowEntry[] {
    const found = new Map<string, OpenWindowEntry>()
    away = []
    for (const { slot = '', workspace } of readWindowState(userData).openWindows) {
      if (found.has(slot)) continue
      const folder = workspace === null ? null : (history.canonicalFolder(workspace) ?? folders.repositoryOf(workspace))
      if (folder !== null || workspace === null) found.set(slot, { slot, workspace: folder })
      else away.push({ slot, workspace })
    }
    const entries = [...found.values()]
    if (first === null) return entries.length > 0 ? entries : [{ workspace: folders.defaultWindowFolder() }]
    const named = entries.find(({ workspace }) => workspace === first) ?? { workspace: first }
    return [named, ...entries.filter((entry) => entry !== named)]
  }

  /** Begins with the Engine that is needed first, while nothing else is there yet. */
  function startFirstEngine(first: string | null = null) {
    const entries = restorableWindows(first)
    const folder = entries[0]?.workspace ?? null
    const engine = folder === null ? null : engines.folderEngine(folder)
    if (engine?.mode.kind === 'launch') engine.start()
    return entries
  }

  /** Opens the first window and, once the person sees it, the others behind it. One that fails leaves the others alone. */
  async function restoreWindows(entries: readonly OpenWindowEntry[]): Promise<ShellWindow[]> {
    const windows: ShellWindow[] = []
    restoring = true
    for (const { slot, workspace } of entries) {
      try {
        const window = await createAppWindow(workspace, '', { slot, focus: windows.length === 0 })
        windows.push(window)
        if (windows.length === 1) await seen.get(window)
      } catch (error) {
        services.logError('restore window', error)
      }
    }
    restoring = false
    // One may have opened and failed only afterwards. With none at all, a new one is worth a try.
    if (liveContexts(windowContexts).length === 0) windows.push(await createAppWindow())
    saveOpenWindows()
    return windows
  }

  const handlers = {
    async 'vl:new-window'() {
      await createAppWindow(null)
    },
  } satisfies Partial<Handlers<WindowContext>>

  return {
    createAppWindow,
    switchWindowFolder,
    startFirstEngine,
    restorableWindows,
    restoreWindows,
    saveOpenWindows,
    endWindowStreams,
    otherWindowContexts,
    handlers,
  }
}
