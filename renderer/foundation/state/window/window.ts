/**
 * Everything that a window is about, without its components: which conversations it lists, which one is open, what it
 * knows of its folder. It follows the host's state; what belongs to another folder or person is gone in the very moment
 * in which the new state can be seen.
 */
import { worktreeRepoRoot } from '#core/records/worktrees.ts'
import { createStore } from 'zustand/vanilla'
import type { HostApi, VuzezApi } from '#core/bridge/hostApi.ts'
import { type Clock, systemClock } from '#core/clock.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { Off } from '#core/signal.ts'
import { followConfig } from '#renderer/foundation/engine/configChanged.ts'
import { adoptRecords, leaveRecords } from '#renderer/foundation/kept/adoptRecords.ts'
import { forgetEndedAccounts } from '#renderer/foundation/kept/traces.ts'
import { followPref, PREF_PREFIX, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { hasUnsentWords, sendingConversations } from '#renderer/foundation/kept/queues.ts'
import { recordsLost } from '#renderer/foundation/kept/records.ts'
import { latest } from '#renderer/foundation/latest.ts'
import type { Toasts } from '#renderer/foundation/notices/toasts.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { installStillMotion } from '#renderer/foundation/page/look/stillMotion.ts'
import { openConnect } from '#renderer/foundation/routes/connect.ts'
import { currentRoute, navigateTo, SHOW_TERMINAL_EVENT } from '#renderer/foundation/routes/navigation.ts'
import {
  closeCustomize,
  closePlace,
  closeVuzezFullView,
  currentVuzezName,
  loadLocalVuzezSettings,
  openWorkPane,
  requestComposerFocus,
  showUnasked,
  subscribeVuzezSettings,
  syncVuzezSettings,
} from '#renderer/foundation/slots.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import { returnedSessions } from '#renderer/foundation/state/conversations/remembered.ts'
import { createSessionRoster } from '#renderer/foundation/state/conversations/roster.ts'
import { followWidths, readWidths } from '#renderer/foundation/state/layout/breakpoints.ts'
import { createWindowLayout } from '#renderer/foundation/state/layout/layout.ts'
import { viewKeys, viewScope } from '#renderer/foundation/state/layout/viewScope.ts'
import { chosenFolder } from '#renderer/foundation/state/list/folders.ts'
import { newListing } from '#renderer/foundation/state/list/listings.ts'
import { askConnect } from '#renderer/foundation/state/shared/customize.ts'
import { followPinned, readPinned } from '#renderer/foundation/state/shared/pinned.ts'
import { followAttention } from '#renderer/foundation/state/vuzez/attention.ts'
import { threadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { closeVuzezOverlays, createVuzezPresence } from '#renderer/foundation/state/vuzez/presence.ts'
import { isTrustSkipped, skipTrust } from '#renderer/foundation/state/workspace/trustSkipped.ts'
import { isUntrusted } from '#renderer/foundation/state/workspace/untrusted.ts'
import { createWorkspaceStatus } from '#renderer/foundation/state/workspace/workspace.ts'
import { subscribeLocale, translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { leaveWorktree } from '#renderer/foundation/threadActions/worktrees.ts'
import { createBeginnings } from './beginnings.ts'
import { loadEngineDefaults } from './defaults.ts'
import { createLists } from './lists.ts'
import { createNotices } from './notices.ts'
import type { AppActions, AppState } from './types.ts'

export interface WindowNeeds {
  api: HostApi
  toasts: Toasts
  /** What the host says of the window when it begins. */
  first: HostState
  clock?: Clock
  /** Where all windows meet. */
  board?: VuzezApi | null
}

export type WindowModel = ReturnType<typeof createWindow>

const gatherMs = 200

const personOf = ({ account }: HostState) => account.person?.id ?? null

export function createWindow({ api, toasts, first, clock = systemClock, board }: WindowNeeds) {
  const host = createStore<HostView>(() => ({ state: first, api }))
  const roster = createSessionRoster(api, { clock, onGone: () => lookSoon() })
  const workspace = createWorkspaceStatus(api)
  const { store: summaries, reload: reloadSummaries } = threadSummaries(api)
  const { layout, panes, ...panels } = createWindowLayout(readWidths())
  const notices = createNotices(toasts)
  const beginConfig = latest()

  let scope = viewScope(first.workspace, personOf(first))
  /** What the person has chosen, and what they call home. Whether these still exist is seen when the lists are there. */
  let active = readPref(viewKeys(scope).active)
  let home = readPref('vuzez-home-2')
  /** The last one chosen that is known to work here: it is open again when the window comes back to this folder. */
  let resident = active
  let pins = readPinned()
  let attentive = false
  let covered = false
  /** How often the person has gone somewhere. */
  let moves = 0
  /** The window goes to the folder of this conversation. */
  let carried: string | null = null
  /** The window has gone to another folder, whose Engine is yet to be ready. */
  let isOtherEngine = false
  let followed: { id: string; folder: string | null } | null = null
  /** How the last turn had ended in each conversation that the person has looked at. */
  const endings = new Map<string, string>()
  /** What the lists were last asked for. */
  let askedFor = ''

  // What is open ---------------------------------------------------------------------------------------------------------

  const lists = createLists({
    ...{ host: api, clock, roster, place: listsPlace, changed: settle, activeListed },
    hasUnsentWords: (id) => hasUnsentWords(personOf(host.getState().state), id),
  })
  lists.reopened(active)

  /** What was put away elsewhere, and so is no longer shown, isn't shown after a reload either. */
  function activeListed(isListed: boolean) {
    writePref(viewKeys(scope).active, isListed ? active : null)
  }

  const engine = () => host.getState().state.engine.state
  const folderNow = () => host.getState().state.workspace
  const isThere = (id: string) => roster.has(id) || lists.has(id)

  /** A list is still to come that may have the conversation. */
  function isSettling() {
    const { account } = host.getState().state
    const isAwaited = lists.threads() === null || lists.isSought(active)
    const threadsCome = isAwaited && ['starting', 'ready', 'reconnecting'].includes(engine())
    return threadsCome || (lists.groups() === null && account.person !== null && !account.expired)
  }

  const openId = () => (active !== null && (isThere(active) || isSettling()) ? active : null)
  const homeId = () => (home !== null && (lists.threads() === null || lists.has(home)) ? home : null)
  const inView = () => (attentive && !covered ? openId() : null)

  function listsPlace() {
    const { workspace: folder, account } = host.getState().state
    const person = account.person?.id ?? null
    return {
      folder,
      person,
      signedIn: account.signedIn,
      ready: engine() === 'ready',
      active,
      home,
      pinned: [...new Set([...readPinned(), ...returnedSessions.read()])],
      open: openId(),
      inView: inView(),
    }
  }

  const presence = createVuzezPresence({
    roster,
    open,
    openHome: () => void openHome(),
    clock,
    ...(board !== undefined && { board }),
  })

  /** Everything that follows from the lists and from what is open. */
  function facts(): Omit<AppState, keyof AppActions | 'config'> {
    const { state } = host.getState()
    const id = openId()
    const all = HOST_CAN.thisComputer ? lists.threads() : lists.groups()
    return {
      conversations: roster.snapshot().rows,
      activeId: id,
      readThread: id !== null && lists.isThread(id) ? id : null,
      inView: inView(),
      homeId: homeId(),
      homeFits: state.homeFolder === true,
      replay: state.replay,
      threads: all?.length ?? null,
      localRead: lists.isAnswered(),
      cloudAway: lists.isCloudAway(),
      workspace: workspace.store.getState().info,
      changes: workspace.store.getState().changes,
      changesRead: workspace.store.getState().changesRead,
      trustSkipped: isTrustSkipped(state.workspace),
      vuzez: presence.status.getState(),
    }
  }

  function show() {
    const next = facts()
    const before = app.getState()
    const isNew = (name: keyof typeof next) => next[name] !== before[name]
    if ((Object.keys(next) as (keyof typeof next)[]).some(isNew)) app.setState(next)
  }

  /** What ends before the person's eyes is read. */
  function watchEndings() {
    const id = inView()
    const row = id === null ? undefined : roster.snapshot().rows.find((one) => one.id === id)
    if (!row) return
    const token = row.ended?.token ?? ''
    const known = endings.get(row.id)
    endings.set(row.id, token)
    if (known !== undefined && token && token !== known) lists.ended(row.id)
  }

  function hearRoster() {
    watchEndings()
    show()
  }

  /** After whatever may have changed what the window is about. */
  function settle() {
    const { state } = host.getState()
    const { readThread: threadId, homeId: homeNow, inView: viewed } = facts()
    roster.setHome(homeNow)
    if (openId() === null && engine() === 'ready') followed = null
    const checkout = threadId === null ? state.workspace : summaries.getState().rows.get(threadId)?.workspace
    workspace.setScope({ folder: state.workspace, threadId, ready: engine() === 'ready', checkout: checkout ?? null })
    presence.setPlace({
      person: personOf(state),
      incarnation: state.account.incarnation ?? null,
      folder: state.workspace,
      homeId: homeNow,
      reconnecting: engine() === 'reconnecting',
      inView: viewed,
    })
    watchEndings()
    show()
    const { folder, person, signedIn, ready, pinned } = listsPlace()
    const wanted = JSON.stringify([folder, person, signedIn, ready, active, home, pinned])
    if (wanted === askedFor) return
    askedFor = wanted
    lists.sync()
    void lists.refresh(false)
  }

  function remember(id: string | null) {
    active = id
    writePref(viewKeys(scope).active, id)
    if (scope !== null) writePref('active', id)
  }

  function waiting(): () => boolean {
    const [asked, wasCovered] = [moves, covered]
    return () => moves === asked && (wasCovered || !covered)
  }

  function opening() {
    const isAwaited = waiting()
    return (id: string) => {
      if (isAwaited()) open(id)
    }
  }

  function closeOverlays() {
    closePlace()
    closeVuzezOverlays()
  }

  function open(id: string) {
    moves++
    closeOverlays()
    const isFirst = readPref(viewKeys(scope).active) === null
    remember(id)
    panels.opened(isFirst)
    lists.opened(id)
    // It is asked for even if it was the chosen one before, and gone.
    if (lists.isSought(id)) askedFor = ''
    requestComposerFocus()
    settle()
    const route = currentRoute()
    if (route.kind === 'conversation' && route.id === id) return
    if (HOST_CAN.desktop) dropLink()
    else if (route.kind !== 'invite') navigateTo({ kind: 'conversation', id, pane: null })
  }

  /** On the desktop the address doesn't follow what is open; a link that led nowhere would go on covering it. */
  function dropLink() {
    if (!['home', 'settings', 'invite'].includes(currentRoute().kind)) navigateTo({ kind: 'home' })
  }

  function startNew({ keepsFocus = false } = {}) {
    moves++
    closeOverlays()
    remember(null)
    resident = null
    panels.closed()
    lists.closed()
    if (!keepsFocus) requestComposerFocus()
    settle()
    if (HOST_CAN.desktop) dropLink()
    else if (!['home', 'invite'].includes(currentRoute().kind)) navigateTo({ kind: 'home' })
  }

  const { begin, ensureHome } = createBeginnings({
    api,
    lists,
    place: () => host.getState().state,
    home: { known: homeId, remember: rememberHome },
  })

  /** A conversation that begins here gets no more rights than to ask, also while nobody knows yet. */
  function mustAsk(folder: string | null) {
    const info = folder === folderNow() ? workspace.ofFolder() : null
    return info === null || isUntrusted(info, host.getState().state)
  }

  function rememberHome(id: string) {
    home = id
    writePref('vuzez-home-2', id)
  }

  /** Another window has made a home, or begun it afresh. */
  function followHome() {
    const kept = readPref('vuzez-home-2')
    if (kept === home) return
    home = kept
    settle()
  }

  /** Nothing would lead to an old one that has lost its pin. */
  function hearPins() {
    const before = pins
    pins = readPinned()
    returnedSessions.add(...[...before].filter((id) => !pins.has(id) && lists.isThread(id)))
    settle()
  }

  /** Without a folder there is no Engine to ask. Answers whether there is one now, in the scratch folder. */
  async function hasEngine(): Promise<boolean> {
    const { workspace, scratchFolder } = host.getState().state
    if (workspace !== null || !scratchFolder) return true
    if (!(await api.openFolder(scratchFolder).catch(() => false))) return false
    return new Promise((done) => {
      const look = () => {
        const { workspace, engine } = host.getState().state
        const isElsewhere = workspace !== null && workspace !== scratchFolder
        if (!isElsewhere && (workspace === null || !['ready', 'unavailable'].includes(engine.state))) return
        off()
        done(!isElsewhere && engine.state === 'ready')
      }
      const off = host.subscribe(look)
      look()
    })
  }

  async function openHome() {
    const take = opening()
    const id = (await hasEngine()) ? await ensureHome() : null
    if (id === null) toasts.add({ title: translate('actions.not_done') })
    else take(id)
  }

  /** Lists a conversation that no list has yet. */
  function enter(listing: Parameters<typeof lists.add>[0], opens = true) {
    lists.add(listing)
    if (opens) open(listing.id)
    // It may have been the open one already.
    lists.sync()
  }

  const actions: AppActions = {
    open,
    isThere,
    startNew,
    waiting,
    create: (key = newOperationKey(), onFailure, preset, { folder = folderNow(), take = opening() } = {}) =>
      begin({ key, folder, preset, untrusted: mustAsk(folder) }, take, onFailure),
    createIn: (folder, { open: opens = true, executor } = {}) =>
      begin(
        { key: newOperationKey(), folder, ...(executor !== undefined && { executor }) },
        opens ? opening() : () => {},
      ),
    ensureHome,
    hasEngine,
    openHome: () => void openHome(),
    setHome(id) {
      rememberHome(id)
      settle()
    },
    openResumed(id, title, options) {
      if (lists.isThread(id)) open(id)
      else enter(newListing('thread', id, { title, sessionId: options?.sessionId ?? null }))
      void lists.refresh()
    },
    adopt(id, opens) {
      enter(newListing('group', id, { role: 'owner' }), opens)
      return id
    },
    refresh: lists.refresh,
    followFolder(id, workspace) {
      // The window stays in the repository, in whichever of its worktrees the conversation works.
      const folder = worktreeRepoRoot(workspace)
      const here = worktreeRepoRoot(host.getState().state.workspace)
      const isAnywhere = id === home || roster.get(id)?.meta.kind === 'group'
      if (id === active && (isAnywhere || folder === here)) resident = id
      else if (id === resident && folder) resident = null
      if (isAnywhere) followed = { id, folder: null }
      else if (folder && here && !(followed?.id === id && followed.folder === folder)) {
        followed = { id, folder }
        if (folder === here) return
        carried = id
        const stay = () => {
          if (carried === id) carried = null
        }
        api.openFolder(folder).then((isOpen) => isOpen || stay(), stay)
      }
    },
    trust: workspace.trust,
    skipTrust() {
      const { workspace: folder } = host.getState().state
      if (folder !== null) skipTrust(folder)
      show()
    },
    refreshChanges: workspace.refreshChanges,
    openVuzez: presence.openVuzez,
    openJob: presence.openJob,
    reveal: presence.reveal,
  }

  const app = createStore<AppState>(() => ({ ...actions, ...facts(), config: null }))
  panels.enter(scope, active !== null, false)

  // Following the host ---------------------------------------------------------------------------------------------------

  function setHost(state: HostState) {
    const before = host.getState().state
    if (state === before) return
    host.setState({ state })
    const [person, personBefore] = [personOf(state), personOf(before)]
    const isElsewhere = state.workspace !== before.workspace
    const isMove = chosenFolder(state) !== chosenFolder(before)
    if (isMove) moves++
    if (person !== personBefore) {
      lists.enterPerson()
      if (personBefore === null) adoptWords()
      else void adopting.then(() => leaveRecords(personBefore)).then(adoptWords)
    }
    const next = viewScope(state.workspace, person)
    if (next !== scope) {
      const stays = staysOpen(isElsewhere, personBefore, next)
      if (isElsewhere) {
        // What was finished before leaves all the same.
        lists.enterFolder([stays, ...sendingConversations(person)])
        // What works elsewhere would call the window away again as soon as the person comes back here.
        if (resident !== active) writePref(viewKeys(scope).active, resident)
      }
      carried = null
      scope = next
      if (stays !== null) remember(stays)
      // Who has chosen no folder and is given the scratch folder stays on the page where they are.
      else if (isMove || !isElsewhere) {
        active = readPref(viewKeys(scope).active)
        lists.reopened(active)
      }
      resident = active
      panels.enter(scope, active !== null, stays !== null)
      lists.sync()
      if (isElsewhere) {
        app.setState({ config: null })
        closeVuzezFullView()
      }
    }
    if (isElsewhere) isOtherEngine = true
    const isBack = state.engine.state === 'ready' && (isOtherEngine || before.engine.state !== 'ready')
    if (isBack) {
      // What came along has lost its line without a word.
      roster.wake('thread', isOtherEngine)
      isOtherEngine = false
    }
    if (isBack || isElsewhere) void loadConfig()
    else hearOfNew(state, before)
    if (state.engine.folder && !before.engine.folder) void leaveGoneFolder()
    if (state.account.signedIn && !before.account.signedIn) roster.wake('group')
    settle()
    presence.republish()
  }

  /** What is on its way to a person arrives before they can leave it behind. */
  let adopting: Promise<unknown> = Promise.resolve()
  function adoptWords() {
    const person = personOf(host.getState().state)
    if (person === null) return
    adopting = adoptRecords(person)
    void forgetEndedAccounts(person, clock.now())
  }

  /** What stays open: the conversation whose folder this is, or that somebody was in who signs in for the first time. */
  function staysOpen(isElsewhere: boolean, personBefore: string | null, next: typeof scope): string | null {
    if (isElsewhere) return carried !== null && carried === active ? carried : null
    const isNewHere = personBefore === null && readPref(viewKeys(next).active) === null
    return isNewHere && active !== null && lists.isThread(active) ? active : null
  }

  async function loadConfig() {
    if (engine() !== 'ready') return
    const isLatest = beginConfig()
    void syncVuzezSettings(api)
    const config = await loadEngineDefaults(api)
    if (config && isLatest() && engine() === 'ready') app.setState({ config })
  }

  function nameVuzez() {
    roster.setVuzezName(currentVuzezName() ?? translate('vuzez.default_name'))
  }

  /** The person is back, and may have changed anything elsewhere. */
  function look() {
    void lists.refresh(false)
    void loadConfig()
    workspace.look()
  }

  /** Another window has named a conversation, put it away or deleted it. */
  function hearOthers({ key }: StorageEvent) {
    if (key === `${PREF_PREFIX}sessions.changed`) lookSoon()
  }

  /** One was begun, and not here. */
  function hearOfNew({ engine: now }: HostState, { engine: before }: HostState) {
    const isNews = before.newestThread !== undefined && now.newestThread !== before.newestThread
    if (isNews && now.newestThread !== undefined && !lists.has(now.newestThread)) lookSoon()
  }

  /** It may happen to many in a row. */
  let endListening: Off = () => {}
  function lookSoon() {
    endListening()
    endListening = clock.after(gatherMs, () => {
      // Who comes back to the window looks anyway.
      if (document.hidden || engine() !== 'ready') return
      void lists.refresh()
      void reloadSummaries()
    })
  }

  /** Somebody has put away the worktree in which this window is. */
  async function leaveGoneFolder() {
    const folder = folderNow()
    if (folder === null) return
    // What is gone may be the conversation's folder alone, and an Engine can fail for other reasons.
    const preview = await api.worktrees?.preview(folder).catch(() => null)
    if (preview?.kind === 'missing') await leaveWorktree(api, folder)
  }

  return {
    host,
    roster,
    app,
    layout,
    panes,
    setHost,

    /** Something lies over the conversation. */
    setCovered(now: boolean) {
      if (now === covered) return
      covered = now
      settle()
    },

    start(): Off {
      loadLocalVuzezSettings()
      installStillMotion()
      closeVuzezFullView()
      nameVuzez()
      roster.onNotice(notices.show)
      void recordsLost.then(() => {
        toasts.add({ title: translate('composer.drafts_lost'), timeout: 0, data: { tone: 'error' } })
      })
      addEventListener('focus', look)
      addEventListener('storage', hearOthers)
      const showTerminal = () => {
        // It would stay behind it.
        closeCustomize({ restoreFocus: false })
        openWorkPane(panes.getState().openPane, 'terminal')
      }
      addEventListener(SHOW_TERMINAL_EVENT, showTerminal)
      const ends = [
        roster.subscribe(hearRoster),
        workspace.store.subscribe(({ info }, { info: before }) => {
          show()
          if (info?.missing && !before?.missing) void leaveGoneFolder()
        }),
        presence.status.subscribe(show),
        presence.start(),
        followPref('vuzez-home-2', followHome),
        followPinned(hearPins),
        returnedSessions.follow(settle),
        followWidths(panels.setWidths),
        followConfig(() => void loadConfig()),
        followAttention(clock, (now) => {
          attentive = now
          settle()
        }),
        subscribeVuzezSettings(nameVuzez),
        subscribeLocale(() => {
          nameVuzez()
          roster.refreshWords()
        }),
        api.onAskKey((provider) => openConnect({ provider, ask: true })),
        api.onAskConnect(askConnect),
        api.browser?.onShow(() =>
          showUnasked((mayOpen) => {
            const { setBrowserMode, setPane, openPane } = panes.getState()
            setBrowserMode('mine')
            // In a narrow window it would lie over what the person writes.
            const switcher = mayOpen && layout.getState().wide ? openPane : setPane
            switcher('browser')
          }),
        ),
      ]
      settle()
      void loadConfig()
      return () => {
        removeEventListener('focus', look)
        removeEventListener('storage', hearOthers)
        endListening()
        removeEventListener(SHOW_TERMINAL_EVENT, showTerminal)
        for (const end of ends) end?.()
        askedFor = ''
        lists.dispose()
        roster.onNotice(null)
        roster.clear()
        notices.clear()
      }
    },
  }
}
