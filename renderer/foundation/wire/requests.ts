/** What pages send to the Engine's thread routes. These records are closed: a field too many is our own mistake. */
import { OperationKey } from '#core/records/fields.ts'
import { MessageImages } from '#core/records/images.ts'
import { z } from '#core/schema.ts'
import { record, words, wordsOrNone } from './fields.ts'

/** From where a person acts. */
export const ClientKind = z.enum(['desktop', 'tui', 'web', 'phone', 'acp'])
export type ClientKind = z.infer<typeof ClientKind>

export const Identifier = z.string().min(1).max(256)
/** As long as a message can be and still fit, with its pictures, into one event of the stream that brings it back. */
export const Prompt = z.string().max(1_000_000)
const SomePrompt = Prompt.min(1)
/** The levels are the Engine's; an agent from outside may have others. */
export const ReasoningEffort = z.string().min(1).max(64)

export const TurnBody = z
  .strictObject({
    prompt: Prompt,
    operation_key: OperationKey,
    reasoning_effort: ReasoningEffort.optional(),
    images: MessageImages.optional(),
    client: ClientKind,
  })
  .refine((body) => body.prompt || body.images?.length)
export type TurnBody = z.infer<typeof TurnBody>

export const SteerBody = z.strictObject({ prompt: SomePrompt, client: ClientKind })
export type SteerBody = z.infer<typeof SteerBody>

export const Decision = z.enum(['allow', 'deny'])
export type Decision = z.infer<typeof Decision>

export const ApprovalBody = z.strictObject({
  decision: Decision,
  remember: z.boolean(),
  remember_scope: z.literal('workspace').optional(),
  client: ClientKind.optional(),
})
export type ApprovalBody = z.infer<typeof ApprovalBody>

export const SearchProviderId = z.string().regex(/^[a-z0-9][a-z0-9_.-]{0,63}$/)

/** The answer to a search that another company would carry out. */
export const SearchConsentBody = z.strictObject({
  decision: Decision,
  search_provider: SearchProviderId.optional(),
  client: ClientKind.optional(),
})
export type SearchConsentBody = z.infer<typeof SearchConsentBody>

export const QuestionAnswer = z.strictObject({
  /** That of the question. */
  id: Identifier,
  kind: z.enum(['choice', 'custom', 'skipped']),
  label: z.string().max(4096),
  value: z.string().max(16_384),
})
export type QuestionAnswer = z.infer<typeof QuestionAnswer>

export const QuestionAnswers = z.array(QuestionAnswer).min(1).max(1000)
export const AnswerBody = z.strictObject({ answers: QuestionAnswers })

export const AutoReviewApproveBody = z.strictObject({
  /** The receipt id or the call digest of the stopped call. */
  target: z.string().min(1),
  client: ClientKind.optional(),
})

export const MemberStartBody = z.strictObject({
  operation_key: OperationKey,
  member_id: Identifier,
  display_name: Identifier,
  prompt: SomePrompt,
  fleet: z.unknown(),
})
export type MemberStartBody = z.infer<typeof MemberStartBody>

/** What starting a member answers when it runs at once. */
export const MemberStarted = record(() => ({ agent_id: words, run_id: wordsOrNone }))
