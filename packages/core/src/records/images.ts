/** Pictures that go with a message. */
import { z } from '#core/schema.ts'

export const ATTACHMENT_LIMITS = {
  mimes: ['image/png', 'image/jpeg', 'image/gif', 'image/webp'],
  /** Pictures of one message. */
  count: 10,
  /** Bytes of one picture; a larger one is made smaller. */
  bytes: 4_194_304,
  /** Bytes of all pictures of one message. In base64 they still fit into one event of a stream. */
  total: 5_242_880,
  /** Pixels of the longer side. */
  side: 8000,
  pixels: 25_000_000,
} as const

export type ImageType = (typeof ATTACHMENT_LIMITS.mimes)[number]

const beginnings: [ImageType, begins: RegExp][] = [
  ['image/png', /^\x89PNG/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/gif', /^GIF8/],
  ['image/webp', /^RIFF.{4}WEBP/s],
]

/** What a file is by its first 12 bytes, each as one character; what it says of itself is never trusted. */
export const imageTypeOf = (head: string): ImageType | null =>
  beginnings.find(([, begins]) => begins.test(head))?.[0] ?? null

const base64Length = (bytes: number) => Math.ceil(bytes / 3) * 4

export const MessageImage = z.strictObject({
  mime: z.enum(ATTACHMENT_LIMITS.mimes),
  dataBase64: z.string().min(1).max(base64Length(ATTACHMENT_LIMITS.bytes)),
})
export type MessageImage = z.infer<typeof MessageImage>

export const MessageImages = z
  .array(MessageImage)
  .max(ATTACHMENT_LIMITS.count)
  .refine(
    (images) =>
      images.reduce((sum, { dataBase64 }) => sum + dataBase64.length, 0) <=
      base64Length(ATTACHMENT_LIMITS.total) + 4 * ATTACHMENT_LIMITS.count,
  )
