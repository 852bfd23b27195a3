/**
 * Services of the host that aren't there yet, as the others see them: off, empty, "unavailable". A service that comes
 * takes its lines out of here and is joined in `host.ts`; pages see it once `bridge/bridge.ts` no longer leaves it out.
 */
import type { Handlers, WindowInvocation } from '#core/channels/types.ts'
import type { AppInfo, UpdateCommand } from '#core/records/application.ts'
import type { ComputerUseControl, ComputerUsePermission, ComputerUseState } from '#core/records/computerUse.ts'
import type { TextSearchOptions, TextSearchResult } from '#core/records/files.ts'
import type { UpdateState } from '#core/records/hostState.ts'
import { createSignal, type Listen } from '#core/signal.ts'
import type { Page } from '#desktop/shell.ts'
import type { BrowserIdentity, BrowserRegistration } from '#main/engine/needs.ts'
import type { EngineSupervisor } from '#main/engine/supervisor.ts'
import type { Environment } from '#main/run/run.ts'
import type { WindowContext } from '#main/windows/context.ts'

/** Channels that one later service answers alone. */
type LaterInvocation = Extract<
  WindowInvocation,
  | `vl:browser${string}`
  | `vl:terminal-${string}`
  | `vl:worktrees-${string}`
  | `vl:display-${string}`
  | `vl:voice-${string}`
  | `vl:open-in-${string}`
  | 'vl:ports-list'
  | 'vl:simulators-list'
  | 'vl:simulator-frame'
  | 'vl:provider-sign-in'
  | 'vl:mcp-sign-in'
  | 'vl:connector-token'
  | 'vl:external-setups'
  | 'vl:find-plugin-catalogs'
  | 'vl:ensure-marketplace'
  | 'vl:live-voice-settings'
  | 'vl:chrome-target'
>

export interface HostServices {
  handlers: Handlers<WindowContext, LaterInvocation>

  // The browser beside the conversation
  resetBrowserScope(window: WindowContext, folder: string | null): void
  isSideBrowserContents(page: Page): boolean
  watchEngineForBrowserTools(engine: EngineSupervisor): void
  loadBrowserIdentity(key: string, saved: string | null): BrowserIdentity | null
  makeBrowserRegistration(folder: string, baseUrl: string, identity: BrowserIdentity): BrowserRegistration
  releaseChromeTarget(engine: EngineSupervisor | null): Promise<void>

  // The agent at this computer
  initComputerUse(): Promise<void>
  readonly onComputerUseChange: Listen<[state: ComputerUseState]>
  readComputerUseState(): ComputerUseState
  refreshComputerUseState(): Promise<ComputerUseState>
  setComputerUseEnabled(enabled: boolean): Promise<ComputerUseState>
  controlComputerUse(action: ComputerUseControl): Promise<ComputerUseState>
  respondComputerUseConsent(consent: string, allow: boolean): Promise<ComputerUseState>
  requestComputerUsePermission(permission: ComputerUsePermission): Promise<ComputerUseState>
  stopComputerUse(): Promise<void>
  watchEngineForComputerUse(engine: EngineSupervisor): void

  // Terminals
  closeOtherFolderTerminals(window: WindowContext): void
  stopAllTerminals(): Promise<void>

  // Updates
  initUpdates(changed: () => void): void
  updateStateForPages(): UpdateState | null
  handleUpdateCommand(command: UpdateCommand): Promise<void>
  /** A line for the diagnostics. */
  describeUpdates(): string

  // What several of the core's own handlers use
  resolveOpenInFolder(window: WindowContext, folder: string | null): Promise<string | null>
  searchFolderText(folder: string | null, query: string, options?: TextSearchOptions): Promise<TextSearchResult>
  tapSimulator(simulator: string, x: number, y: number): Promise<void>

  /** Variables for every Engine, each service's in its turn. */
  engineEnvironment: (() => Environment)[]
}

export function createHostServices({ platform }: { platform: AppInfo['platform'] }): HostServices {
  const nothing = () => {}
  const later = async () => {}
  const off: ComputerUseState = {
    platform,
    available: false,
    enabled: false,
    running: false,
    mode: 'off',
    cleanupPending: false,
    permissions: { accessibility: 'unknown', screenRecording: 'unknown' },
    checks: [],
    sessions: [],
    pendingConsent: null,
    error: null,
  }
  const stillOff = async () => off

  return {
    handlers: noAnswers,
    resetBrowserScope: nothing,
    isSideBrowserContents: () => false,
    watchEngineForBrowserTools: nothing,
    loadBrowserIdentity: () => null,
    makeBrowserRegistration: () => ({ url: '', bearer: '', signature: '' }),
    releaseChromeTarget: later,
    initComputerUse: later,
    onComputerUseChange: createSignal<[ComputerUseState]>().on,
    readComputerUseState: () => off,
    refreshComputerUseState: stillOff,
    setComputerUseEnabled: stillOff,
    controlComputerUse: stillOff,
    respondComputerUseConsent: stillOff,
    requestComputerUsePermission: stillOff,
    stopComputerUse: later,
    watchEngineForComputerUse: nothing,
    closeOtherFolderTerminals: nothing,
    stopAllTerminals: later,
    initUpdates: nothing,
    updateStateForPages: () => null,
    handleUpdateCommand: later,
    describeUpdates: () => 'not set up',
    resolveOpenInFolder: async ({ folder }, named) => (named === null || named === folder ? folder : null),
    searchFolderText: async () => ({ matches: [], truncated: false }),
    async tapSimulator() {
      throw new Error('Invalid emulator tap')
    },
    engineEnvironment: [],
  }
}

const nothing = () => {}
const browserPrefs = () => ({
  openLinksIn: 'external' as const,
  downloadDir: null,
  agentRules: { allow: [], deny: [] },
})
const noConsole = () => ({ tabId: null, entries: [] })
const noCodeHost = () => ({ ok: false as const, problem: { kind: 'unavailable' as const, message: '' } })

const noAnswers: HostServices['handlers'] = {
  'vl:browser': () => ({
    url: null,
    title: '',
    loading: false,
    canGoBack: false,
    canGoForward: false,
    problem: null,
    generation: 0,
  }),
  'vl:browser-devtools': () => false,
  'vl:browser-capture': () => ({ ok: false }),
  'vl:browser-pick-element': () => null,
  'vl:browser-console-get': noConsole,
  'vl:browser-console-clear': noConsole,
  'vl:browser-prefs-get': browserPrefs,
  'vl:browser-prefs-set': browserPrefs,
  'vl:browser-choose-downloads': browserPrefs,
  'vl:browser-data-clear': () => ({ cleared: true }),
  'vl:browser-download-reveal': () => false,
  'vl:terminal-open': () => ({ kind: 'unavailable' }),
  'vl:terminal-list': () => [],
  'vl:terminal-profiles': () => [],
  'vl:terminal-attach': () => null,
  'vl:terminal-detach': nothing,
  'vl:terminal-write': () => false,
  'vl:terminal-resize': nothing,
  'vl:terminal-ack': nothing,
  'vl:terminal-close': nothing,
  'vl:ports-list': () => ({ kind: 'unavailable' }),
  'vl:display-open': () => ({ kind: 'unavailable' }),
  'vl:display-more': nothing,
  'vl:display-close': nothing,
  'vl:simulators-list': () => [],
  'vl:simulator-frame'() {
    throw new Error('Unavailable simulator')
  },
  'vl:worktrees-inspect': () => null,
  'vl:worktrees-fetch': () => ({ ok: false, message: '' }),
  'vl:worktrees-prune': () => ({ ok: false, message: '' }),
  'vl:worktrees-preview': () => ({ kind: 'unavailable' }),
  'vl:worktrees-attach': () => ({ kind: 'refused', code: 'failed', message: '' }),
  'vl:worktrees-bring-back': () => ({ kind: 'failed', detail: '' }),
  'vl:worktrees-pull-request': () => ({ kind: 'unavailable', message: '' }),
  'vl:worktrees-pulls-account': noCodeHost,
  'vl:worktrees-pulls-repo': noCodeHost,
  'vl:worktrees-pull-detail': noCodeHost,
  'vl:provider-sign-in': (_, command) => signInFlow(command),
  'vl:mcp-sign-in': (_, command) => signInFlow(command),
  'vl:connector-token': () => ({ ok: false, saved: false, locked: false, applied: 'none' }),
  'vl:external-setups': () => ({ ok: false, problem: 'refused' }),
  'vl:find-plugin-catalogs': () => [],
  'vl:ensure-marketplace': () => false,
  'vl:voice-start': () => false,
  'vl:voice-stop': nothing,
  'vl:live-voice-settings': () => ({ ok: false, reason: 'unavailable' }),
  'vl:voice-call-start': () => false,
  'vl:voice-call-send': nothing,
  'vl:voice-call-mute': nothing,
  'vl:voice-call-truncate': nothing,
  'vl:voice-call-end': nothing,
  'vl:open-in-list': () => [],
  'vl:open-in-open': () => ({ ok: false, reason: 'unavailable' }),
  'vl:chrome-target': () => ({ status: 'unavailable' }),
}

const signInFlow = (command: string | { command: string }) => ({
  state:
    (typeof command === 'string' ? command : command.command) === 'start' ? ('failed' as const) : ('idle' as const),
})
