/** What a person says in a conversation, and how they stop the work on it. */
import { OperationKey, text } from '#core/records/fields.ts'
import { MessageImages } from '#core/records/images.ts'
import { anything, PersonRef, record } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import { EngineTurn } from './conversation.ts'
import type { Lines } from './line.ts'

/** From where a person acts. */
export const ClientKind = late(() => z.enum(['desktop', 'tui', 'web', 'phone', 'acp']))
export type ClientKind = z.infer<typeof ClientKind>

/** The levels are the Engine's; an agent from outside may have others. */
export const ReasoningEffort = late(() => text(1, 64))

/** As long as a message can be and still fit, with its pictures, into one event of the stream that brings it back. */
export const longestPrompt = 1_000_000

/** Named by whoever speaks for several people. `alone`: nobody else takes part yet, and the agent needn't hear the name. */
export const Author = late(() => PersonRef.extend({ alone: z.boolean().optional() }))
export type Author = z.infer<typeof Author>

export const TurnBody = late(() =>
  z
    .strictObject({
      prompt: text(0, longestPrompt),
      operation_key: OperationKey,
      reasoning_effort: ReasoningEffort.optional(),
      images: MessageImages.optional(),
      client: ClientKind,
      author: Author.optional(),
    })
    .refine((body) => body.prompt || body.images?.length),
)

export const SteerBody = late(() =>
  z.strictObject({ prompt: text(1, longestPrompt), client: ClientKind, author: Author.optional() }),
)

/** An answer holds its turn as itself or inside. */
export const AnsweredTurn = late(() =>
  z.union([record(() => ({ turn: EngineTurn })).transform(({ turn }) => turn), EngineTurn]),
)

export const turnLines = {
  'POST /v1/threads/{id}/turns': { body: TurnBody, answer: record(() => ({ turn: EngineTurn })) },
  /** The turn that was begun with this key, or that words with it went into. */
  'GET /v1/threads/{id}/turn-operations/{key}': { answer: AnsweredTurn },
} satisfies Lines

export const asideLines = {
  /**
   * What people say to each other: the agent hears it with the next words that are for it. Answers the turn in which it
   * stands.
   */
  'POST /v1/threads/{id}/asides': { body: TurnBody, answer: record(() => ({ turn: EngineTurn })) },
} satisfies Lines

/** For a turn that runs. */
export const controlLines = {
  'POST /v1/threads/{id}/turns/{turn}/steer': { body: SteerBody, answer: AnsweredTurn },
  'POST /v1/threads/{id}/turns/{turn}/interrupt': { answer: anything },
} satisfies Lines
