/** Messages that wait for the running turn to end: a queue for each conversation, kept on the disk. */
import { createStore, type StoreApi } from 'zustand/vanilla'
import { MessageImage } from '#core/records/images.ts'
import { z } from '#core/schema.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { CommandOutcome, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import type { Codec } from './binding.ts'
import { draftScope } from './drafts.ts'
import { mergeLists } from './mergeLists.ts'
import { flushRecord, keep } from './records.ts'

const SavedItem = z.object({
  /** The key under which it is sent. */
  id: z.string().min(8),
  text: z.string(),
  images: z.array(MessageImage),
  /** It goes out as soon as the open question is answered. */
  afterAnswer: z.literal(true).optional(),
})

const SavedQueue = z.object({ items: z.array(SavedItem).min(1) })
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
}

export type QueueStore = StoreApi<QueueState>

const emptyQueue: QueueState = { items: [], paused: false }

const savedItem = ({ id, text, images, afterAnswer }: QueueItem): z.infer<typeof SavedItem> => ({
  id,
  text,
  images,
  ...(afterAnswer && { afterAnswer }),
})

export const queueCodec: Codec<QueueState, SavedQueue> = {
  parse: (value) => SavedQueue.safeParse(value).data ?? null,
  encode: ({ items }) => (items.length > 0 ? { items: items.map(savedItem) } : null),
  restore({ items, paused }, saved, before) {
    const merged = mergeLists(items, saved?.items ?? [], before?.items ?? [], (item): QueueItem => item)
    // What comes from an earlier run or from another window isn't sent behind the person's back.
    const hasNew = merged.some((item) => !items.some(({ id }) => id === item.id))
    return { items: merged, paused: merged.length > 0 && (paused || hasNew) }
  },
  changed: (next, previous) => next.items !== previous.items,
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

const newItem = (text: string): QueueItem => ({ id: newOperationKey(), text, images: [] })

/** Guidance that came too late for its turn waits for the person as messages. */
export function requeueDroppedSteers(store: QueueStore, texts: readonly string[]): void {
  for (const text of texts) {
    const item = newItem(text)
    enqueue(store, item)
    hold(store, item.id)
  }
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
    enqueue(queueStore(key), newItem(prompt))
    await flushRecord(`queue:${key}`)
  })
}
