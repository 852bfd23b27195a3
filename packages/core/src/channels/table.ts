/**
 * Every channel between pages and host. A line says who speaks (`invoke` and `send`: a page; `push`: the host), what is
 * said and answered, as the signature of a function, and how the host checks each value that a page sends.
 *
 * To add one, write its line here, its method in `bridge/hostApi.ts` and its handler in the host: both take their types
 * from the line, and the compiler names whoever is missing. Pages import types from this file and nothing else.
 */
import {
  BmhSlotName,
  GrantId,
  PluginId,
  type PluginRouteAnswer,
  PluginRouteRequest,
  type PluginServiceTrouble,
  type PreparedPluginUi,
  Slot,
} from '#core/plugins/records.ts'
import { LOCALES, type Locale } from '#core/locales.ts'
import type { PluginSlot } from '#core/plugins/slots.ts'
import { SignInRequest } from '#core/records/account.ts'
import {
  type AppInfo,
  DesktopNotice,
  DraftsStatus,
  type OpenInOutcome,
  type OpenInTarget,
  UpdateCommand,
} from '#core/records/application.ts'
import {
  type BrowserCapture,
  BrowserCommand,
  type BrowserPrefs,
  BrowserPrefsPatch,
  type BrowserState,
  type ConsoleList,
  TabId,
} from '#core/records/browser.ts'
import { ComputerUseControl, ComputerUsePermission, type ComputerUseState } from '#core/records/computerUse.ts'
import {
  type ConnectorTokenAnswer,
  ConnectorTokenCommand,
  type ExternalSetupsAnswer,
  ExternalSetupsCommand,
  McpSignInCommand,
  type PluginCatalog,
  ProviderSignInCommand,
  type SignInFlowState,
} from '#core/records/connectors.ts'
import { AbsolutePath, count, FolderPath, NamedPath, PersonId, text, Uuid } from '#core/records/fields.ts'
import {
  CloudFile,
  KeptArtifactRef,
  type SavedFiles,
  type SaveOutcome,
  TextSearchOptions,
  type TextSearchResult,
} from '#core/records/files.ts'
import {
  FloatingCommand,
  FloatingHeight,
  FloatingMove,
  type FloatingPrefs,
  FloatingReply,
  FloatingSnapshot,
  type FloatingWindowState,
} from '#core/records/floating.ts'
import type { HostState } from '#core/records/hostState.ts'
import {
  type AppPrefs,
  AppPrefsPatch,
  KeepAwakePrefs,
  type NotificationPrefs,
  NotificationPrefsPatch,
  ShortcutBindings,
  type UsageReportingState,
} from '#core/records/preferences.ts'
import {
  type GhAnswer,
  type PullRequestChecks,
  PullRequestDetailOptions,
  type PullRequestList,
  PullRequestListOptions,
  type PullRequestLookup,
  PullRequestReference,
} from '#core/records/pullRequests.ts'
import { RequestEnvelope, type RequestResult } from '#core/records/requests.ts'
import { type StreamFrame, StreamSubscription } from '#core/records/streams.ts'
import {
  type DisplayFrame,
  type PortsAnswer,
  TERMINAL_LIMITS,
  type TerminalAttachment,
  type TerminalEvent,
  TerminalInput,
  type TerminalOpenResult,
  TerminalProfile,
  TerminalSize,
  type TerminalSummary,
} from '#core/records/terminals.ts'
import {
  LiveVoiceModel,
  LiveVoiceProvider,
  LiveVoiceSettingsCommand,
  type LiveVoiceSettingsView,
  VoiceAudio,
  type VoiceCallFrame,
} from '#core/records/voice.ts'
import {
  type AttachOutcome,
  AttachSource,
  BranchName,
  BringBackMode,
  type BringBackOutcome,
  type FetchOutcome,
  type PruneOutcome,
  Repository,
  type WorktreeInventory,
  type WorktreePreview,
} from '#core/records/worktrees.ts'
import { z } from '#core/schema.ts'
import { VuzezBoardPublish, type VuzezBoardState, VuzezOpenRequest } from '#core/vuzez/job.ts'
import { invoke, push, send } from './channel.ts'

/**
 * Shared by the lines whose value is a plain yes or no. It converts nothing: 1, 'true' and null
 * are refused, so a page has to send a real boolean. Where no choice is also an answer, a line
 * needs `Flag.nullable()` or `Flag.optional()` and a signature that says so.
 */
const Flag = z.boolean()

/**
 * The type argument of a line is its signature and the arguments are its schemas, matched by
 * position: the compiler wants one schema for each parameter, of that parameter's type. `fromPage`
 * packs them into one tuple, so the host checks the length of the list together with its values.
 * Two parameters of the same type can still be swapped without a compile error, as with the width
 * and height of `vl:display-more`, so keep the order of signature, schemas and callers in step.
 */
export const channels = {
  // The window and its host
  'vl:state': invoke<() => HostState>(),
  'vl:state-changed': push<(state: HostState) => void>(),
  'vl:reload': invoke<() => void>(),
  'vl:new-window': invoke<() => void>(),
  'vl:run-action': push<(action: string) => void>(),
  'vl:check-drafts': push<(check: string) => void>(),
  'vl:drafts-checked': invoke<(check: string, status: DraftsStatus) => void>(Uuid, DraftsStatus),
  'vl:update': invoke<(command: UpdateCommand) => HostState>(UpdateCommand),
  'vl:app-info': invoke<() => AppInfo>(),
  'vl:open-external': invoke<(url: string) => void>(z.url().max(4096)),
  'vl:show-settings-file': invoke<() => boolean>(),

  // Requests to Engine and platform, and their event streams
  'vl:request': invoke<(envelope: RequestEnvelope) => RequestResult>(RequestEnvelope),
  'vl:subscribe': invoke<(subscription: StreamSubscription) => string>(StreamSubscription),
  'vl:unsubscribe': invoke<(subscription: string) => void>(Uuid),
  'vl:frame': push<(frame: StreamFrame) => void>(),

  // The account and its data
  'vl:sign-in': invoke<(request: SignInRequest) => HostState>(SignInRequest),
  'vl:sign-in-cancel': invoke<() => void>(),
  'vl:sign-out': invoke<() => HostState>(),
  'vl:export-account-data': invoke<(person: string) => SaveOutcome>(PersonId),
  /** Null when the person thinks better of it. */
  'vl:change-account-deletion': invoke<(person: string, action: 'schedule' | 'cancel') => RequestResult | null>(
    PersonId,
    z.enum(['schedule', 'cancel']),
  ),

  // Saving files
  'vl:save-kept-artifact': invoke<(artifact: KeptArtifactRef, person: string, incarnation: string) => SaveOutcome>(
    KeptArtifactRef,
    PersonId,
    Uuid,
  ),
  'vl:save-file-copy': invoke<(readPath: string, name: string) => SaveOutcome>(
    z.string().startsWith('/v1/workspace/files/read?').max(4096),
    text(1, 1024),
  ),
  'vl:save-cloud-file': invoke<(file: CloudFile) => SaveOutcome>(CloudFile),
  'vl:save-cloud-files': invoke<(files: CloudFile[]) => SavedFiles | Exclude<SaveOutcome, 'saved'>>(
    z.array(CloudFile).min(1).max(1000),
  ),

  // Folders
  'vl:choose-folder': invoke<() => string | null>(),
  'vl:pick-folder': invoke<() => string | null>(),
  'vl:recent-folders': invoke<() => string[]>(),
  'vl:open-folder': invoke<(folder: string) => boolean>(NamedPath),
  'vl:reveal-vuzez-folder': invoke<() => boolean>(),
  'vl:workspace-search-text': invoke<(query: string, options: TextSearchOptions | undefined) => TextSearchResult>(
    text(1, 256),
    TextSearchOptions.optional(),
  ),
  'vl:open-in-list': invoke<() => OpenInTarget[]>(),
  'vl:open-in-open': invoke<(target: string, folder: string | null) => OpenInOutcome>(
    text(1, 64),
    NamedPath.nullable(),
  ),

  // When something went wrong
  'vl:copy-diagnostics': invoke<() => boolean>(),
  'vl:dismiss-last-run': invoke<() => void>(),
  'vl:note-failure': invoke<(kind: 'turn' | 'connector' | 'plugin-ui', detail: string) => void>(
    z.enum(['turn', 'connector', 'plugin-ui']),
    text(0, 4000),
  ),

  // Choices that the host keeps
  /** What the pages speak now, and the host with them. */
  'vl:language': invoke<(locale: Locale) => void>(z.enum(LOCALES)),
  'vl:app-prefs-get': invoke<() => AppPrefs>(),
  'vl:app-prefs-set': invoke<(patch: AppPrefsPatch) => AppPrefs>(AppPrefsPatch),
  'vl:keep-awake-get': invoke<() => KeepAwakePrefs>(),
  'vl:keep-awake-set': invoke<(prefs: KeepAwakePrefs) => KeepAwakePrefs>(KeepAwakePrefs),
  'vl:usage-reporting-get': invoke<() => UsageReportingState>(),
  'vl:usage-reporting-set': invoke<(on: boolean) => UsageReportingState>(Flag),
  'vl:shortcuts-get': invoke<() => ShortcutBindings>(),
  'vl:shortcuts-set': invoke<(bindings: ShortcutBindings) => ShortcutBindings>(ShortcutBindings),
  'vl:shortcuts-changed': push<(bindings: ShortcutBindings) => void>(),
  'vl:tray-set-automations': invoke<(active: number) => void>(count(0, 1000)),

  // Notifications
  'vl:notify': invoke<(notice: DesktopNotice) => boolean>(DesktopNotice),
  /** What the notice was about has been settled: by its key. */
  'vl:notify-over': invoke<(key: string) => void>(text(1, 1024)),
  'vl:notify-focus': invoke<(threadId: string | null) => void>(text(1, 256).nullable()),
  'vl:notify-badge': invoke<(waiting: number) => void>(count(0, 999)),
  'vl:notification-open': push<(place: string) => void>(),
  'vl:notification-prefs-get': invoke<() => NotificationPrefs>(),
  'vl:notification-prefs-set': invoke<(patch: NotificationPrefsPatch) => NotificationPrefs>(NotificationPrefsPatch),
  'vl:notification-system-settings': invoke<() => boolean>(),

  // The Vuzez across windows
  /** A board that is none reaches the handler as null: what the window published before no longer counts. */
  'vl:vuzez-publish': invoke<(board: VuzezBoardPublish | null) => boolean>(VuzezBoardPublish.nullable().catch(null)),
  'vl:vuzez-state': invoke<() => VuzezBoardState>(),
  'vl:vuzez-open': invoke<(request: VuzezOpenRequest) => boolean>(VuzezOpenRequest),
  'vl:vuzez-changed': push<(board: VuzezBoardState) => void>(),

  // The floating window: its page, and the main window that it shows. Null answers who may not ask.
  'vl:floating-state': invoke<() => FloatingWindowState | null>(),
  'vl:floating-set': invoke<(shown: boolean) => FloatingWindowState | null>(Flag),
  'vl:floating-ask': invoke<() => FloatingWindowState | null>(),
  'vl:floating-changed': push<(state: FloatingWindowState) => void>(),
  'vl:floating-publish': send<(snapshot: FloatingSnapshot) => void>(FloatingSnapshot),
  'vl:floating-run': push<(run: { nonce: string; command: FloatingCommand }) => void>(),
  'vl:floating-reply': send<(nonce: string, reply: FloatingReply) => void>(Uuid, FloatingReply),
  'vl:floating-ready': send<() => void>(),
  'vl:floating-snapshot': push<(snapshot: FloatingSnapshot) => void>(),
  /** 'away': the page lives on, but nobody sees it. */
  'vl:floating-mode': push<(mode: 'ask' | 'back' | 'away') => void>(),
  'vl:floating-command': invoke<(command: FloatingCommand) => FloatingReply>(FloatingCommand),
  'vl:floating-move': send<(move: FloatingMove) => void>(FloatingMove),
  'vl:floating-size': send<(height: number) => void>(FloatingHeight),
  'vl:floating-hide': invoke<() => null>(),
  'vl:floating-collapse': send<() => void>(),
  'vl:floating-prefs-get': invoke<() => FloatingPrefs>(),
  'vl:floating-prefs-shown': invoke<(shown: boolean) => FloatingPrefs>(Flag),
  'vl:floating-prefs-shortcut': invoke<
    (accelerator: string | null) => { prefs: FloatingPrefs; problem: 'invalid' | 'taken' | null }
  >(text(0, 64).nullable()),

  // Plugins' interfaces
  'vl:plugin-ui-prepare': invoke<(plugin: string, slot: PluginSlot, bmhSlot: string | undefined) => PreparedPluginUi>(
    PluginId,
    Slot,
    BmhSlotName.optional(),
  ),
  'vl:plugin-ui-bind': invoke<(grant: string) => boolean>(GrantId),
  'vl:plugin-ui-release': invoke<(grant: string) => void>(GrantId),
  'vl:plugin-ui-service': invoke<(grant: string) => PluginServiceTrouble | null>(GrantId),
  'vl:plugin-ui-route': invoke<(grant: string, request: PluginRouteRequest) => PluginRouteAnswer>(
    GrantId,
    PluginRouteRequest,
  ),
  'vl:plugin-ui-retired': push<(grant: string) => void>(),

  // Providers, tool servers, plugin catalogs
  'vl:provider-sign-in': invoke<(command: ProviderSignInCommand) => SignInFlowState>(ProviderSignInCommand),
  'vl:mcp-sign-in': invoke<(command: McpSignInCommand) => SignInFlowState>(McpSignInCommand),
  'vl:connector-token': invoke<(command: ConnectorTokenCommand) => ConnectorTokenAnswer>(ConnectorTokenCommand),
  'vl:external-setups': invoke<(command: ExternalSetupsCommand) => ExternalSetupsAnswer>(ExternalSetupsCommand),
  'vl:find-plugin-catalogs': invoke<() => PluginCatalog[]>(),
  'vl:ensure-marketplace': invoke<() => boolean>(),
  'vl:ask-connect': push<(connector: string) => void>(),
  'vl:ask-key': push<(provider: string) => void>(),

  // Voice
  'vl:voice-start': invoke<() => boolean>(),
  'vl:voice-stop': invoke<() => void>(),
  'vl:live-voice-settings':
    invoke<(command: LiveVoiceSettingsCommand) => LiveVoiceSettingsView>(LiveVoiceSettingsCommand),
  'vl:voice-call-start': invoke<(call: string, provider: LiveVoiceProvider, model: string) => boolean>(
    Uuid,
    LiveVoiceProvider,
    LiveVoiceModel,
  ),
  'vl:voice-call-send': invoke<(call: string, audio: string) => void>(Uuid, VoiceAudio),
  'vl:voice-call-mute': invoke<(call: string) => void>(Uuid),
  'vl:voice-call-truncate': invoke<(call: string, item: string, playedMs: number) => void>(
    Uuid,
    text(1, 256),
    count(0, 3_600_000),
  ),
  'vl:voice-call-end': invoke<(call: string) => void>(Uuid),
  'vl:voice-call-frame': push<(frame: VoiceCallFrame) => void>(),

  // The agent at this computer
  'vl:computer-use-state': invoke<() => ComputerUseState>(),
  'vl:computer-use-refresh': invoke<() => ComputerUseState>(),
  'vl:computer-use-changed': push<(state: ComputerUseState) => void>(),
  'vl:computer-use-set-enabled': invoke<(enabled: boolean) => ComputerUseState>(Flag),
  'vl:computer-use-control': invoke<(action: ComputerUseControl) => ComputerUseState>(ComputerUseControl),
  'vl:computer-use-consent': invoke<(consent: string, allow: boolean) => ComputerUseState>(text(1, 128), Flag),
  'vl:computer-use-open-permission':
    invoke<(permission: ComputerUsePermission) => ComputerUseState>(ComputerUsePermission),
  'vl:chrome-target': invoke<
    (action: 'connect' | 'disconnect') => { status: 'selected' | 'changed' | 'unavailable' | 'disconnected' }
  >(z.enum(['connect', 'disconnect'])),

  // The browser beside the conversation
  'vl:browser': invoke<(command: BrowserCommand, generation: number | null) => BrowserState>(
    BrowserCommand,
    z.int().min(0).nullable(),
  ),
  'vl:browser-state': push<(state: BrowserState) => void>(),
  'vl:browser-show': push<() => void>(),
  'vl:browser-devtools': invoke<(tab: string | null) => boolean>(TabId.nullable()),
  'vl:browser-capture': invoke<(tab: string | null) => BrowserCapture>(TabId.nullable()),
  /** Answers a description of the element that the person clicked. */
  'vl:browser-pick-element': invoke<(tab: string, enabled: boolean) => string | null>(TabId, Flag),
  'vl:browser-console-get': invoke<(tab: string | null) => ConsoleList>(TabId.nullable()),
  'vl:browser-console-clear': invoke<(tab: string | null) => ConsoleList>(TabId.nullable()),
  'vl:browser-console-changed': push<(list: ConsoleList) => void>(),
  'vl:browser-prefs-get': invoke<() => BrowserPrefs>(),
  'vl:browser-prefs-set': invoke<(patch: BrowserPrefsPatch) => BrowserPrefs>(BrowserPrefsPatch),
  'vl:browser-prefs-changed': push<(prefs: BrowserPrefs) => void>(),
  'vl:browser-choose-downloads': invoke<() => BrowserPrefs>(),
  'vl:browser-data-clear': invoke<() => { cleared: true }>(),
  'vl:browser-download-reveal': invoke<(download: string) => boolean>(text(1, 64)),

  // Terminals, ports, displays
  'vl:terminal-open': invoke<
    (
      size: TerminalSize,
      place: string | null,
      expectedFolder: string | null,
      profile: TerminalProfile | undefined,
    ) => TerminalOpenResult
  >(TerminalSize, NamedPath.nullable(), FolderPath.nullable(), TerminalProfile.optional()),
  'vl:terminal-list': invoke<() => TerminalSummary[]>(),
  'vl:terminal-profiles': invoke<() => TerminalProfile[]>(),
  'vl:terminal-attach': invoke<(terminal: string) => TerminalAttachment | null>(Uuid),
  'vl:terminal-detach': invoke<(terminal: string) => void>(Uuid),
  'vl:terminal-write': invoke<(terminal: string, input: string) => boolean>(Uuid, TerminalInput),
  'vl:terminal-resize': invoke<(terminal: string, size: TerminalSize) => void>(Uuid, TerminalSize),
  'vl:terminal-ack': invoke<(terminal: string, shown: number) => void>(Uuid, count(0, TERMINAL_LIMITS.ack)),
  /** Forgets what it has shown, but for the line that is being written. */
  'vl:terminal-clear': invoke<(terminal: string) => void>(Uuid),
  'vl:terminal-close': invoke<(terminal: string) => void>(Uuid),
  /** Whether a program runs in a terminal, of any window, that began in that folder. */
  'vl:terminal-busy': invoke<(folder: string) => boolean>(AbsolutePath),
  'vl:terminal-event': push<(event: TerminalEvent) => void>(),
  'vl:ports-list': invoke<(place: string | null) => PortsAnswer>(NamedPath.nullable()),
  'vl:display-open': invoke<() => { kind: 'open'; id: string } | { kind: 'unavailable' }>(),
  'vl:display-more': invoke<(display: string, width: number, height: number) => void>(
    Uuid,
    count(1, 16_384),
    count(1, 16_384),
  ),
  'vl:display-close': invoke<(display: string) => void>(Uuid),
  'vl:display-frame': push<(frame: DisplayFrame, data?: Uint8Array) => void>(),
  'vl:simulators-list': invoke<() => { id: string; label: string }[]>(),
  /** Answers a PNG as a data URL. */
  'vl:simulator-frame': invoke<(simulator: string) => string>(text(1, 36)),
  'vl:simulator-tap': invoke<(simulator: string, x: number, y: number) => void>(
    text(0, 36),
    count(0, 32_767),
    count(0, 32_767),
  ),

  // Worktrees and pull requests. A repository of null is that of the window's folder.
  'vl:worktrees-inspect': invoke<(repository: string | null) => WorktreeInventory | null>(Repository),
  /** "owner/name", as a code host calls the repository that the one of the window's folder comes from. */
  'vl:worktrees-hosted': invoke<() => string | null>(),
  'vl:worktrees-fetch': invoke<(repository: string | null) => FetchOutcome>(Repository),
  'vl:worktrees-prune': invoke<(repository: string | null) => PruneOutcome>(Repository),
  'vl:worktrees-preview': invoke<(worktree: string) => WorktreePreview>(AbsolutePath),
  'vl:worktrees-attach': invoke<(source: AttachSource, repository: string | null) => AttachOutcome>(
    AttachSource,
    Repository,
  ),
  'vl:worktrees-bring-back': invoke<
    (branch: string, repository: string | null, mode: BringBackMode | undefined) => BringBackOutcome
  >(BranchName, Repository, BringBackMode.optional()),
  'vl:worktrees-pull-request': invoke<(reference: string, repository: string | null) => PullRequestLookup>(
    PullRequestReference,
    Repository,
  ),
  'vl:worktrees-pulls-account': invoke<(options: PullRequestListOptions | null) => GhAnswer<PullRequestList>>(
    PullRequestListOptions.nullable(),
  ),
  'vl:worktrees-pulls-repo': invoke<
    (repository: string | null, options: PullRequestListOptions | null) => GhAnswer<PullRequestList>
  >(Repository, PullRequestListOptions.nullable()),
  'vl:worktrees-pull-detail': invoke<
    (
      number: number,
      repository: string | null,
      repoSlug: string | null,
      options: PullRequestDetailOptions | null,
    ) => GhAnswer<PullRequestChecks>
  >(z.int().min(1), Repository, text(0, 256).nullable(), PullRequestDetailOptions.nullable()),
}
