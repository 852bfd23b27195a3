import { threadListLines } from '#core/engine/threads.ts'
import { answers, type Query } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route } from '#engine/http/route.ts'
import { type Listed, withHelpers } from '#engine/threads/helpers.ts'
import { isId } from '#engine/threads/ids.ts'
import { type Listing, listThreads, loadThread } from '#engine/threads/threads.ts'
import { now, type ThreadNeeds } from './needs.ts'

const most = 500

/** What a page asks a list for; null when it can't be read. */
export function readListing(query: Query): Listing | null {
  const limit = Number(query.get('limit') ?? 50)
  const ids = query.get('thread_ids')?.split(',').filter(Boolean)
  if (!Number.isInteger(limit) || limit < 1 || (ids && (ids.length > most || !ids.every(isId)))) return null
  return {
    limit: Math.min(limit, most),
    archived: query.get('include_archived') === 'true',
    ...(ids ? { ids } : {}),
    ...(query.get('search') ? { search: query.get('search') ?? '' } : {}),
  }
}

export function listRoutes({ store, clock }: ThreadNeeds): Route[] {
  const list = ({ query }: { query: Query }): Answer<Listed[]> => {
    const listing = readListing(query)
    if (!listing) return problem(400, 'invalid_query', 'The list was asked for in a way that the Engine does not know.')
    return ok(store.read((sql) => withHelpers(sql, listThreads(sql, listing, now(clock)))))
  }
  return answers(threadListLines, {
    'GET /v1/threads': list,
    'GET /v1/threads/summary': list,
    // Only this Engine's own: whoever asks wants to know whether it may be stopped.
    'GET /v1/threads/running': () =>
      ok(
        store.read((sql) =>
          sql
            .all<{ id: string; turn_id: string }>(
              'select id, turn as turn_id from threads where runner = ?',
              store.alive.id,
            )
            // Who waits for the person keeps no computer awake.
            .map((one) => ({ ...one, pending_attention_count: loadThread(sql, one.id)?.pending_attention_count ?? 0 })),
        ),
      ),
  })
}
