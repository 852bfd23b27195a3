/**
 * Between a conversation and the Engine on its computer. What people say is written down first and then handed over, each
 * message under a key of its own; what happens there is taken into the record, each event once. So neither end loses or
 * doubles anything when the other dies.
 */
import { type Clock, pause } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import { type People, type Person, type Rights, rightsOf } from '#platform/account/people.ts'
import { authorOf, type Conversations } from '#platform/conversations/conversations.ts'
import type { Briefs } from '#platform/projects/brief.ts'
import type { Store } from '#platform/store/store.ts'
import { ask, type EngineEvent, eventsOf, type Told, withoutBrief } from './ask.ts'
import type { Computers } from './computers.ts'
import type { Machine } from './machine.ts'

export interface Message {
  n: number
  id: string
  conversation: string
  person: string
  /** 'waiting': and everybody knows. 'handing': it may have arrived. */
  state: 'new' | 'waiting' | 'handing' | 'taken' | 'dropped'
  turn: string | null
  json: string
}

/** How the conversation on the computer stands to the one here. */
export interface Line {
  thread: string | null
  heard: number
  shift: number
  turn: string | null
}

export interface Said {
  prompt: string
  /** Who answers from now on. */
  model?: Record<string, string> | undefined
  effort?: string | undefined
  images?: { mime: string; dataBase64: string }[] | undefined
  /** Where the files lie there that it has brought along. */
  files?: string[] | undefined
  /** It is for the others, whatever the agent does: nothing waits for its end, and it waits for nothing. */
  isAside?: boolean
}

export interface Way {
  machine: Machine
  /** The conversation there. */
  thread: string
}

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
const cut = (words: string) => words.slice(0, 200)
const isAboutAsk = /^(approval|user_input)\./
const isEndOfItem = /^item\.(completed|failed|interrupted|canceled)$/

export function createTalk({ store, people, clock, conversations, computers, prepare, briefs, log }: TalkNeeds) {
  const ended = createSignal<[string]>()
  const under = new Map<string, Promise<void>>()
  const ends = new Map<string, AbortController>()
  /** Who waits to hear what became of a message, and why some were refused. */
  const awaited = new Map<string, Told | null>()
  const restarts = new Map<string, number[]>()
  /** The rights that each agent knows of. */
  const bound = new Map<string, Rights>()
  /** Messages that the computer won't take. Others go first; each is tried again, less and less often. */
  const refusals = new Map<string, { until: number; ms: number }>()
  /** By conversation or computer. */
  const planned = new Map<string, () => void>()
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

  const lineOf = (id: string) =>
    store.get<Line>('select thread, heard, shift, turn from conversations where id = ?', id) ?? null
  const unheard = (id: string) =>
    store.all<Message>(
      "select * from messages where conversation = ? and state in ('new', 'waiting', 'handing') order by n",
      id,
    )
  const isDue = ({ id }: Message) => (refusals.get(id)?.until ?? 0) <= clock.elapsed()
  const saidIn = ({ json }: Message) => JSON.parse(json) as Said
  const nextOf = (id: string) => unheard(id).find((one) => isDue(one) && !saidIn(one).isAside)
  const message = (id: string) => store.get<Message>('select * from messages where id = ?', id)
  const isBusy = (id: string) => Boolean(lineOf(id)?.turn) || unheard(id).some(isDue)
  /** It is on its way to its owner's own computer. */
  const isLeaving = (id: string) =>
    store.get(
      `select 1 from placements where thread = ? and state in ('moving', 'packed') and json ->> '$.environment' is null`,
      id,
    ) !== undefined
  /** The turn that has ended last, as far as it has been told. */
  const endedOf = (id: string) =>
    store.get<{ turn: string }>(
      `select json ->> '$.event.turn_id' as turn from envelopes
       where conversation = ? and json ->> '$.event.event' = 'turn.completed' order by cursor desc limit 1`,
      id,
    )?.turn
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

  function take(id: string, event: EngineEvent) {
    store.write(() => {
      const line = lineOf(id)
      if (!line) return
      const { seq, previous_seq: previous = null, turn_id: turn = null } = event
      if (event.event === 'stream.behind') {
        // The computer has lost its latest events, with its power perhaps. Its numbers begin again below ours.
        const shift = line.shift + line.heard - (previous ?? 0)
        store.run("update conversations set json = json_remove(json, '$.asks') where id = ?", id)
        return store.run('update conversations set heard = ?, shift = ? where id = ?', previous ?? 0, shift, id)
      }
      if (seq <= line.heard) return
      const numbered = { seq: seq + line.shift, previous_seq: previous === null ? null : previous + line.shift }
      const late = event.event === 'turn.steer_dropped' && sayAgain(id, event)
      conversations.tell(id, {
        source: 'engine',
        event: { ...withoutBriefs(late || event), ...numbered, thread_id: id },
        pieceOf: event.event === 'item.delta' ? event.item_id : undefined,
      })
      // The whole text has come with it.
      if (event.item_id && isEndOfItem.test(event.event))
        store.run('delete from envelopes where conversation = ? and piece_of = ?', id, event.item_id)
      if (event.event === 'turn.started') store.run('update conversations set turn = ? where id = ?', turn, id)
      if (event.event === 'turn.completed') {
        store.run('update conversations set turn = null where id = ?', id)
        briefs.keep(id)
      }
      if (event.event === 'thread.updated') takeTitle(id, event.payload)
      if (isAboutAsk.test(event.event)) takeAsk(id, event)
      store.run('update conversations set heard = ? where id = ?', seq, id)
    })
  }

  /**
   * Words for a turn that has ended before it read them are the next message, and pages hear that nobody has to send them
   * anew. After a stop nothing goes on by itself: then they go back to whoever said them.
   */
  function sayAgain(id: string, event: EngineEvent): EngineEvent | null {
    const { input, item } = (event.payload ?? {}) as {
      input?: string
      item?: { metadata?: { author?: { id?: string } } }
    }
    const by = conversations.members(id).find(({ person }) => person === item?.metadata?.author?.id)
    const person = by && people.find(by.person)
    const isStopped = store.get(
      `select 1 from envelopes where conversation = ? and json ->> '$.event.event' = 'turn.interrupt_requested'
       and json ->> '$.event.turn_id' = ?`,
      ...[id, event.turn_id ?? ''],
    )
    if (!person || !input || isStopped) return null
    say(id, person, { prompt: input }, `${person.id}:late:${event.item_id}`)
    return { ...event, payload: { ...(event.payload as object), reason: 'said_again' } }
  }

  /** What the agent waits to hear from somebody. */
  function asksIn(id: string): string[] {
    const row = store.get<{ asks: string | null }>(
      "select json ->> '$.asks' as asks from conversations where id = ?",
      id,
    )
    return JSON.parse(row?.asks ?? '[]')
  }

  function takeAsk(id: string, { event, payload }: EngineEvent) {
    const { approval_id, input_id } = payload as Record<string, unknown>
    const asked = String(approval_id ?? input_id)
    const others = asksIn(id).filter((one) => one !== asked)
    const asks = JSON.stringify(event.endsWith('.required') ? [...others, asked] : others)
    store.run("update conversations set json = json_set(json, '$.asks', json(?)) where id = ?", asks, id)
  }

  function withoutBriefs(event: EngineEvent): EngineEvent {
    if (event.event !== 'thread.updated') return event
    const { thread, changes } = event.payload as Record<'thread' | 'changes', object>
    return { ...event, payload: { thread: withoutBrief(thread), changes: withoutBrief(changes) } }
  }

  /** The agent finds a name for it, as long as no person has given it one. */
  function takeTitle(id: string, payload: unknown) {
    const { title } = (payload as { changes?: { title?: unknown } }).changes ?? {}
    if (typeof title !== 'string') return
    store.run(
      "update conversations set title = ?, json = json_set(json, '$.found', ?) where id = ? and title in ('', json ->> '$.found')",
      ...[title, title, id],
    )
  }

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
          take(id, event)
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

  /** The owner's choice holds, whoever speaks. */
  function rightsIn(id: string): Rights {
    const owner = conversations.members(id).find(({ role }) => role === 'owner')?.person
    return rightsOf(owner === undefined ? null : people.find(owner))
  }

  /** Makes the conversation there, once. */
  async function open(id: string, machine: Machine) {
    if (lineOf(id)?.thread) return
    const { json } = store.get<{ json: string }>('select json from conversations where id = ?', id)!
    const { settings = {} } = JSON.parse(json)
    const rights = rightsIn(id)
    const body = { ...settings, permission_posture: rights, operation_key: id, workspace: machine.project }
    const thread = (await ask(machine, 'POST', '/v1/threads', body))?.body?.thread?.id
    if (typeof thread !== 'string') throw new Error('The conversation could not begin on its computer.')
    // Nothing lies there but what the person wants worked on.
    await ask(machine, 'POST', `/v1/workspace/trust?thread_id=${thread}`, { trusted: true })
    store.run('update conversations set thread = ? where id = ?', thread, id)
    bound.set(id, rights)
  }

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
      store.run("update messages set state = 'taken' where id = ?", id)
      callBy(aside)
      const shown = { engineTurnId: answer.body.turn.id, mode: 'steer' }
      if (state === 'waiting') tellOf(conversation, 'queue.started', id, people.find(aside.person), shown)
    })
  }

  /** Whoever waits for the answer gets their words back; nobody else has them any more. */
  function refuse(refused: Message, answer: Told) {
    const { n, id, conversation, person, state } = refused
    if (awaited.has(id)) {
      awaited.set(id, answer)
      return drop(refused, people.find(person), 'refused')
    }
    log(`${conversation}: a message was refused with ${answer.status} and waits.`)
    const ms = Math.min((refusals.get(id)?.ms ?? laterMs / 2) * 2, latestMs)
    refusals.set(id, { until: clock.elapsed() + ms, ms })
    if (state === 'waiting') store.run("update messages set state = 'waiting' where n = ?", n)
    else store.write(() => announce(refused))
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
    store.run("update messages set state = 'handing' where n = ?", next.n)
    const answer = earlier?.status === 200 ? earlier : await begins(next, way)
    const isRunning = answer?.status === 409 && answer.body?.error?.code === 'thread_running'
    if (!answer || answer.status >= 500 || isRunning) {
      store.run('update messages set state = ? where n = ?', next.state === 'waiting' ? 'waiting' : 'new', next.n)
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

  /** Says who answers, what the agent may do, and what its project tells it. Undefined when it knows. */
  async function setUp(id: string, { machine, thread }: Way, model?: Record<string, string>) {
    const rights = rightsIn(id)
    const { computer = '' } = conversations.load(id) ?? {}
    // It may have ended meanwhile.
    const shared = wayTo(id) ? briefs.files(id).map((file) => computers.bring(computer, file)) : []
    const brief = briefs.for(id, shared)
    const isTold = briefs.isTold(id, brief)
    if (!model && bound.get(id) === rights && isTold) return undefined
    const told = { ...model, permission_posture: rights, ...(!isTold && { system_prompt: brief }) }
    if (!isTold && shared.length > 0) {
      await ask(machine, 'POST', `/v1/threads/${thread}/named-files`, { paths: shared })
    }
    const answer = await ask(machine, 'PATCH', `/v1/threads/${thread}`, told)
    if (answer && answer.status < 300) {
      bound.set(id, rights)
      if (!isTold) briefs.told(id, brief)
    }
    return answer
  }

  /** What runs hears at once that it may do less or more; everything else does when it goes on. */
  async function bind(id: string) {
    while (!isClosed && lineOf(id)?.turn) {
      const way = wayTo(id)
      if (!way || (await setUp(id, way)) !== null) return
      await pause(clock, againMs)
    }
  }

  async function begins(said: Message, way: Way) {
    if (!(await prepare(way.machine, people.find(said.person)))) return null
    const chosen = await setUp(said.conversation, way, saidIn(said).model)
    // Nobody else answers instead, and nobody who may do more.
    if (chosen === null || (chosen && chosen.status >= 300)) return chosen
    return ask(way.machine, 'POST', `/v1/threads/${way.thread}/turns`, await bodyFor(said, way))
  }

  /** Until it has a name, a conversation goes by what was said there first. */
  const callBy = (said: Message) =>
    store.run(
      "update conversations set preview = ? where id = ? and preview = ''",
      ...[cut(saidIn(said).prompt), said.conversation],
    )

  function taken(said: Message, turn: string) {
    const { n, id, conversation, person } = said
    store.write(() => {
      const isSteer = store.get('select 1 as some from messages where turn = ?', turn) !== undefined
      store.run("update messages set state = 'taken', turn = ? where n = ?", isSteer ? null : turn, n)
      if (!isSteer) {
        const runs = endedOf(conversation) === turn ? null : turn
        store.run('update conversations set turn = ? where id = ?', runs, conversation)
        callBy(said)
      }
      const mode = isSteer ? { mode: 'steer' } : {}
      tellOf(conversation, 'queue.started', id, people.find(person), { engineTurnId: turn, ...mode })
    })
  }

  function drop({ n, id, conversation }: Message, by: Person | null, reason: string) {
    store.write(() => {
      store.run("update messages set state = 'dropped' where n = ?", n)
      tellOf(conversation, 'queue.dropped', id, by, { reason })
    })
    // Others may wait behind it.
    void hand(conversation)
  }

  function tellOf(id: string, type: string, entryId: string, person: Person | null, more: object) {
    const author = person && authorOf(person)
    const event = { type, entryId, author, timestamp: conversations.now(), ...more }
    conversations.tell(id, { source: 'platform', event, actor: person ?? undefined })
  }

  /** Puts words that wait into what runs. Null when that is over. */
  async function steer(message: Message): Promise<string | null> {
    let into: string | null = null
    await inTurn(message.conversation, async () => {
      const way = wayTo(message.conversation)
      const turn = lineOf(message.conversation)?.turn
      if (!way || !turn) return
      store.run("update messages set state = 'handing' where n = ?", message.n)
      const path = `/v1/threads/${way.thread}/turns/${turn}/steer`
      const answer = await ask(way.machine, 'POST', path, await bodyFor(message, way))
      if (answer?.status === 200) {
        taken(message, turn)
        into = turn
      } else if (answer) store.run("update messages set state = 'waiting' where n = ?", message.n)
    })
    return into
  }

  const begin = (id: string, machine: Machine) =>
    inTurn(id, async () => {
      bound.delete(id)
      await open(id, machine)
      // It may have been held for a way home that was given up while this computer was away.
      const { thread } = lineOf(id) ?? {}
      if (thread && !isLeaving(id)) await ask(machine, 'POST', '/v1/placements/stay', { thread })
      // One that may have arrived goes out again, under its key, before anything that it has led to is told.
      if (nextOf(id)?.state === 'handing') await handNext(id)
      void follow(id, machine)
    })

  function announce(said: Message) {
    const { id, conversation, person } = said
    const { prompt } = saidIn(said)
    store.run("update messages set state = 'waiting' where id = ?", id)
    callBy(said)
    tellOf(conversation, 'queue.added', id, people.find(person), { prompt })
  }

  /** Called within a write. Answers the message; `hand` then brings it over. */
  function say(id: string, person: Person, said: Said, key: string): Message {
    const known = message(key)
    if (known && known.state !== 'dropped') return known
    if (known) store.run('delete from messages where n = ?', known.n)
    const waits = !said.isAside && isBusy(id)
    store.run(
      "insert into messages (id, conversation, person, state, json) values (?, ?, ?, 'new', ?)",
      ...[key, id, person.id, JSON.stringify(said)],
    )
    if (waits) announce(message(key)!)
    return message(key)!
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
    drop,
    /** Somebody has said something that hasn't arrived there. */
    hasUnheard: (id: string) => unheard(id).length > 0,
    /** Once all that is under way there is done. */
    settled: (id: string) => under.get(id) ?? Promise.resolve(),
    asksIn: (id: string) => asksIn(id).length,
    isWorking: (id: string) => Boolean(lineOf(id)?.turn),
    waiting: (id: string) =>
      store.all<Message>("select * from messages where conversation = ? and state = 'waiting' order by n", id),
    message,
    /** Goes on with what the platform left unfinished when it ended. */
    resume() {
      for (const computer of computers.left()) resume(computer)
    },
    /** It was said before, and the answer got lost. */
    knows: (key: string) => message(key) !== undefined,
    say,
    async hand(id: string, key: string): Promise<Handed> {
      awaited.set(key, null)
      refusals.delete(key)
      await hand(id)
      const answer = awaited.get(key)
      awaited.delete(key)
      const now = message(key)
      const turn = now?.turn ?? (now?.state === 'taken' && answer?.body.turn.id)
      if (turn) return { kind: 'taken', turn }
      if (now?.state === 'new') store.write(() => announce(now))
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
