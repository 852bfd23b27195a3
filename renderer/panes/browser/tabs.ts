/** The list of tabs as a value. Whatever opens a page goes through `openBrowserTab`. */

export interface BrowserTab {
  id: string
  /** Null: an empty tab. */
  url: string | null
  /** Empty until the page has said one. */
  title: string
}

export interface BrowserTabs {
  /** Never none. */
  tabs: readonly BrowserTab[]
  activeId: string
}

export const mostBrowserTabs = 8

/** The host keeps its pages when this page begins anew: no tab may have the name of one before. */
let counter = Date.now()

export const newBrowserTabId = (): string => `tab-${++counter}`

export function createBrowserTabs(url: string | null = null, title = ''): BrowserTabs {
  const tab = { id: newBrowserTabId(), url, title }
  return { tabs: [tab], activeId: tab.id }
}

export const activeBrowserTab = ({ tabs, activeId }: BrowserTabs): BrowserTab =>
  tabs.find(({ id }) => id === activeId) ?? tabs[0]!

/** The same page has the same text. */
export function normalizeTabUrl(url: string | null): string | null {
  const text = url?.trim()
  return text ? (URL.parse(text)?.href ?? text) : null
}

export const isHttpUrl = (url: string | null): boolean =>
  url !== null && /^https?:$/.test(URL.parse(url.trim())?.protocol ?? '')

const withTab = ({ tabs }: BrowserTabs, id: string, change: Partial<BrowserTab>): BrowserTabs => ({
  tabs: tabs.map((tab) => (tab.id === id ? { ...tab, ...change } : tab)),
  activeId: id,
})

/** `reused`: nothing was opened, an older tab has it. */
export function openBrowserTab(state: BrowserTabs, address: string | null = null) {
  const url = normalizeTabUrl(address)
  const same = url === null ? undefined : state.tabs.find((tab) => normalizeTabUrl(tab.url) === url)
  if (same) return { state: selectBrowserTab(state, same.id), reused: true }
  if (state.tabs.length >= mostBrowserTabs) {
    const empty = state.tabs.find((tab) => tab.url === null)
    if (url === null) return { state, reused: true }
    return { state: withTab(state, (empty ?? activeBrowserTab(state)).id, { url, title: '' }), reused: false }
  }
  const tab = { id: newBrowserTabId(), url, title: '' }
  return { state: { tabs: [...state.tabs, tab], activeId: tab.id }, reused: false }
}

export const selectBrowserTab = (state: BrowserTabs, id: string): BrowserTabs =>
  id !== state.activeId && state.tabs.some((tab) => tab.id === id) ? { ...state, activeId: id } : state

export function closeBrowserTab(state: BrowserTabs, id: string): BrowserTabs {
  const at = state.tabs.findIndex((tab) => tab.id === id)
  if (at === -1) return state
  const tabs = state.tabs.toSpliced(at, 1)
  if (tabs.length === 0) return createBrowserTabs()
  const isActive = activeBrowserTab(state).id === id
  return { tabs, activeId: isActive ? (tabs[at] ?? tabs.at(-1)!).id : state.activeId }
}

export function updateActiveBrowserTab(state: BrowserTabs, change: Partial<Omit<BrowserTab, 'id'>>): BrowserTabs {
  const tab = activeBrowserTab(state)
  const next = { ...tab, ...change }
  return next.url === tab.url && next.title === tab.title ? state : withTab(state, tab.id, next)
}

export const browserTabLabel = ({ title, url }: BrowserTab, fallback: string): string =>
  title.trim() || (url === null ? fallback : URL.parse(url)?.host || url)
