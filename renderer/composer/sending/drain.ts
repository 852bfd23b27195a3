/** How queued messages leave: one after each turn, or as guidance into the turn that runs. One thing at a time. */
import type { HostState } from '#core/records/hostState.ts'
import type { ComposerResult, PreparedDraft } from '#renderer/foundation/kept/draft.ts'
import { clearIfSame, composerStore, type DraftState } from '#renderer/foundation/kept/drafts.ts'
import { permissionChoicesMade } from '#renderer/composer/permissions/choices.ts'
import { dequeue, enqueue, hold, noteTried, type QueueItem, resume } from '#renderer/foundation/kept/queues.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { pendingQuestion } from '#renderer/foundation/thread/questions.ts'
import type { CommandOutcome, OperationKey, ThreadState } from '#renderer/foundation/thread/types.ts'
import { announce } from '#renderer/kit/core/page/announce.ts'
import { type Delivery, isTaken, refusal } from './delivery.ts'
import type { OutboxParts } from './types.ts'

type Attempt = () => Promise<CommandOutcome>

/** Queued messages on their way into the running turn, all under one key. */
interface Guidance {
  ids: readonly string[]
  key: OperationKey
  run: Attempt
}

/** What is noted on an item that stopped the queue. Both repeat the very request that failed. */
interface Held extends QueueItem {
  retry?: Attempt
  /** With all the items whose words it carries. */
  retrySteer?: Guidance
}

/** It stays where it is, and the person knows why. */
const heldBack: CommandOutcome = { kind: 'cancelled', message: null }

export type Drain = ReturnType<typeof createDrain>

export const joinTexts = (texts: readonly string[]): string => texts.filter(Boolean).join('\n\n')

/** Guidance is words alone, and what may have been heard already can't be guidance too. */
export const isSteerable = (item: QueueItem): boolean => item.images.length === 0 && !item.retry && !item.tried

/** The agent has asked, and hears nothing else until it is answered. */
export const awaitsAnswer = (state: ThreadState): boolean =>
  state.conversationId === null && state.activeTurnId !== null && pendingQuestion(state) !== null

/** The host begins no new work while a new version waits for the old work to end. */
const isUpdating = ({ update }: HostState) => update?.phase === 'waiting' || update?.phase === 'installing'

export function createDrain(parts: OutboxParts, delivery: Delivery) {
  const { session, queue, status, unsaved, host, rights, isAgent, toast, saveQueue, changeBoth } = parts
  const draft = composerStore(parts.scope)
  const { store, commands } = session
  /** The Engine has said that this turn is over, whatever the page still shows. */
  let overTurn: string | null = null

  const items = (): readonly Held[] => queue.getState().items
  const has = (id: string) => items().some((item) => item.id === id)
  const isIdle = () => status.getState().leaving.length === 0

  const isFree = (item: QueueItem) => isSteerable(item) && !unsaved.has(item.id)

  function canSteer() {
    const state = store.getState()
    const runs = state.activeTurnId !== null && state.activeTurnId !== overTurn
    return runs && isIdle() && !queue.getState().paused && rights().canControlTurn && !isAgent() && !awaitsAnswer(state)
  }

  function remove(ids: readonly string[]) {
    for (const id of ids) dequeue(queue, id)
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
      if (outcome.kind !== 'unconfirmed' && outcome !== heldBack) noteTried(queue, ids)
      ended(outcome)
    } catch {
      noteTried(queue, ids)
      stopAt(ids[0]!, null)
    } finally {
      status.setState({ leaving: [] })
    }
  }

  /** A page that ends before the answer has to know afterwards what to ask for. */
  function noteLeaving(ids: readonly string[], key: OperationKey) {
    noteTried(queue, ids, key)
    return saveQueue()
  }

  function sendFirst({ id, text, images, retry, tried = id }: Held) {
    const send = async (): Promise<CommandOutcome> => {
      if (!(await permissionChoicesMade(parts.id))) return heldBack
      // As guidance it went under another key.
      const heard = tried === id ? 'none' : await delivery.find(tried)
      if (heard === 'unknown') return { kind: 'unconfirmed', message: translate('composer.unconfirmed') }
      if (heard !== 'none') return { kind: 'sent', message: null }
      await noteLeaving([id], id)
      return retry ? retry() : delivery.send({ text, images, key: id })
    }
    void leave([id], send, (outcome) => {
      if (outcome === heldBack) return hold(queue, id, retry && { retry })
      const canRepeat = ['not_sent', 'unconfirmed', 'stale'].includes(outcome.kind)
      if (isTaken(outcome)) remove([id])
      else stopAt(id, outcome.message, canRepeat && outcome.retry ? { retry: outcome.retry } : {})
    })
  }

  /** `mustStop`: after a failure the queue waits for the person. Otherwise the items go on waiting for their turn. */
  function steer({ ids, key, run }: Guidance, mustStop: boolean) {
    const { activeTurnId } = store.getState()
    return leave(
      ids,
      () => noteLeaving(ids, key).then(run),
      (outcome) => {
        const { kind, retry } = outcome
        const message = kind === 'dropped' ? translate('queue.steer_dropped') : outcome.message
        if (kind === 'delivered' || kind === 'no_turn') {
          // Without a turn they stay, and go as messages: each under its own key.
          if (kind === 'delivered') remove(ids)
          else overTurn = activeTurnId
        } else if (mustStop || kind === 'unconfirmed')
          stopAt(ids[0]!, message, retry && { retrySteer: { ids, key, run: retry } })
        else toast(message ?? translate('actions.not_done'))
      },
    )
  }

  function steerItems(chosen: readonly Held[], mustStop: boolean) {
    const text = joinTexts(chosen.map((item) => item.text))
    const key = newOperationKey()
    void steer({ ids: chosen.map(({ id }) => id), key, run: () => commands.steer(text, key) }, mustStop)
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

  /** What was written since stays behind the words that come back. */
  function giveBack(id: string, before: DraftState) {
    dequeue(queue, id)
    draft.setState(({ next, leaves, preparing }) => ({ ...before, next, leaves, preparing }))
  }

  return {
    look,
    giveBack,

    /** Takes the words out of their draft. They are there again if the disk doesn't take them. */
    async add(item: QueueItem, from: PreparedDraft): Promise<ComposerResult> {
      unsaved.add(item.id)
      let before = draft.getState()
      const isSaved = await changeBoth(() => {
        before = draft.getState()
        const { text, signedOut } = before
        const words = signedOut?.text === text ? item.text : signedOut?.text
        enqueue(queue, { ...item, ...(words !== undefined && { signedOut: words }) })
        clearIfSame(draft, from)
      })
      if (!isSaved) giveBack(item.id, before)
      unsaved.delete(item.id)
      const waitsFor = item.afterAnswer ? 'queue.after_answer' : 'queue.added'
      if (isSaved && store.getState().activeTurnId !== null) announce(translate(waitsFor))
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
      // Forgets the note, and lets the queue go on behind it unless it fails again.
      hold(queue, failed.id)
      void steer(failed.retrySteer, true)
      resume(queue)
    },
  }
}
