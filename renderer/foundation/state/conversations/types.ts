/** The conversations that a window lists and keeps alive, and what it tells of them. */
import type { Off } from '#core/signal.ts'
import type { VuzezJob } from '#core/vuzez/job.ts'
import type { ConversationListing } from '#renderer/foundation/state/list/listings.ts'
import type { RowState, ThreadSession, ThreadView } from '#renderer/foundation/thread/types.ts'
import type { MemberRole } from '#renderer/foundation/wire/platform.ts'

/** One row of the list. While it says the same, it is the same object. */
export interface RosterRow {
  id: string
  title: string
  /** Several people share it. */
  group: boolean
  role?: MemberRole
  /** "Today", "Yesterday", "3 Mar"; empty for shared ones. */
  dayLabel: string
  updatedAt: string | null
  row: RowState
  /** How its last turn ended. */
  ended: { failed: boolean; at: number | null; token: string } | null
  /** What it waits for, and the words for that. */
  needId: string | null
  needs: string | null
  unread: 0 | 1
  /** An agent from outside does the work. */
  agent: boolean
  project: string | null
  /** Where it works on this computer, once it was read. */
  folder?: string
  computerId: string | null
  /** Who works for it, and how: another text whenever one comes, asks or has ended. */
  helpers?: string
  sessionId?: string
  /** Its line is broken for now. */
  unreachable?: true
  cloudFailure?: CloudFailureNotice
}

/** What went wrong with a shared conversation; the person can put it aside until something else does. */
export interface CloudFailureNotice {
  /** Whose notice it is. */
  person: string
  kind: 'connection' | 'outcome'
  /** Another one for another failure. */
  version: string
}

export interface RosterSnapshot {
  /** Newest first. */
  rows: readonly RosterRow[]
  /** By id; at most as many as a window may publish. */
  jobs: readonly VuzezJob[]
  homeUnread: 0 | 1
  vuzezName: string
  me: string | null
}

export interface RosterEntry {
  readonly meta: ConversationListing
  readonly conv: ThreadSession
  /** The signed-in person when it was made. */
  readonly me: string | null
  /** It is kept in step with whoever holds it. */
  readonly live: boolean
}

export interface Kept {
  /** The signed-in person. */
  me: string | null
  /** The open conversation, then the home one: they are listed and alive before all others. */
  keep: readonly (string | null)[]
}

/** `text` of null withdraws the conversation's notice; with `cancel` it stays until then. */
export type NoticeListener = (id: string, text: string | null, cancel?: () => void) => void

export interface SessionRoster {
  sync(listings: readonly ConversationListing[], kept: Kept): void
  /** Whoever holds these was away and is back: lines that wait or have given up try now. `all`: it is another one. */
  wake(kind: ConversationListing['kind'], all?: boolean): void
  clear(): void
  get(id: string | null | undefined): RosterEntry | null
  has(id: string): boolean
  view(id: string): ThreadView | null
  onNotice(listener: NoticeListener | null): void
  setVuzezName(name: string): void
  vuzezName(): string
  setHome(id: string | null): void
  /** The texts read otherwise now. */
  refreshWords(): void
  subscribe(listener: () => void): Off
  snapshot(): RosterSnapshot
}
