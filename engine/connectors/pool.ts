/**
 * The tool servers that run now. One starts when somebody needs it, serves all conversations of this Engine, and rests an
 * hour after its last call. Whatever goes wrong with one costs its own tools only.
 */
import { once } from 'node:events'
import { type Clock, onTheBeat } from '#core/clock.ts'
import { type Connection, type ConnectionNeeds, ServerTrouble } from './connection.ts'
import { type KnownTools, readTools } from './knownTools.ts'
import type { Server } from './roster.ts'

export interface PoolNeeds {
  clock: Clock
  known: KnownTools
  /** Rejects with a `ServerTrouble`, or whatever else went wrong. */
  connect(server: Server, hears: Hears): Promise<Connection>
  /** Another text whenever the person has signed in to it, or out. */
  signInOf(server: Server): string
  /** Those that there are now. */
  servers(): Promise<readonly Server[]>
}

export type Hears = Pick<ConnectionNeeds, 'toolsChanged' | 'ended' | 'signal'>

export interface ServerState {
  connected: boolean
  wantsSignIn: boolean
  /** Why it could not begin the last time. */
  error: string | null
  /** It is left alone for a while. */
  rests: boolean
}

interface Slot {
  server: Server
  connection: Connection | null
  connecting: Promise<Connection> | null
  trouble: { error: ServerTrouble; signIn: string; until: number } | null
  failures: number
  calls: number
  /** Ends what begins just now. */
  over: AbortController
  cancelRest(): void
}

export const restMs = 3_600_000
const lookMs = 30_000
const firstRetryMs = 15_000
const longestRetryMs = 600_000

export type Pool = ReturnType<typeof createPool>

export function createPool({ clock, known, connect, signInOf, servers }: PoolNeeds) {
  const slots = new Map<string, Slot>()
  let isLooking = false

  function slotOf(server: Server): Slot {
    const slot = slots.get(server.name)
    if (slot?.server.like === server.like) {
      slot.server = server
      return slot
    }
    if (slot) stop(slot)
    const made: Slot = {
      ...{ server, connection: null, connecting: null, trouble: null, failures: 0, calls: 0 },
      over: new AbortController(),
      cancelRest() {},
    }
    slots.set(server.name, made)
    return made
  }

  const isCurrent = (slot: Slot) => slots.get(slot.server.name) === slot

  function stop(slot: Slot) {
    slot.cancelRest()
    if (isCurrent(slot)) slots.delete(slot.server.name)
    slot.over.abort()
    slot.connection?.stop()
    slot.connection = null
  }

  async function learn(slot: Slot, connection: Connection) {
    const tools = connection.offers('tools') ? readTools(await connection.tools()) : []
    if (!isCurrent(slot)) return
    known.keep(slot.server, {
      ...{ at: clock.now(), tools },
      resources: connection.offers('resources'),
      prompts: connection.offers('prompts'),
    })
  }

  async function begin(slot: Slot): Promise<Connection> {
    const signIn = signInOf(slot.server)
    let made: Connection | null = null
    try {
      made = await connect(slot.server, {
        signal: slot.over.signal,
        // Its old list holds until the new one is there.
        toolsChanged: () => void (made && learn(slot, made).catch(() => {})),
        ended() {
          if (slot.connection === made) slot.connection = null
        },
      })
      await learn(slot, made)
      if (!isCurrent(slot)) throw new ServerTrouble('Its settings have changed meanwhile.')
      if (made.isOver) throw new ServerTrouble('It has ended by itself.')
      slot.connection = made
      slot.trouble = null
      slot.failures = 0
      rest(slot)
      look()
      return made
    } catch (thrown) {
      made?.stop()
      const error =
        thrown instanceof ServerTrouble
          ? thrown
          : new ServerTrouble(thrown instanceof Error ? thrown.message : String(thrown))
      const wait = Math.min(longestRetryMs, firstRetryMs * 2 ** slot.failures++)
      slot.trouble = { error, signIn, until: clock.elapsed() + wait }
      throw error
    }
  }

  function rest(slot: Slot) {
    slot.cancelRest()
    if (slot.calls) return
    slot.cancelRest = clock.after(restMs, () => {
      slot.connection?.stop()
      slot.connection = null
    })
  }

  /** Only this Engine ends what it has started, and others may have switched it off. */
  function look() {
    if (isLooking) return
    isLooking = true
    clock.after(onTheBeat(clock, lookMs), async () => {
      await servers().then(keepOnly, () => {})
      isLooking = false
      if ([...slots.values()].some(({ connection }) => connection)) look()
    })
  }

  function keepOnly(there: readonly Server[]) {
    const byName = new Map(there.map((server) => [server.name, server]))
    for (const slot of [...slots.values()]) {
      const server = byName.get(slot.server.name)
      if (!server?.enabled || server.like !== slot.server.like) stop(slot)
    }
  }

  function connectionTo(server: Server): Promise<Connection> {
    const slot = slotOf(server)
    if (slot.connection && !slot.connection.isOver) return Promise.resolve(slot.connection)
    slot.connecting ??= begin(slot).finally(() => {
      slot.connecting = null
    })
    return slot.connecting
  }

  /** It has failed, and nothing has happened since that could have mended it. */
  function isLeftAlone(server: Server) {
    const { trouble } = slotOf(server)
    if (!trouble) return false
    const isSignedIn = trouble.signIn !== signInOf(server)
    return !isSignedIn && (trouble.error.wantsSignIn || clock.elapsed() < trouble.until)
  }

  return {
    connectionTo,
    isLeftAlone,
    keepOnly,
    /** Works with a server that stays as long as this takes. Whoever stops doesn't wait for its start. */
    async use<T>(server: Server, signal: AbortSignal, work: (connection: Connection) => Promise<T>): Promise<T> {
      signal.throwIfAborted()
      const slot = slotOf(server)
      slot.calls++
      slot.cancelRest()
      try {
        const connection = await orStopped(signal, connectionTo(server))
        return await work(connection).catch(async (error) => {
          signal.throwIfAborted()
          // After an hour, or when it was started anew itself.
          const kind = error instanceof ServerTrouble ? error.kind : null
          if (kind !== 'forgotten' && kind !== 'lost') throw error
          connection.stop()
          if (slot.connection === connection) slot.connection = null
          if (kind === 'lost') throw error
          return work(await orStopped(signal, connectionTo(server)))
        })
      } catch (error) {
        if (error instanceof ServerTrouble && error.wantsSignIn) {
          slot.trouble = { error, signIn: signInOf(server), until: clock.elapsed() }
          slot.connection?.stop()
          slot.connection = null
        }
        throw error
      } finally {
        slot.calls--
        if (isCurrent(slot)) rest(slot)
      }
    },
    stateOf(server: Server): ServerState {
      const slot = slots.get(server.name)
      const own = slot?.server.like === server.like ? slot : undefined
      const trouble = own?.trouble && own.trouble.signIn === signInOf(server) ? own.trouble : null
      return {
        connected: own?.connection ? !own.connection.isOver : false,
        wantsSignIn: trouble?.error.wantsSignIn ?? false,
        error: trouble && !trouble.error.wantsSignIn ? trouble.error.message : null,
        rests: trouble !== null && !trouble.error.wantsSignIn && clock.elapsed() < trouble.until,
      }
    },
    isBusy: (name: string) => (slots.get(name)?.calls ?? 0) > 0,
    /** It begins anew with the next need. */
    restart(name: string) {
      const slot = slots.get(name)
      if (slot) stop(slot)
    },
    /** Those that have waited for the person to sign in. */
    waiting: () => [...slots.values()].filter(({ trouble }) => trouble?.error.wantsSignIn).map(({ server }) => server),
  }
}

/** The work goes on for whoever needs it next. */
async function orStopped<T>(signal: AbortSignal, work: Promise<T>): Promise<T> {
  const done = new AbortController()
  const stopped = once(signal, 'abort', { signal: done.signal }).then(() => Promise.reject(signal.reason))
  try {
    return await Promise.race([work, stopped])
  } finally {
    done.abort()
    signal.throwIfAborted()
  }
}
