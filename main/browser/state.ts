/** What a side browser knows, and how its window's page hears of it. */
import type { BrowserState, BrowserTabLabel } from '#core/records/browser.ts'
import type { Size } from '#desktop/shell.ts'
import type { UrlVerdict } from '#main/browserPrefs/browserPrefs.ts'
import { cleanText, readWebUrl } from './addresses.ts'
import type { DownloadStatus } from './downloads.ts'
import type { Tab, TabProblem } from './tab.ts'

export interface Refusal extends Omit<UrlVerdict, 'allowed'> {
  url: string
  /** Not the address, but what a form had sent there. */
  resends: boolean
}

export interface SideState {
  /** The least recently used first. */
  readonly tabs: Map<string, Tab>
  /** Tabs that the agent or a page has opened, and whose page had to make room. They stay in the list. */
  readonly away: Map<string, BrowserTabLabel>
  /** The folder whose sign-ins its pages have. */
  scope: string | null
  /** Another one for each folder. */
  generation: number
  /** In front. */
  activeId: string
  /** The agent's own: there it goes on, whichever the person looks at. It stays named once it is closed. */
  agentId: string | null
  /** Of the pane. */
  size: Size
  zoom: number
  /** The page wants it to be seen. */
  wanted: boolean
  /** While the tab in front has no record. */
  problem: TabProblem | null
  download: DownloadStatus | null
  /** How many actions of the agent are under way. */
  agentDriving: number
  /** The last address that the agent's rules refused it. */
  refusal: Refusal | null
  lastUrl: string | null
}

export const firstTab = 'tab-1'
const usualSize = { width: 1280, height: 800 }

export const createState = (scope: string | null): SideState => ({
  tabs: new Map(),
  away: new Map(),
  scope,
  generation: 0,
  activeId: firstTab,
  agentId: null,
  size: usualSize,
  zoom: 1,
  wanted: false,
  problem: null,
  download: null,
  agentDriving: 0,
  refusal: null,
  lastUrl: null,
})

export const activeTab = ({ tabs, activeId }: SideState) => tabs.get(activeId) ?? null
/** What happens in it is the agent's doing. */
export const isDriven = ({ agentDriving, agentId, activeId }: SideState, { id, personal }: Tab) =>
  agentDriving > 0 && id === (agentId ?? activeId) && !personal
export const isHere = ({ tabs }: SideState, tab: Tab) => tabs.get(tab.id) === tab
export const hasRoom = ({ size: { width, height } }: SideState) => width > 0 && height > 0

/** A pane without room is hidden, and its pages stay as large as a window. */
export function pageSize(state: SideState): Size {
  const { size, zoom } = state
  return hasRoom(state) ? { width: size.width / zoom, height: size.height / zoom } : usualSize
}

const shortUrl = (url: string | null | undefined) => cleanText(url ?? '', 2048) || null

/** A tab as lists have it. */
export const labelTab = ({ id, view, pendingUrl, lastUrl }: Tab): BrowserTabLabel => ({
  id,
  url: shortUrl(pendingUrl ?? lastUrl),
  title: cleanText(view?.title ?? '', 200),
})

/** What a tab shows. */
export function describePage(tab: Tab) {
  const { view } = tab
  const there = view && tab.problem !== 'unreachable' && readWebUrl(view.url) ? view.url : null
  return {
    url: shortUrl(tab.pendingUrl ?? there ?? tab.lastUrl),
    title: cleanText(view?.title ?? '', 200),
    loading: !!tab.opening || (view?.loading ?? false),
    problem: tab.problem,
  }
}

export function describe(state: SideState): BrowserState {
  const tab = activeTab(state)
  const view = tab?.view
  const page = tab ? describePage(tab) : { url: null, title: '', loading: false, problem: state.problem }
  const all = [...state.tabs.values()]
  return {
    ...page,
    url: page.url ?? shortUrl(state.lastUrl),
    canGoBack: view?.canGoBack ?? false,
    canGoForward: view?.canGoForward ?? false,
    generation: state.generation,
    tabId: state.activeId,
    opened: [...all.filter(({ opened }) => opened).map(labelTab), ...state.away.values()],
    behind: all.filter(({ id, opened, view }) => view && !opened && id !== state.activeId).map(labelTab),
    errorCode: tab?.errorCode ?? null,
    errorDescription: tab?.errorDescription ?? null,
    devtoolsOpen: view?.developerTools.open ?? false,
    permissionDenied: tab?.permissionDenied ?? null,
    zoomFactor: state.zoom,
    question: tab?.questions[0]?.shown ?? null,
    download: state.download,
  }
}
