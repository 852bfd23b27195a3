/** What the person answers when the agent asks, and taking back what was allowed for longer. */
import { text } from '#core/records/fields.ts'
import { anything, countOrNone, record, someWords, words, wordsOrNull } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'
import { Author, ClientKind } from './turns.ts'

export const Decision = late(() => z.enum(['allow', 'deny']))

export const SearchProviderId = late(() => z.string().regex(/^[a-z0-9][a-z0-9_.-]{0,63}$/))

export const ApprovalBody = late(() =>
  z.strictObject({
    decision: Decision,
    remember: z.boolean().optional(),
    remember_scope: z.literal('workspace').optional(),
    /** Who may carry out a search. Nothing is remembered with it. */
    search_provider: SearchProviderId.optional(),
    client: ClientKind.optional(),
    author: Author.optional(),
  }),
)

export const QuestionAnswers = late(() =>
  z
    .array(
      z.strictObject({
        /** That of the question. */
        id: text(1, 256),
        kind: z.enum(['choice', 'custom', 'skipped']),
        label: text(0, 4096),
        value: text(0, 16_384),
      }),
    )
    .min(1)
    .max(1000),
)
export type QuestionAnswer = z.infer<typeof QuestionAnswers>[number]

export const AnswerBody = late(() => z.strictObject({ answers: QuestionAnswers }))

/** One that the agent has asked for, answered or not. */
export const ListedApproval = record(() => ({
  approval_id: someWords,
  tool_name: words.default(''),
  /** 'pending', 'allowed_once', 'denied', 'timeout', 'cancelled', 'unavailable' or 'retry_with_policy'. */
  outcome: words.default(''),
  target: wordsOrNull,
  summary: wordsOrNull,
  thread_id: wordsOrNull,
  approval_kind: wordsOrNull,
  /** 'user', 'session_rule', 'posture' or 'host'. */
  decided_by: wordsOrNull,
  asked_at: wordsOrNull,
  decided_at: wordsOrNull,
}))
export type ListedApproval = z.infer<typeof ListedApproval>

export const approvalListLines = {
  /** Of all conversations, the newest first. */
  'GET /v1/approvals': { query: { limit: countOrNone }, answer: z.array(ListedApproval) },
} satisfies Lines

export const askLines = {
  'POST /v1/approvals/{id}': { body: ApprovalBody, answer: anything },
  'POST /v1/user-input/{thread}/{input}': { body: AnswerBody, answer: anything },
  'DELETE /v1/threads/{id}/approval-grants/{grant}': {
    answer: record(() => ({ ok: z.literal(true), revoked: z.literal(true), grant_id: words })),
  },
} satisfies Lines
