/** For tests: an outbox, somebody who writes into it as a composer would, and a small Engine that can be unreliable. */
import { onTestFinished } from 'vitest'
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { MessageImage } from '#core/records/images.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { createOutbox } from '#renderer/composer/sending/outbox.ts'
import { rightsOf } from '#renderer/composer/sending/rights.ts'
import { lost, notConnected, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { type ComposerResult, clearIfSame, composerStore, draftScope } from '#renderer/foundation/kept/drafts.ts'
import { flushRecord } from '#renderer/foundation/kept/records.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import { newListing } from '#renderer/foundation/state/list/listings.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { converse, turn } from '#renderer/foundation/thread/commands/testing/converse.ts'

/** 'deaf': nothing arrives. 'mute': all arrives, no answer comes back. 'stuck': it does, but changes are never answered. */
export type Line = 'well' | 'deaf' | 'mute' | 'stuck'

export function createDesk({ agent = false, realDisk = false } = {}) {
  const { fake, store, commands, tell } = converse()
  const id = newOperationKey()
  const scope = draftScope(null, id)
  const draft = composerStore(scope)
  const host = createStore<HostView>(() => ({ state: hostState(), api: fake.host as unknown as HostApi }))
  const done = new Map<string, RequestResult>()
  const untold: (() => void)[] = []
  let running: string | null = null
  let turns = 0

  const event = (name: string, payload: object, turnId: string) => {
    const run = () => tell(name, payload, { turn_id: turnId })
    if (desk.holdsEvents) untold.push(run)
    else run()
  }

  function begin() {
    running = `t${++turns}`
    event('turn.started', { turn: turn(running) }, running)
    return running
  }

  function end(status = 'completed') {
    const ended = running
    running = null
    if (ended) event('turn.completed', { turn: turn(ended, { status }) }, ended)
  }

  function act({ path, body }: RequestEnvelope): RequestResult {
    const { prompt } = { prompt: '', ...(body as object) }
    if (path.endsWith('/turns')) {
      if (running) return refusal(409)
      desk.heard.push(prompt)
      return ok({ turn: turn(begin()) })
    }
    if (!running || !path.includes(`/${running}/`)) return refusal(404)
    if (path.endsWith('/steer')) desk.heard.push(`steer ${prompt}`)
    return ok(turn(running))
  }

  fake.answers = async (request, line) => {
    await Promise.resolve()
    const own = desk.answer(line)
    if (own) return own
    if (desk.line === 'deaf') return notConnected
    const key = request.operationKey ?? request.path.split('/').at(-1)!
    const answer = done.get(key) ?? (request.method === 'GET' ? refusal(404) : act(request))
    if (answer.status === 200) done.set(key, answer)
    if (desk.line === 'stuck' && request.method !== 'GET') return new Promise(() => {})
    return desk.line === 'mute' ? lost : answer
  }

  const outbox = createOutbox({
    ...{ id, person: null, host, session: { store, commands }, clock: fake.clock },
    rights: () => rightsOf(store.getState(), newListing('thread', id)),
    isAgent: () => agent,
    toast: (text, undo) => void desk.toasts.push({ text, undo }),
    flush: realDisk ? flushRecord : async () => desk.canSave,
  })

  /** What a composer does on Enter. Without a text it takes the draft as it stands, with its key. */
  async function press(how: 'send' | 'steer', written?: string, images: MessageImage[] = []): Promise<ComposerResult> {
    if (written !== undefined) desk.write(written)
    const { text, items, problem, operationKey: known } = draft.getState()
    const prepared = { text, items, operationKey: known ?? newOperationKey() }
    draft.setState({ sending: true, problem: null, operationKey: prepared.operationKey })
    const result = await (problem?.retry?.() ??
      (how === 'send' ? outbox.send(text, images, prepared) : outbox.steer(text, prepared)))
    if (result.kind === 'ok') clearIfSame(draft, prepared)
    else if (draft.getState().text === text) draft.setState({ problem: result })
    draft.setState({ sending: false })
    return result
  }

  const desk = {
    ...{ fake, store, host, scope, draft, outbox, tell, begin, end, press },
    line: 'well' as Line,
    canSave: true,
    holdsEvents: false,
    /** Asked before the Engine. */
    answer: (_line: string): RequestResult | Promise<RequestResult> | undefined => undefined,
    /** Every message that the Engine took, once for each time. */
    heard: [] as string[],
    toasts: [] as { text: string; undo: (() => void) | undefined }[],
    restored: [] as { text: string; images: readonly MessageImage[] }[],
    queued: () => outbox.queue.getState().items.map(({ text }) => text),
    paused: () => outbox.queue.getState().paused,
    write: (text: string) => draft.setState({ text, operationKey: null, problem: null }),
    /** Long enough for all tries of a request. */
    settle: () => fake.wait(10_000),
    async says(how: 'send' | 'steer', text?: string, images?: MessageImage[]) {
      const result = press(how, text, images)
      await desk.settle()
      return result
    },
    async queues(...texts: string[]) {
      for (const text of texts) await press('send', text)
    },
    releaseEvents() {
      desk.holdsEvents = false
      for (const run of untold.splice(0)) run()
    },
    connect: (state: 'live' | 'reconnecting') => store.dispatch({ type: 'connection', state }),
    ask() {
      const request = { questions: [{ id: 'q', question: 'Which?', options: [{ label: 'This' }] }] }
      tell('user_input.required', { input_id: 'in1', request }, { turn_id: running })
    },
  }
  desk.connect('live')
  outbox.show({ follow() {}, restore: (text, images) => void desk.restored.push({ text, images }) })
  onTestFinished(outbox.start())
  return desk
}

export type Desk = ReturnType<typeof createDesk>
