import { planLines } from '#core/engine/plan.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, problem, type Route } from '#engine/http/route.ts'
import { plansOf } from '#engine/threads/plan.ts'
import type { ThreadNeeds } from './needs.ts'

export const planRoutes = ({ store }: Pick<ThreadNeeds, 'store'>): Route[] =>
  answers(planLines, {
    'GET /v1/threads/{id}/plan'({ params: { id } }) {
      const plans = store.read((sql) => plansOf(sql, id))
      const [newest] = plans
      if (!newest) return problem(404, 'plan_not_found', 'No plan was made here.')
      const revisions = plans.map(({ item, plan }) => ({ itemId: item, superseded: plan !== newest.plan, plan }))
      return ok({ current: newest.plan, itemId: newest.item, revisions })
    },
  })
