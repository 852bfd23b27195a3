/**
 * What a page has of its host: five globals, there before any code of the page runs. `ridavuz` is the host itself, the
 * other four belong to one thing each. Arguments and answers are those of the channel table.
 */
import type { Ask, Hear, Tell } from '#core/channels/types.ts'
import type { DraftsStatus } from '#core/records/application.ts'
import type { StreamFrame, StreamSubscription } from '#core/records/streams.ts'
import type { Off } from '#core/signal.ts'
import type { VuzezBoardPublish } from '#core/vuzez/job.ts'
import type { ViewApi } from './viewApi.ts'

export interface PageGlobals {
  ridavuz: HostApi
  ridavuzDisplay: DisplayApi
  ridavuzFloating: FloatingApi
  ridavuzVuzez: VuzezApi
  ridavuzNotify: NotifyApi
  /** Comes from the desktop shell itself, where that can show foreign pages. */
  ridavuzView?: ViewApi
}

/**
 * A call rejects only when the host refuses it, with the host's message. Failures of the work are answers. What isn't built
 * yet is missing, and pages offer nothing of it.
 */
export interface HostApi {
  state: Ask<'vl:state'>
  /** Hears every state as it is pushed. Answers can come later than newer pushes: compare `stateRevision`. */
  onState: Hear<'vl:state-changed'>
  /** The host asks whether it may close the page. Who throws has unsaved work. */
  onCheckDrafts(listener: () => DraftsStatus | Promise<DraftsStatus>): Off

  request: Ask<'vl:request'>
  /** Answers the function that ends the stream. The listener can hear frames before that. */
  subscribe(subscription: StreamSubscription, listener: (frame: StreamFrame) => void): Promise<Off>

  signIn: Ask<'vl:sign-in'>
  signOut: Ask<'vl:sign-out'>
  cancelSignIn: Ask<'vl:sign-in-cancel'>
  exportAccountData: Ask<'vl:export-account-data'>
  changeAccountDeletion: Ask<'vl:change-account-deletion'>

  saveKeptArtifact: Ask<'vl:save-kept-artifact'>
  saveFileCopy: Ask<'vl:save-file-copy'>
  saveCloudFile: Ask<'vl:save-cloud-file'>
  saveCloudFiles: Ask<'vl:save-cloud-files'>

  chooseFolder: Ask<'vl:choose-folder'>
  pickFolder: Ask<'vl:pick-folder'>
  recentFolders: Ask<'vl:recent-folders'>
  openFolder: Ask<'vl:open-folder'>
  revealVuzezFolder: Ask<'vl:reveal-vuzez-folder'>
  searchWorkspaceText: Ask<'vl:workspace-search-text'>
  /** The path of a file that the person dropped or chose, or null when it has none. */
  pathForFile(file: object): Promise<string | null>

  providerSignIn?: Ask<'vl:provider-sign-in'>
  mcpSignIn: Ask<'vl:mcp-sign-in'>
  connectorToken: Ask<'vl:connector-token'>
  externalSetups: Ask<'vl:external-setups'>
  findPluginCatalogs?: Ask<'vl:find-plugin-catalogs'>
  ensureMarketplace: Ask<'vl:ensure-marketplace'>
  onAskConnect: Hear<'vl:ask-connect'>
  onAskKey: Hear<'vl:ask-key'>

  liveVoiceSettings?: Ask<'vl:live-voice-settings'>
  startVoice: Ask<'vl:voice-start'>
  stopVoice: Ask<'vl:voice-stop'>

  speak: Ask<'vl:language'>
  appInfo: Ask<'vl:app-info'>
  update: Ask<'vl:update'>
  reload: Ask<'vl:reload'>
  newWindow: Ask<'vl:new-window'>
  openExternal: Ask<'vl:open-external'>
  onRunAction: Hear<'vl:run-action'>
  chromeTarget: Ask<'vl:chrome-target'>
  setActiveAutomations: Ask<'vl:tray-set-automations'>

  copyDiagnostics: Ask<'vl:copy-diagnostics'>
  dismissLastRun: Ask<'vl:dismiss-last-run'>
  showSettingsFile: Ask<'vl:show-settings-file'>
  noteFailure: Ask<'vl:note-failure'>

  pluginUi: {
    prepare: Ask<'vl:plugin-ui-prepare'>
    bind: Ask<'vl:plugin-ui-bind'>
    release: Ask<'vl:plugin-ui-release'>
    readService: Ask<'vl:plugin-ui-service'>
    requestRoute: Ask<'vl:plugin-ui-route'>
    onRetired: Hear<'vl:plugin-ui-retired'>
  }
  computerUse?: {
    get: Ask<'vl:computer-use-state'>
    onChange: Hear<'vl:computer-use-changed'>
    setEnabled: Ask<'vl:computer-use-set-enabled'>
    control: Ask<'vl:computer-use-control'>
    respondConsent: Ask<'vl:computer-use-consent'>
    openPermission: Ask<'vl:computer-use-open-permission'>
    refresh: Ask<'vl:computer-use-refresh'>
  }
  simulators?: {
    list: Ask<'vl:simulators-list'>
    frame: Ask<'vl:simulator-frame'>
    tap: Ask<'vl:simulator-tap'>
  }
  openIn?: {
    list: Ask<'vl:open-in-list'>
    open: Ask<'vl:open-in-open'>
  }
  appPrefs: {
    get: Ask<'vl:app-prefs-get'>
    set: Ask<'vl:app-prefs-set'>
  }
  notificationPrefs: {
    get: Ask<'vl:notification-prefs-get'>
    set: Ask<'vl:notification-prefs-set'>
    openSystemSettings: Ask<'vl:notification-system-settings'>
  }
  browserPrefs: {
    get: Ask<'vl:browser-prefs-get'>
    set: Ask<'vl:browser-prefs-set'>
    chooseDownloadDir: Ask<'vl:browser-choose-downloads'>
    clearData: Ask<'vl:browser-data-clear'>
    revealDownload: Ask<'vl:browser-download-reveal'>
    onChange: Hear<'vl:browser-prefs-changed'>
  }
  shortcuts: {
    get: Ask<'vl:shortcuts-get'>
    set: Ask<'vl:shortcuts-set'>
    onChange: Hear<'vl:shortcuts-changed'>
  }
  keepAwake: {
    get: Ask<'vl:keep-awake-get'>
    set: Ask<'vl:keep-awake-set'>
  }
  floatingVuzez: {
    get: Ask<'vl:floating-prefs-get'>
    setShown: Ask<'vl:floating-prefs-shown'>
    /** Without one, the usual shortcut. */
    setShortcut: Ask<'vl:floating-prefs-shortcut'>
  }
  usageReporting?: {
    get: Ask<'vl:usage-reporting-get'>
    set: Ask<'vl:usage-reporting-set'>
  }
  voiceCall?: {
    start: Ask<'vl:voice-call-start'>
    send: Ask<'vl:voice-call-send'>
    mute: Ask<'vl:voice-call-mute'>
    truncate: Ask<'vl:voice-call-truncate'>
    end: Ask<'vl:voice-call-end'>
    onFrame: Hear<'vl:voice-call-frame'>
  }
  worktrees?: {
    inspect: Ask<'vl:worktrees-inspect'>
    hosted: Ask<'vl:worktrees-hosted'>
    fetch: Ask<'vl:worktrees-fetch'>
    prune: Ask<'vl:worktrees-prune'>
    preview: Ask<'vl:worktrees-preview'>
    attach: Ask<'vl:worktrees-attach'>
    pullRequest: Ask<'vl:worktrees-pull-request'>
    bringBack: Ask<'vl:worktrees-bring-back'>
    listAccountPullRequests: Ask<'vl:worktrees-pulls-account'>
    listRepoPullRequests: Ask<'vl:worktrees-pulls-repo'>
    readPullRequestDetail: Ask<'vl:worktrees-pull-detail'>
  }
  terminal?: {
    open: Ask<'vl:terminal-open'>
    profiles: Ask<'vl:terminal-profiles'>
    list: Ask<'vl:terminal-list'>
    attach: Ask<'vl:terminal-attach'>
    detach: Ask<'vl:terminal-detach'>
    write: Ask<'vl:terminal-write'>
    resize: Ask<'vl:terminal-resize'>
    ack: Ask<'vl:terminal-ack'>
    clear: Ask<'vl:terminal-clear'>
    close: Ask<'vl:terminal-close'>
    isBusy: Ask<'vl:terminal-busy'>
    onEvent: Hear<'vl:terminal-event'>
  }
  ports?: {
    list: Ask<'vl:ports-list'>
  }
  browser?: {
    command: Ask<'vl:browser'>
    onState: Hear<'vl:browser-state'>
    onShow: Hear<'vl:browser-show'>
    /** Missing where such tools can't be shown. */
    toggleDevTools?: Ask<'vl:browser-devtools'>
    pickElement: Ask<'vl:browser-pick-element'>
    captureScreenshot: Ask<'vl:browser-capture'>
    consoleEntries: Ask<'vl:browser-console-get'>
    clearConsole: Ask<'vl:browser-console-clear'>
    onConsole: Hear<'vl:browser-console-changed'>
  }
}

/** The screen of the computer that the agent works on. */
export interface DisplayApi {
  /** Null when the Engine has none. */
  open(listener: (frame: { kind: 'data'; data: Uint8Array } | { kind: 'end' }) => void): Promise<DisplayStream | null>
}

export interface DisplayStream {
  /** Asks for what has changed since the last time. */
  more(width: number, height: number): void
  close(): void
}

/** Both ends of the floating window: a main window's, then the floating page's. */
export interface FloatingApi {
  state: Ask<'vl:floating-state'>
  setShown: Ask<'vl:floating-set'>
  ask: Ask<'vl:floating-ask'>
  onChanged: Hear<'vl:floating-changed'>
  onRun: Hear<'vl:floating-run'>
  publish: Tell<'vl:floating-publish'>
  reply: Tell<'vl:floating-reply'>

  ready: Tell<'vl:floating-ready'>
  command: Ask<'vl:floating-command'>
  move: Tell<'vl:floating-move'>
  size: Tell<'vl:floating-size'>
  hide: Ask<'vl:floating-hide'>
  collapse: Tell<'vl:floating-collapse'>
  onSnapshot: Hear<'vl:floating-snapshot'>
  onMode: Hear<'vl:floating-mode'>
}

export interface VuzezApi {
  publish(board: VuzezBoardPublish): Promise<boolean>
  state: Ask<'vl:vuzez-state'>
  open: Ask<'vl:vuzez-open'>
  onChanged: Hear<'vl:vuzez-changed'>
}

export interface NotifyApi {
  notify: Ask<'vl:notify'>
  /** Takes the notice with this key back, whichever window has sent it. */
  over: Ask<'vl:notify-over'>
  setActiveThread: Ask<'vl:notify-focus'>
  setBadge: Ask<'vl:notify-badge'>
  onOpen: Hear<'vl:notification-open'>
}
