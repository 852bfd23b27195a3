/*
 * Lists the latest approvals of all conversations. The limit is checked first; then a single read
 * fetches the asks and replaces each thread by its leader, so a helper's approval shows under the
 * conversation it works for, and `listed` shapes the row.
 */
import { approvalListLines, type ListedApproval } from '#core/engine/asks.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, problem, type Route } from '#engine/http/route.ts'
import { latestApprovals } from '#engine/threads/asks.ts'
import { ruleOf } from '#engine/threads/grants.ts'
import { leaderOf } from '#engine/threads/helpers.ts'
import type { ThreadNeeds } from './needs.ts'

const most = 500

/** What the agent has asked to be allowed, and what became of it. */
export const approvalRoutes = ({ store }: Pick<ThreadNeeds, 'store'>): Route[] =>
  answers(approvalListLines, {
    'GET /v1/approvals'({ query }) {
      // Without a limit it is 100. "0", "2.5" and "abc" are refused, while 2000 is lowered to 500.
      const limit = Number(query.get('limit') ?? 100)
      if (!Number.isInteger(limit) || limit < 1) return problem(400, 'invalid_query', 'How many?')
      return ok(
        store.read((sql) =>
          latestApprovals(sql, Math.min(limit, most)).map((ask) =>
            listed({ ...ask, thread: leaderOf(sql, ask.thread) }),
          ),
        ),
      )
    },
  })

function listed({
  thread,
  record,
  grantKey,
  answer,
  asked_at,
  answered_at,
}: ReturnType<typeof latestApprovals>[number]) {
  const { command, path } = ruleOf(record.tool_name, grantKey)
  // One that nobody has answered ended with its turn.
  const isDecided = answer && !answer.cancelled
  // An allowed ask reads "allowed_once" even if a lasting permission came with it, because the
  // scope isn't looked at.
  const outcome = !answer ? 'pending' : answer.cancelled ? 'cancelled' : outcomes[answer.decision]
  return {
    approval_id: record.id,
    tool_name: record.tool_name,
    outcome,
    target: command ?? path ?? null,
    summary: record.summary,
    thread_id: thread,
    decided_by: isDecided ? 'user' : null,
    asked_at: asked_at ?? null,
    decided_at: answered_at ?? null,
  } satisfies Partial<ListedApproval>
}

const outcomes = { allow: 'allowed_once', deny: 'denied' }
