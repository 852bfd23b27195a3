/*
 * Two sets of HTTP routes move conversations between computers. The first passes the person's
 * questions and orders on to `placements`. The second works on the receiving computer: unpack has
 * `haulage` bring the files and then writes the thread into the store, while pack marks the thread
 * in `moves`, sends files and records off, and leaves the mark unless sending fails. Stay takes
 * that mark away again. Both sets turn a `Refusal` thrown deeper down into a 409 with its words.
 */
import { lstat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { placementLines, PlacementTarget } from '#core/engine/placements.ts'
import { read, record, someWords } from '#core/records/open.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route, text } from '#engine/http/route.ts'
import type { ThreadSummary } from '#engine/records.ts'
import type { Settings } from '#engine/settings/settings.ts'
import type { Store } from '#engine/store/store.ts'
import { openAsks } from '#engine/threads/asks.ts'
import { usualFor } from '#engine/threads/newThread.ts'
import { keyOf } from '#engine/threads/operations.ts'
import { loadThread, runningIn } from '#engine/threads/threads.ts'
import { loadMove } from '#engine/threads/whereabouts.ts'
import { packThread, readFreight, unpackThread } from './freight.ts'
import type { Placements } from './placement.ts'
import { type Haulage, Parcel, Refusal } from './work.ts'

/**
 * Only a `Refusal` holds words meant for the person. Anything else is thrown again, so the
 * handler's promise still rejects.
 */
const refusal = (error: unknown): Answer<never> => {
  if (error instanceof Refusal) return problem(409, 'placement_refused', error.message)
  throw error
}

/** For the person, whose conversations move to the cloud and back. */
export function placementRoutes(placements: Placements): Route[] {
  return answers(placementLines, {
    'GET /v1/placements': async ({ query }) => ok({ placement: await placements.of(query.get('thread_id') ?? '') }),
    async 'POST /v1/placements/quote'({ body }) {
      const to = read(PlacementTarget, body.to)
      if (!to) return problem(422, 'invalid_target', 'Where to?')
      const quote = placements.quote(text(body.thread_id) ?? '', to)
      return quote.then((found) => ok(found), refusal)
    },
    async 'POST /v1/placements'({ body, headers }) {
      const to = read(PlacementTarget, body.to)
      if (!to) return problem(422, 'invalid_target', 'Where to?')
      const move = placements.move(text(body.thread_id) ?? '', to, keyOf({ headers, body }))
      return move.then((placement) => ok({ placement }), refusal)
    },
  })
}

export interface CloudNeeds {
  store: Store
  clock: Clock
  settings: Settings
  haulage: Haulage
}

/**
 * Having `address` and `key`, what is read here also serves as the `Meeting` that `haulage` asks
 * for, as does `Leaving`.
 */
const Arriving = record(() => ({
  thread: someWords,
  project: someWords,
  address: someWords,
  key: someWords,
  parcel: Parcel,
}))
const Leaving = record(() => ({ thread: someWords, address: someWords, key: someWords }))

/** For the platform, whose computer this Engine is. */
export function cloudPlacementRoutes({ store, clock, settings, haulage }: CloudNeeds): Route[] {
  const now = () => new Date(clock.now()).toISOString()

  /** Beside what its environment has brought along, or right in it when that is the same. */
  async function placeFor(project: string, name: string) {
    // `.git` may be a folder or, in a worktree, a file, so being there is enough; any error counts
    // as not there. For the name `site`, `/w/app` without `.git` gives `/w/app/site`, and with it
    // `/w/site`; for the name `app` it gives `/w/app` itself.
    const isCheckout = await lstat(join(project, '.git')).catch(() => null)
    if (!isCheckout) return join(project, name)
    return basename(project) === name ? project : join(dirname(project), name)
  }

  return [
    {
      method: 'POST',
      path: '/v1/placements/unpack',
      async handle({ body }) {
        const given = read(Arriving, body)
        if (!given) return problem(422, 'invalid_parcel', 'This can’t be read.')
        const { thread: id, project, parcel } = given
        try {
          // Files come before records: if git refuses, nothing has been written to the store.
          // `folder` already includes the parcel's `within`, so it can be the thread's workspace
          // as it is.
          const { folder, more } = await haulage.takeInto(await placeFor(project, parcel.name), given, parcel, true)
          const freight = readFreight(more)
          if (!freight) return problem(422, 'invalid_parcel', 'This can’t be read.')
          const usual = usualFor(settings) as Partial<ThreadSummary>
          await store.write((sql) =>
            unpackThread(sql, freight, {
              ...{ id, workspace: folder, branch: parcel.branch, at: now(), usual, isRetold: true },
            }),
          )
          return ok({ again: freight.again })
        } catch (error) {
          return refusal(error)
        }
      },
    },
    {
      method: 'POST',
      path: '/v1/placements/pack',
      async handle({ body }) {
        const given = read(Leaving, body)
        // An unreadable body, an unknown thread and a thread without a workspace all end in the
        // same 404.
        const found = given && store.read((sql) => loadThread(sql, given.thread))
        if (!found?.workspace) return problem(404, 'thread_not_found', 'This conversation no longer exists.')
        const { id, workspace } = found
        const asks = store.read((sql) => openAsks(sql, id).length)
        // From here on nobody says anything in it.
        const isHeld = await store.write((sql) => {
          // A running thread may leave only while it has an open ask. The callback is synchronous,
          // so nothing else in this process comes between this look and the insert.
          if (runningIn(sql, id) !== null && openAsks(sql, id).length === 0) return false
          sql.run(
            `insert into moves (thread, id, kind, json) values (?, ?, 'out', '{}')
             on conflict (thread) do update set kind = 'out'`,
            ...[id, id],
          )
          return true
        })
        if (!isHeld) return problem(409, 'thread_running', 'This session is still working.')
        try {
          // Must precede `send`, which refuses a folder that isn't trusted or has no git.
          await haulage.prepare(workspace)
          // Called by `send` once the files are committed, so it loads the thread anew instead of
          // using `found`.
          const pack = () => JSON.stringify(store.read((sql) => packThread(sql, loadThread(sql, id)!)))
          return ok({ parcel: await haulage.send(workspace, given!, pack), asks })
        } catch (error) {
          // Whatever the error, the mark goes before the answer does.
          await stay(id)
          return refusal(error)
        }
      },
    },
    {
      method: 'POST',
      path: '/v1/placements/stay',
      async handle({ body }) {
        const given = read(
          record(() => ({ thread: someWords })),
          body,
        )
        // Without a move, or with an unreadable body, there is nothing to undo and the answer is
        // still ok, so asking twice does no harm.
        if (given && store.read((sql) => loadMove(sql, given.thread))) await stay(given.thread)
        return ok({})
      },
    },
  ]

  async function stay(thread: string) {
    await store.write((sql) => sql.run('delete from moves where thread = ?', thread))
  }
}
