/** The plan that a conversation has made, and those before it. */
import { orNull, record, words, wordsOrNull } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const Plan = record(() => ({
  title: wordsOrNull,
  objective: wordsOrNull,
  recommendedApproach: wordsOrNull,
  /** `status` is 'pending', 'in_progress' or 'completed'. */
  steps: orNull(z.array(record(() => ({ step: words, status: words })))),
}))
export type Plan = z.infer<typeof Plan>

const Revision = record(() => ({ itemId: wordsOrNull, superseded: orNull(z.boolean()), plan: orNull(Plan) }))

export const planLines = {
  /** 404 when there is none. The newest revision comes first. Pages read it with rules of their own. */
  'GET /v1/threads/{id}/plan': {
    answer: late(() =>
      z.looseObject({ current: orNull(Plan), itemId: wordsOrNull, revisions: orNull(z.array(Revision)) }),
    ),
  },
} satisfies Lines
