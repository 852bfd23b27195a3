/** What a page asks of the cloud computer of a shared conversation, by way of the platform, and what it answers. */
import { late, z } from '#core/schema.ts'
import { Decision, ListedApproval, QuestionAnswers } from '#core/engine/asks.ts'
import { EngineTurn } from '#core/engine/conversation.ts'
import { ReasoningEffort } from '#core/engine/turns.ts'
import { text } from '#core/records/fields.ts'
import {
  anything,
  count,
  lenient,
  orAbsent,
  orNull,
  record,
  someWords,
  words,
  wordsOrNone,
} from '#core/records/open.ts'

/**
 * Bounds operation keys, providers and models as well as ids, so a change here reaches nearly all
 * operations at once. The `entryId` of 'queue' doesn't use it and has no upper limit.
 */
const Identifier = text(1, 256)
/**
 * Zod measures `length`, so 😀 counts as two of the 256,000. An empty prompt fails, so a turn can't
 * consist of `fileRefs` alone; one of blanks passes, as nothing trims it here.
 */
const Prompt = z.string().min(1).max(256_000)

/**
 * `Kind` is inferred as the literal, not as `string`, which lets the union below narrow `request`
 * by `kind`. The wrapper takes nothing beside these two fields; how closed `request` is depends on
 * the schema handed in.
 */
const operation = <Kind extends string, Request extends z.ZodType>(kind: Kind, request: Request) =>
  z.strictObject({ kind: z.literal(kind), request })

/**
 * 'files' takes an empty path, while 'file' needs at least one character. Each variant is closed,
 * so `{ resource: 'providers', path: 'a' }` fails instead of losing its path. A missing `limit`
 * stays missing: no default is put in here.
 */
const Inspection = z.discriminatedUnion('resource', [
  z.strictObject({ resource: z.literal('providers') }),
  z.strictObject({ resource: z.literal('composer') }),
  z.strictObject({ resource: z.literal('member-result'), runId: Identifier }),
  z.strictObject({ resource: z.literal('files'), path: z.string().max(4096) }),
  z.strictObject({ resource: z.literal('file'), path: z.string().min(1).max(4096) }),
  z.strictObject({ resource: z.literal('changes'), turnId: Identifier, callId: Identifier }),
  z.strictObject({ resource: z.literal('approvals'), limit: z.int().min(1).max(100).optional() }),
])

/**
 * `request` must be there even where it is empty: `{ kind: 'read' }` alone fails. 'stop' wants
 * exactly one of its two ids, because each closed variant refuses the other's field. `fileRefs` is
 * either absent or has one to ten entries; an empty list fails. A `key` with a line break or
 * another control character in it is refused, not cleaned, so a page has to trim what was pasted.
 */
export const RemoteOperation = late(() =>
  z.discriminatedUnion('kind', [
    operation(
      'turn',
      z.strictObject({
        prompt: Prompt,
        operation_key: Identifier,
        fileRefs: z
          .array(z.strictObject({ fileId: Identifier, version: z.int().min(1) }))
          .min(1)
          .max(10)
          .optional(),
        model: Identifier.optional(),
        model_provider: Identifier.optional(),
        model_provider_id: Identifier.optional(),
        reasoning_effort: ReasoningEffort.optional(),
      }),
    ),
    operation('read', z.strictObject({})),
    operation('inspect', Inspection),
    operation(
      'key',
      z.strictObject({
        provider: Identifier,
        key: z.string().regex(/^[^\0-\x1f\x7f]{1,4096}$/),
        expectedBaseUrl: z
          .string()
          .max(2048)
          .regex(/^https:\/\/\S+$/i)
          .optional(),
      }),
    ),
    operation(
      'publish',
      z.strictObject({
        operation_key: Identifier,
        ci_secrets_acknowledged: z.literal(true),
        title: z.string().max(120).optional(),
        summary: z.string().max(4000).optional(),
      }),
    ),
    operation('approve', z.strictObject({ id: Identifier, decision: Decision })),
    operation('answer', z.strictObject({ id: Identifier, answers: QuestionAnswers })),
    operation('stop', z.union([z.strictObject({ agentRunId: Identifier }), z.strictObject({ turnId: Identifier })])),
    operation('steer', z.strictObject({ turnId: Identifier, prompt: Prompt })),
    operation('queue', z.strictObject({ entryId: z.string().min(1), action: z.enum(['steer', 'drop']) })),
  ]),
)
export type RemoteOperation = z.infer<typeof RemoteOperation>

/** Without an operation it only wakes the computer. */
export const ComputerRequest = z.strictObject({
  operation: RemoteOperation.optional(),
  /** That of the people as the page knows them. */
  membershipRevision: count.optional(),
})
export type ComputerRequest = z.infer<typeof ComputerRequest>

export const QueuedEntry = record(() => ({ entryId: words, state: words, engineTurnId: wordsOrNone, author: anything }))
export type QueuedEntry = z.infer<typeof QueuedEntry>

export const PublicationResult = record(() => ({
  /** 'replayed': an earlier request with the same key had published it. */
  status: z.enum(['pushed', 'replayed']),
  url: words,
  number: z.int().min(1),
  repository: words,
  draft: orNull(z.boolean()),
  headSha: wordsOrNone,
}))
export type PublicationResult = z.infer<typeof PublicationResult>

/**
 * `RemoteOperationResult` leaves its `providers` as unknown values, so an odd entry there doesn't
 * fail the answer. Whoever uses that list has to check each entry, and this is the shape for it.
 */
export const CloudProvider = record(() => ({
  id: someWords,
  model_provider_id: wordsOrNone,
  display_name: wordsOrNone,
  credentialState: wordsOrNone,
}))
export type CloudProvider = z.infer<typeof CloudProvider>

/**
 * Shared by `skills`, `plugins` and `connectors`. A list of 257 names fails; it is not cut to 256.
 */
const names = z.array(z.string().min(1).max(128)).max(256).optional()
const state = orAbsent(record(() => ({ state: words })))

/**
 * One shape for the answers to all operations, without a field that says which was asked: the
 * caller must know that from its request and look at the matching fields. `member` is a plain
 * object, so fields it doesn't name are dropped, and a `result` above 64,000 fails instead of
 * being shortened here.
 */
export const RemoteOperationResult = record(() => ({
  threadId: wordsOrNone,
  computerId: wordsOrNone,
  /** The conversation's thread on that computer. */
  runtimeThreadId: wordsOrNone,
  queued: orAbsent(QueuedEntry),
  /** For 'read' it is a whole `ThreadSnapshot`. */
  result: orNull(
    record(() => ({
      turn: orAbsent(EngineTurn),
      answer: state,
      stop: state,
      alreadyRequested: z.boolean().optional(),
      queue: orAbsent(record(() => ({ entry: QueuedEntry }))),
      current: wordsOrNone,
      current_provider_id: wordsOrNone,
      thread_id: wordsOrNone,
      thread: orAbsent(record(() => ({ model_provider: wordsOrNone, model_provider_id: wordsOrNone }))),
      providers: orAbsent(z.array(z.unknown())),
      skills: names,
      plugins: names,
      connectors: names,
      member: orAbsent(
        z.object({
          id: words,
          runId: words,
          result: z.string().max(64_000),
          resultTruncated: z.boolean(),
          error: z.string().max(4000),
        }),
      ),
      publication: orAbsent(PublicationResult),
      /** Where a handed key went. */
      provider: anything,
      scope: anything,
      backend: anything,
      stored: anything,
      configPath: anything,
    })),
  ),
}))
export type RemoteOperationResult = z.infer<typeof RemoteOperationResult>

/** For 'approvals': those of this conversation, the newest first. */
export const RemoteApprovals = record(() => ({ threadId: words, result: lenient(ListedApproval) }))
