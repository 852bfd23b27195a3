import { type Clock, onTheBeat } from '#core/clock.ts'
import { type EventOut, problem, type Route } from '#engine/http/route.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import { eventsAfter, lastSeq } from '#engine/threads/events.ts'
import { loadThread } from '#engine/threads/threads.ts'
import { isElsewhere } from '#engine/threads/whereabouts.ts'
import { noThread, now, type ThreadNeeds } from './needs.ts'

/** Readers give up after 90 seconds without a sign. */
const signEvery = 20_000
/** All streams of all Engines give theirs at the same moment, so that the reader wakes once for hundreds. */
const untilSign = (clock: Clock) => onTheBeat(clock, signEvery, signEvery)

export function streamRoutes({ store, clock, closing }: ThreadNeeds): Route[] {
  return [
    {
      method: 'GET',
      path: '/v1/threads/{id}/events',
      handle({ params: { id = '' }, query, headers }) {
        const since = query.get('since_seq') ?? headers['last-event-id'] ?? '0'
        if (typeof since !== 'string' || !/^\d{1,15}$/.test(since)) {
          return problem(400, 'invalid_cursor', '"since_seq" has to be the number of an event.')
        }
        if (!store.read((sql) => loadThread(sql, id))) return noThread()
        return {
          status: 200,
          stream: (out, signal) => tellEvents({ store, clock, out, id, since: Number(since), signal, closing }),
        }
      },
    },
  ]
}

interface Telling {
  store: Store
  clock: Clock
  out: EventOut
  id: string
  since: number
  /** The reader has gone. */
  signal: AbortSignal
  closing: AbortSignal
}

/**
 * Tells a reader everything after `since`, then whatever comes, each event once and in order. An event names its
 * predecessor: a reader who missed some, because they are no longer kept, sees that and loads the conversation anew.
 */
async function tellEvents({ store, clock, out, id, since, signal, closing }: Telling) {
  let told = since
  let woken = false
  let wake = () => {}
  const stir = () => {
    woken = true
    wake()
  }
  const off = store.changes.follow(id, stir)
  signal.addEventListener('abort', stir, { once: true })
  closing.addEventListener('abort', stir, { once: true })
  let cancelSign = clock.after(untilSign(clock), function sign() {
    out.comment()
    cancelSign = clock.after(untilSign(clock), sign)
  })
  const end = (retryable: boolean) =>
    out.event('stream.end', JSON.stringify({ event: 'stream.end', reason: null, last_seq: told, retryable }))

  const isHere = (sql: Sql) => loadThread(sql, id) !== null && !isElsewhere(sql, id)

  try {
    const last = store.read((sql) => lastSeq(sql, id))
    if (told > last) {
      // The reader knows events that the store lost, with the computer's power perhaps. This one fits nothing it has.
      const event = 'stream.behind'
      const stray = { event, seq: told + 1, previous_seq: last, thread_id: id, timestamp: now(clock), payload: {} }
      await out.event(event, JSON.stringify(stray))
      told = last
    }
    while (!signal.aborted) {
      woken = false
      const { events, exists } = store.read((sql) => {
        const events = eventsAfter(sql, id, told)
        return { events, exists: events.length > 0 || isHere(sql) }
      })
      if (!exists) return await end(false)
      for (const { seq, json } of events) {
        await out.event(nameOf(json), json)
        told = seq
        if (signal.aborted) return
      }
      if (events.length) continue
      if (closing.aborted) return await end(true)
      if (!woken) {
        await new Promise<void>((done) => {
          wake = done
        })
      }
    }
  } finally {
    off()
    cancelSign()
    signal.removeEventListener('abort', stir)
    closing.removeEventListener('abort', stir)
  }
}

/** Events are stored with their name in front. */
const nameOf = (json: string) => json.slice('{"event":"'.length, json.indexOf('"', '{"event":"'.length))
