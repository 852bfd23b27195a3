/** One live conversation, as the Vuzez shows it; and the board on which those of all windows meet. */
import { count, PersonId, text, Uuid } from '#core/records/fields.ts'
import { z } from '#core/schema.ts'

const Id = text(1, 256)
const Kind = text(0, 32)
const Key = text(0, 256).nullable()
const Folder = text(0, 4096).nullable()
const Seq = z.int().min(0)

/** What a conversation waits for from the person. */
export const VuzezNeed = z.strictObject({
  what: text(0, 200),
  approvalId: Key,
  questionId: Key,
  agentKey: Key,
  /** Milliseconds since the epoch. */
  since: z.number().nullable(),
})
export type VuzezNeed = z.infer<typeof VuzezNeed>

export const VuzezJob = z.strictObject({
  id: Id,
  /** A shared conversation of the platform; only windows of the same person hear of it. */
  cloud: z.boolean(),
  /** The Vuzez's own conversation. */
  home: z.boolean(),
  title: text(0, 200),
  folder: Folder,
  /** A turn that ended leaves 'resting', and its result in `outcome`. */
  state: z.enum(['needs_you', 'running', 'stopping', 'stopped', 'reconnecting', 'offline', 'resting']),
  act: z.enum(['rest', 'busy', 'group', 'needs', 'done', 'hmm', 'still']),
  /** What the running turn does. */
  kind: Kind.nullable(),
  agents: count(0, 999),
  spans: z.array(z.strictObject({ kind: Kind, sinceMs: z.number() })).max(32),
  failed: z.strictObject({ id: Id, kind: Kind }).nullable(),
  need: VuzezNeed.nullable(),
  outcome: z
    .strictObject({
      kind: z.enum(['ready', 'failed']),
      /** Names this ending, so that it is celebrated once. */
      token: text(1, 512),
      reason: text(0, 300).nullable(),
      at: z.number().nullable(),
      /** The conversation's event at which the turn ended. */
      seq: Seq,
    })
    .nullable(),
  /** The conversation's last event when this was written. */
  seq: Seq,
  /** The window follows the conversation as it happens. */
  live: z.boolean(),
})
export type VuzezJob = z.infer<typeof VuzezJob>

export const VuzezBoardPublish = z.strictObject({
  person: PersonId.nullable(),
  /** The window's account when it published. */
  incarnation: Uuid.nullable(),
  /** The job that the window shows. */
  viewing: Id.nullable(),
  jobs: z.array(VuzezJob).max(128),
})
export type VuzezBoardPublish = z.infer<typeof VuzezBoardPublish>

/** How many jobs a board may hold; pages refuse a longer one. */
export const boardJobs = 512

export const VuzezBoardState = z.strictObject({
  revision: z.int().min(0),
  person: z.string().nullable(),
  jobs: z.array(VuzezJob).max(boardJobs),
  /** Of each job: the token of the last outcome that the person has seen. */
  ack: z.record(z.string(), z.string()),
})
export type VuzezBoardState = z.infer<typeof VuzezBoardState>

export const VuzezOpenRequest = z.strictObject({ id: Id, folder: Folder })
export type VuzezOpenRequest = z.infer<typeof VuzezOpenRequest>
