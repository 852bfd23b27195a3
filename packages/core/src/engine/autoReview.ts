/** Calls that the automatic reviewer stopped. */
import { orNull, record, someWords, words, wordsOrNone } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'
import { ClientKind } from './turns.ts'

/** A call that the automatic reviewer stopped. */
export const AutoReviewBlock = record(() => ({
  receipt_id: words,
  call_digest: words,
  tool_id: words,
  tool_name: words,
  gate: words,
  verdict: words,
  action_summary: words.default(''),
  reason: words.default(''),
  rule: wordsOrNone,
  risk: orNull(words),
  reviewer_model: orNull(words),
  approved: z.boolean().default(false),
  approvable: z.boolean().default(false),
}))
export type AutoReviewBlock = z.infer<typeof AutoReviewBlock>

/** What letting a stopped call through grants. */
export const AutoReviewGrant = record(() => ({
  receipt_id: words,
  call_digest: words,
  tool_name: words,
  action_summary: words.default(''),
}))
export type AutoReviewGrant = z.infer<typeof AutoReviewGrant>

export const AutoReviewApproveBody = late(() =>
  z.strictObject({
    /** The receipt id or the call digest of the stopped call. */
    target: someWords,
    client: ClientKind.optional(),
  }),
)

export const blockLines = {
  'GET /v1/threads/{id}/vive-dizevi/blocks': {
    answer: record(() => ({ thread_id: words, blocks: z.array(AutoReviewBlock).default([]) })),
  },
} satisfies Lines

/** For Engines that have a reviewer. Ours has none. */
export const reviewerLines = {
  'POST /v1/threads/{id}/vive-dizevi/approve': {
    body: AutoReviewApproveBody,
    answer: record(() => ({ ok: z.boolean(), thread_id: words, grant: AutoReviewGrant })),
  },
} satisfies Lines
