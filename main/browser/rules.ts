/** Where the pages of a side browser may go. The agent's rules hold for where it takes them, never for the person. */
import type { WebRules, WebView } from '#desktop/shell.ts'
import type { BrowserPrefsService } from '#main/browserPrefs/browserPrefs.ts'
import { readWebUrl } from './addresses.ts'
import { isDriven, type SideState } from './state.ts'
import type { Tab } from './tab.ts'

export interface RulesNeeds {
  state: SideState
  prefs: Pick<BrowserPrefsService, 'checkAgentUrl'>
  showBlocked(tab?: Tab): void
  closeTab(tab: Tab, next: string): void
  askToResend(tab: Tab, view: WebView): Promise<boolean>
  /** Gives a page that a page has opened a tab in front. */
  add(view: WebView, from: Tab): void
}

const mostOpened = 4

export function createRules({ state, prefs, showBlocked, askToResend, closeTab, add }: RulesNeeds): WebRules {
  const tabOf = (view: WebView) => [...state.tabs.values()].find((tab) => tab.view === view) ?? null
  return {
    mayLoad(view, { url, main, resends = false }) {
      const tab = tabOf(view)
      if (!tab) return false
      if (!readWebUrl(url)) {
        if (!main && /^(about|data|blob):/i.test(url)) return true
        if (tab.id === state.activeId) showBlocked(tab)
        return false
      }
      if (!isDriven(state, tab)) return !resends || askToResend(tab, view)
      const { allowed, rule } = prefs.checkAgentUrl(url)
      if (allowed && !resends) return true
      state.refusal = { url, rule, resends }
      if (resends) return false
      const from = tab.opened?.from
      // A page that was opened for this address has no other.
      if (from && main && !readWebUrl(view.url)) closeTab(tab, from)
      if (tab.id === state.activeId || from === state.activeId) showBlocked()
      return false
    },
    opened(view, opener) {
      const from = tabOf(opener)
      const ofPages = [...state.tabs.values()].filter(({ opened }) => opened?.from)
      if (!from || ofPages.length + state.away.size >= mostOpened) return false
      add(view, from)
      return true
    },
  }
}
