/** The main windows on a shell in memory, with a folder of their own on the disk and everything else under the test's hand. */
import { mkdirSync, realpathSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { DraftsStatus } from '#core/records/application.ts'
import { createFakeShell, type FakeShellOptions } from '#desktop/fake/fakeShell.ts'
import type { ShellWindow } from '#desktop/shell.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import { createHostTexts } from '#main/texts/texts.ts'
import type { WindowContext, WindowContexts } from '#main/windows/context.ts'
import { createFolders, type FolderHistory } from '#main/windows/folders.ts'
import { createAppWindows } from '#main/windows/windows.ts'
import { createHandMovedEngines } from './engines.ts'

/** Give `root` to begin again where another run has ended. */
export function createTestWindows({ root = temporaryFolder(), ...options }: FakeShellOptions & { root?: string } = {}) {
  // With the same `root`, a second call finds the files of the first; the history, engines and
  // window contexts begin empty again.
  const userData = join(root, 'data')
  const shell = createFakeShell({ dataFolder: userData, ...options })
  const { clock } = shell
  // One map for both sides: it is handed to the windows code, and the engines look in it to see
  // whether a window uses them.
  const windowContexts: WindowContexts = new Map()
  const engines = createHandMovedEngines(windowContexts)
  const texts = createHostTexts({ userData, localeFolder: root, languages: () => ['en'] })
  const history = createShortHistory()
  const heard = { states: [] as WindowContext[], retired: 0, errors: [] as unknown[] }
  // `confirmDraftsSaved` reads `status` when it is asked, so a test can change it beforehand;
  // `asked` counts the questions.
  const drafts: { status: DraftsStatus | null; asked: number } = { status: { saved: true, active: false }, asked: 0 }
  const terminals = { busy: false }
  const worktrees: string[] = []
  let quitting = false

  const folders = createFolders({
    shell,
    environment: { RIDAVUZ_HOME: join(root, 'ridavuz') },
    home: root,
    history,
    replay: false,
    // Folders and windows need each other. The arrow reads `windows` when called, after it is set
    // below; naming `windows.switchWindowFolder` directly would throw here.
    switchWindowFolder: (window, folder) => windows.switchWindowFolder(window, folder),
    // Gives the test's own array, so paths pushed later count from the next question on.
    worktreesOf: async () => worktrees,
  })
  const windows = createAppWindows({
    shell,
    clock,
    userData,
    appEntryUrl: 'app://ridavuz/index.html',
    texts,
    windowContexts,
    engines,
    folders,
    history,
    quit: {
      isQuitting: () => quitting,
      async confirmDraftsSaved() {
        drafts.asked++
        return drafts.status
      },
    },
    state: {
      // Keeps the context itself, not a copy: a later look shows what it has become since.
      sendHostState: (window) => void heard.states.push(window),
      refreshDiskSpace: async () => {},
      startDiskSpaceTimer() {},
    },
    services: {
      logError: (context, error) => void heard.errors.push([context, error]),
      retireWindowGrants: () => void heard.retired++,
      resetBrowserScope() {},
      closeOtherFolderTerminals() {},
      runsInTerminal: () => terminals.busy,
      watchEngineForBrowserTools() {},
      watchEngineForComputerUse() {},
    },
  })

  const contextOf = (window: ShellWindow) => windowContexts.get(window.page.id)!
  return {
    root,
    userData,
    shell,
    clock,
    windowContexts,
    engines,
    texts,
    history,
    heard,
    drafts,
    terminals,
    /** Those of the repository of any window. */
    worktrees,
    folders,
    windows,
    contextOf,
    /** A real folder to work in. */
    folder(name: string) {
      const path = join(root, name)
      // Nested names such as `project/.ridavuz/worktrees/tree` work, and a folder that exists is
      // kept. The path isn't resolved, so comparing it with a real path needs a `root` without
      // links.
      mkdirSync(path, { recursive: true })
      return path
    },
    /** Opens a window and waits until the person sees it. */
    async open(...given: Parameters<typeof windows.createAppWindow>) {
      const window = await windows.createAppWindow(...given)
      // Moves the test's clock on, so that what opening has put off for up to 100 ms can happen
      // before the context is handed out.
      await clock.advance(100)
      return contextOf(window)
    },
    beginsQuitting: () => void (quitting = true),
  }
}

function createShortHistory(): FolderHistory {
  let recent: string[] = []
  let picked: string[] = []
  let scratch = false
  return {
    canonicalFolder(path) {
      try {
        // `statSync` follows links, so a link to a folder counts and comes back as the folder it
        // leads to; a missing path throws and becomes null.
        return statSync(path).isDirectory() ? realpathSync.native(path) : null
      } catch {
        return null
      }
    },
    recentFolders: () => recent,
    // Recording `one` onto [two, one] gives [one, two]. The list has no limit, so `wasOpened`
    // still knows folders that are no longer offered.
    recordRecentFolder: (folder) => void (recent = [folder, ...recent.filter((one) => one !== folder)]),
    wasOpened: (folder) => recent.includes(folder),
    pickedFolders: () => picked,
    recordPickedFolder: (folder) => void (picked = [folder, ...picked]),
    scratchPreferred: () => scratch,
    setScratchPreferred: (preferred) => void (scratch = preferred),
  }
}
