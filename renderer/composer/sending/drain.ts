/** How queued messages leave: one after each turn, or as guidance into the turn that runs. One thing at a time. */
import type { HostState } from '#core/records/hostState.ts'
import type { ComposerResult } from '#renderer/foundation/kept/drafts.ts'
import { dequeue, enqueue, hold, type QueueItem, resume } from '#renderer/foundation/kept/queues.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { pendingQuestion } from '#renderer/foundation/thread/questions.ts'
import type { CommandOutcome, ThreadState } from '#renderer/foundation/thread/types.ts'
import { type Delivery, isTaken, isUnconfirmed, refusal } from './delivery.ts'
import type { OutboxParts } from './types.ts'

type Attempt = () => Promise<CommandOutcome>

/** What is noted on an item that stopped the queue. Both repeat the very request that failed. */
interface Held extends QueueItem {
  retry?: Attempt
  /** With all the items whose words it carries. */
  retrySteer?: { ids: readonly string[]; run: Attempt }
}

export type Drain = ReturnType<typeof createDrain>

export const joinTexts = (texts: readonly string[]): string => texts.filter(Boolean).join('\n\n')

/** Guidance is words alone, and a message that may have begun a turn can't be guidance too. */
export const isSteerable = (item: QueueItem): boolean => item.images.length === 0 && !item.retry

/** The agent has asked, and hears nothing else until it is answered. */
export const awaitsAnswer = (state: ThreadState): boolean =>
  state.conversationId === null && state.activeTurnId !== null && pendingQuestion(state) !== null

/** The host begins no new work while a new version waits for the old work to end. */
const isUpdating = ({ update }: HostState) => update?.phase === 'waiting' || update?.phase === 'installing'

export function createDrain(parts: OutboxParts, delivery: Delivery) {
  const { session, queue, status, inDoubt, unsaved, host, rights, isAgent, toast, saveQueue } = parts
  const { store, commands } = session
  /** The Engine has said that this turn is over, whatever the page still shows. */
  let overTurn: string | null = null

  const items = (): readonly Held[] => queue.getState().items
  const has = (id: string) => items().some((item) => item.id === id)
  const isIdle = () => status.getState().leaving.length === 0

  const isFree = (item: QueueItem) => isSteerable(item) && !unsaved.has(item.id) && !inDoubt.has(item.id)

  function canSteer() {
    const state = store.getState()
    const runs = state.activeTurnId !== null && state.activeTurnId !== overTurn
    return runs && isIdle() && !queue.getState().paused && rights().canControlTurn && !isAgent() && !awaitsAnswer(state)
  }

  function remove(ids: readonly string[]) {
    for (const id of ids) {
      dequeue(queue, id)
      inDoubt.delete(id)
    }
    void saveQueue()
  }

  function stopAt(id: string, message: string | null, note: Partial<Held> = {}) {
    // Its owner has signed out, or the conversation is deleted.
    if (!has(id)) return
    hold(queue, id, note)
    toast(message ?? translate('actions.not_done'))
  }

  async function leave(ids: readonly string[], run: Attempt, ended: (outcome: CommandOutcome) => void) {
    status.setState({ leaving: ids })
    try {
      const outcome = await run()
      if (isUnconfirmed(outcome)) for (const id of ids) inDoubt.add(id)
      ended(outcome)
    } catch {
      stopAt(ids[0]!, null)
    } finally {
      status.setState({ leaving: [] })
    }
  }

  function sendFirst({ id, text, images, retry }: Held) {
    void leave([id], retry ?? (() => delivery.send({ text, images, key: id })), (outcome) => {
      const canRepeat = outcome.kind === 'not_sent' || outcome.kind === 'stale'
      if (isTaken(outcome)) remove([id])
      else stopAt(id, outcome.message, canRepeat && outcome.retry ? { retry: outcome.retry } : {})
    })
  }

  /** `mustStop`: after a failure the queue waits for the person. Otherwise the items go on waiting for their turn. */
  function steer(ids: readonly string[], run: Attempt, mustStop: boolean) {
    const { activeTurnId } = store.getState()
    return leave(ids, run, (outcome) => {
      const { kind, retry } = outcome
      const message = kind === 'dropped' ? translate('queue.steer_dropped') : outcome.message
      if (kind === 'delivered' || kind === 'no_turn') {
        // Without a turn they stay, and go as messages: each under its own key.
        if (kind === 'delivered') remove(ids)
        else overTurn = activeTurnId
      } else if (mustStop || isUnconfirmed(outcome))
        stopAt(ids[0]!, message, retry && { retrySteer: { ids, run: retry } })
      else toast(message ?? translate('actions.not_done'))
    })
  }

  function steerItems(chosen: readonly Held[], mustStop: boolean) {
    const text = joinTexts(chosen.map((item) => item.text))
    const ids = chosen.map(({ id }) => id)
    void steer(ids, () => commands.steer(text), mustStop)
  }

  /** Sends what is due. Called after every change, so the cheap tests come first. */
  function look() {
    const [first] = items()
    if (!first || queue.getState().paused || !isIdle() || rights().shared) return
    if (store.getState().activeTurnId !== null) {
      const due = items().filter((item) => item.afterAnswer && isFree(item))
      if (due.length > 0 && canSteer()) steerItems(due, true)
      return
    }
    const isOpen = store.getState().connection.state === 'live' && !isUpdating(host.getState().state)
    if (isOpen && !delivery.isBusy() && !unsaved.has(first.id)) sendFirst(first)
  }

  return {
    look,

    /** Ok only once it is on the disk: then the composer lets go of the words. */
    async add(item: QueueItem): Promise<ComposerResult> {
      const wasQueued = has(item.id)
      unsaved.add(item.id)
      enqueue(queue, item)
      const isSaved = await saveQueue()
      if (!isSaved && !wasQueued) dequeue(queue, item.id)
      unsaved.delete(item.id)
      look()
      return isSaved ? { kind: 'ok' } : refusal('composer.save_failed')
    },

    /** Answers whether they are on their way into the running turn. */
    steerQueued(chosen: readonly QueueItem[]): boolean {
      const isReady = (item: QueueItem) => isFree(item) && has(item.id)
      if (chosen.length === 0 || !canSteer() || !chosen.every(isReady)) return false
      steerItems(chosen, chosen.length === 1 && chosen[0]?.id === items()[0]?.id)
      return true
    },

    tryAgain() {
      if (!isIdle()) return
      const failed = items().find(({ retrySteer }) => retrySteer?.ids.every(has))
      if (!failed?.retrySteer) return resume(queue)
      const { ids, run } = failed.retrySteer
      // Forgets the note, and lets the queue go on behind it unless it fails again.
      hold(queue, failed.id)
      void steer(ids, run, true)
      resume(queue)
    },
  }
}
