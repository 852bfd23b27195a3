/** What the parts of an outbox share. */
import type { StoreApi } from 'zustand/vanilla'
import type { Clock } from '#core/clock.ts'
import type { MessageImage } from '#core/records/images.ts'
import type { QueueStore } from '#renderer/foundation/kept/queues.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import type { ThreadSession } from '#renderer/foundation/thread/types.ts'
import type { Rights } from './rights.ts'

export interface OutboxNeeds {
  /** The conversation's id. */
  id: string
  /** Whose draft and queue these are. */
  person: string | null
  session: Pick<ThreadSession, 'store' | 'commands'>
  host: StoreApi<HostView>
  clock: Clock
  rights(): Rights
  /** An agent from outside does the work: it takes neither images, nor an effort, nor words in mid-turn. */
  isAgent(): boolean
  /** Says something in passing, maybe with a way to take it back. */
  toast(text: string, undo?: () => void): void
  /** Writes a record now; answers whether the disk has it. */
  flush(record: string): Promise<boolean>
  /** Writes in one moment what `change` does to several records. */
  changeTogether(records: readonly string[], change: () => void): Promise<boolean>
}

/** The view that shows the conversation. An outbox goes on without one. */
export interface Stage {
  /** Scrolls to the end, and stays there. */
  follow(): void
  /** Puts words back into the composer. */
  restore(text: string, images: readonly MessageImage[]): void
}

export interface OutboxState {
  /** Queued messages that are on their way out. Nobody may take them back: they would be said twice. */
  leaving: readonly string[]
  /** The turn that is being asked to stop. */
  stoppingTurn: string | null
  stopFailure: { turn: string; message: string } | null
}

export interface OutboxParts extends OutboxNeeds {
  /** Names the draft and the queue. */
  scope: string
  queue: QueueStore
  status: StoreApi<OutboxState>
  /** Queued, but not on the disk yet: if they don't get there, they go back into their draft. */
  unsaved: Set<string>
  stage(): Stage | null
  saveQueue(): Promise<boolean>
  /** For words that go from the draft into the queue or back: whenever the page ends, they are in one of them. */
  changeBoth(change: () => void): Promise<boolean>
}
