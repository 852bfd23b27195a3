import { threadReadLines } from '#core/engine/threads.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, type Route } from '#engine/http/route.ts'
import { lastDigest, tokensInUse } from '#engine/threads/compaction.ts'
import { readSnapshot } from '#engine/threads/snapshot.ts'
import { loadThread } from '#engine/threads/threads.ts'
import { turnsOf } from '#engine/threads/turns.ts'
import { noThread, type ThreadNeeds } from './needs.ts'

/** What pages read of one conversation, beside its events. */
export function readRoutes({ store, provider }: ThreadNeeds): Route[] {
  const turns = (id: string) => store.read((sql) => (loadThread(sql, id) ? turnsOf(sql, id, []) : null))
  return [
    ...answers(threadReadLines, {
      'GET /v1/threads/{id}'({ params: { id } }) {
        const snapshot = store.read((sql) => readSnapshot(sql, id))
        return snapshot ? ok(snapshot) : noThread()
      },
      'GET /v1/threads/{id}/usage'({ params: { id } }) {
        const all = turns(id)
        if (!all) return noThread()
        const sum = (name: 'input_tokens' | 'output_tokens') =>
          all.reduce((total, { usage }) => total + (usage?.[name] ?? 0), 0)
        const totals = {
          input_tokens: sum('input_tokens'),
          output_tokens: sum('output_tokens'),
          cached_tokens: 0,
          reasoning_tokens: 0,
          cost_usd: 0,
          priced_turns: 0,
          unpriced_turns: all.filter((turn) => turn.usage).length,
          pricing_provenances: [],
        }
        return ok({ totals, ...totals })
      },
      'GET /v1/threads/{id}/context'({ params: { id } }) {
        const all = turns(id)
        if (!all) return noThread()
        const digest = store.read((sql) => lastDigest(sql, id))
        const used = tokensInUse(all, digest)
        const window = provider.models[0]?.contextTokens
        return ok({
          input_tokens: used,
          ...(window ? { window_tokens: window, usage_percent: Math.min(100, (used / window) * 100) } : {}),
          live: false,
        })
      },
    }),
  ]
}
