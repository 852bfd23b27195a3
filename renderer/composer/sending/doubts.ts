/**
 * A message of which nobody knows whether it arrived stays where it was written. As soon as the Engine can be asked, it
 * is: what has arrived leaves the draft or the queue, so that no edit and no second press can say it twice.
 */
import type { Off } from '#core/signal.ts'
import { type Draft, isEmptyDraft, type PreparedDraft } from '#renderer/foundation/kept/draft.ts'
import { composerStore, type DraftState, endSending, holdDraft } from '#renderer/foundation/kept/drafts.ts'
import { dequeue } from '#renderer/foundation/kept/queues.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import type { Delivery } from './delivery.ts'
import type { OutboxParts } from './types.ts'

/** What may become of a draft that is about to leave. */
export type Verdict = 'send' | 'arrived' | 'shortened' | 'unconfirmed'

/**
 * What is left of a draft without a message that was sent from it; null when it is another one by now. What was added since
 * stands behind the message, or before it in paragraphs of its own. The same letters elsewhere are new words.
 */
export function withoutSent({ text, items }: Draft, sent: Draft): Draft | null {
  const words = sent.text.trim()
  const others = items.filter(({ id }) => !sent.items.some((item) => item.id === id))
  if (!words) return others.length < items.length ? { text, items: others } : null
  for (let at = text.indexOf(words); at >= 0; at = text.indexOf(words, at + 1)) {
    const [before, after] = [text.slice(0, at).trimEnd(), text.slice(at + words.length)]
    const isParagraph = before === '' || text.slice(before.length, at).includes('\n\n')
    if (isParagraph && !/^\S/.test(after)) {
      return { text: [before, after.trimStart()].filter(Boolean).join('\n\n'), items: others }
    }
  }
  return null
}

export function createDoubts({ scope, session, queue, saveQueue, flush }: OutboxParts, delivery: Delivery) {
  const draft = composerStore(scope)
  /** Drafts that were tried, also by an earlier run of the page, and are still there. */
  const tried = new Map<OperationKey, PreparedDraft>()
  /** The draft as it last had a key. Words put into it during a send take the key away. */
  let keyed: PreparedDraft | null = null
  /** Not every Engine knows the keys of words for a running turn: that it finds none proves nothing. */
  let steeredKey: OperationKey | null = null

  const isLive = () => session.store.getState().connection.state === 'live'

  function takeOut(sent: PreparedDraft) {
    const left = withoutSent(draft.getState(), sent)
    if (!left) return
    draft.setState({ ...left, operationKey: null, problem: null, retryDraft: null, retryItems: null })
    // What was written since takes its place.
    if (!draft.getState().sending) endSending(draft)
    void flush(`draft:${scope}`)
  }

  function sayNotSent(key: OperationKey) {
    const { problem, operationKey } = draft.getState()
    if (problem?.kind === 'unconfirmed' && operationKey === key && key !== steeredKey) {
      draft.setState({ problem: { ...problem, kind: 'error', message: translate('outcome.not_sent') } })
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

  async function settleQueued(id: string, key: OperationKey) {
    if (typeof (await delivery.find(key)) === 'object' && dequeue(queue, id)) await saveQueue()
  }

  function settle() {
    if (!isLive()) return
    for (const doubtful of tried.values()) void settleDraft(doubtful)
    for (const { id, tried } of queue.getState().items) if (tried) void settleQueued(id, tried)
  }

  function hearDraft(state: DraftState, before?: DraftState) {
    const { text, items, operationKey, sending, problem } = state
    if (isEmptyDraft(state)) return tried.clear()
    if (operationKey) keyed = { text, items, operationKey }
    // A key that comes without a send is from the disk.
    const isRestored = operationKey !== null && operationKey !== before?.operationKey && !problem
    const isUnanswered = (before?.sending ?? true) && problem?.kind === 'unconfirmed'
    if (!keyed || sending || !(isRestored || isUnanswered)) return
    tried.set(keyed.operationKey, keyed)
    settle()
  }

  return {
    noteSteer(key: OperationKey | null) {
      steeredKey = key
    },

    /** Asked before a draft leaves: does it repeat what may have arrived already? */
    async judge(leaving: PreparedDraft, leavesAtOnce: boolean): Promise<Verdict> {
      for (const doubtful of [...tried.values()].filter((earlier) => withoutSent(leaving, earlier))) {
        const isSame = doubtful.operationKey === leaving.operationKey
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
      settle()
      return () => {
        for (const end of ends) end()
      }
    },
  }
}
