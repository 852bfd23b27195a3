/** What happens in missions, told as it happens and again afterwards. */
import { type FleetEvent, fleetEventLines } from '#core/engine/fleet.ts'
import { type Clock, onTheBeat } from '#core/clock.ts'
import { isRecord } from '#core/records/open.ts'
import { answers } from '#engine/http/answers.ts'
import { type EventOut, ok, problem, type Route } from '#engine/http/route.ts'
import type { EngineEvent } from '#engine/records.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import { loadMission, type Mission } from './kept.ts'
import { boardOf, envelopeOf } from './mail.ts'

export interface MissionStreamNeeds {
  store: Store
  clock: Clock
  closing: AbortSignal
}

/** Readers give up after 60 seconds without a sign. */
const signEvery = 20_000
/**
 * Upper bound of what one read returns, applied by `limitIn` whatever a client asks for.
 */
const most = 200

const noMission = () => problem(404, 'fleet_run_not_found', 'This mission no longer exists.')
const cursorGone = () => problem(409, 'fleet_cursor_gone', 'What came after that is no longer known.')

/**
 * Sequence 42 becomes `fev1_42`, and `seqOf` turns it back. It accepts at most 15 digits, which a
 * number still holds exactly. No cursor at all means 0, the beginning.
 */
const cursorOf = (seq: number) => `fev1_${seq}`
/** Null when it is none of ours. */
const seqOf = (cursor: string | null) => (cursor ? (/^fev1_(\d{1,15})$/.exec(cursor)?.[1] ?? null) : '0')

/** What has happened, in one line. */
function lineOf({ event, payload = {} }: EngineEvent) {
  const { agent_name: name, title, label, item, worker_status: status } = payload
  // For a name `Lint`, a spawned event with the title `Lint` reads just `Lint`, as a repeated name
  // is dropped, and a completed one reads `Lint · completed`. An item, such as the one for an
  // error, replaces all of this with its own summary.
  const what = event === 'agent.spawned' ? title : (label ?? status)
  return isRecord(item) ? item.summary : [name, what !== name && what].filter(Boolean).join(' · ')
}

/** It stands among the events of the conversation that the mission belongs to. */
function eventsOf(sql: Sql, mission: Mission, after: number, limit: number): FleetEvent[] {
  // Maps the attempts of all tasks, not just the last ones, so events of earlier workers are still
  // found. A worker's event carries its own id as `run_id`, so without this map it couldn't be
  // linked to the mission.
  const workers = new Map(mission.tasks.flatMap(({ id, attempts }) => attempts.map((one) => [one.id, id] as const)))
  const found: FleetEvent[] = []
  for (let last = after; found.length < limit; ) {
    // The pattern compares the beginning of the stored text, so `event` has to be the first key
    // when an event is written. An event stored in another order would not be found.
    const rows = sql.all<{ seq: number; json: string }>(
      `select seq, json from events where thread = ? and seq > ? and json like '{"event":"agent.%' order by seq limit 500`,
      ...([mission.thread ?? '', last] as const),
    )
    if (!rows.length) break
    // Moves on by rows read, not by events kept. A batch with nothing for this mission would
    // otherwise be read again without end.
    last = rows.at(-1)!.seq
    for (const { seq, json } of rows) {
      const kept = readKept<EngineEvent>(json)
      if (!kept?.payload) continue
      const { event, payload, timestamp } = kept
      const worker = String(payload.agent_id)
      const task = workers.get(worker)
      // Other missions can share the conversation. An event stays if its agent is one of this
      // mission's workers or its `run_id` is the mission itself.
      if (task === undefined && payload.run_id !== mission.id) continue
      const whose = task === undefined ? { worker_id: null, task_id: null } : { worker_id: worker, task_id: task }
      found.push({
        ...{ cursor: cursorOf(seq), event, run_id: mission.id, worker_seq: seq },
        ...whose,
        timestamp,
        payload: { ...payload, summary: lineOf(kept) },
      })
    }
  }
  // A batch is worked through to its end, so there may be more than wanted: with a limit of 51,
  // one batch can yield 120.
  return found.slice(0, limit)
}

/**
 * With no events the minimum is null and 1 is used, which means that nothing has been cut off.
 */
const firstKept = (sql: Sql, { thread }: Mission) =>
  sql.get<{ seq: number | null }>('select min(seq) as seq from events where thread = ?', thread ?? '')?.seq ?? 1

/**
 * Nothing given, `abc` and `0` all become 50, as NaN and 0 fall through to it. `-3` becomes 1,
 * `2.7` becomes 2 and `1000` becomes 200.
 */
const limitIn = (given: string | null) => Math.min(most, Math.max(1, Math.floor(Number(given ?? 50)) || 50))

export function missionStreams({ store, clock, closing }: MissionStreamNeeds): Route[] {
  interface Told {
    name: string
    id?: string
    data: object
  }

  /** Tells what there is, then whatever comes. `next` answers what wasn't told yet; null once the mission is gone. */
  async function tell(thread: string | null, out: EventOut, signal: AbortSignal, next: (sql: Sql) => Told[] | null) {
    // Remembers a change that comes while events are being read or sent. Without it, that change
    // would stay untold until the next one.
    let isWoken = false
    let wake = () => {}
    const stir = () => {
      isWoken = true
      wake()
    }
    // Follows before the first read, so nothing slips in between. A mission without a conversation
    // has nothing to follow, and its stream then waits for its end.
    const off = thread === null ? () => {} : store.changes.follow(thread, stir)
    const ends = [signal, closing]
    for (const end of ends) end.addEventListener('abort', stir, { once: true })
    const untilSign = () => onTheBeat(clock, signEvery, signEvery)
    // The sign sets up its own successor and replaces `cancelSign`, so that the cleanup cancels
    // the one now pending, not the first.
    let cancelSign = clock.after(untilSign(), function sign() {
      out.comment()
      cancelSign = clock.after(untilSign(), sign)
    })
    try {
      // Looks at the flags as well as listening, because a signal that was already aborted fires
      // no event for a new listener.
      while (!ends.some(({ aborted }) => aborted)) {
        // Has to be cleared before the read. Cleared after it, a change that the read missed would
        // be forgotten.
        isWoken = false
        const told = store.read(next)
        if (!told) return
        for (const { name, id, data } of told) await out.event(name, JSON.stringify(data), id)
        // `next` returns a limited number, so more may be waiting after any told event. It rests
        // only after an empty read during which nothing stirred.
        if (told.length || isWoken) continue
        // `wake` is set at once when the promise is made. With no wait between the test above and
        // this line, no change can fall in between.
        await new Promise<void>((done) => {
          wake = done
        })
      }
    } finally {
      off()
      cancelSign()
      for (const end of ends) end.removeEventListener('abort', stir)
    }
  }

  return [
    ...answers(fleetEventLines, {
      'GET /v1/fleet/runs/{id}/events/replay': ({ params: { id }, query }) =>
        store.read((sql) => {
          const mission = loadMission(sql, id)
          if (!mission) return noMission()
          const after = seqOf(query.get('after'))
          const first = firstKept(sql, mission)
          // If the oldest kept event is 100, the cursor 99 is fine, since nothing after it is
          // lost, but 98 is answered with 409. An unreadable cursor gets the same answer.
          if (after === null || (query.get('after') && Number(after) < first - 1)) return cursorGone()
          const limit = limitIn(query.get('limit'))
          // Asks for one more than is sent, to learn whether there is a next page: with a limit of
          // 50, finding 51 sets `has_more`.
          const found = eventsOf(sql, mission, Number(after), limit + 1)
          const events = found.slice(0, limit)
          return ok({
            ...{
              run_id: id,
              events,
              has_more: found.length > limit,
              history_truncated: !query.get('after') && first > 1,
            },
            next_cursor: events.at(-1)?.cursor ?? query.get('after'),
          })
        }),
    }),
    {
      method: 'GET',
      path: '/v1/fleet/runs/{id}/events',
      handle({ params: { id = '' }, query }) {
        const mission = store.read((sql) => loadMission(sql, id))
        if (!mission) return noMission()
        // Lives as long as the stream and moves on with each read. A missing or unreadable cursor
        // begins at 0.
        let after = Number(seqOf(query.get('after')) ?? 0)
        const limit = limitIn(query.get('limit'))
        return {
          status: 200,
          stream: (out, signal) =>
            tell(mission.thread, out, signal, (sql) => {
              const now = loadMission(sql, id)
              // A mission that has vanished gives null, which ends the stream. An empty list just
              // means waiting, and leaves `after` where it was.
              const events = now && eventsOf(sql, now, after, limit)
              after = events?.at(-1)?.worker_seq ?? after
              return events?.map((data) => ({ name: data.event, data })) ?? null
            }),
        }
      },
    },
    {
      method: 'GET',
      path: '/v1/fleet/runs/{id}/board/events',
      handle({ params: { id = '' }, query }) {
        const mission = store.read((sql) => loadMission(sql, id))
        if (!mission) return noMission()
        // The board has its own cursor, the plain number of a mail, without the `fev1_` prefix.
        // Anything that is no number begins at 0.
        let after = Number(query.get('after') ?? 0) || 0
        const limit = limitIn(query.get('limit'))
        return {
          status: 200,
          stream: (out, signal) =>
            tell(mission.thread, out, signal, (sql) => {
              if (!loadMission(sql, id)) return null
              const mail = boardOf(sql, id, after, limit)
              // The last mail's number is the next starting point. It is also sent as the event's
              // id, so a client can pass it back as `after`.
              after = mail.at(-1)?.n ?? after
              return mail.map((one) => ({
                ...{ name: 'fleet.mail', id: `${one.n}` },
                data: { sequence: one.n, envelope: envelopeOf(one) },
              }))
            }),
        }
      },
    },
  ]
}
