/** How words that aren't sent come back: out of the queue, and out of a turn that ended before it read them. */
import { dequeue, putBack, type QueueItem, requeueDroppedSteers } from '#renderer/foundation/kept/queues.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { joinTexts } from './drain.ts'
import type { OutboxParts } from './types.ts'

export const firstLineOf = (text: string): string => text.trim().split('\n', 1)[0]!.trim()

/** What stands for a queued message. */
export const queuedLabel = ({ text, images }: QueueItem): string =>
  firstLineOf(text) || (images.length > 0 ? translate('composer.images') : '')

export function createTakeBack(parts: OutboxParts) {
  const { scope, session, queue, status, inDoubt, unsaved, stage, rights, toast, flush, saveQueue } = parts
  const waiting = () =>
    queue.getState().items.filter(({ id }) => !status.getState().leaving.includes(id) && !unsaved.has(id))

  /** The draft is written first: should the page end in between, the words are there twice, not gone. */
  function toComposer(items: readonly QueueItem[]): boolean {
    const view = stage()
    if (!view || items.length === 0) return false
    view.restore(
      joinTexts(items.map(({ text }) => text)),
      items.flatMap(({ images }) => images),
    )
    void flush(`draft:${scope}`)
    // From the end: no item becomes the first, and so due, on the way.
    for (const { id } of items.toReversed()) dequeue(queue, id)
    void saveQueue()
    return true
  }

  function stash(items: readonly QueueItem[]) {
    if (toComposer(items)) toast(translate('queue.stashed', { count: items.length }))
  }

  return {
    edit: (id: string) => void toComposer(waiting().filter((item) => item.id === id)),

    stash: () => stash(waiting()),

    /** What may have been heard already isn't handed back unasked. It stays, and waits for the person. */
    beforeStop() {
      stash(waiting().filter(({ id }) => !inDoubt.has(id)))
      if (waiting().length > 0) queue.setState({ paused: true })
    },

    remove(id: string) {
      const { paused } = queue.getState()
      const taken = waiting().some((item) => item.id === id) ? dequeue(queue, id) : null
      if (!taken) return
      toast(translate('queue.removed', { text: queuedLabel(taken.item) }), () => {
        // An emptied queue has forgotten that it waited for the person.
        if (paused && queue.getState().items.length === 0) queue.setState({ paused })
        putBack(queue, taken.item, taken.at)
      })
    },

    droppedSteers() {
      const { shared } = rights()
      const view = stage()
      // A shared conversation has no queue here: its words wait for a composer.
      const texts = shared && !view ? [] : session.commands.takeDroppedSteers()
      if (texts.length === 0) return
      if (shared) view?.restore(joinTexts(texts), [])
      else {
        // Paused beforehand, or the first would leave before it is held.
        queue.setState({ paused: true })
        requeueDroppedSteers(queue, texts)
        void saveQueue()
      }
      toast(translate(shared ? 'notice.steer_dropped' : 'queue.steer_dropped'))
    },
  }
}
