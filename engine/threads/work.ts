import type { Clock } from '#core/clock.ts'
import { type Said, saidIn } from '#engine/agent/said.ts'
import type { Changes } from '#engine/changes/changes.ts'
import type { Trail } from '#engine/changes/trail.ts'
import type { ItemRecord, ThreadSummary } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import type { Writing } from '#engine/store/writer.ts'
import { type Ask, loadAsk } from './asks.ts'
import { addEvents, type NewEvent } from './events.ts'
import { writeSurely } from './fullDisk.ts'
import { withPosture } from './helpers.ts'
import { asidesIn, openItems, saveItem } from './items.ts'
import { loadThread, runningIn } from './threads.ts'

/** A turn that this Engine runs: its way into the store, and what others have written there for it. */
export interface Work {
  readonly threadId: string
  readonly turnId: string
  readonly signal: AbortSignal
  /** Ends with it too, unless the turn is done by itself. */
  readonly stopped: AbortSignal
  /**
   * Calls that have ended. That their activity is over is told only with whatever begins next: many take but a moment, and
   * nobody would see what was done.
   */
  readonly pastActivities: NewEvent[]
  /** Where it works, and who keeps what is changed there. */
  readonly watched: Watched | null
  /**
   * Writes the change with the events that it answers. Rejects once the turn has ended, was stopped, or belongs to
   * another Engine: then nothing is written.
   */
  commit(change: (sql: Sql, at: string) => NewEvent[]): Promise<void>
  /** Writes whether the turn still runs or not. */
  write: Store['write']
  read: Store['read']
  thread(): ThreadSummary
  /** Completes when somebody has answered, through whichever Engine. */
  answered(ask: string): Promise<NonNullable<Ask['answer']>>
  hasSteers(): boolean
  takeSteers(most?: number): Said[]
  takeAsides(): Said[]
  /** Notes the words taken so far as heard, where the store doesn't know yet. */
  settleHeard(sql: Sql, at: string): NewEvent[]
  end(reason: Error): void
}

export interface Watched {
  /** As a real path. */
  folder: string
  changes: Pick<Changes, 'prepare' | 'makeWay' | 'begin' | 'end' | 'wrote' | 'follow'>
  /** Of a program whose calls needn't ask before they begin. */
  trail?: Trail
}

/** Why the waits of a turn reject. */
export class TurnOver extends Error {
  readonly because: keyof typeof reasons
  constructor(because: keyof typeof reasons) {
    super(reasons[because])
    this.name = 'TurnOver'
    this.because = because
  }
}

const reasons = {
  stopped: 'The person stopped it.',
  taken: 'It was ended by another Engine.',
  shutdown: 'The Engine is shutting down.',
  done: 'The turn has ended.',
}

export interface WorkNeeds {
  store: Store
  clock: Clock
  threadId: string
  turnId: string
  watched?: Watched | null
  /** It asks for all that changes something, whatever else may be done in its conversation. */
  asks?: boolean
  /** Called whenever the turn has to wait for the person. */
  waitsForPerson?(): void
}

export function createWork({ store, clock, threadId, turnId, watched = null, asks, waitsForPerson }: WorkNeeds): Work {
  const over = new AbortController()
  const stopped = new AbortController()
  const waits = new Map<string, (answer: NonNullable<Ask['answer']>) => void>()
  const heard = new Set<string>()
  /** What this turn writes itself is no news to it. Nobody else is told between the change and its answer. */
  let writing = false

  /** Looks at what others wrote: a stop, answers. Cheap enough to do after every commit in this conversation. */
  function look() {
    if (over.signal.aborted) return
    const { running, answers } = store.read((sql) => ({
      running: runningIn(sql, threadId),
      answers: [...waits.keys()].map((id) => loadAsk(sql, id)),
    }))
    if (running?.runner !== store.alive.id || running.turn !== turnId) return end(new TurnOver('taken'))
    if (running.stopping) return end(new TurnOver('stopped'))
    for (const ask of answers) if (ask?.answer) waits.get(ask.record.id)?.(ask.answer)
  }

  function end(reason: Error) {
    off()
    if (over.signal.aborted) return
    if (!(reason instanceof TurnOver && reason.because === 'done')) stopped.abort(reason)
    over.abort(reason)
  }

  const off = store.changes.follow(threadId, () => writing || look())

  async function write<Result>(change: (sql: Writing) => Result): Promise<Result> {
    let tries = 0
    try {
      return await writeSurely({ store, clock }, (sql) => {
        const result = change(sql)
        // The second time it is written together with the turn's end, which is news.
        writing = ++tries === 1
        return result
      })
    } finally {
      writing = false
    }
  }

  async function commit(change: (sql: Sql, at: string) => NewEvent[]) {
    await write((sql) => {
      over.signal.throwIfAborted()
      const running = runningIn(sql, threadId)
      if (running?.runner !== store.alive.id || running.turn !== turnId) throw new TurnOver('taken')
      const at = new Date(clock.now()).toISOString()
      const events = change(sql, at)
      if (events.length) addEvents(sql, threadId, events, at)
    })
  }

  /** None once the turn is stopped: they go back to the person. */
  function unheard() {
    look()
    if (over.signal.aborted) return []
    return store.read((sql) => saidMeanwhile(sql, threadId, turnId)).filter((item) => !heard.has(item.id))
  }

  const settleHeard = (sql: Sql, at: string) =>
    saidMeanwhile(sql, threadId, turnId)
      .filter((item) => heard.has(item.id))
      .flatMap((item) => hear(sql, threadId, item, at))

  look()
  return {
    threadId,
    turnId,
    signal: over.signal,
    stopped: stopped.signal,
    pastActivities: [],
    watched,
    commit,
    settleHeard,
    end,
    write,
    read: store.read,
    thread() {
      const thread = store.read((sql) => {
        const thread = loadThread(sql, threadId)
        return thread && withPosture(sql, thread)
      })
      if (!thread) throw new TurnOver('taken')
      return asks ? { ...thread, permission_posture: 'ask' } : thread
    },
    answered(ask) {
      return new Promise((done, failed) => {
        const stop = () => failed(over.signal.reason)
        if (over.signal.aborted) return stop()
        over.signal.addEventListener('abort', stop, { once: true })
        waits.set(ask, (answer) => {
          waits.delete(ask)
          over.signal.removeEventListener('abort', stop)
          done(answer)
        })
        waitsForPerson?.()
        look()
      })
    },
    hasSteers: () => unheard().length > 0,
    takeSteers(most) {
      const taken = unheard().slice(0, most)
      if (!taken.length) return []
      for (const item of taken) heard.add(item.id)
      // Soon known as heard, so that they don't come back to the person if this Engine dies.
      commit(settleHeard).catch(() => {})
      return taken.map(saidIn)
    },
    takeAsides() {
      const said = store.read((sql) => asidesIn(sql, turnId)).filter((item) => !heard.has(item.id))
      for (const item of said) heard.add(item.id)
      return said.map(saidIn)
    },
  }
}

/** Words of the person that nobody has taken yet. */
export const saidMeanwhile = (sql: Sql, threadId: string, turnId: string) =>
  openItems(sql, threadId, turnId).filter((item) => item.kind === 'user_message')

/**
 * Notes that words said during the turn have reached whoever works on it. Only now has the turn been steered: a page
 * that hears so lets go of the words, and couldn't hand them back if the turn ended without them.
 */
export function hear(sql: Sql, threadId: string, item: ItemRecord, at: string): NewEvent[] {
  const done: ItemRecord = { ...item, status: 'completed', ended_at: at }
  saveItem(sql, threadId, done)
  const about = { turn_id: item.turn_id, item_id: item.id }
  return [
    {
      ...{ event: 'turn.steered', ...about },
      payload: { turn_id: item.turn_id, input: item.detail ?? '', author: item.metadata?.author },
    },
    { event: 'item.completed', ...about, payload: { item: done } },
  ]
}
