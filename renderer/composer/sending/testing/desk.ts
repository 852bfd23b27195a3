/** For tests: an outbox, somebody who writes into it as a composer would, and a small Engine that can be unreliable. */
import { onTestFinished } from 'vitest'
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { MessageImage } from '#core/records/images.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { createOutbox } from '#renderer/composer/sending/outbox.ts'
import { rightsOf } from '#renderer/composer/sending/rights.ts'
import { lost, notConnected, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { draftCodec, type SavedDraft } from '#renderer/foundation/kept/draftRecord.ts'
import type { ComposerResult } from '#renderer/foundation/kept/draft.ts'
import { clearIfSame, composerStore, draftScope } from '#renderer/foundation/kept/drafts.ts'
import { queueCodec, type SavedQueue } from '#renderer/foundation/kept/queues.ts'
import { changeTogether, flushRecord } from '#renderer/foundation/kept/records.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import { newListing } from '#renderer/foundation/state/list/listings.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { converse, turn } from '#renderer/foundation/thread/commands/testing/converse.ts'
import { ThreadSnapshot } from '#core/engine/conversation.ts'
import { read } from '#core/records/open.ts'

/** 'deaf': nothing arrives. 'mute': all arrives, no answer comes back. 'stuck': it does, but changes are never answered. */
export type Line = 'well' | 'deaf' | 'mute' | 'stuck'

/**
 * What one call of the view's restore handed back. The text of several messages arrives joined, so
 * one entry can stand for more than one message.
 */
interface Restored {
  text: string
  images: readonly MessageImage[]
}

/** What outlives a page: what the Engine has, and what was kept on the disk. */
interface Before {
  /**
   * Handed over as the same object, not a copy, so turns, answers and what was heard carry on in
   * the next desk.
   */
  engine: ReturnType<typeof createEngine>
  draft: SavedDraft | null
  queue: SavedQueue | null
  restored: Restored[]
}

/**
 * The Engine's memory, kept apart from the desk so that it can outlive one. `done` holds answers
 * by operation key, which lets a repeated request be answered without being carried out twice.
 */
const createEngine = () => ({
  done: new Map<string, RequestResult>(),
  items: [] as { id: string; turn_id: string; kind: string; status: string; detail: string }[],
  turns: [] as { id: string; thread_id: string; status: string }[],
  running: null as string | null,
  /** Every message that was taken, once for each time. */
  heard: [] as string[],
})

export function createDesk({ agent = false, realDisk = false } = {}, before?: Before) {
  const { fake, store, commands, tell } = converse()
  const id = newOperationKey()
  // createOutbox works out its own scope from the person and id it is given. Both must match the
  // ones used here, or press would write into a different draft from the one the outbox reads.
  const scope = draftScope(null, id)
  const draft = composerStore(scope)
  const host = createStore<HostView>(() => ({ state: hostState(), api: fake.host as unknown as HostApi }))
  const engine = before?.engine ?? createEngine()
  const { done, items, turns, heard } = engine
  const untold: (() => void)[] = []
  let isClosed = false

  // Only the telling can be held back: the Engine's own state has changed by the time this is
  // called. A test can thus have the Engine ahead of what the conversation knows.
  const event = (name: string, payload: object, turnId: string, item_id?: string) => {
    const run = () => tell(name, payload, { turn_id: turnId, item_id })
    if (desk.holdsEvents) untold.push(run)
    else run()
  }

  function begin() {
    // Numbered by how many turns there have been, those of an earlier desk included: after t1 and
    // t2 comes t3.
    const began = turn(`t${turns.length + 1}`)
    turns.push(began)
    engine.running = began.id
    event('turn.started', { turn: began }, began.id)
    return began.id
  }

  function end(status = 'completed') {
    const ended = turns.find(({ id }) => id === engine.running)
    engine.running = null
    if (!ended) return
    // Whatever the turn hasn't read is dropped with it, and each drop is told before the turn's
    // completion. Without a running turn, nothing is told at all.
    for (const item of items.filter((item) => item.status === 'queued')) {
      item.status = 'canceled'
      event('turn.steer_dropped', { turn_id: ended.id, input: item.detail }, ended.id, item.id)
    }
    ended.status = status
    event('turn.completed', { turn: { ...ended } }, ended.id)
  }

  /** The turn reads what was said into it. */
  function listen() {
    for (const item of items.filter((item) => item.status === 'queued')) {
      item.status = 'completed'
      // The prefix keeps words said into a turn apart from a prompt that began one, which is noted
      // bare.
      heard.push(`steer ${item.detail}`)
      event('turn.steered', { turn_id: item.turn_id, input: item.detail }, item.turn_id, item.id)
    }
  }

  function act({ path, body }: RequestEnvelope): RequestResult {
    const { prompt } = { prompt: '', ...(body as object) }
    const { running } = engine
    if (path.endsWith('/turns')) {
      // One turn at a time: a second is refused with 409 and leaves no trace in `heard`.
      if (running) return refusal(409)
      heard.push(prompt)
      return ok({ turn: turn(begin()) })
    }
    // Steering and interrupting must name the turn that runs now. If t1 is over and t2 runs, a
    // request for t1 gets 404.
    if (!running || !path.includes(`/${running}/`)) return refusal(404)
    // This only tells that a stop was asked for. The turn runs on until the test calls `end`, for
    // instance with 'interrupted'.
    if (path.endsWith('/interrupt')) event('turn.interrupt_requested', {}, running)
    if (!path.endsWith('/steer')) return ok(turn(running))
    const item = {
      id: `m${items.length + 1}`,
      turn_id: running,
      kind: 'user_message',
      status: 'queued',
      detail: prompt,
    }
    items.push(item)
    // Unless the desk is busy, the words are read before the request is even answered.
    if (!desk.isBusy) listen()
    return ok(turn(running, { item_ids: [item.id] }))
  }

  fake.answers = async (request, line) => {
    await Promise.resolve()
    if (isClosed) return new Promise(() => {})
    // A test's own answer wins over the line and the Engine, and nothing is then carried out or
    // remembered.
    const own = desk.answer(line)
    if (own) return own
    if (desk.line === 'deaf') return notConnected
    // A GET carries no change, so the last part of its path can serve as the key: asking after an
    // earlier request finds its stored answer, or else 404.
    const key = request.operationKey ?? request.path.split('/').at(-1)!
    const answer = done.get(key) ?? (request.method === 'GET' ? refusal(404) : act(request))
    // Refusals aren't kept. A message refused with 409 during a turn can come again under the same
    // key and be taken once the turn is over.
    if (answer.status === 200) done.set(key, answer)
    // By now the request has been carried out and remembered; 'stuck' and 'mute' withhold just the
    // answer. That is what separates them from 'deaf', which returns before `act`.
    if (desk.line === 'stuck' && request.method !== 'GET') return new Promise(() => {})
    return desk.line === 'mute' ? lost : answer
  }

  const outbox = createOutbox({
    ...{ id, person: null, host, session: { store, commands }, clock: fake.clock },
    rights: () => rightsOf(store.getState(), newListing('thread', id)),
    isAgent: () => agent,
    toast: (text, undo) => void desk.toasts.push({ text, undo }),
    flush: realDisk ? flushRecord : async () => desk.canSave,
    async changeTogether(records, change) {
      if (realDisk) return changeTogether(records, change)
      // The change is made in memory even when `canSave` is false; only the answer says that it
      // wasn't saved.
      change()
      return desk.canSave
    },
  })

  /** What a composer does on Enter. Without a text it takes the draft as it stands, with its key. */
  async function press(how: 'send' | 'steer', written?: string, images: MessageImage[] = []): Promise<ComposerResult> {
    if (written !== undefined) desk.write(written)
    const { text, items, problem, operationKey: known } = draft.getState()
    // An unchanged draft keeps its key, so pressing again counts as the same message. `write`
    // clears the key, and new words get a new one.
    const prepared = { text, items, operationKey: known ?? newOperationKey() }
    draft.setState({ sending: true, problem: null, operationKey: prepared.operationKey })
    // A problem that brought its own retry is tried again that way, whatever `how` says. `problem`
    // was read before the draft's was cleared above.
    const result = await (problem?.retry?.() ??
      (how === 'send' ? outbox.send(text, images, prepared) : outbox.steer(text, prepared)))
    if (result.kind === 'ok') clearIfSame(draft, prepared)
    else if (draft.getState().text === text) draft.setState({ problem: result })
    draft.setState({ sending: false })
    return result
  }

  const desk = {
    ...{ fake, store, host, scope, draft, outbox, tell, begin, end, listen, press, heard },
    line: 'well' as Line,
    canSave: true,
    holdsEvents: false,
    /** The turn reads nothing that is said into it, until it is told to listen. */
    isBusy: false,
    /** Asked before the Engine. */
    answer: (_line: string): RequestResult | Promise<RequestResult> | undefined => undefined,
    toasts: [] as { text: string; undo: (() => void) | undefined }[],
    restored: before?.restored ?? ([] as Restored[]),
    queued: () => outbox.queue.getState().items.map(({ text }) => text),
    paused: () => outbox.queue.getState().paused,
    write: (text: string) => draft.setState({ text, operationKey: null, problem: null }),
    /** Long enough for all tries of a request. */
    settle: () => fake.wait(10_000),
    async says(how: 'send' | 'steer', text?: string, images?: MessageImage[]) {
      // Not awaited until `settle` is through, so that the tries of a request get their time
      // first.
      const result = press(how, text, images)
      await desk.settle()
      return result
    },
    async queues(...texts: string[]) {
      // One after the other, to keep their order. They wait only behind something that runs or
      // waits already; otherwise the first is sent at once.
      for (const text of texts) await press('send', text)
    },
    releaseEvents() {
      desk.holdsEvents = false
      // Told in the order they happened. The list is emptied as it is read, so a second release
      // repeats nothing.
      for (const run of untold.splice(0)) run()
    },
    connect: (state: 'live' | 'reconnecting') => store.dispatch({ type: 'connection', state }),
    ask() {
      // Needs a turn that was begun before, since the question is told under the running turn's
      // id.
      const request = { questions: [{ id: 'q', question: 'Which?', options: [{ label: 'This' }] }] }
      tell('user_input.required', { input_id: 'in1', request }, { turn_id: engine.running })
    },
    /** The page ends, whatever it was at. Another desk can go on from here. */
    close(): Before {
      // From here on, new requests never get an answer, as for a page that is gone.
      isClosed = true
      const { restored } = desk
      const queue = queueCodec.encode(outbox.queue.getState())
      return { engine, restored, queue, draft: draftCodec.encode(draft.getState()) }
    },
  }
  // Must come before `show` and `start`, which look at once at what waits and at what was dropped.
  if (before) {
    draft.setState(draftCodec.restore(draft.getState(), before.draft, null))
    outbox.queue.setState(queueCodec.restore(outbox.queue.getState(), before.queue, null))
    const snapshot = { thread: { id: 'thr_1' }, turns, items, latest_seq: 0, pending_approvals: [] }
    store.dispatch({ type: 'hydrate', snapshot: read(ThreadSnapshot, snapshot)!, runs: [] })
  }
  desk.connect('live')
  // Without a view, the outbox hands nothing back to the composer; this one just records what it
  // is given.
  outbox.show({ follow() {}, restore: (text, images) => void desk.restored.push({ text, images }) })
  onTestFinished(outbox.start())
  return desk
}

export type Desk = ReturnType<typeof createDesk>
