/** What every component of a window may know and do. */
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import type { VuzezStatus } from '#renderer/foundation/state/vuzez/presence.ts'
import type { WorkspaceChanges, WorkspaceInfo } from '#renderer/foundation/state/workspace/types.ts'
import type { EngineDefaults } from './defaults.ts'

export interface AppState extends AppActions {
  conversations: readonly RosterRow[]
  /** The open conversation. It may not be listed yet. */
  activeId: string | null
  /** The open conversation if it is a thread of this computer's Engine. */
  readThread: string | null
  /** The open conversation while the person looks at it. */
  inView: string | null
  /** The Vuzez's own conversation. */
  homeId: string | null
  /** The window shows the folder in which the Vuzez is at home. */
  homeFits: boolean
  /** The Engine plays back a recording. */
  replay: boolean
  /** How many conversations there are; null while nobody knows. */
  threads: number | null
  /** The Engine has told what it has in this folder. */
  localRead: boolean
  /** The person has conversations on the platform, perhaps, and it can't be reached to tell. */
  cloudAway: boolean
  /** What new conversations begin with. */
  config: EngineDefaults | null
  workspace: WorkspaceInfo | null
  changes: WorkspaceChanges | null
  /** Counts how often they were read: for who asks git for more than they tell. */
  changesRead: number
  /** The person would rather not be asked about this folder. */
  trustSkipped: boolean
  vuzez: VuzezStatus
}

export interface CreateIn {
  /** Unless false, it is shown at once. */
  open?: boolean
  /** Who does the work; null for the Engine itself. Without it, who was chosen last. */
  executor?: { executor: object } | null
}

interface CreateHow {
  /** Where it works; without it, where the window is. */
  folder?: string | null
  /** Gets it the moment that it is listed, and opens it in its own time. The answer waits until that is done. */
  take?(id: string): Promise<void>
}

export interface AppActions {
  open(id: string): void
  /** False for a conversation that was put away or deleted. Very old ones can't be told from those. */
  isThere(id: string): boolean
  /** Shows the page on which conversations begin. Its composer takes the focus, unless the caller has a place for it. */
  startNew(how?: { keepsFocus?: boolean }): void
  /** Tells later whether the person still waits for what they ask for now. Whoever has opened something else stays there. */
  waiting(): () => boolean
  /** These answer the new conversation's id, or null when there is none; `onFailure` hears why. */
  create(
    key?: OperationKey,
    onFailure?: (message: string) => void,
    preset?: string,
    how?: CreateHow,
  ): Promise<string | null>
  createIn(folder: string, options?: CreateIn): Promise<string | null>
  ensureHome(): Promise<string | null>
  /** A window without a folder goes to the scratch folder for one. False: there is none, or the window went elsewhere. */
  hasEngine(): Promise<boolean>
  openHome(): void
  setHome(id: string): void
  /** A conversation that was just brought back from an older session. */
  openResumed(id: string, title: string | null, options?: { sessionId?: string }): void
  /** A conversation of this computer that others can join from now on. */
  adopt(id: string, opens?: boolean): string
  /** Reads the lists anew. What was changed before the call is in them. */
  refresh(force?: boolean): Promise<void>
  /**
   * The open conversation works in that folder: the window goes there and takes it along. It is asked once for each
   * opening, so that the person can look at another folder meanwhile.
   */
  followFolder(id: string, folder: string | null): void
  trust(trusted: boolean): Promise<boolean>
  skipTrust(): void
  refreshChanges(): Promise<void>
  openVuzez(): void
  openJob(id: string): void
  /** Opens a conversation and shows what it waits for. */
  reveal(id: string): void
}
