/** How words that aren't sent come back: out of the queue, and out of a turn that ended before it read them. */
import { joinSignedOut } from '#renderer/foundation/kept/draftRecord.ts'
import { composerStore } from '#renderer/foundation/kept/drafts.ts'
import { dequeue, pause, putBack, type QueueItem, requeueDroppedSteers } from '#renderer/foundation/kept/queues.ts'
import { asAskedThen } from '#renderer/foundation/page/personWaits.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { joinTexts } from './drain.ts'
import type { OutboxParts } from './types.ts'

export const firstLineOf = (text: string): string => text.trim().split('\n', 1)[0]!.trim()

/** What stands for a queued message. */
export const queuedLabel = ({ text, images }: QueueItem): string =>
  firstLineOf(text) || (images.length > 0 ? translate('composer.images') : '')

export function createTakeBack(parts: OutboxParts) {
  const { session, queue, status, unsaved, stage, rights, toast, saveQueue, changeBoth } = parts
  const draft = composerStore(parts.scope)
  /** Only then is it known what has come back before. */
  let isQueueRead = false

  const waiting = () =>
    queue.getState().items.filter(({ id }) => !status.getState().leaving.includes(id) && !unsaved.has(id))

  /** Answers how many have come back. Some may leave before it is their turn to be written. */
  async function toComposer(isWanted: (item: QueueItem) => boolean): Promise<number> {
    let items: readonly QueueItem[] = []
    await changeBoth(() => {
      const view = stage()
      items = view ? waiting().filter(isWanted) : []
      if (items.length === 0) return
      view?.restore(
        joinTexts(items.map(({ text }) => text)),
        items.flatMap(({ images }) => images),
      )
      const signedOut = joinTexts(items.flatMap((item) => item.signedOut ?? []))
      if (signedOut)
        draft.setState((own) => ({ signedOut: joinSignedOut(own.signedOut, { text: signedOut, items: [] }) }))
      // From the end: no item becomes the first, and so due, on the way.
      for (const { id } of items.toReversed()) dequeue(queue, id)
    })
    return items.length
  }

  async function stash(isWanted: (item: QueueItem) => boolean = () => true) {
    const count = await toComposer(isWanted)
    if (count > 0) toast(translate('queue.stashed', { count }))
  }

  function droppedSteers() {
    const { shared } = rights()
    const view = stage()
    // A shared conversation has no queue here: its words wait for a composer.
    if (shared ? !view : !isQueueRead) return
    const steers = session.commands.takeDroppedSteers()
    if (steers.length === 0) return
    if (shared) {
      // They come back unasked: the person may be in a menu or a sheet, which closes when it loses the focus.
      asAskedThen(
        () => false,
        () => view?.restore(joinTexts(steers.map(({ text }) => text)), []),
      )
      toast(translate('notice.steer_dropped'))
    } else if (requeueDroppedSteers(queue, steers)) {
      void saveQueue()
      toast(translate('queue.steer_dropped'))
    }
  }

  /** It has moved to where others can join it: nobody here sends any more what waits for a turn. */
  function leaveQueue() {
    if (rights().shared && isQueueRead && stage()) void stash()
  }

  return {
    show() {
      droppedSteers()
      leaveQueue()
    },

    async start() {
      await saveQueue()
      isQueueRead = true
      droppedSteers()
      leaveQueue()
    },

    edit: (id: string) => void toComposer((item) => item.id === id),

    stash: () => void stash(),

    /** What may have been heard already isn't handed back unasked. It stays, and waits for the person. */
    beforeStop() {
      void stash(({ tried }) => !tried)
      pause(queue)
    },

    remove(id: string) {
      const { paused } = queue.getState()
      const { activeTurnId: turn } = session.store.getState()
      const taken = waiting().some((item) => item.id === id) ? dequeue(queue, id) : null
      if (!taken) return
      toast(translate('queue.removed', { text: queuedLabel(taken.item) }), () => {
        const { stoppingTurnId, turns } = session.store.getState()
        const isStopped = turn !== null && (stoppingTurnId === turn || turns.get(turn)?.status === 'interrupted')
        // Nothing follows a turn that was stopped, and an emptied queue has forgotten that it waited for the person.
        if ((paused || isStopped) && queue.getState().items.length === 0) queue.setState({ paused: true })
        putBack(queue, taken.item, taken.at)
      })
    },
  }
}
