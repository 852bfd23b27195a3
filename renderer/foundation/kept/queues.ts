/** Messages that wait for the running turn to end: a queue for each conversation, kept on the disk. */
import { createStore, type StoreApi } from 'zustand/vanilla'
import { MessageImage } from '#core/records/images.ts'
import { z } from '#core/schema.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { CommandOutcome, DroppedSteer, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import type { Codec } from './binding.ts'
import { isEmptyDraft } from './draft.ts'
import { composerStore, draftScope, sendingDrafts, written } from './drafts.ts'
import { mergeLists } from './mergeLists.ts'
import { flushRecord, keep } from './records.ts'

const SavedItem = z.object({
  /** The key under which it is sent. */
  id: z.string().min(8),
  text: z.string(),
  images: z.array(MessageImage),
  /** It goes out as soon as the open question is answered. */
  afterAnswer: z.literal(true).optional(),
  /** The key under which it has left. Nobody knows yet whether it arrived. */
  tried: z.string().optional(),
  /** What of its text was written while nobody was signed in. */
  signedOut: z.string().optional(),
})

const SavedQueue = z
  .object({ items: z.array(SavedItem), returned: z.array(z.object({ id: z.string() })).optional() })
  .refine(({ items, returned }) => items.length > 0 || returned?.length)
export type SavedQueue = z.infer<typeof SavedQueue>

/** Whoever holds an item may note more about it, which isn't kept. */
export interface QueueItem extends z.infer<typeof SavedItem> {
  [note: string]: unknown
}

export interface QueueState {
  /** In the order in which they are sent. */
  items: readonly QueueItem[]
  /** Nothing is sent until the person says so. */
  paused: boolean
  /** Guidance that has come back as an item. Whatever became of that, it doesn't come back again. */
  returned?: readonly { id: string }[]
}

export type QueueStore = StoreApi<QueueState>

const emptyQueue: QueueState = { items: [], paused: false }

const savedItem = ({ id, text, images, afterAnswer, tried, signedOut }: QueueItem): z.infer<typeof SavedItem> => ({
  id,
  text,
  images,
  ...(afterAnswer && { afterAnswer }),
  ...(tried && { tried }),
  ...(signedOut !== undefined && { signedOut }),
})

export const queueCodec: Codec<QueueState, SavedQueue> = {
  parse: (value) => SavedQueue.safeParse(value).data ?? null,
  encode: ({ items, returned = [] }) =>
    items.length + returned.length > 0
      ? { items: items.map(savedItem), ...(returned.length > 0 && { returned: [...returned] }) }
      : null,
  restore({ items, paused, returned }, saved, before) {
    const merged = mergeLists(items, saved?.items ?? [], before?.items ?? [], (item): QueueItem => item)
    // What comes from an earlier run or from another window isn't sent behind the person's back.
    const hasNew = merged.some((item) => !items.some(({ id }) => id === item.id))
    const known = mergeLists(returned ?? [], saved?.returned ?? [], before?.returned ?? [], (steer) => steer)
    return {
      items: merged,
      paused: merged.length > 0 && (paused || hasNew),
      ...((returned || known.length > 0) && { returned: known }),
    }
  },
  changed: (next, previous) => next.items !== previous.items || next.returned !== previous.returned,
  heavy: ({ items }) => items.some(({ images }) => images.length > 0),
}

const stores = new Map<string, QueueStore>()

/** The key is the `draftScope` of person and conversation. */
export function queueStore(key: string): QueueStore {
  let store = stores.get(key)
  if (!store) {
    store = createStore<QueueState>(() => emptyQueue)
    stores.set(key, store)
    keep(store, `queue:${key}`, queueCodec)
  }
  return store
}

export const hasQueuedMessages = (person: string | null): boolean =>
  [...stores].some(([key, store]) => JSON.parse(key)[0] === person && store.getState().items.length > 0)

/** The person has written something there that isn't sent. */
export function hasUnsentWords(person: string | null, conversation: string): boolean {
  const scope = draftScope(person, conversation)
  return !isEmptyDraft(written(composerStore(scope).getState())) || queueStore(scope).getState().items.length > 0
}

/** Those that will send something by themselves. */
export function sendingConversations(person: string | null): string[] {
  const waiting = [...stores].filter(([, store]) => store.getState().items.length > 0 && !store.getState().paused)
  const scopes = [...sendingDrafts(), ...waiting.map(([key]) => key)].map((key) => JSON.parse(key))
  return scopes.flatMap(([owner, conversation]) => (owner === person ? [conversation] : []))
}

const placeOf = (items: readonly QueueItem[], id: string) => items.findIndex((item) => item.id === id)

const put = (store: QueueStore, item: QueueItem, at: number) =>
  store.setState(({ items }) => ({ items: items.toSpliced(at, 0, item) }))

/** Behind the others; but what waits for an answer goes before what waits for the turn. */
export function enqueue(store: QueueStore, item: QueueItem): void {
  const { items } = store.getState()
  if (placeOf(items, item.id) >= 0) return
  const ahead = item.afterAnswer ? items.findIndex(({ afterAnswer }) => !afterAnswer) : -1
  put(store, item, ahead < 0 ? items.length : ahead)
}

/** An empty queue waits for nobody. */
export function dequeue(store: QueueStore, id: string): { item: QueueItem; at: number } | null {
  const { items, paused } = store.getState()
  const at = placeOf(items, id)
  const item = items[at]
  if (!item) return null
  store.setState({ items: items.toSpliced(at, 1), paused: paused && items.length > 1 })
  return { item, at }
}

/** Undoes `dequeue`. */
export function putBack(store: QueueStore, item: QueueItem, at: number): void {
  const { items } = store.getState()
  if (placeOf(items, item.id) < 0) put(store, item, Math.max(0, Math.min(at, items.length)))
}

/** Stops the queue at an item, and notes why on it. */
export function hold(store: QueueStore, id: string, patch: Partial<QueueItem> = {}): void {
  const { items } = store.getState()
  const at = placeOf(items, id)
  const item = items[at]
  if (item) store.setState({ items: items.with(at, { ...savedItem(item), ...patch }), paused: true })
}

export const resume = (store: QueueStore): void => store.setState({ paused: false })

/** What waits now is sent only when the person says so. */
export function pause(store: QueueStore): void {
  if (store.getState().items.length > 0) store.setState({ paused: true })
}

/** Notes under which key these items leave; without one, that it is known how that ended. */
export function noteTried(store: QueueStore, ids: readonly string[], tried?: string): void {
  const note = ({ tried: _, ...item }: QueueItem): QueueItem => ({ ...item, ...(tried && { tried }) })
  store.setState(({ items }) => ({ items: items.map((item) => (ids.includes(item.id) ? note(item) : item)) }))
}

/** Takes everything out, for the composer. */
export function stash(store: QueueStore): readonly QueueItem[] {
  const { items } = store.getState()
  if (items.length > 0) store.setState(emptyQueue)
  return items
}

export function move(store: QueueStore, id: string, offset: number): void {
  const { items } = store.getState()
  const at = placeOf(items, id)
  const item = items[at]
  const to = at + offset
  if (item && to >= 0 && to < items.length) store.setState({ items: items.toSpliced(at, 1).toSpliced(to, 0, item) })
}

const returnedAtMost = 20

/**
 * Guidance that no turn has read waits for the person as messages. Every window that shows the conversation hands it back,
 * also after a restart, and it comes back once. Answers whether any did.
 */
export function requeueDroppedSteers(store: QueueStore, steers: readonly DroppedSteer[]): boolean {
  const { items, returned = [] } = store.getState()
  const late = steers.filter(({ id }) => !returned.some((known) => known.id === id))
  if (late.length === 0) return false
  store.setState({
    items: [...items, ...late.map(({ id, text }): QueueItem => ({ id, text, images: [] }))],
    paused: true,
    returned: [...returned, ...late.map(({ id }) => ({ id }))].slice(-returnedAtMost),
  })
  return true
}

/** Lets a stopped call through; the words that ask for it again wait for their turn. */
export function approveQueuedRetry(
  commands: Pick<ThreadCommands, 'approveAutoReviewBlock'>,
  person: string | null,
  conversation: string,
  target: string,
): Promise<CommandOutcome> {
  const key = draftScope(person, conversation)
  return commands.approveAutoReviewBlock(target, async (prompt) => {
    enqueue(queueStore(key), { id: newOperationKey(), text: prompt, images: [] })
    await flushRecord(`queue:${key}`)
  })
}
