/** Conversations that go on in the cloud, and come back. */
import { late, z } from '#core/schema.ts'
import { count, countOrNone, orElse, orNull, record, someWords, wordsOrNull } from '#core/records/open.ts'
import type { Lines } from './line.ts'

export const PlacementTarget = late(() =>
  z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('this-mac') }),
    z.object({ kind: z.literal('cloud'), environment_id: someWords }),
  ]),
)
export type PlacementTarget = z.infer<typeof PlacementTarget>

/** Where a conversation is, once it has moved. */
export const Placement = record(() => ({
  id: someWords,
  /** 'moved': it works in the cloud. 'home': it was there, and is back. */
  state: z.enum(['moving', 'moved', 'home']),
  to: record(() => ({ kind: z.enum(['cloud', 'this-mac']), name: wordsOrNull, environment_id: wordsOrNull })),
  /** Others take part: it stays in the cloud. */
  shared: orElse(z.boolean(), false),
  receipt: orNull(
    record(() => ({
      /** What had waited for the person and was asked again. */
      approvalsIssuedAgain: orElse(count, 0),
      /** The folder that it has come back to. */
      worktree: wordsOrNull,
      turns: countOrNone,
    })),
  ),
}))
export type Placement = z.infer<typeof Placement>

const Asked = record(() => ({ thread_id: someWords, to: PlacementTarget }))

export const placementLines = {
  'GET /v1/placements': { query: { thread_id: someWords }, answer: record(() => ({ placement: orNull(Placement) })) },
  /** Whether it could move now, and what that would take. */
  'POST /v1/placements/quote': {
    body: Asked,
    answer: record(() => ({
      seconds: orNull(z.number()),
      moves: orElse(
        record(() => ({ pendingApprovals: orElse(count, 0) })),
        { pendingApprovals: 0 },
      ),
    })),
  },
  'POST /v1/placements': { body: Asked, answer: record(() => ({ placement: Placement })) },
} satisfies Lines
