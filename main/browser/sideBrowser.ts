/** The side browser of one window: its tabs, which of them is in front, and when its page is seen. */
import type { Off } from '#core/signal.ts'
import type { WebView } from '#desktop/shell.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { normalizeAddress, partitionName } from './addresses.ts'
import { createConsole } from './console.ts'
import { ask } from './dialogs.ts'
import { createRules } from './rules.ts'
import { isTheirs, lead, waitsFor } from './hands.ts'
import {
  activeTab,
  createState,
  describe,
  firstTab,
  hasRoom,
  isDriven,
  isHere,
  labelTab,
  pageSize,
  type Refusal,
} from './state.ts'
import { createTab, forgetProblem, type Tab, type TabProblem } from './tab.ts'
import { type Watcher, type WatchNeeds, watchPage } from './watching.ts'

const mostTabs = 5
const noticeTime = 8_000
/** A page can change more often than anybody sees, and would keep the window busy with it. */
const [moment, mostInMoment] = [1000, 20]

export type SideBrowser = ReturnType<typeof createSideBrowser>

export function createSideBrowser(needs: WatchNeeds, { window }: WindowContext, folder: string | null) {
  const { shell, clock } = needs
  const state = createState(folder)
  const { tabs } = state
  let sent = ''
  let sentLately = 0
  let opened = 0
  let cancelNotice: Off = () => {}
  let picker: AbortController | null = null

  const push: typeof window.page.push = (channel, ...values) => {
    if (!window.closed) window.page.push(channel, ...values)
  }
  const log = createConsole({
    ...needs,
    send: (list) => {
      if (list.tabId === state.activeId) push('vl:browser-console-changed', list)
    },
  })
  const sendConsoleChanged = () =>
    push('vl:browser-console-changed', log.list(activeTab(state) ?? createTab(state.activeId)))

  // What is seen -------------------------------------------------------------------------------------------------------

  const isShown = () => state.wanted && hasRoom(state) && window.visible && !window.minimized

  function layOut() {
    if (window.closed) return
    const tab = activeTab(state)
    shell.views.show(window, tab?.view && isShown() && tab.problem !== 'unreachable' ? tab.view : null)
  }

  function publish() {
    const now = describe(state)
    const text = JSON.stringify(now)
    if (text !== sent && sentLately < mostInMoment) {
      if (sentLately++ === 0) clock.after(moment, goOn)
      sent = text
      push('vl:browser-state', now)
    }
    layOut()
    return now
  }

  function goOn() {
    const wasFull = sentLately === mostInMoment
    sentLately = 0
    if (wasFull) publish()
  }

  function forgetNotice() {
    cancelNotice()
    state.problem = null
  }

  function showProblem(problem: TabProblem, tab: Tab | null = activeTab(state)) {
    cancelNotice()
    const place: { problem: TabProblem | null } = tab ?? state
    place.problem = problem
    if (problem !== 'unreachable') {
      cancelNotice = clock.after(noticeTime, () => {
        if (place.problem !== problem) return
        place.problem = null
        publish()
      })
    }
    publish()
  }

  // Tabs ---------------------------------------------------------------------------------------------------------------

  function drop(tab: Tab) {
    tabs.delete(tab.id)
    for (const { answer } of tab.questions) answer(false)
    tab.questions = []
    tab.view?.close()
    tab.view = null
  }

  function makeRoom(id: string) {
    while (tabs.size >= mostTabs) {
      const all = [...tabs.values()]
      const others = all.filter((tab) => tab.id !== id && tab.id !== state.activeId)
      // What somebody has begun to write stays, and where the agent is, as long as anything else can go.
      const spare = others.filter((tab) => tab.id !== state.agentId)
      const gone = spare.find(({ typed }) => !typed) ?? spare[0] ?? others[0] ?? all[0]!
      if (gone.opened) state.away.set(gone.id, labelTab(gone))
      drop(gone)
    }
  }

  /** To the end of those that were used. */
  function use(tab: Tab) {
    tabs.delete(tab.id)
    tabs.set(tab.id, tab)
  }

  /** A tab that no command of the page has asked for. */
  function addTab(from: string | null): Tab {
    const tab = createTab(`own-${state.generation}-${++opened}`, { from })
    makeRoom(from ?? state.activeId)
    use(tab)
    return tab
  }

  /** The tab with its page, which may still be coming. */
  function ensureTab(id: string): Tab {
    const known = tabs.get(id)
    if (!known) makeRoom(id)
    const tab = known ?? createTab(id, state.away.delete(id) ? { from: null } : null)
    use(tab)
    if (!tab.view) tab.opening ??= open(tab)
    return tab
  }

  async function open(tab: Tab): Promise<WebView | null> {
    const view = await shell.views.open({ partition: partitionName(state.scope), size: pageSize(state), rules })
    tab.opening = null
    if (view === 'unsupported') {
      tab.pendingUrl = null
      if (isHere(state, tab)) showProblem('unreachable', tab)
      return null
    }
    if (!isHere(state, tab) || window.closed) {
      view.close()
      return null
    }
    watchPage(needs, watcher, tab, view)
    return view
  }

  function load(tab: Tab, url: string) {
    forgetProblem(tab)
    tab.pendingUrl = tab.lastUrl = url
    if (tab.view && !tab.view.closed) return tab.view.load(url)
    void tab.opening?.then((view) => {
      if (tab.pendingUrl === url) view?.load(url)
    })
  }

  function go(id: string, url: string, personal: boolean) {
    state.lastUrl = url
    const tab = ensureTab(id)
    lead(tab, personal)
    load(tab, url)
  }

  function select(id: string) {
    state.activeId = id
    forgetNotice()
    const tab = tabs.get(id)
    if (tab) {
      use(tab)
      tab.view?.resize(pageSize(state))
    }
    sendConsoleChanged()
  }

  function closeTab(tab: Tab, next?: string) {
    drop(tab)
    state.away.delete(tab.id)
    // The agent goes back to the page from which it came.
    if (tab.id === state.agentId && tab.opened?.from) state.agentId = tab.opened.from
    if (tab.id !== state.activeId) return
    select(next && tabs.has(next) ? next : ([...tabs.keys()][0] ?? firstTab))
  }

  /** The one in which the agent has begun, and nothing once that is closed. It begins where the person is. */
  const agentTab = () => tabs.get(state.agentId ?? state.activeId) ?? null

  const watcher: Watcher = { window, state, log, isShown, publish, forgetNotice, showProblem, closeTab }
  const rules = createRules({
    state,
    prefs: needs.prefs,
    showBlocked: (tab) => showProblem('blocked', tab),
    askToResend: (tab, view) =>
      new Promise((answer) => {
        ask(tab, view, { id: needs.uuid(), kind: 'resend' }, answer)
        publish()
      }),
    closeTab,
    add(view, from) {
      const tab = addTab(from.id)
      Object.assign(tab, { personal: from.personal, giving: from.giving })
      const isFromFront = from.id === state.activeId
      // What the agent opens by a press is where it goes on.
      if (isDriven(state, from)) state.agentId = tab.id
      watchPage(needs, watcher, tab, view)
      if (isFromFront) select(tab.id)
      publish()
    },
  })

  // Its life -----------------------------------------------------------------------------------------------------------

  function abortPicker() {
    picker?.abort()
    picker = null
  }

  function closeAll() {
    abortPicker()
    cancelNotice()
    for (const tab of [...tabs.values()]) drop(tab)
  }

  /** A new document of the window's page says itself when it wants to see it. */
  function hide() {
    abortPicker()
    state.wanted = false
    publish()
  }
  const offs = [
    window.onState(layOut),
    window.page.onNavigationStart(({ main, sameDocument }) => main && !sameDocument && hide()),
    window.page.onCrashed(hide),
  ]

  return {
    log,
    state: state as Readonly<typeof state>,
    tab: (id: string | null = null) => tabs.get(id ?? state.activeId) ?? null,
    isShown,
    publish,
    load,
    ensureTab,
    select,
    closeTab,
    abortPicker,
    /** `personal`: it is the person who goes there. */
    navigate(id: string, input: string, personal: boolean) {
      const address = normalizeAddress(input)
      if ('problem' in address) return showProblem(address.problem, tabs.get(id) ?? null)
      forgetNotice()
      state.activeId = id
      go(id, address.url, personal)
    },
    /** One at a time. */
    beginPick(): AbortController {
      abortPicker()
      picker = new AbortController()
      return picker
    },
    agentTab,
    /** Takes the agent to another page. What the person has begun in a tab stays, and their hands stay where they are. */
    openForAgent(url: string): Tab {
      const front = activeTab(state)
      const own = agentTab()
      const isFree = own && !own.typed && !isTheirs(own, clock) && !waitsFor(own)
      // The person's pane knows its own empty tab, but not the one that stands for none.
      const isEmpty = front === null && state.activeId !== firstTab
      const id = isFree ? own.id : isEmpty ? state.activeId : addTab(null).id
      state.agentId = id
      if (!front || !isTheirs(front, clock)) select(id)
      go(id, url, false)
      publish()
      return tabs.get(id)!
    },
    place(size: typeof state.size, zoom: number) {
      Object.assign(state, { size, zoom })
      if (hasRoom(state)) activeTab(state)?.view?.resize(pageSize(state))
    },
    want(wanted: boolean) {
      state.wanted = wanted
      if (!wanted) abortPicker()
    },
    /** A page that began anew has its tab again. */
    restore(id: string) {
      if (tabs.size === 0) state.activeId = id
    },
    /** The agent is at work in that tab, and goes on there. Meanwhile its rules hold there, and nothing is downloaded. */
    async runAsAgent<Answer>(action: () => Promise<Answer>, tab = agentTab()): Promise<Answer> {
      const { generation } = state
      if (tab) state.agentId = tab.id
      state.agentDriving++
      state.refusal = null
      if (tab && !tab.pendingUrl) tab.personal = false
      try {
        return await action()
      } finally {
        // An action of the folder before has no say in this one's.
        if (generation === state.generation) state.agentDriving = Math.max(0, state.agentDriving - 1)
      }
    },
    takeAgentRefusal(): Refusal | null {
      const { refusal } = state
      state.refusal = null
      return refusal
    },
    reset(scope: string | null) {
      closeAll()
      const generation = state.generation + 1
      const { size, zoom, wanted } = state
      Object.assign(state, createState(scope), { tabs, generation, size, zoom, wanted })
      sendConsoleChanged()
      publish()
    },
    forgetVisits() {
      state.lastUrl = null
      for (const tab of tabs.values()) {
        forgetProblem(tab)
        tab.pendingUrl = tab.lastUrl = null
        tab.console = []
        tab.view?.forgetHistory()
      }
      sendConsoleChanged()
      publish()
    },
    end() {
      for (const off of offs) off()
      closeAll()
    },
  }
}
