/** What the right panel shows beside its pane: a detail over the overview, the editor's tabs, an address that waits. */
import { createStore } from 'zustand/vanilla'
import type { HostState } from '#core/records/hostState.ts'
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { engineIdentity } from '#renderer/foundation/page/engineIdentity.ts'
import type { ConversationPane } from '#renderer/foundation/routes/routes.ts'
import type { ConversationListing } from '#renderer/foundation/state/list/listings.ts'
import { personWaits, type StillWaits } from '#renderer/foundation/page/personWaits.ts'
import { change, hookOf } from './hook.ts'
import { closeVuzezAbout } from './vuzezView.ts'

const details = [
  ...['tasks', 'agents', 'background', 'context', 'cost'],
  ...['editor', 'artifacts', 'fleet', 'simulator', 'mcp-app', 'plugin'],
] as const

/** These lie over the overview; every other pane takes the panel for itself. */
export type WorkPaneDetail = (typeof details)[number]

export const isWorkPaneDetail = (name: string): name is WorkPaneDetail => (details as readonly string[]).includes(name)

/** The app of a tool call, shown beside the conversation. */
export interface WorkPaneAppFrame {
  binding: { server: string; resourceUri: string; title: string }
  scopeKey: string
  sessionKey: string
  sourceRowId: string
  toolInput?: object
  toolResult?: object | null
  cancelled?: boolean
}

export interface WorkPaneState {
  detail: WorkPaneDetail | null
  /** The detail came with a change of pane, which must not close it. */
  fresh: boolean
  editorPath: string | null
  editorTabs: readonly string[]
  /** Whose tabs these are: a `workPaneScopeKey`. */
  editorTarget: string | null
  editorLine: number | null
  /** Counts, so that the same line can be asked for again. */
  editorJumpSeq: number
  /** The person has opened it, and goes on there if they still wait when it is there; else it merely shows. */
  editorAsked: StillWaits | null
  followAgent: boolean
  filesMode: 'tree' | 'search'
  /** Another one for each call. */
  filesSearchAsked: StillWaits | null
  pendingBrowserUrl: string | null
  selectedArtifactId: string | null
  mcpApp: WorkPaneAppFrame | null
  /** The id of the plugin whose panel is shown, or was last. */
  pluginPanel: string | null
}

export const WorkPaneStore = createStore<WorkPaneState>(() => ({
  detail: null,
  fresh: false,
  editorPath: null,
  editorTabs: [],
  editorTarget: null,
  editorLine: null,
  editorJumpSeq: 0,
  editorAsked: null,
  followAgent: readPref('follow-agent') === 'true',
  filesMode: 'tree',
  filesSearchAsked: null,
  pendingBrowserUrl: null,
  selectedArtifactId: null,
  mcpApp: null,
  pluginPanel: null,
}))

export const useWorkPane = hookOf(WorkPaneStore)

const { getState: now, setState: set } = WorkPaneStore
const noDetail = { detail: null, fresh: false }

/** Makes the right panel show a pane. */
export type PaneSwitcher = (pane: ConversationPane) => void

function show(switcher: PaneSwitcher, pane: ConversationPane | WorkPaneDetail, more: Partial<WorkPaneState> = {}) {
  set({ ...more, ...(isWorkPaneDetail(pane) ? { detail: pane, fresh: true } : noDetail) })
  // The profile would cover what was asked for.
  closeVuzezAbout()
  switcher(isWorkPaneDetail(pane) ? 'overview' : pane)
}

export const openWorkPane = (switcher: PaneSwitcher, pane: ConversationPane | WorkPaneDetail): void =>
  show(switcher, pane)

export const closeWorkPaneDetail = (): void => change(WorkPaneStore, noDetail)

/** The panel has changed its pane. */
export const dismissWorkPaneDetail = (): void => (now().fresh ? set({ fresh: false }) : closeWorkPaneDetail())

export function setFollowAgent(followAgent: boolean): void {
  writePref('follow-agent', followAgent ? 'true' : null)
  change(WorkPaneStore, { followAgent })
}

// Editor, files, browser, artifacts --------------------------------------------------------------------------------------

export function openFileInEditor(
  switcher: PaneSwitcher,
  path: string,
  scopeKey: string,
  line?: number | null,
  isAsked = true,
): void {
  const { editorTabs, editorTarget, editorJumpSeq } = now()
  const tabs = editorTarget === scopeKey ? editorTabs : []
  show(switcher, 'editor', {
    editorTabs: tabs.includes(path) ? tabs : [...tabs, path],
    editorPath: path,
    editorTarget: scopeKey,
    editorLine: line && Number.isInteger(line) && line > 0 ? line : null,
    editorJumpSeq: editorJumpSeq + 1,
    editorAsked: isAsked ? personWaits() : null,
  })
}

/** What was open in the editor, by whose it was: for as long as the window lives, one finds it as one left it. */
const left = new Map<string, Pick<WorkPaneState, 'editorTabs' | 'editorPath'>>()

WorkPaneStore.subscribe(({ editorTarget, editorTabs, editorPath }) => {
  if (editorTarget !== null) left.set(editorTarget, { editorTabs, editorPath })
})

export function returnToEditor(scopeKey: string): void {
  if (now().editorTarget === scopeKey) return
  const { editorTabs, editorPath } = left.get(scopeKey) ?? WorkPaneStore.getInitialState()
  set({ editorTabs, editorPath, editorTarget: scopeKey, editorLine: null })
}

/** Panes that stand for a conversation and for the page on which it began. */
const begun = new Map<string, string>()

/** Equal for as long as the person goes on in the same panes. */
export const paneKey = (scopeKey: string): string => begun.get(scopeKey) ?? scopeKey

/** A conversation has begun: what is open beside the page goes along, and the page begins anew. */
export function takePanesAlong(from: string, to: string): void {
  if (from === to) return
  begun.set(to, paneKey(from))
  begun.set(from, crypto.randomUUID())
  const { editorTarget, editorPath, detail } = now()
  if (editorTarget !== from) return
  set({ editorTarget: to, ...(detail === 'editor' && editorPath === null && noDetail) })
  left.delete(from)
}

/** Tabs for files that somebody has left unsaved. Nothing is shown or hidden for them. */
export function keepEditorTabs(scopeKey: string, paths: readonly string[]): void {
  const { editorTabs, editorTarget, editorPath } = now()
  const missing = paths.filter((path) => !editorTabs.includes(path))
  if (editorTarget !== scopeKey || missing.length === 0) return
  set({ editorTabs: [...editorTabs, ...missing], editorPath: editorPath ?? missing[0]! })
}

export function selectEditorTab(path: string): void {
  if (now().editorTabs.includes(path)) set({ editorPath: path, editorLine: null })
}

export function closeEditorTab(path: string): void {
  const { editorTabs, editorPath, editorLine } = now()
  const at = editorTabs.indexOf(path)
  const rest = editorTabs.filter((tab) => tab !== path)
  const current = editorPath === path ? (rest[at] ?? rest[at - 1] ?? null) : editorPath
  // The one that stays may still be on its way to its line.
  const line = current === editorPath ? editorLine : null
  set({ editorTabs: at === -1 ? editorTabs : rest, editorPath: current, editorLine: line })
}

export const setFilesMode = (filesMode: WorkPaneState['filesMode']): void => change(WorkPaneStore, { filesMode })

export const openFilesSearch = (switcher: PaneSwitcher): void =>
  show(switcher, 'files', { filesMode: 'search', filesSearchAsked: personWaits() })

export const openInSideBrowser = (switcher: PaneSwitcher, url: string): void =>
  show(switcher, 'browser', { pendingBrowserUrl: url })

export function clearPendingBrowserUrl(url: string): void {
  if (now().pendingBrowserUrl === url) set({ pendingBrowserUrl: null })
}

export const openArtifactsPanel = (switcher: PaneSwitcher, artifactId?: string): void =>
  show(switcher, 'artifacts', artifactId === undefined ? {} : { selectedArtifactId: artifactId })

export const selectArtifact = (id: string | null): void => change(WorkPaneStore, { selectedArtifactId: id })

// Apps -------------------------------------------------------------------------------------------------------------------

/** Apps belong to a folder and a build of the Engine, and are gone with them. */
export function mcpAppScopeKey({ workspace, engine }: Pick<HostState, 'workspace' | 'engine'>): string {
  const { source, commit } = engineIdentity(engine)
  return JSON.stringify([workspace, source, commit])
}

export const openAppFrame = (switcher: PaneSwitcher, frame: WorkPaneAppFrame): void =>
  show(switcher, 'mcp-app', { mcpApp: frame })

/** Another text for another app, call, conversation or folder. */
export const whichApp = ({ sourceRowId, scopeKey, sessionKey, binding }: WorkPaneAppFrame) =>
  JSON.stringify([sourceRowId, scopeKey, sessionKey, binding.server, binding.resourceUri])

const whatItShows = ({ toolInput, toolResult, cancelled }: WorkPaneAppFrame) =>
  JSON.stringify([toolInput ?? null, toolResult ?? null, Boolean(cancelled)])

/** Rows call this whenever they are drawn; a new frame starts the app anew, so it takes a real change. */
export function refreshMcpApp(frame: WorkPaneAppFrame): void {
  const shown = now().mcpApp
  if (shown && whichApp(shown) === whichApp(frame) && whatItShows(shown) !== whatItShows(frame)) set({ mcpApp: frame })
}

export const closeAppFrame = (): void => set({ mcpApp: null, ...(now().detail === 'mcp-app' && noDetail) })

export function closeStaleAppFrame(scopeKey: string, sessionKey: string): void {
  const { mcpApp, detail } = now()
  const isStale = mcpApp ? mcpApp.scopeKey !== scopeKey || mcpApp.sessionKey !== sessionKey : detail === 'mcp-app'
  if (isStale) closeAppFrame()
}

// Plugins ----------------------------------------------------------------------------------------------------------------

export const selectPluginPanel = (switcher: PaneSwitcher, pluginPanel: string): void =>
  show(switcher, 'plugin', { pluginPanel })

export const clearPluginPanel = (): void => set({ pluginPanel: null, ...(now().detail === 'plugin' && noDetail) })

/** The id of the plugin whose panel is shown. */
export const useSelectedPluginPanel = (): string | null =>
  useWorkPane(({ detail, pluginPanel }) => (detail === 'plugin' ? pluginPanel : null))

// Whom the panel serves --------------------------------------------------------------------------------------------------

/** Equal for what belongs to the same person, folder, Engine and conversation. */
export function workPaneScopeKey(
  { account, workspace, engine }: HostState,
  { activeId, readThread }: { activeId: string | null; readThread: string | null },
  row?: Pick<ConversationListing, 'kind' | 'conversationId'> | null,
): string {
  return JSON.stringify([
    ...[account.signedIn, account.person?.id ?? null, workspace, engine.source, engine.commit],
    ...[activeId, readThread, row?.kind ?? (activeId === null ? 'home' : 'pending'), row?.conversationId ?? null],
  ])
}

/** All the work of the folder, that of one conversation, or null when nothing of it is on this computer. */
export function workPaneMode(
  activeId: string | null,
  homeId: string | null,
  forced: boolean,
  row?: Pick<ConversationListing, 'id' | 'kind' | 'conversationId' | 'computerId'> | null,
): 'work' | 'session' | null {
  if (forced || activeId === null || activeId === homeId) return 'work'
  return row?.id === activeId && row.kind === 'thread' && !row.conversationId && !row.computerId ? 'session' : null
}

/** Editors, diffs and pages need more room than lists. */
export const isWidePane = (pane: ConversationPane, detail: WorkPaneDetail | null): boolean =>
  pane === 'overview' ? detail === 'editor' || detail === 'artifacts' || detail === 'mcp-app' : pane !== 'files'
