/**
 * Every command of the main window is an `Action`. Menus, keys, slash names and the host's own menu all read the same record.
 *
 *   order.ts           the ids of all actions, in their order
 *   registry.ts        the actions themselves, and whether one can run. Those of the shell are in lists/; features above it
 *                      add their own
 *   commandContext.ts  what an action runs against
 *   handlers.ts        how a component takes a command over while it is on the screen
 *   slash.ts           which action a slash name reaches
 *   shortcuts/         the keys of an action, and the person's own in their place
 *   ActionMenus.tsx    the menu of anything that actions apply to
 */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { KeyBinding } from '#core/keys/chords.ts'
import type { ComposerHandle } from '#renderer/foundation/kept/composer.ts'
import type { SettingsTarget } from '#renderer/foundation/routes/navigation.ts'
import type { ConversationPane } from '#renderer/foundation/routes/routes.ts'
import type { LayoutState } from '#renderer/foundation/state/layout/layout.ts'
import type { ConversationHandle } from '#renderer/foundation/state/useConversation.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import type { TextValues } from '#renderer/foundation/texts/createTexts.ts'
import type { Threads } from '#renderer/foundation/threadActions/threads.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { ActionId } from './order.ts'

export type MessageRole = 'mine' | 'reply' | 'other' | 'agent'

/** Something that the agent may use or not. Whoever lists it turns it on and off, and answers whether that was done. */
interface Switchable {
  name: string
  label: string
  enabled: boolean
  turn(on: boolean): Promise<boolean>
}

/** What each kind of target tells the actions that apply to it. */
interface Targets {
  app: unknown
  /** The selection. */
  conversation: { ids: readonly string[] }
  /** `id` is that of its entry in the transcript. */
  message: { id: string; role: MessageRole; text: string }
  selection: { text: string }
  /** `command`: the text is a command line. `open`: its details show. */
  tools: { text: string; command: boolean; output: string | null; open: boolean; toggle(): void }
  approval: { command: string | null; open: boolean; toggle: (() => void) | null }
  /** What follows the at sign. */
  person: { mention: string }
  /** A folder's path ends with a slash. `scope`: whose work pane it belongs to. `show` shows its changes. */
  file: { path: string; scope: string; show: (() => void) | null }
  /** `text` is that line. `local`: the file is on this computer. */
  code: { path: string; line: number | null; text: string; selection: string; patch: string | null; local: boolean }
  plugin: Switchable & { trusted: boolean }
  connector: Switchable & {
    writable: boolean
    /** The plugin that brought it. */
    plugin: string | null
    checking: boolean
    needsSignIn: boolean
    reconnect(): Promise<{ ok: boolean; problem: string | null }>
  }
  skill: Switchable
  /** `taskId`: the task that runs for it now. */
  routine: {
    id: string
    name: string
    paused: boolean
    /** Its rule has no time left. */
    over: boolean
    taskId: string | null
    threadId: string | null
    revision: number
  }
  check_in: { id: string; pending: boolean; threadId: string | null }
  task: { id: string; running: boolean; threadId: string | null }
  ticket: {
    id: string
    repoId: string
    title: string
    url: string | null
    /** What has come of it. */
    pr: string | null
    /** It has spent what it may. */
    needs: boolean
    running: boolean
    revision: number
  }
  /** "owner/name" */
  repository: { id: string; name: string }
  profile: { id: string; name: string; open(): void }
  vuzez: unknown
}

export type TargetKind = keyof Targets

/** The thing that an action acts on. */
export type ActionTarget<Kind extends TargetKind = TargetKind> = { [One in Kind]: { kind: One } & Targets[One] }[Kind]

/** True; false for what isn't even listed; or the reason why it is listed and can't be chosen. */
export type Availability = boolean | TextKey

export type SubmenuId = 'copy' | 'fork'

export interface Action<Kind extends TargetKind = TargetKind> {
  /** The person's own shortcuts are kept under it. */
  id: ActionId
  on: readonly Kind[]
  /** For menus. `{name}` stands for the Vuzez's name. */
  label: TextKey
  /** In place of the label, when the target's state asks for another word. */
  menuLabel?(target: ActionTarget<Kind>): TextKey
  /** For where it stands without its target; else the label. */
  title?: TextKey
  /** Chooses it in an open menu. */
  letter?: string
  keys?: KeyBinding
  altKeys?: KeyBinding
  /** Work only while its menu is open. */
  menuKeys?: KeyBinding
  /** Neighbours with the same number are one section of a menu. */
  group: number
  menu?: boolean
  palette?: boolean
  /** Without the slash; the first is the one that is shown. */
  slash?: readonly string[]
  /** The slash names are offered even where the Engine doesn't list them. */
  hostSlash?: boolean
  /** More words by which the palette finds it. */
  terms?: readonly string[]
  /** It can act on several conversations at once. */
  many?: boolean
  /** Whose messages it applies to. */
  roles?: readonly MessageRole[]
  parent?: SubmenuId
  danger?: boolean
  /** A held key runs it again and again, not just once. */
  repeats?: boolean
  /** It leads elsewhere or opens above everything, so it also works on the page about a wrong link. */
  leadsAway?: boolean
  /** The slot that it leads into. While that is empty there is no such command: not in a menu, not on a key. */
  opens?: object
  when?(context: CommandContext, target: ActionTarget<Kind>): Availability
  /** `argument` is what followed the slash name. It says itself what went wrong, and never throws. */
  run?(context: CommandContext, target: ActionTarget<Kind>, argument?: string): unknown
}

/** The window as an action sees it. What is read here is always how things are now, also after a wait. */
export interface CommandContext {
  readonly api: HostApi
  readonly app: AppState
  readonly layout: LayoutState
  /** Shows a pane, and the panel that it is in. */
  openPane(pane: ConversationPane): void
  /** A place, Customize, the routines or a sheet lies over the conversation. */
  readonly centerCovered: boolean
  /** The open one. */
  readonly conversation: ConversationHandle | null
  /** The one around the caller, else the one that has the person's attention. */
  readonly composer: ComposerHandle | null
  readonly signedIn: boolean
  /** Who is signed in; drafts are kept under it. */
  readonly person: string | null
  /** Another one once the window has gone elsewhere. */
  readonly place: string
  readonly s: CommandServices
}

export interface CommandServices {
  /** Answers whether it worked. */
  copy(text: string): boolean
  toast(title: string, undo?: () => void): void
  /** `sticky`: it stays until the person dismisses it. */
  report(title: string, sticky: boolean): void
  openSettings(page?: SettingsTarget): void
  openConnect(): void
  /** Presses a chord for components that listen for it themselves. */
  press(chord: string): void
  /** Asks which conversation the action should act on. */
  pickConversation(actionId: ActionId): void
  showShortcuts(): void
  openFeedback(category?: string, source?: string): void
  /** Has the list of conversations do something with a row. False when there is no row to do it with. */
  viaRow(conversationId: string, actionId: string): Promise<boolean>
  threads: Threads
  focusComposer(): void
  says(key: TextKey, values?: TextValues): string
}
