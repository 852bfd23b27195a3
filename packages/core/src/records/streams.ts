/** Event streams of Engine and platform that the host holds open for a page. */
import { z } from '#core/schema.ts'
import { count, FolderPath, Json, SafeId } from './fields.ts'

export const StreamSubscription = z.union([
  z.strictObject({
    stream: z.enum(['engine-thread', 'conversation']),
    id: SafeId,
    /** The last event that the page has, or null to read from the start. */
    cursor: z.union([z.int().min(0), z.string().max(256)]).nullable(),
  }),
  z.strictObject({
    stream: z.literal('engine-fleet'),
    id: SafeId,
    expectedWorkspace: FolderPath.optional(),
    cursor: z
      .string()
      .regex(/^fev1_[A-Za-z0-9_]{1,91}$/)
      .nullable(),
    limit: count(1, 200),
  }),
  z.strictObject({
    stream: z.literal('engine-fleet'),
    channel: z.literal('mail'),
    id: SafeId,
    expectedWorkspace: FolderPath,
    cursor: z.int().min(0),
    limit: count(1, 100),
  }),
])
export type StreamSubscription = z.infer<typeof StreamSubscription>

export const StreamFrame = z.strictObject({
  /** The id that subscribing answered. */
  subscription: z.string(),
  /** Nothing follows 'end' and 'error'. */
  kind: z.enum(['event', 'open', 'reconnecting', 'end', 'error']),
  frame: z.strictObject({ event: z.string(), data: Json, id: z.string().nullable() }).optional(),
  /** Whether it may help to subscribe again. */
  retryable: z.boolean().optional(),
  status: z.int().optional(),
  message: z.string().optional(),
})
export type StreamFrame = z.infer<typeof StreamFrame>
