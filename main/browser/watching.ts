/** What happens in a page of a side browser, noted in its tab. */
import type { Shell, ShellWindow, WebDownload, WebView } from '#desktop/shell.ts'
import type { Clock } from '#core/clock.ts'
import type { BrowserPrefsService } from '#main/browserPrefs/browserPrefs.ts'
import { cleanText, readWebUrl } from './addresses.ts'
import type { TabConsole } from './console.ts'
import { ask, askDialog, chooseFiles, dismissDialogs, hostOf } from './dialogs.ts'
import { admitDownload, type DownloadStatus, handleDownload } from './downloads.ts'
import { noteTouch } from './hands.ts'
import { isDriven, isHere, pageSize, type SideState } from './state.ts'
import { forgetProblem, type Tab, type TabProblem } from './tab.ts'

export interface WatchNeeds {
  shell: Pick<Shell, 'views' | 'dialogs'>
  clock: Clock
  uuid(): string
  prefs: Pick<BrowserPrefsService, 'checkAgentUrl' | 'downloadFolder' | 'rememberDownload'>
  logError(context: string, error: unknown): void
}

export interface Watcher {
  window: ShellWindow
  state: SideState
  log: TabConsole
  isShown(): boolean
  publish(): void
  /** Forgets a notice about an address that wasn't opened. */
  forgetNotice(): void
  showProblem(problem: TabProblem, tab: Tab): void
  closeTab(tab: Tab, next: string): void
}

export function watchPage(needs: WatchNeeds, watcher: Watcher, tab: Tab, view: WebView) {
  const { window, state, log, publish } = watcher
  const isInFront = () => isHere(state, tab) && tab.id === state.activeId
  const publishIfInFront = () => {
    if (isInFront()) publish()
  }
  const fail = (problem: TabProblem) => {
    if (isInFront()) watcher.showProblem(problem, tab)
    else tab.problem = problem
  }
  const visit = (url: string) => {
    if (readWebUrl(url)) tab.lastUrl = state.lastUrl = url
  }
  const lose = () => {
    dismissDialogs(tab)
    Object.assign(tab, { errorCode: null, errorDescription: 'RENDER_PROCESS_GONE', typed: false })
    fail('unreachable')
  }

  tab.view = view
  // The pane may have changed its size while the page was on its way.
  view.resize(pageSize(state))
  view.intercept((input) => {
    noteTouch(tab, input, needs.clock)
    return false
  })
  // The list has the names of all.
  view.onChange(() => isHere(state, tab) && publish())
  view.onNavigationStart((url) => {
    if (!isHere(state, tab) || !readWebUrl(url)) return
    forgetProblem(tab)
    tab.lastOfOld = tab.console.at(-1) ?? null
    if (tab.id === state.agentId) state.refusal = null
    if (!isInFront()) return
    watcher.forgetNotice()
    publish()
  })
  view.onNavigated((url, sameDocument) => {
    tab.pendingUrl = null
    if (!sameDocument) {
      // A page that only begins itself anew is still the one that shall be silent.
      if (tab.personal || isDriven(state, tab)) tab.silent = false
      dismissDialogs(tab)
      log.dropOld(tab)
      // Many pages change their address while one fills them in.
      tab.typed = false
    }
    tab.personal = false
    visit(url)
    publishIfInFront()
  })
  view.onFailed(({ url, code, name }) => {
    if (!isHere(state, tab)) return
    tab.personal = false
    if (code === -3) {
      if (tab.pendingUrl === url) tab.pendingUrl = null
      return publishIfInFront()
    }
    const description = cleanText(name, 500)
    log.dropOld(tab)
    log.addConsoleEntry(tab, {
      kind: 'load',
      level: 'error',
      message: `${description} (${code})`,
      source: url,
      line: 0,
    })
    Object.assign(tab, { pendingUrl: null, errorCode: code, errorDescription: description })
    visit(url)
    fail(code === -20 ? 'blocked' : 'unreachable')
  })
  view.onConsole(({ text, ...line }) => log.addConsoleEntry(tab, { kind: 'console', message: text, ...line }))
  view.onCrashed(lose)
  view.onClosed(() => {
    if (!isHere(state, tab) || tab.view !== view) return
    tab.view = null
    if (tab.opened?.from) watcher.closeTab(tab, tab.opened.from)
    else lose()
    publish()
  })

  const canAsk = () => !isDriven(state, tab) && isInFront() && watcher.isShown()
  view.onDialog((dialog) => {
    if (!tab.silent && canAsk()) {
      askDialog(tab, view, needs.uuid(), dialog)
      return publish()
    }
    dialog.answer(false)
    if (tab.silent) return
    const message = `The page said: ${dialog.message}`
    log.addConsoleEntry(tab, { kind: 'console', level: 'info', message, source: view.url, line: 0 })
  })
  view.onFileChooser((chooser) => {
    // It covers the window, and a script can ask for the next one at once. So each takes a press of its own.
    if (!canAsk() || tab.chose === tab.touched) return
    tab.chose = tab.touched
    void chooseFiles(needs.shell, window, chooser)
  })
  view.onColourChooser(({ colour, choose }) => {
    if (!canAsk()) return
    ask(tab, view, { id: needs.uuid(), kind: 'colour', text: colour }, (accept, chosen) => {
      if (accept && chosen) choose(chosen)
    })
    publish()
  })
  view.onRefused(({ permission, url }) => {
    const from = [url, view.url].find(readWebUrl) ?? tab.lastUrl ?? ''
    tab.permissionDenied = { permission, url: cleanText(from, 512) }
    publishIfInFront()
  })
  view.onDownload((download) => {
    const { downloadFolder: folder, rememberDownload: remember } = needs.prefs
    const { generation } = state
    const tell = (status: DownloadStatus) => {
      if (generation !== state.generation) return
      state.download = status
      publish()
    }
    const handle = (one: WebDownload, refused: boolean) =>
      void handleDownload(one, { folder, remember, uuid: needs.uuid }, refused, tell).catch((error) =>
        needs.logError('browser download', error),
      )
    if (isDriven(state, tab)) return handle(download, true)
    admitDownload(tab.giving, download, {
      site: hostOf(view),
      keep: (one) => handle(one, false),
      ask(answer) {
        ask(tab, view, { id: needs.uuid(), kind: 'downloads' }, answer)
        publishIfInFront()
      },
    })
  })
  publishIfInFront()
}
