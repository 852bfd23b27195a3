/** The small window that floats above all others: what a main window shows in it, and what it asks of one. */
import { z } from '#core/schema.ts'
import { count, NamedPath, OperationKey, text } from './fields.ts'
import { MessageImages } from './images.ts'

const Id = text(1, 256)
const Word = text(0, 32)
const Mark = z.enum(['live', 'ready', 'lantern', 'danger']).nullable()

export const FloatingSnapshot = z.strictObject({
  /** The Vuzez, as the main window shows it. */
  name: text(1, 120),
  caption: text(0, 400),
  label: text(0, 600),
  mark: Mark,
  act: z.string().regex(/^[a-z]{2,12}$/),
  state: Word,
  agents: count(0, 99),
  kind: Word.nullable(),
  turn: text(0, 256).nullable(),
  spans: z.array(z.strictObject({ kind: Word, sinceMs: z.number() })).max(32),
  failed: z.strictObject({ id: Id, kind: Word }).nullable(),
  unread: count(0, 9999),
  color: z
    .string()
    .regex(/^(?:[a-z]{2,16}|#[0-9a-f]{6})$/)
    .nullable(),
  /** The person can call it. */
  calls: z.boolean().optional(),
  folder: text(0, 4096).nullable().optional(),
  /** Folders to ask about. */
  folders: z.array(NamedPath).max(12).optional(),
  mentions: z
    .array(z.strictObject({ path: text(1, 512), dir: z.boolean() }))
    .max(60)
    .optional(),
  /** The conversations that want attention most. */
  rows: z
    .array(
      z.strictObject({
        id: Id,
        title: text(0, 200),
        state: Word,
        mark: Mark,
        word: text(0, 80),
        /** The conversation waits for this approval. */
        approvalId: Id.optional(),
        /** All that would be allowed. Left out when it is longer: then it is decided in the conversation. */
        subject: text(1, 400).optional(),
      }),
    )
    .max(8),
})
export type FloatingSnapshot = z.infer<typeof FloatingSnapshot>

export const FloatingCommand = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.enum(['voice', 'home']) }),
  z.strictObject({ kind: z.literal('open'), id: Id }),
  z.strictObject({
    kind: z.literal('approve'),
    /** The conversation. */
    id: Id,
    approvalId: Id,
    decision: z.enum(['allow', 'deny']),
  }),
  z.strictObject({
    kind: z.literal('ask'),
    text: z.string().trim().min(1).max(8000),
    folder: NamedPath.nullable().optional(),
    images: MessageImages.optional(),
    /** Made with the text, so that a second try doesn't ask twice. */
    operationKey: OperationKey.optional(),
  }),
])
export type FloatingCommand = z.infer<typeof FloatingCommand>

export const FloatingReply = z.strictObject({
  ok: z.boolean(),
  /** Why not, for the person. */
  message: text(0, 1000).optional(),
})
export type FloatingReply = z.infer<typeof FloatingReply>

const Offset = z.int().min(-20_000).max(20_000)
const Nudge = z.int().min(-200).max(200)

export const FloatingMove = z.discriminatedUnion('phase', [
  z.strictObject({ phase: z.enum(['start', 'end']) }),
  /** Counted from where the drag started. */
  z.strictObject({ phase: z.literal('move'), dx: Offset, dy: Offset }),
  /** One step by the keyboard. */
  z.strictObject({ phase: z.literal('nudge'), dx: Nudge, dy: Nudge }),
])
export type FloatingMove = z.infer<typeof FloatingMove>

export const FloatingHeight = count(48, 480)

export interface FloatingWindowState {
  open: boolean
  /** It is open whenever the application runs. */
  pinned: boolean
  /** The accelerator that opens it from anywhere, while the system gives it. */
  shortcut: string | null
}

export interface FloatingPrefs {
  shown: boolean
  accelerator: string
  /** The accelerator when none was chosen. */
  fallback: string
  /** The system gives it to this application. */
  held: boolean
  /** This system has shortcuts that work in every program. Elsewhere the keys work in our own windows. */
  everywhere: boolean
}
