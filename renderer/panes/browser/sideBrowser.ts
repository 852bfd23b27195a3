/** The person's browser as its pane knows it: its tabs, what the host says of the one in front, and that page's console. */
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { Clock } from '#core/clock.ts'
import type { BrowserCommand, BrowserState, ConsoleEntry, ConsoleList } from '#core/records/browser.ts'
import type { Off } from '#core/signal.ts'
import { latest } from '#renderer/foundation/latest.ts'
import {
  activeBrowserTab,
  type BrowserTabs,
  closeBrowserTab,
  createBrowserTabs,
  normalizeTabUrl,
  openBrowserTab,
  selectBrowserTab,
  updateActiveBrowserTab,
} from './tabs.ts'

export type BrowserHost = NonNullable<HostApi['browser']>

export interface SideBrowserState {
  tabs: BrowserTabs
  /** What the host says of the tab in front; null until it has. */
  page: BrowserState | null
  console: readonly ConsoleEntry[]
  /** Of an address that was typed into an empty tab. */
  refusal: 'invalid' | 'blocked' | null
  /** Rises whenever the person goes somewhere: a picture that was asked for before is of something else. */
  moves: number
  /** The host has said what it shows. */
  isReady: boolean
}

export type SideBrowser = ReturnType<typeof createSideBrowser>

/** What the person has before them. It is another one whenever they go elsewhere, or are taken there. */
export const placeOf = ({ tabs, moves }: SideBrowserState) => `${activeBrowserTab(tabs).id} ${moves}`

/** As long as a page is the person's after they have written in it. */
const handsStayFor = 3000

/** What the host calls the tab in front while nobody has opened one. The address that it has then is an old one. */
const nobodysTab = 'tab-1'

const isRefusal = (problem: BrowserState['problem']) => problem === 'invalid' || problem === 'blocked'

/** Without a page the host still names the last address. */
const hasPage = ({ url, title, loading }: BrowserState) => url !== null && (loading || title !== '')

export function createSideBrowser(host: BrowserHost, clock: Clock) {
  const fresh = () => ({ tabs: createBrowserTabs(), page: null, console: [], refusal: null })
  const store = createStore<SideBrowserState>(() => ({ ...fresh(), moves: 0, isReady: false }))
  const { getState: now, setState: set } = store
  const begin = latest()
  let generation: number | null = null
  let isMoving = false
  /** Tabs that the agent or a page has opened. */
  let opened = new Set<string>()
  let wrote = Number.NEGATIVE_INFINITY
  const activeId = () => activeBrowserTab(now().tabs).id

  // What the host says -------------------------------------------------------------------------------------------------

  function hear(state: BrowserState) {
    if (generation !== null && state.generation !== generation) return beginAnew(state)
    const isFirst = generation === null
    generation = state.generation
    if (!isMoving) follow(state, isFirst)
    else if (state.tabId === activeId()) set({ page: state })
  }

  /** The window has another folder now, with other pages and sign-ins. */
  function beginAnew(state: BrowserState) {
    generation = state.generation
    opened = new Set()
    set(fresh())
    void move({ op: 'selectTab', tabId: activeId(), url: null })
  }

  /** `isFirst`: what the person had open before this page began anew is listed again. */
  function follow(state: BrowserState, isFirst: boolean) {
    const before = now().tabs
    const unused = before.tabs.length === 1 && before.tabs[0]!.url === null ? before.activeId : null
    const tabs = withOpened(before, state, isFirst)
    const id = activeBrowserTab(tabs).id
    const { url, title, tabId = id } = state
    if (tabId === null || tabId === id) {
      const isShown = url !== null && (activeBrowserTab(tabs).url !== null || hasPage(state))
      set({ tabs: isShown ? updateActiveBrowserTab(tabs, { url, title }) : tabs, page: state })
      return
    }
    // Another one is in front there. Nobody loses the page in which they are typing.
    const isTyping = clock.elapsed() - wrote < handsStayFor
    if (url === null || tabId === nobodysTab || isTyping) {
      set({ tabs })
      void ask({ op: 'selectTab', tabId: id, url: activeBrowserTab(tabs).url })
      return
    }
    const isListed = tabs.tabs.some((tab) => tab.id === tabId)
    const others = tabs.tabs.filter((tab) => tab.id !== unused)
    const all = isListed ? others : [...others, { id: tabId, url, title }]
    set({
      tabs: updateActiveBrowserTab({ tabs: all, activeId: tabId }, { url, title }),
      ...{ page: state, console: [], refusal: null },
    })
    void readConsole()
  }

  /** These are listed for as long as the host has them. */
  function withOpened(
    state: BrowserTabs,
    { opened: there = [], behind = [] }: BrowserState,
    isFirst: boolean,
  ): BrowserTabs {
    const before = opened
    opened = new Set(there.map(({ id }) => id))
    const gone = state.tabs.filter(({ id }) => before.has(id) && !opened.has(id))
    const left = gone.reduce((tabs, { id }) => closeBrowserTab(tabs, id), state)
    const known = [...there, ...behind.filter(({ url }) => url !== null)]
    const added = (isFirst ? known : there).filter(({ id }) => !left.tabs.some((tab) => tab.id === id))
    const tabs = left.tabs.map((tab) => known.find(({ id }) => id === tab.id) ?? tab)
    return known.length > 0 || left !== state ? { tabs: [...tabs, ...added], activeId: left.activeId } : state
  }

  function hearConsole({ tabId, entries }: ConsoleList) {
    if (tabId === activeId()) set({ console: entries })
  }
  const readConsole = () => host.consoleEntries(activeId()).then(hearConsole, () => {})

  // What the person does -----------------------------------------------------------------------------------------------

  /** What was asked before is late. Null: this is late itself, or the host has refused it. */
  async function ask(command: BrowserCommand): Promise<BrowserState | null> {
    const isLatest = begin()
    isMoving = true
    const answer = await host.command(command, generation).catch(() => null)
    if (!isLatest()) return null
    isMoving = false
    if (answer) hear(answer)
    return answer
  }

  function move(command: BrowserCommand) {
    set(({ moves }) => ({ moves: moves + 1 }))
    return ask(command)
  }

  /** Every change of the tab in front. `goes`: its page isn't the one that the host has there. */
  async function show(tabs: BrowserTabs, goes = false) {
    const { id: tabId, url } = activeBrowserTab(tabs)
    set({ tabs, page: null, console: [], refusal: null })
    void readConsole()
    const answer = await move(goes && url ? { op: 'navigate', input: url, tabId } : { op: 'selectTab', tabId, url })
    return answer
  }

  const go = (op: 'back' | 'forward' | 'reload' | 'stop') => move({ op, tabId: activeId() })

  return {
    store,
    /** Follows the host until the pane is put away. */
    start(): Off {
      const offs = [host.onState(hear), host.onConsole(hearConsole)]
      let isOver = false
      const begins = async () => {
        const state = await host.command({ op: 'state', tabId: activeId() }, generation).catch(() => null)
        if (isOver) return
        if (state) hear(state)
        set({ isReady: true })
        await readConsole()
      }
      void begins()
      return () => {
        isOver = true
        for (const off of offs) off()
        begin()
        isMoving = false
        wrote = Number.NEGATIVE_INFINITY
        set({ isReady: false })
      }
    },
    select: (id: string) => void (id !== activeId() && show(selectBrowserTab(now().tabs, id))),
    /** Without an address: an empty tab. */
    async open(url: string | null) {
      const before = now().tabs
      const isUnused = before.tabs.length === 1 && before.tabs[0]!.url === null
      const tabs =
        url !== null && isUnused
          ? updateActiveBrowserTab(before, { url: normalizeTabUrl(url), title: '' })
          : openBrowserTab(before, url).state
      const old = before.tabs.find(({ id }) => id === tabs.activeId)
      const answer = await show(tabs, old !== undefined && old.url !== activeBrowserTab(tabs).url)
      // It may answer by now.
      if (url !== null && answer?.problem === 'unreachable') void go('reload')
    },
    close(id: string) {
      void host.command({ op: 'closeTab', tabId: id }, generation).catch(() => {})
      void show(closeBrowserTab(now().tabs, id))
    },
    go,
    /** What the person has typed, as it is. True: it leads somewhere. */
    async navigate(input: string): Promise<boolean> {
      set({ refusal: null })
      const answer = await move({ op: 'navigate', input, tabId: activeId() })
      if (!answer) return false
      if (isRefusal(answer.problem)) {
        set({ refusal: answer.problem as 'invalid' | 'blocked' })
        return false
      }
      set(({ tabs }) => ({ tabs: updateActiveBrowserTab(tabs, { url: answer.url ?? input, title: answer.title }) }))
      return true
    },
    answer(question: string, accept: boolean, more: { text?: string; silence?: boolean } = {}) {
      void host.command({ op: 'answer', question, accept, ...more }).then(hear, () => {})
    },
    clearConsole: () => void host.clearConsole(activeId()).then(hearConsole, () => {}),
    /** The person writes in the page, or goes somewhere: then another tab may be what they wanted. */
    touch: (how: 'writing' | 'going') => void (wrote = how === 'writing' ? clock.elapsed() : Number.NEGATIVE_INFINITY),
    /** They write an address for this tab, for as long as it takes them. */
    holdTab: () => void (wrote = Number.POSITIVE_INFINITY),
  }
}
