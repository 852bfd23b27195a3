/**
 * Every message to an open conversation leaves through its outbox, which decides whether it is sent, queued, or said
 * into the running turn. An answer of ok means that the words are safe somewhere else; with any other the composer keeps
 * them. The outbox needs no view: a queue goes on while the person reads another conversation.
 */
import { createStore } from 'zustand/vanilla'
import type { MessageImage } from '#core/records/images.ts'
import type { Off } from '#core/signal.ts'
import { permissionChoicesMade } from '#renderer/composer/permissions/choices.ts'
import type { ComposerResult, PreparedDraft } from '#renderer/foundation/kept/draft.ts'
import { composerOutcome, composerStore, draftScope } from '#renderer/foundation/kept/drafts.ts'
import { move, queueStore } from '#renderer/foundation/kept/queues.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { CommandOutcome } from '#renderer/foundation/thread/types.ts'
import { isForOthers, sendShared } from './cloudSend.ts'
import { createDelivery, guidanceKey, type Message, refusal } from './delivery.ts'
import { createDoubts } from './doubts.ts'
import { awaitsAnswer, createDrain } from './drain.ts'
import { createStop } from './stop.ts'
import { createTakeBack } from './takeBack.ts'
import type { OutboxNeeds, OutboxParts, OutboxState, Stage } from './types.ts'

export type Outbox = ReturnType<typeof createOutbox>

const ok: ComposerResult = { kind: 'ok' }

export function createOutbox(needs: OutboxNeeds) {
  const { id, person, session, host, rights, isAgent, toast, flush } = needs
  const scope = draftScope(person, id)
  const queue = queueStore(scope)
  const status = createStore<OutboxState>(() => ({ leaving: [], stoppingTurn: null, stopFailure: null }))
  let stage: Stage | null = null

  const saveQueue = () => flush(`queue:${scope}`)
  const parts: OutboxParts = {
    ...needs,
    scope,
    queue,
    status,
    saveQueue,
    changeBoth: (change) => needs.changeTogether([`queue:${scope}`, `draft:${scope}`], change),
    unsaved: new Set(),
    stage: () => stage,
  }
  const delivery = createDelivery(parts)
  const doubts = createDoubts(parts, delivery)
  const drain = createDrain(parts, delivery)
  const takeBack = createTakeBack(parts)
  const stop = createStop(parts)

  const mustWait = () => delivery.isBusy() || queue.getState().items.length > 0

  /** Runs `go` unless the draft repeats a message that arrived after all, or may have. */
  async function unlessRepeated(draft: PreparedDraft, go: () => Promise<ComposerResult>): Promise<ComposerResult> {
    // Who has just turned the dial to Plan must not have their words carried out under the rights from before.
    if (!(await permissionChoicesMade(id))) return { kind: 'error', message: null }
    const verdict = await doubts.judge(draft, !mustWait())
    if (verdict === 'send') return delivery.nameFiles(draft).then(go)
    if (verdict === 'unconfirmed') return { kind: 'unconfirmed', message: translate('composer.unconfirmed') }
    // Shortened, the draft holds what was added since: that is for the person to send.
    return verdict === 'arrived' ? ok : { kind: 'error', message: null }
  }

  /** Behind whatever runs or waits; else at once. */
  async function sendInOrder(message: Message, draft: PreparedDraft): Promise<ComposerResult> {
    const { text, images, key } = message
    if (mustWait()) return drain.add({ id: key, text, images: [...images] }, draft)
    return composerOutcome(await delivery.send(message))
  }

  async function send(text: string, images: readonly MessageImage[], draft: PreparedDraft): Promise<ComposerResult> {
    stage?.follow()
    if (rights().shared) return sendShared(parts, text, draft)
    if (isAgent() && images.length > 0) {
      toast(translate('composer.attachments_agent'))
      return refusal('composer.attachments_agent')
    }
    return unlessRepeated(draft, () => sendInOrder({ text, images, key: draft.operationKey }, draft))
  }

  async function steerResult(outcome: CommandOutcome, message: Message): Promise<ComposerResult> {
    const { kind, retry } = outcome
    if (kind === 'delivered') return ok
    // Where others write too, it may have been somebody else's turn that was over: the words are for everybody there.
    if (kind === 'no_turn' || (kind === 'dropped' && rights().shared)) {
      doubts.noteSteer(null)
      return composerOutcome(await delivery.send(message))
    }
    const canRetry = retry && (kind === 'not_sent' || kind === 'unconfirmed')
    const again = canRetry && { retry: async () => steerResult(await retry(), message) }
    return { kind: kind === 'unconfirmed' ? kind : 'error', message: outcome.message, ...again }
  }

  /** An agent from outside hears nothing while it works: it is stopped, and the words are its next message. */
  async function queueThenInterrupt({ text, key }: Message, draft: PreparedDraft): Promise<ComposerResult> {
    const before = composerStore(scope).getState()
    const queued = await drain.add({ id: key, text, images: [] }, draft)
    // Its turn may have ended meanwhile, and the one that runs now be the message's own.
    const waits = () => queue.getState().items.some(({ id }) => id === key) && !status.getState().leaving.includes(key)
    if (queued.kind === 'error' || !waits()) return queued
    const { kind, message } = await stop.interrupt()
    if (kind === 'interrupting' || kind === 'no_turn' || !waits()) return ok
    await parts.changeBoth(() => drain.giveBack(key, before))
    return { kind: 'error', message: message ?? translate('actions.not_done') }
  }

  const steer = async (text: string, draft: PreparedDraft): Promise<ComposerResult> => {
    // The turn that runs has no part in it.
    if (isForOthers(session.store.getState(), text)) return send(text, [], draft)
    return unlessRepeated(draft, async () => {
      const message = { text, images: [], key: draft.operationKey }
      if (!isAgent() && awaitsAnswer(session.store.getState())) {
        return drain.add({ id: message.key, text, images: [], afterAnswer: true }, draft)
      }
      stage?.follow()
      if (isAgent()) return queueThenInterrupt(message, draft)
      doubts.noteSteer(message.key)
      return steerResult(await session.commands.steer(text, guidanceKey(message.key)), message)
    })
  }

  return {
    queue,
    status,
    send,
    steer,
    /** For words that aren't a draft's, but a button's. */
    deliver(message: Message, effort?: string | null): Promise<CommandOutcome> {
      stage?.follow()
      return delivery.send(message, effort)
    },
    nameFiles: delivery.nameFiles,
    follow: () => stage?.follow(),
    /** What waits goes back into the composer, so that nothing is sent after a stop. */
    stop: () => stop.interrupt(takeBack.beforeStop),
    steerQueued: drain.steerQueued,
    /** Enter on an empty composer: all that waits, or only the first, goes into the running turn. */
    steerWaiting: (all: boolean) => drain.steerQueued(queue.getState().items.slice(0, all ? undefined : 1)),
    tryAgain: drain.tryAgain,
    move: (item: string, offset: number) => move(queue, item, offset),
    edit: takeBack.edit,
    remove: takeBack.remove,
    stash: takeBack.stash,

    show(view: Stage): Off {
      stage = view
      takeBack.show()
      return () => {
        if (stage === view) stage = null
      }
    },

    start(): Off {
      const ends = [
        session.store.subscribe((state, before) => {
          stop.hear(state)
          if (state.sentSteers !== before.sentSteers) takeBack.show()
          drain.look()
        }),
        queue.subscribe(drain.look),
        status.subscribe(drain.look),
        host.subscribe(drain.look),
        rights().shared ? null : doubts.start(),
      ]
      void takeBack.start()
      drain.look()
      return () => {
        for (const end of ends) end?.()
      }
    },
  }
}
