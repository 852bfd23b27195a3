/**
 * A message of which nobody knows whether it arrived stays where it was written. As soon as the Engine can be asked, it
 * is: what has arrived leaves the draft or the queue, so that no edit and no second press can say it twice.
 */
import type { Off } from '#core/signal.ts'
import {
  composerStore,
  type DraftState,
  holdDraft,
  isEmptyDraft,
  type PreparedDraft,
} from '#renderer/foundation/kept/drafts.ts'
import { dequeue } from '#renderer/foundation/kept/queues.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import { type Delivery, isUnconfirmed } from './delivery.ts'
import type { OutboxParts } from './types.ts'

/** What may become of a draft that is about to leave. */
export type Verdict = 'send' | 'arrived' | 'shortened' | 'unconfirmed'

export function createDoubts({ scope, session, queue, inDoubt, saveQueue, flush }: OutboxParts, delivery: Delivery) {
  const draft = composerStore(scope)
  /** Drafts that were tried, also by an earlier run of the page, and are still there. */
  const tried = new Map<OperationKey, PreparedDraft>()
  /** The draft as it last had a key. Words put into it during a send take the key away. */
  let keyed: PreparedDraft | null = null
  /** Words for a running turn begin none: that the Engine doesn't know their key proves nothing. */
  let steeredKey: OperationKey | null = null

  const isLive = () => session.store.getState().connection.state === 'live'

  function takeOut({ text: sent, items: attached }: PreparedDraft) {
    const { text, items } = draft.getState()
    if (!text.includes(sent.trim())) return
    draft.setState({
      text: text.replace(sent.trim(), '').trim(),
      items: items.filter(({ id }) => !attached.some((item) => item.id === id)),
      ...{ operationKey: null, problem: null, retryDraft: null, retryItems: null },
    })
    void flush(`draft:${scope}`)
  }

  function sayNotSent(key: OperationKey) {
    const { problem, operationKey } = draft.getState()
    if (problem && operationKey === key && key !== steeredKey && isUnconfirmed(problem)) {
      draft.setState({ problem: { ...problem, message: translate('outcome.not_sent') } })
    }
  }

  async function settleDraft(doubtful: PreparedDraft) {
    const key = doubtful.operationKey
    const found = isLive() ? await delivery.find(key) : 'unknown'
    if (found === 'none' && tried.delete(key)) sayNotSent(key)
    if (typeof found === 'object') {
      // Pictures that rest on the disk can't be taken out, and would come back from there.
      const letGo = holdDraft(scope)
      await flush(`draft:${scope}`)
      if (tried.delete(key)) takeOut(doubtful)
      letGo()
    }
    return found
  }

  async function settleQueued(id: string) {
    if (typeof (await delivery.find(id)) === 'object' && dequeue(queue, id)) await saveQueue()
  }

  function settle() {
    if (!isLive()) return
    for (const doubtful of tried.values()) void settleDraft(doubtful)
    const { items, paused } = queue.getState()
    for (const [at, { id }] of items.entries()) {
      // A queue that was read from the disk may begin with what was on its way when the page ended.
      if (inDoubt.has(id) || (paused && at === 0)) void settleQueued(id)
    }
  }

  function hearDraft(state: DraftState, before?: DraftState) {
    const { text, items, operationKey, sending, problem } = state
    if (isEmptyDraft(state)) return tried.clear()
    if (operationKey) keyed = { text, items, operationKey }
    // A key that comes without a send is from the disk.
    const isRestored = operationKey !== null && operationKey !== before?.operationKey && !problem
    const isUnanswered = (before?.sending ?? true) && isUnconfirmed(problem)
    if (!keyed || sending || !(isRestored || isUnanswered)) return
    tried.set(keyed.operationKey, keyed)
    settle()
  }

  return {
    noteSteer(key: OperationKey | null) {
      steeredKey = key
    },

    /** Asked before a draft leaves: does it repeat what may have arrived already? */
    async judge({ text, operationKey }: PreparedDraft, leavesAtOnce: boolean): Promise<Verdict> {
      for (const doubtful of [...tried.values()].filter((earlier) => text.includes(earlier.text.trim()))) {
        const isSame = doubtful.operationKey === operationKey
        const found = await settleDraft(doubtful)
        if (typeof found === 'object') return isSame ? 'arrived' : 'shortened'
        // Only the very same request does no harm: not guidance, and not an item that the queue may give back.
        if (found === 'unknown' && !(isSame && leavesAtOnce)) return 'unconfirmed'
      }
      return 'send'
    },

    start(): Off {
      const ends = [
        draft.subscribe(hearDraft),
        queue.subscribe(({ paused }, before) => paused && !before.paused && settle()),
        session.store.subscribe(({ connection, turns }, before) => {
          if (connection !== before.connection || turns.size > before.turns.size) settle()
        }),
      ]
      hearDraft(draft.getState())
      return () => {
        for (const end of ends) end()
      }
    },
  }
}
