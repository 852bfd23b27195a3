import { threadReadLines } from '#core/engine/threads.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, type Route } from '#engine/http/route.ts'
import { lastDigest, tokensInUse } from '#engine/threads/compaction.ts'
import { helpersOf } from '#engine/threads/helpers.ts'
import { readSnapshot } from '#engine/threads/snapshot.ts'
import { loadThread } from '#engine/threads/threads.ts'
import { totalsOf } from '#engine/threads/spending.ts'
import { turnsOf } from '#engine/threads/turns.ts'
import { noThread, type ThreadNeeds } from './needs.ts'

/** What pages read of one conversation, beside its events. */
export function readRoutes({ store, catalog, settings }: ThreadNeeds): Route[] {
  return [
    ...answers(threadReadLines, {
      'GET /v1/threads/{id}'({ params: { id } }) {
        const snapshot = store.read((sql) => readSnapshot(sql, id))
        if (!snapshot) return noThread()
        const allow_shell = settings.value('allow_shell') === 'true'
        return ok({ ...snapshot, thread: { ...snapshot.thread, session_id: id, allow_shell } })
      },
      'GET /v1/threads/{id}/usage'({ params: { id } }) {
        const all = store.read((sql) =>
          loadThread(sql, id) ? [id, ...helpersOf(sql, id)].flatMap((one) => turnsOf(sql, one, [])) : null,
        )
        if (!all) return noThread()
        const totals = totalsOf(all)
        return ok({ totals, ...totals })
      },
      async 'GET /v1/threads/{id}/context'({ params: { id } }) {
        const found = store.read((sql) => {
          const thread = loadThread(sql, id)
          return thread && { thread, used: tokensInUse(turnsOf(sql, id, []), lastDigest(sql, id)) }
        })
        if (!found) return noThread()
        const { thread, used } = found
        const { model, model_provider: provider, model_provider_id: routeId } = thread
        const route = await catalog.routeTo({ model, provider, routeId })
        const window = 'refusal' in route ? undefined : route.facts.contextTokens
        return ok({
          input_tokens: used,
          ...(window && { window_tokens: window, usage_percent: Math.min(100, (used / window) * 100) }),
          live: false,
        })
      },
    }),
  ]
}
