/** Runs in every window before the page's own code, and gives it the only way out: five names for one wire. */
import type { DisplayApi, HostApi, PageGlobals } from '#core/bridge/hostApi.ts'
import type { HostPort } from '#core/bridge/port.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { RequestEnvelope } from '#core/records/requests.ts'
import { frameRouter } from './frameRouter.ts'
import { createWire } from './wire.ts'

/** What no service answers yet, or nobody does anything with. Whoever builds it takes it out of here. */
const unbuilt = ['findPluginCatalogs', 'providerSignIn', 'usageReporting'] as const

/**
 * To be called once per window: the properties it defines can't be redefined, so a second call
 * throws. `createGlobals` puts its first listeners on the port right here, before a page has asked
 * for anything.
 */
export function install(port: HostPort) {
  const globals = createGlobals(port)
  // Has to come before the freezing, as a frozen object refuses `delete`. A page then finds no
  // such member at all and can test for it.
  for (const part of unbuilt) delete globals.ridavuz[part]
  for (const [name, value] of Object.entries(globals)) {
    Object.defineProperty(globalThis, name, { value: frozen(value) })
  }
}

/** One part of a page can't change what the others call. */
function frozen<Value extends object>(value: Value): Value {
  // `Object.freeze` reaches one level, so the groups inside are frozen first. The tree may hold no
  // null, whose type is 'object' too and which `Object.values` refuses, and no cycle, which would
  // never end.
  for (const inner of Object.values(value)) if (typeof inner === 'object') frozen(inner)
  return Object.freeze(value)
}

/**
 * `elapsed` goes to the frame router, which measures with it how long early frames wait. The
 * result isn't frozen yet, as `install` still has to take members out.
 */
export function createGlobals(port: HostPort, elapsed = () => performance.now()): PageGlobals {
  // `call` drops what it is given, `tell` passes it on, and `ask` brings it to the length that the
  // host counts on. With `ask('vl:notify-focus', 1)` both no value and undefined go out as one
  // null; with `ask('vl:notify')`, where the number is 0, a trailing undefined is cut off and
  // nothing follows the channel.
  const { wire, call, ask, tell, hear, hearFromStart } = createWire(port)
  return {
    ridavuz: { ...createStateAndRoad(), ...createPlainMethods() },
    ridavuzDisplay: createDisplay(),
    ridavuzFloating: {
      state: call('vl:floating-state'),
      setShown: ask('vl:floating-set'),
      ask: call('vl:floating-ask'),
      onChanged: hear('vl:floating-changed'),
      onRun: hear('vl:floating-run'),
      publish: tell('vl:floating-publish'),
      reply: tell('vl:floating-reply'),
      ready: () => wire.send('vl:floating-ready'),
      command: ask('vl:floating-command'),
      move: tell('vl:floating-move'),
      size: tell('vl:floating-size'),
      hide: call('vl:floating-hide'),
      collapse: () => wire.send('vl:floating-collapse'),
      onSnapshot: hear('vl:floating-snapshot'),
      onMode: hear('vl:floating-mode'),
    },
    ridavuzVuzez: {
      publish: ask('vl:vuzez-publish'),
      state: call('vl:vuzez-state'),
      open: ask('vl:vuzez-open'),
      onChanged: hear('vl:vuzez-changed'),
    },
    ridavuzNotify: {
      notify: ask('vl:notify'),
      over: ask('vl:notify-over'),
      setActiveThread: ask('vl:notify-focus', 1),
      setBadge: ask('vl:notify-badge'),
      onOpen: hearFromStart('vl:notification-open'),
    },
  }

  /** What must know more than one message: the newest state, and which stream a frame belongs to. */
  function createStateAndRoad() {
    const router = frameRouter({ elapsed })
    // From the start and not at the first subscription, since the frames of all streams come on
    // this one channel and may come before the host's answer has named theirs.
    wire.listen('vl:frame', router.deliver)

    let newest: HostState | undefined
    /** An answer can come later than a newer push. */
    function observe(state: HostState) {
      const [next, held] = [state.stateRevision, newest?.stateRevision]
      // Where either side has no revision, nothing can be compared and the state that came last is
      // taken. Otherwise the number decides: with 5 held, 4 and another 5 are passed over and 6 is
      // taken.
      if (next === undefined || held === undefined || next > held) newest = state
      return state
    }
    wire.listen('vl:state-changed', observe)

    /**
     * A page in which nobody has kept drafts has none to lose. Where somebody did and is gone, as when a view has
     * crashed, nobody can say that all is stored.
     */
    let keepers = 0
    let wereKept = false
    wire.listen('vl:check-drafts', (check) => {
      // Before the first keeper this says saved and not active; after the last has gone, not saved
      // and active, since `wereKept` never goes back to false. While somebody keeps drafts, the
      // listeners of `onCheckDrafts` answer instead.
      const status = { saved: !wereKept, active: wereKept }
      if (keepers === 0) wire.invoke('vl:drafts-checked', check, status).catch(() => {})
    })

    /** So that the host can refuse what was asked for a person who has left since. */
    function withIncarnation(envelope: RequestEnvelope): RequestEnvelope {
      const { person, incarnation } = newest?.account ?? {}
      const { target, accountId, accountIncarnation } = envelope
      // The check for undefined matters when the state names no person: `person?.id` is undefined
      // then, and a request without an account would pass as that person's own.
      const own = target === 'platform' && accountId !== undefined && accountId === person?.id
      return own && accountIncarnation === undefined && incarnation
        ? { ...envelope, accountIncarnation: incarnation }
        : envelope
    }

    return {
      state: () => wire.invoke('vl:state').then(observe),
      // The answer is a state too. Taking it in here lets a request made right after it carry the
      // new incarnation, without waiting for the push.
      signIn: (request) => wire.invoke('vl:sign-in', request).then(observe),
      signOut: () => wire.invoke('vl:sign-out').then(observe),
      update: (command) => wire.invoke('vl:update', command).then(observe),
      onState: hear('vl:state-changed'),
      onCheckDrafts(listener) {
        keepers++
        wereKept = true
        const off = wire.listen('vl:check-drafts', async (check) => {
          // Calling the listener inside the promise turns a throw into a rejection, and `done`
          // follows a promise that it returns. Either failure becomes the cautious answer, not
          // saved and active, so the host still hears something.
          const status = await new Promise<Awaited<ReturnType<typeof listener>>>((done) => done(listener())).catch(
            () => ({ saved: false, active: true }),
          )
          await wire.invoke('vl:drafts-checked', check, status).catch(() => {})
        })
        let ended = false
        return () => {
          off()
          // Counts down once, however often it is called. With two keepers, one view that leaves
          // twice would bring the count to 0, and the bridge would answer beside the keeper that
          // is still there.
          if (!ended) keepers--
          ended = true
        }
      },
      request: (envelope) => wire.invoke('vl:request', withIncarnation(envelope)),
      async subscribe(subscription, listener) {
        let id = ''
        // Handed over as a function, so that the router counts the stream as opening before the
        // host is asked; frames for an unknown stream are dropped while nothing is opening. The id
        // is noted on the way, as the router doesn't give it back.
        const start = async () => (id = await wire.invoke('vl:subscribe', subscription))
        const close = await router.open(start, listener)
        return () => {
          // `close` answers true if the stream was still listened to. A stream that ended by
          // itself, or a second call, sends nothing.
          if (close()) wire.invoke('vl:unsubscribe', id).catch(() => {})
        }
      },
      pathForFile: async (file) => (await port.pathForFile(file).catch(() => '')) || null,
    } satisfies Partial<HostApi>
  }

  function createDisplay(): DisplayApi {
    // Holds a display from its opening until its end or its closing, whichever is first; frames
    // with an id that isn't in here reach nobody.
    const listeners = new Map<string, Parameters<DisplayApi['open']>[0]>()
    wire.listen('vl:display-frame', ({ id, kind }, data) => {
      const listener = listeners.get(id)
      // After a gap nothing that follows could be read.
      if (kind === 'end' || !data?.length) {
        // Removed at the first end, so that the listener hears one and nothing after it. A frame
        // without bytes counts as an end too, whatever its kind.
        listeners.delete(id)
        listener?.({ kind: 'end' })
      } else listener?.({ kind, data })
    })
    return {
      async open(listener) {
        const opened = await wire.invoke('vl:display-open')
        if (opened.kind !== 'open') return null
        const { id } = opened
        listeners.set(id, listener)
        return {
          more: (width, height) => void wire.invoke('vl:display-more', id, width, height).catch(() => {}),
          // The listener goes first and hears no end for it. The host is told even if the display
          // has ended by itself, as nothing here remembers that.
          close() {
            listeners.delete(id)
            wire.invoke('vl:display-close', id).catch(() => {})
          },
        }
      },
    }
  }

  /** One message each. */
  function createPlainMethods() {
    // The numbers say how many values the host sees at least: `readPullRequestDetail` called with
    // one value sends that and three nulls. `onRunAction` differs from the other listeners here,
    // as up to 8 texts wait for its first one. What `unbuilt` names is made here as well and taken
    // out by `install`.
    return {
      cancelSignIn: call('vl:sign-in-cancel'),
      exportAccountData: ask('vl:export-account-data'),
      changeAccountDeletion: ask('vl:change-account-deletion'),
      saveKeptArtifact: ask('vl:save-kept-artifact'),
      saveFileCopy: ask('vl:save-file-copy'),
      saveCloudFile: ask('vl:save-cloud-file'),
      saveCloudFiles: ask('vl:save-cloud-files'),
      chooseFolder: call('vl:choose-folder'),
      pickFolder: call('vl:pick-folder'),
      recentFolders: call('vl:recent-folders'),
      openFolder: ask('vl:open-folder'),
      revealVuzezFolder: call('vl:reveal-vuzez-folder'),
      searchWorkspaceText: ask('vl:workspace-search-text'),
      providerSignIn: ask('vl:provider-sign-in'),
      mcpSignIn: ask('vl:mcp-sign-in'),
      connectorToken: ask('vl:connector-token'),
      externalSetups: ask('vl:external-setups'),
      findPluginCatalogs: call('vl:find-plugin-catalogs'),
      ensureMarketplace: call('vl:ensure-marketplace'),
      onAskConnect: hear('vl:ask-connect'),
      onAskKey: hear('vl:ask-key'),
      liveVoiceSettings: ask('vl:live-voice-settings'),
      startVoice: call('vl:voice-start'),
      stopVoice: call('vl:voice-stop'),
      speak: ask('vl:language'),
      appInfo: call('vl:app-info'),
      reload: call('vl:reload'),
      newWindow: call('vl:new-window'),
      openExternal: ask('vl:open-external'),
      onRunAction: hearFromStart('vl:run-action'),
      chromeTarget: ask('vl:chrome-target'),
      setActiveAutomations: ask('vl:tray-set-automations'),
      copyDiagnostics: call('vl:copy-diagnostics'),
      dismissLastRun: call('vl:dismiss-last-run'),
      showSettingsFile: call('vl:show-settings-file'),
      noteFailure: ask('vl:note-failure'),
      pluginUi: {
        prepare: ask('vl:plugin-ui-prepare'),
        bind: ask('vl:plugin-ui-bind'),
        release: ask('vl:plugin-ui-release'),
        readService: ask('vl:plugin-ui-service'),
        requestRoute: ask('vl:plugin-ui-route'),
        onRetired: hear('vl:plugin-ui-retired'),
      },
      computerUse: {
        get: call('vl:computer-use-state'),
        onChange: hear('vl:computer-use-changed'),
        setEnabled: ask('vl:computer-use-set-enabled'),
        control: ask('vl:computer-use-control'),
        respondConsent: ask('vl:computer-use-consent'),
        openPermission: ask('vl:computer-use-open-permission'),
        refresh: call('vl:computer-use-refresh'),
      },
      simulators: {
        list: call('vl:simulators-list'),
        frame: ask('vl:simulator-frame'),
        tap: ask('vl:simulator-tap'),
      },
      openIn: {
        list: call('vl:open-in-list'),
        open: ask('vl:open-in-open', 2),
      },
      appPrefs: {
        get: call('vl:app-prefs-get'),
        set: ask('vl:app-prefs-set'),
      },
      notificationPrefs: {
        get: call('vl:notification-prefs-get'),
        set: ask('vl:notification-prefs-set'),
        openSystemSettings: call('vl:notification-system-settings'),
      },
      browserPrefs: {
        get: call('vl:browser-prefs-get'),
        set: ask('vl:browser-prefs-set'),
        chooseDownloadDir: call('vl:browser-choose-downloads'),
        clearData: call('vl:browser-data-clear'),
        revealDownload: ask('vl:browser-download-reveal'),
        onChange: hear('vl:browser-prefs-changed'),
      },
      shortcuts: {
        get: call('vl:shortcuts-get'),
        set: ask('vl:shortcuts-set'),
        onChange: hear('vl:shortcuts-changed'),
      },
      keepAwake: {
        get: call('vl:keep-awake-get'),
        set: ask('vl:keep-awake-set'),
      },
      floatingVuzez: {
        get: call('vl:floating-prefs-get'),
        setShown: ask('vl:floating-prefs-shown'),
        setShortcut: ask('vl:floating-prefs-shortcut', 1),
      },
      usageReporting: {
        get: call('vl:usage-reporting-get'),
        set: ask('vl:usage-reporting-set'),
      },
      voiceCall: {
        start: ask('vl:voice-call-start'),
        send: ask('vl:voice-call-send'),
        mute: ask('vl:voice-call-mute'),
        truncate: ask('vl:voice-call-truncate'),
        end: ask('vl:voice-call-end'),
        onFrame: hear('vl:voice-call-frame'),
      },
      worktrees: {
        inspect: ask('vl:worktrees-inspect', 1),
        hosted: call('vl:worktrees-hosted'),
        fetch: ask('vl:worktrees-fetch', 1),
        prune: ask('vl:worktrees-prune', 1),
        preview: ask('vl:worktrees-preview'),
        attach: ask('vl:worktrees-attach', 2),
        pullRequest: ask('vl:worktrees-pull-request', 2),
        bringBack: ask('vl:worktrees-bring-back', 2),
        listAccountPullRequests: ask('vl:worktrees-pulls-account', 1),
        listRepoPullRequests: ask('vl:worktrees-pulls-repo', 2),
        readPullRequestDetail: ask('vl:worktrees-pull-detail', 4),
      },
      terminal: {
        open: ask('vl:terminal-open', 3),
        profiles: call('vl:terminal-profiles'),
        list: call('vl:terminal-list'),
        attach: ask('vl:terminal-attach'),
        detach: ask('vl:terminal-detach'),
        write: ask('vl:terminal-write'),
        resize: ask('vl:terminal-resize'),
        ack: ask('vl:terminal-ack'),
        clear: ask('vl:terminal-clear'),
        close: ask('vl:terminal-close'),
        isBusy: ask('vl:terminal-busy'),
        onEvent: hear('vl:terminal-event'),
      },
      ports: {
        list: ask('vl:ports-list', 1),
      },
      browser: {
        command: ask('vl:browser', 2),
        onState: hear('vl:browser-state'),
        onShow: hear('vl:browser-show'),
        toggleDevTools: ask('vl:browser-devtools', 1),
        pickElement: ask('vl:browser-pick-element'),
        captureScreenshot: ask('vl:browser-capture', 1),
        consoleEntries: ask('vl:browser-console-get', 1),
        clearConsole: ask('vl:browser-console-clear', 1),
        onConsole: hear('vl:browser-console-changed'),
      },
    } satisfies Partial<HostApi>
  }
}
