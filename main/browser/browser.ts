/**
 * The web browser beside a window's conversation, for the person and for the agent's tools.
 *
 *   sideBrowser.ts, state.ts   that of one window, and what its page hears       watching.ts   what happens in its pages
 *   rules.ts, hands.ts         where pages may go, and whose turn it is there    pick.ts, console.ts, dialogs.ts, downloads.ts
 */
import type { Handlers } from '#core/channels/types.ts'
import type { BrowserCapture, BrowserCommand, BrowserState } from '#core/records/browser.ts'
import type { WebView } from '#desktop/shell.ts'
import type { BrowserPrefsService } from '#main/browserPrefs/browserPrefs.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { answerQuestion } from './dialogs.ts'
import { lead } from './hands.ts'
import { runElementPicker } from './pick.ts'
import { createSideBrowser, type SideBrowser } from './sideBrowser.ts'
import { createTab } from './tab.ts'
import type { WatchNeeds } from './watching.ts'

export interface BrowserNeeds extends WatchNeeds {
  prefs: WatchNeeds['prefs'] & Pick<BrowserPrefsService, 'onBrowserDataCleared'>
}

export type BrowserService = ReturnType<typeof createBrowser>

/** As much as an attachment may weigh. */
const largestCapture = 4_194_304

export function createBrowser(needs: BrowserNeeds) {
  const { clock, prefs } = needs
  const browsers = new Map<WindowContext, SideBrowser>()

  function sideBrowserFor(window: WindowContext, folder: string | null): SideBrowser {
    const known = browsers.get(window)
    if (known) {
      if (known.state.scope !== folder) known.reset(folder)
      return known
    }
    const browser = createSideBrowser(needs, window, folder)
    browsers.set(window, browser)
    window.window.onClosed(() => {
      browsers.delete(window)
      browser.end()
    })
    return browser
  }
  const of = (window: WindowContext) => sideBrowserFor(window, window.folder)

  prefs.onBrowserDataCleared(() => {
    for (const browser of browsers.values()) browser.forgetVisits()
  })

  /** `generation`: for which folder's browser the command was meant. */
  function applyBrowserCommand(
    window: WindowContext,
    command: BrowserCommand,
    folder: string | null,
    generation: number | null = null,
    by: 'person' | 'agent' = 'person',
  ): BrowserState {
    const browser = sideBrowserFor(window, folder)
    const { op } = command
    if (op === 'bounds') browser.place({ width: command.width, height: command.height }, command.zoomFactor ?? 1)
    else if (op === 'visible') browser.want(command.visible)
    else if (op === 'state') {
      if (command.tabId) browser.restore(command.tabId)
    } else if (op === 'answer') answerQuestion(browser.tab(), command)
    else if (generation === null || generation === browser.state.generation)
      navigateBy(browser, command, by === 'person')
    return browser.publish()
  }

  function navigateBy(
    browser: SideBrowser,
    command: Exclude<BrowserCommand, { op: 'bounds' | 'visible' | 'answer' }>,
    personal: boolean,
  ) {
    browser.abortPicker()
    const id = command.tabId ?? browser.state.activeId
    const tab = browser.tab(id)
    if (command.op === 'navigate') browser.navigate(id, command.input, personal)
    else if (command.op === 'selectTab') {
      browser.select(id)
      if (!tab?.view && command.url) browser.navigate(id, command.url, personal)
    } else if (command.op === 'closeTab') browser.closeTab(tab ?? createTab(id))
    else if (command.op === 'reload') {
      const url = tab?.lastUrl ?? browser.state.lastUrl
      if (!tab) return
      lead(tab, personal)
      if (tab.problem === 'unreachable' && url) browser.load(browser.ensureTab(id), url)
      else tab.view?.reload()
    } else if (tab) {
      tab.pendingUrl = null
      lead(tab, personal)
      if (command.op === 'stop') tab.view?.stop()
      else if (command.op === 'back') tab.view?.go(-1)
      else if (command.op === 'forward') tab.view?.go(1)
    }
  }

  async function pickElement(window: WindowContext, id: string, enabled: boolean): Promise<string | null> {
    const browser = of(window)
    browser.abortPicker()
    if (!enabled) return null
    const view = browser.tab(id)?.view
    const available = () =>
      !!view &&
      !view.closed &&
      browser.tab(id)?.view === view &&
      browser.state.activeId === id &&
      browser.isShown() &&
      prefs.checkAgentUrl(view.url).allowed
    if (!view || !available()) throw new Error('Element selection unavailable')
    return runElementPicker({ clock, view, signal: browser.beginPick().signal, available })
  }

  async function toggleBrowserDevTools(window: WindowContext, id: string | null): Promise<boolean> {
    const view = of(window).tab(id)?.view
    if (!view || view.closed) return false
    if (view.developerTools.open) view.developerTools.close()
    else await view.developerTools.show(window.window)
    return view.developerTools.open
  }

  const consoleOf = (window: WindowContext, id: string | null) => {
    const browser = of(window)
    return { log: browser.log, tab: browser.tab(id) ?? createTab(id ?? browser.state.activeId) }
  }

  return {
    sideBrowserFor,
    applyBrowserCommand,
    /** The generation of a window's browser; null when it has none. */
    currentBrowserGeneration: (window: WindowContext) => browsers.get(window)?.state.generation ?? null,
    resetBrowserScope(window: WindowContext, folder: string | null) {
      const browser = browsers.get(window)
      if (browser && browser.state.scope !== folder) browser.reset(folder)
    },
    showSideBrowser({ window }: WindowContext) {
      if (!window.closed) window.page.push('vl:browser-show')
    },
    handlers: {
      'vl:browser': (window, command, generation) => applyBrowserCommand(window, command, window.folder, generation),
      'vl:browser-devtools': toggleBrowserDevTools,
      'vl:browser-pick-element': pickElement,
      'vl:browser-capture': (window, id) => capture(of(window).tab(id)?.view ?? null),
      'vl:browser-console-get': (window, id) => {
        const { log, tab } = consoleOf(window, id)
        return log.list(tab)
      },
      'vl:browser-console-clear': (window, id) => {
        const { log, tab } = consoleOf(window, id)
        return log.clear(tab)
      },
    } satisfies Partial<Handlers<WindowContext>>,
  }
}

/** As well as it fits. */
async function capture(view: WebView | null): Promise<BrowserCapture> {
  const ways = [
    { format: 'png', maxWidth: 1600 },
    { format: 'jpeg', quality: 85, maxWidth: 1600 },
    { format: 'jpeg', quality: 80, maxWidth: 1024 },
  ] as const
  try {
    for (const way of view ? ways : []) {
      const data = await view!.picture(way)
      if (data.length === 0) break
      if (data.length <= largestCapture) {
        return { ok: true, mime: `image/${way.format}`, dataBase64: Buffer.from(data).toString('base64') }
      }
    }
  } catch {
    // The page is gone, or shows nothing.
  }
  return { ok: false }
}
