/**
 * Conversations that move between people's own computers and the cloud. The person's Engine asks for a move and brings or
 * fetches what goes along; where a conversation lives is decided here, in one write, so it never lives in two places.
 */
import { type Clock, pause } from '#core/clock.ts'
import type { People, Person } from '#platform/account/people.ts'
import type { GitHttp } from '#platform/codeHost/gitHttp.ts'
import type { Repositories } from '#platform/codeHost/repositories.ts'
import { ask, type Told } from '#platform/computers/ask.ts'
import type { Computers } from '#platform/computers/computers.ts'
import type { Talk } from '#platform/computers/talk.ts'
import type { Conversations } from '#platform/conversations/conversations.ts'
import type { Environments } from '#platform/environments/environments.ts'
import type { Store } from '#platform/store/store.ts'

export interface Placement {
  id: string
  person: string
  thread: string
  /**
   * 'open': it is asked for. 'moving': on its way to a computer of the cloud, or out of it. 'packed': it lies ready for the
   * person's own computer. 'failed': it is where it was.
   */
  state: 'open' | 'moving' | 'packed' | 'moved' | 'home' | 'failed'
  /** Null for the person's own computer. */
  environment: string | null
  title: string
  /** What lies in the repository where both sides meet. */
  parcel?: unknown
  computer?: string
  /** What had waited for the person, and is asked again. */
  asks?: number
  worktree?: string
  /** Why it didn't move, in words. */
  problem?: string
  /** Since when it lies ready. */
  packedAt?: number
}

export interface PlacementsNeeds {
  store: Store
  people: People
  clock: Clock
  conversations: Conversations
  environments: Environments
  computers: Computers
  talk: Talk
  repositories: Repositories
  gitHttp: GitHttp
  log(line: string): void
}

export type Placements = ReturnType<typeof createPlacements>

const longMs = 30 * 60_000
const againMs = 5_000
/** So long a person's own computer may take to fetch what lies ready. Then the conversation goes on where it was. */
const readyMs = 30 * 60_000
const mostTries = 5

/** What goes wrong for good, in words for the person. */
class Failure extends Error {}

export function createPlacements(needs: PlacementsNeeds) {
  const { store, people, clock, conversations, environments, computers, talk, repositories, gitHttp, log } = needs
  const underWay = new Map<string, Promise<void>>()
  let isClosed = false

  const read = (row: { json: string } | undefined) => (row ? (JSON.parse(row.json) as Placement) : null)
  const load = (id: string) => read(store.get('select json from placements where id = ?', id))
  const save = (one: Placement) =>
    void store.run(
      'insert or replace into placements (id, person, thread, state, json) values (?, ?, ?, ?, ?)',
      ...[one.id, one.person, one.thread, one.state, JSON.stringify(one)],
    )
  function change(one: Placement, fields: Partial<Placement>): Placement {
    const next = { ...one, ...fields }
    save(next)
    return next
  }
  const meetingOf = ({ id, person }: Placement) => `${person}/.move-${id}`

  /** Its computer, as soon as that runs. */
  async function machineFor(computer: string) {
    for (let tries = 0; !isClosed; tries++) {
      const state = await computers.start(computer)
      const machine = computers.machine(computer)
      if (state === 'running' && machine) return machine
      if (state !== 'limit' || tries > longMs / againMs) throw new Failure('The cloud computer could not start.')
      await pause(clock, againMs)
    }
    throw new Error('The platform ends.')
  }

  /** Asks the Engine there, again when its computer was lost meanwhile. */
  async function askThere(one: Placement, path: string, body: object, writes = false): Promise<Told> {
    for (let tries = 0; tries < mostTries && !isClosed; tries++) {
      const machine = await machineFor(one.computer!)
      const repository = meetingOf(one)
      const pass = gitHttp.lend({ id: one.person }, [repository], longMs, writes)
      const about = {
        thread: one.thread,
        project: machine.project,
        address: gitHttp.addressOf(repository),
        key: pass.key,
      }
      const told = await ask(machine, 'POST', path, { ...about, ...body }, undefined, longMs).finally(pass.end)
      if (told && told.status < 500) return told
      log(`${one.thread}: its computer answers ${told?.status ?? 'nothing'} to ${path}.`)
      await pause(clock, againMs)
    }
    throw new Failure('The cloud computer doesn’t answer.')
  }

  function check(told: Told) {
    if (told.status >= 300) throw new Failure(told.body?.error?.message ?? 'The cloud computer refused it.')
    return told.body
  }

  async function bringThere(one: Placement) {
    const owner = people.find(one.person)
    if (!owner) return
    const computer = one.computer ?? computers.add(owner, { environment: one.environment })
    if (!one.computer) change(one, { computer })
    const { again } = check(await askThere({ ...one, computer }, '/v1/placements/unpack', { parcel: one.parcel }))
    store.write(() => {
      const now = load(one.id)
      if (now?.state !== 'moving') return
      conversations.begin(owner, { title: one.title, computer, id: one.thread })
      store.run('update conversations set thread = id, preview = title where id = ?', one.thread)
      if (again) talk.say(one.thread, owner, again, `${owner.id}:${one.id}`)
      change(now, { state: 'moved' })
      store.afterwards(() => talk.join(one.thread))
    })
    repositories.remove(meetingOf(one))
  }

  async function bringHome(one: Placement) {
    const { computer } = conversations.load(one.thread) ?? {}
    const { thread } = talk.lineOf(one.thread) ?? {}
    if (!computer || !thread) throw new Failure('Nothing was said in this session yet.')
    const owner = { id: one.person }
    if (!repositories.find(meetingOf(one), owner)) await repositories.add(meetingOf(one), owner)
    const packing = { ...one, computer, thread }
    const { parcel, asks } = check(await askThere(packing, '/v1/placements/pack', {}, true))
    const now = load(one.id)
    // Given up meanwhile. Whoever said so may have been heard there before it was held.
    if (now?.state !== 'moving') return letGo(one.thread)
    change(now, { state: 'packed', parcel, asks, computer, packedAt: clock.now() })
    void untilFetched(one.id)
  }

  /** Nobody waits for ever for a computer that was switched off. */
  async function untilFetched(id: string) {
    const { packedAt = 0 } = load(id) ?? {}
    await pause(clock, Math.max(0, packedAt + readyMs - clock.now()))
    if (!isClosed) giveUp(id, 'Your computer didn’t fetch it.')
  }

  /** From here on people can go on with it in the cloud. One that is away just then hears it when it starts. */
  async function letGo(thread: string) {
    for (let tries = 0; tries < mostTries && !isClosed; tries++) {
      const way = talk.wayTo(thread)
      if (!way || (await ask(way.machine, 'POST', '/v1/placements/stay', { thread: way.thread }))) return
      await pause(clock, againMs)
    }
  }

  /** Why a conversation can't leave the cloud now, in words for the person. */
  function hindranceTo(thread: string): string | null {
    if ((conversations.load(thread)?.revision ?? 0) > 0) return 'Sessions with other people stay on cloud computers.'
    if (talk.hasUnheard(thread)) return 'Messages still wait in this session. Let them go out first, or take them back.'
    return null
  }

  /** Whatever was begun is undone, unless it is done. Null when its person is no longer there. */
  function giveUp(id: string, problem: string): Placement | null {
    const one = load(id)
    if (!one || !['open', 'moving', 'packed'].includes(one.state)) return one
    const ended = change(one, { state: 'failed', problem })
    repositories.remove(meetingOf(one))
    if (one.environment !== null) {
      if (one.computer) void computers.remove(one.computer)
    } else void letGo(one.thread)
    return ended
  }

  function carry(id: string) {
    if (underWay.has(id)) return
    const one = load(id)!
    const work = (one.environment === null ? bringHome : bringThere)(one)
      .catch((error) => {
        if (isClosed) return
        log(`${one.thread} did not move: ${error instanceof Failure ? error.message : error.stack}`)
        giveUp(id, error instanceof Failure ? error.message : 'Something went wrong in the cloud.')
      })
      .finally(() => underWay.delete(id))
    underWay.set(id, work)
  }

  return {
    load,
    meetingOf,
    giveUp,
    hindranceTo,
    /** The last move of a conversation. */
    of: (thread: string, { id }: Person) =>
      read(
        store.get('select json from placements where thread = ? and person = ? order by n desc limit 1', thread, id),
      ),
    add(one: Placement): Placement {
      save(one)
      if (one.state === 'moving') store.afterwards(() => carry(one.id))
      return one
    },
    /** All that goes along lies ready. */
    sent(id: string, parcel: unknown, asks: number): Placement {
      const one = load(id)!
      if (one.state !== 'open') return one
      store.afterwards(() => carry(id))
      return change(one, { state: 'moving', parcel, asks })
    },
    /** The person's own computer has it. The one in the cloud stays, with what else lies there. */
    done(id: string, worktree: string): Placement {
      const one = load(id)!
      if (one.state !== 'packed') return one
      // Since it was packed somebody may have joined, or said something.
      const hindrance = hindranceTo(one.thread)
      if (hindrance) return giveUp(id, hindrance)!
      conversations.remove(one.thread)
      store.afterwards(() => {
        talk.end(one.thread)
        void computers.stop(one.computer!)
        repositories.remove(meetingOf(one))
      })
      return change(one, { state: 'home', worktree })
    },
    environmentOf: ({ environment, person }: Placement) =>
      environment === null ? null : environments.load(environment, { id: person }),
    /** Goes on with what was under way when the platform ended. */
    resume() {
      for (const { id, state } of store.all<Placement>(
        "select id, state from placements where state in ('moving', 'packed')",
      )) {
        if (state === 'moving') carry(id)
        else void untilFetched(id)
      }
    },
    async close() {
      isClosed = true
      await Promise.race([Promise.all(underWay.values()), pause(clock, 1000)])
    },
  }
}
