/**
 * Between a conversation and the Engine on its computer. What people say is written down first and then handed over, each
 * message under a key of its own; what happens there is taken into the record, each event once. So neither end loses or
 * doubles anything when the other dies.
 */
import { type Clock, pause } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import type { People, Person } from '#platform/account/people.ts'
import type { Conversations } from '#platform/conversations/conversations.ts'
import type { Briefs } from '#platform/projects/brief.ts'
import type { Store } from '#platform/store/store.ts'
import { ask, eventsOf, type Told } from './ask.ts'
import type { Computers } from './computers.ts'
import { createGuidance, type Way } from './guidance.ts'
import { createHearing } from './hearing.ts'
import type { Machine } from './machine.ts'
import { createQueue, type Message, type Said, saidIn } from './queue.ts'

export type Handed = { kind: 'taken'; turn: string } | { kind: 'waits' } | { kind: 'refused'; answer: Told }

export type Talk = ReturnType<typeof createTalk>

export interface TalkNeeds {
  store: Store
  people: People
  clock: Clock
  conversations: Conversations
  computers: Computers
  /** Gives a computer what it may use for the words of this person. Answers whether they can go there now. */
  prepare(machine: Machine, person: Person | null): Promise<boolean>
  /** What the projects of conversations give them, and keep of them. */
  briefs: Briefs
  log(line: string): void
}

const againMs = 250
const restMs = 5_000
/** Until what was refused is tried again, or a computer that did not start. */
const laterMs = 30_000
const latestMs = 3_600_000
const restartsAMinute = 20
const turnIsOver: Told = { status: 409, body: { error: { code: 'turn_not_running' } } }

export function createTalk({ store, people, clock, conversations, computers, prepare, briefs, log }: TalkNeeds) {
  const ended = createSignal<[string]>()
  const under = new Map<string, Promise<void>>()
  const ends = new Map<string, AbortController>()
  /** Who waits to hear what became of a message, and why some were refused. */
  const awaited = new Map<string, Told | null>()
  const restarts = new Map<string, number[]>()
  /** Messages that the computer won't take. Others go first; each is tried again, less and less often. */
  const refusals = new Map<string, { until: number; ms: number }>()
  /** By conversation or computer. */
  const planned = new Map<string, () => void>()
  const queue = createQueue({ store, people, conversations })
  const { unheard } = queue
  const hearing = createHearing({ store, people, conversations, briefs, say })
  const { lineOf } = hearing
  const guidance = createGuidance({ store, people, conversations, computers, briefs, wayTo })
  let isClosed = false

  /** One thing after the other, for each conversation. */
  function inTurn(id: string, act: () => Promise<void>): Promise<void> {
    const own: Promise<void> = (under.get(id) ?? Promise.resolve())
      .then(() => (isClosed ? undefined : act()))
      .catch((error) => log(`${id}: ${error instanceof Error ? error.message : error}`))
      .then(() => {
        if (under.get(id) === own) under.delete(id)
      })
    under.set(id, own)
    return own
  }

  const isDue = ({ id }: Message) => (refusals.get(id)?.until ?? 0) <= clock.elapsed()
  const nextOf = (id: string) => unheard(id).find((one) => isDue(one) && !saidIn(one).isAside)
  const isBusy = (id: string) => Boolean(lineOf(id)?.turn) || unheard(id).some(isDue)
  /** It is on its way to its owner's own computer. */
  const isLeaving = (id: string) =>
    store.get(
      `select 1 from placements where thread = ? and state in ('moving', 'packed') and json ->> '$.environment' is null`,
      id,
    ) !== undefined
  const on = (computer: string) =>
    store.all<{ id: string }>('select id from conversations where computer = ?', computer).map(({ id }) => id)

  /** Null while its computer is away. */
  function wayTo(id: string): Way | null {
    const { computer } = conversations.load(id) ?? {}
    const machine = computer ? computers.machine(computer) : null
    const { thread } = lineOf(id) ?? {}
    return machine && thread ? { machine, thread } : null
  }

  // What happens there -----------------------------------------------------------------------------------------------------

  async function follow(id: string, machine: Machine) {
    const end = new AbortController()
    ends.get(id)?.abort()
    ends.set(id, end)
    void machine.ended.then(() => end.abort())
    while (!end.signal.aborted && !isClosed) {
      let why = ''
      try {
        const { thread, heard } = lineOf(id) ?? {}
        if (!thread) return
        for await (const event of eventsOf(machine, thread, heard!, end.signal)) {
          // First who it is from: pages wait for that before they show a turn.
          if (event.event === 'turn.started') await under.get(id)
          hearing.take(id, event)
          if (event.event !== 'turn.completed') continue
          ended.tell(id)
          void hand(id)
        }
      } catch (error) {
        why = error instanceof Error ? error.message : String(error)
      }
      await pause(clock, againMs)
      // A computer that ends cuts the line first.
      if (why && !end.signal.aborted) log(`${id}: ${why}`)
    }
  }

  // What people say --------------------------------------------------------------------------------------------------------

  /** Once, however often it is wanted meanwhile. */
  function later(id: string, ms: number, act: () => void) {
    planned.get(id)?.()
    const end = clock.after(ms, () => {
      planned.delete(id)
      if (!isClosed) act()
    })
    planned.set(id, end)
  }

  /** Hands over what people have said to each other, and the next message to the agent, unless that is at work. */
  const hand = (id: string) =>
    inTurn(id, async () => {
      for (const one of unheard(id)) if (isDue(one) && saidIn(one).isAside) await handAside(one)
      await handNext(id)
      const resting = unheard(id).flatMap((one) => (isDue(one) ? [] : refusals.get(one.id)!.until))
      if (resting.length && !planned.has(id)) later(id, Math.min(...resting) - clock.elapsed(), () => void hand(id))
    })

  async function handAside(aside: Message) {
    const { id, conversation, state } = aside
    const way = wayTo(conversation)
    if (!way) return
    const answer = await ask(way.machine, 'POST', `/v1/threads/${way.thread}/asides`, await bodyFor(aside, way))
    if (!answer || answer.status >= 500) return later(conversation, againMs * 4, () => void hand(conversation))
    if (answer.status >= 300) return refuse(aside, answer)
    if (awaited.has(id)) awaited.set(id, answer)
    store.write(() => {
      queue.mark(aside, 'taken')
      queue.callBy(aside)
      const shown = { engineTurnId: answer.body.turn.id, mode: 'steer' }
      if (state === 'waiting') queue.tellOf(conversation, 'queue.started', id, people.find(aside.person), shown)
    })
  }

  /** Whoever waits for the answer gets their words back; nobody else has them any more. */
  function refuse(refused: Message, answer: Told) {
    const { id, conversation, person, state } = refused
    if (awaited.has(id)) {
      awaited.set(id, answer)
      return drop(refused, people.find(person), 'refused')
    }
    log(`${conversation}: a message was refused with ${answer.status} and waits.`)
    const ms = Math.min((refusals.get(id)?.ms ?? laterMs / 2) * 2, latestMs)
    refusals.set(id, { until: clock.elapsed() + ms, ms })
    if (state === 'waiting') queue.mark(refused, state)
    else store.write(() => queue.announce(refused))
    void hand(conversation)
  }

  async function handNext(id: string) {
    const next = nextOf(id)
    const way = next && wayTo(id)
    if (!next || !way || (lineOf(id)?.turn && next.state !== 'handing')) return
    const { machine, thread } = way
    // Also words that were to go into a turn may have arrived.
    const operation = `/v1/threads/${thread}/turn-operations/${encodeURIComponent(next.id)}`
    const earlier = next.state === 'handing' ? await ask(machine, 'GET', operation) : null
    queue.mark(next, 'handing')
    const answer = earlier?.status === 200 ? earlier : await begins(next, way)
    const isRunning = answer?.status === 409 && answer.body?.error?.code === 'thread_running'
    if (!answer || answer.status >= 500 || isRunning) {
      queue.mark(next, next.state === 'waiting' ? 'waiting' : 'new')
      if (!isRunning) later(id, againMs * 4, () => void hand(id))
      return
    }
    const turn = answer.body?.turn?.id ?? answer.body?.id
    if (answer.status < 300 && typeof turn === 'string') {
      taken(next, turn)
      // Nobody will tell any more that it is over.
      if (!lineOf(id)?.turn) void hand(id)
    } else refuse(next, answer)
  }

  /** With what it has brought along. */
  async function bodyFor(said: Message, { machine, thread }: Way) {
    const { prompt, effort, images, files } = saidIn(said)
    const person = people.find(said.person)
    if (files?.length) await ask(machine, 'POST', `/v1/threads/${thread}/named-files`, { paths: files })
    return {
      ...{ prompt, operation_key: said.id, client: 'web' },
      ...(person && { author: conversations.speaker(said.conversation, person) }),
      ...(effort && { reasoning_effort: effort }),
      ...(images?.length && { images }),
    }
  }

  /** What runs hears at once that it may do less or more; everything else does when it goes on. */
  async function bind(id: string) {
    while (!isClosed && lineOf(id)?.turn) {
      const way = wayTo(id)
      if (!way || (await guidance.setUp(id, way)) !== null) return
      await pause(clock, againMs)
    }
  }

  async function begins(said: Message, way: Way) {
    if (!(await prepare(way.machine, people.find(said.person)))) return null
    const chosen = await guidance.setUp(said.conversation, way, saidIn(said).model)
    // Nobody else answers instead, and nobody who may do more.
    if (chosen === null || (chosen && chosen.status >= 300)) return chosen
    return ask(way.machine, 'POST', `/v1/threads/${way.thread}/turns`, await bodyFor(said, way))
  }

  function taken(said: Message, turn: string) {
    const { n, id, conversation, person } = said
    store.write(() => {
      const isSteer = store.get('select 1 as some from messages where turn = ?', turn) !== undefined
      store.run("update messages set state = 'taken', turn = ? where n = ?", isSteer ? null : turn, n)
      if (!isSteer) {
        const runs = hearing.endedOf(conversation) === turn ? null : turn
        store.run('update conversations set turn = ? where id = ?', runs, conversation)
        queue.callBy(said)
      }
      const mode = isSteer ? { mode: 'steer' } : {}
      queue.tellOf(conversation, 'queue.started', id, people.find(person), { engineTurnId: turn, ...mode })
    })
  }

  function drop(message: Message, by: Person | null, reason: string) {
    const { id, conversation } = message
    store.write(() => {
      queue.mark(message, 'dropped')
      queue.tellOf(conversation, 'queue.dropped', id, by, { reason })
    })
    // Others may wait behind it.
    void hand(conversation)
  }

  /** Null without an answer: then nobody knows yet whether the words have arrived. */
  async function putInto(turn: string, message: Message, way: Way): Promise<Told | null> {
    queue.mark(message, 'handing')
    const path = `/v1/threads/${way.thread}/turns/${encodeURIComponent(turn)}/steer`
    const answer = await ask(way.machine, 'POST', path, await bodyFor(message, way))
    if (answer?.status === 200) taken(message, turn)
    return answer
  }

  /** Puts words that wait into what runs. Null when that is over. */
  async function steer(message: Message): Promise<string | null> {
    let into: string | null = null
    await inTurn(message.conversation, async () => {
      const way = wayTo(message.conversation)
      const turn = lineOf(message.conversation)?.turn
      if (!way || !turn) return
      const answer = await putInto(turn, message, way)
      if (answer?.status === 200) into = turn
      else if (answer) queue.mark(message, 'waiting')
    })
    return into
  }

  /**
   * Says something to a turn. Only what surely hasn't arrived is refused, and then whoever said it has it back. Null: it is
   * written down, and is the next message if the turn ends without it.
   */
  async function guide(id: string, turn: string, person: Person, prompt: string, key: string): Promise<Told | null> {
    let told: Told | null = turnIsOver
    await inTurn(id, async () => {
      const way = wayTo(id)
      if (queue.find(key)) told = null
      else if (way && lineOf(id)?.turn === turn) {
        const message = queue.add(id, person, { prompt }, key, () => false)
        told = await putInto(turn, message, way)
        if (told && told.status !== 200) queue.remove(message)
      }
    })
    return told
  }

  const begin = (id: string, machine: Machine) =>
    inTurn(id, async () => {
      guidance.forget(id)
      await guidance.open(id, machine)
      // It may have been held for a way home that was given up while this computer was away.
      const { thread } = lineOf(id) ?? {}
      if (thread && !isLeaving(id)) await ask(machine, 'POST', '/v1/placements/stay', { thread })
      // One that may have arrived goes out again, under its key, before anything that it has led to is told.
      if (nextOf(id)?.state === 'handing') await handNext(id)
      void follow(id, machine)
    })

  /** Called within a write. Answers the message; `hand` then brings it over. */
  function say(id: string, person: Person, said: Said, key: string): Message {
    return queue.add(id, person, said, key, () => !said.isAside && isBusy(id))
  }

  computers.keepBusy((computer) => on(computer).some(isBusy))
  computers.onStarted((computer, machine) => {
    for (const id of on(computer)) void begin(id, machine).then(() => hand(id))
  })
  // What was cut is told by the Engine itself, once it is there again; and what waits has to go out.
  function resume(computer: string) {
    const lately = (restarts.get(computer) ?? []).filter((at) => clock.elapsed() - at < 60_000)
    if (!on(computer).some(isBusy)) return computers.leave(computer)
    const again = () => later(computer, laterMs, () => computers.isWanted(computer) && resume(computer))
    if (lately.length >= restartsAMinute) return again()
    restarts.set(computer, [...lately, clock.elapsed()])
    void computers.start(computer).then((state) => {
      if (state === 'limit' || state === 'failed') again()
    })
  }
  computers.onLost(resume)

  return {
    onTurnEnded: ended.on,
    lineOf,
    wayTo,
    steer,
    guide,
    drop,
    /** Somebody has said something that hasn't arrived there. */
    hasUnheard: (id: string) => unheard(id).length > 0,
    /** Once all that is under way there is done. */
    settled: (id: string) => under.get(id) ?? Promise.resolve(),
    asksIn: (id: string) => hearing.asksIn(id).length,
    isWorking: (id: string) => Boolean(lineOf(id)?.turn),
    waiting: queue.waiting,
    /** Goes on with what the platform left unfinished when it ended. */
    resume() {
      for (const computer of computers.left()) resume(computer)
    },
    /** It was said before, and the answer got lost. */
    knows: (key: string) => queue.find(key) !== undefined,
    say,
    async hand(id: string, key: string): Promise<Handed> {
      awaited.set(key, null)
      refusals.delete(key)
      await hand(id)
      const answer = awaited.get(key)
      awaited.delete(key)
      const now = queue.find(key)
      const turn = now?.turn ?? (now?.state === 'taken' && answer?.body.turn.id)
      if (turn) return { kind: 'taken', turn }
      if (now?.state === 'new') store.write(() => queue.announce(now))
      return now?.state === 'dropped' && answer ? { kind: 'refused', answer } : { kind: 'waits' }
    },
    /** It came to its computer with all that was said before. */
    join(id: string) {
      const machine = computers.machine(conversations.load(id)?.computer ?? '')
      if (machine) void begin(id, machine).then(() => hand(id))
    },
    /** The owner has chosen other rights. */
    bind(owner: Person) {
      for (const { id, role } of conversations.of(owner)) if (role === 'owner') void inTurn(id, () => bind(id))
    },
    /** Lets the agent end what it does there, before its computer is stopped. */
    async rest(computer: string) {
      const working = () => on(computer).filter((id) => lineOf(id)?.turn)
      for (const id of working()) {
        const way = wayTo(id)
        const turn = lineOf(id)?.turn
        if (way) await ask(way.machine, 'POST', `/v1/threads/${way.thread}/turns/${turn}/interrupt`, {})
      }
      for (const late = clock.elapsed() + restMs; working().length > 0 && clock.elapsed() < late; ) {
        await pause(clock, againMs)
      }
    },
    async close() {
      isClosed = true
      for (const end of [...planned.values()]) end()
      for (const end of ends.values()) end.abort()
      await Promise.all(under.values())
    },
    /** The conversation is gone. */
    end(id: string) {
      ends.get(id)?.abort()
      ends.delete(id)
    },
  }
}
