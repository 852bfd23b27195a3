/*
 * Answers what was spent since a given moment, by provider, and refuses any other grouping.
 */
import { usageLines } from '#core/engine/usage.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, problem, type Route } from '#engine/http/route.ts'
import { spendingSince } from '#engine/threads/spending.ts'
import type { ThreadNeeds } from './needs.ts'

/** What was spent in all conversations. */
export const usageRoutes = ({ store }: ThreadNeeds): Route[] =>
  answers(usageLines, {
    'GET /v1/usage'({ query }) {
      const since = new Date(query.get('since') ?? '')
      // An invalid date has to be turned away first, because `toISOString` would throw on it.
      if (query.get('group_by') !== 'provider' || Number.isNaN(since.getTime())) {
        return problem(400, 'invalid_query', 'Usage is told by provider, since a moment.')
      }
      // Other offsets become UTC: 02:00 at +02:00 is passed on as 00:00Z.
      return ok({ buckets: store.read((sql) => spendingSince(sql, since.toISOString())) })
    },
  })
