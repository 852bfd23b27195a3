import { orAbsent } from '#core/records/open.ts'
import { z } from '#core/schema.ts'

/** What a person has written about lines of the new version. */
export const LineComment = z.object({
  path: z.string().min(1),
  startLine: z.int().min(1),
  endLine: z.int().min(1),
  /** Of these lines, as much as helps to find them. */
  snippet: z.string(),
  text: z.string(),
  /** What stands before and after them, the nearest first: many lines read the same. */
  around: orAbsent(z.object({ before: z.array(z.string()), after: z.array(z.string()) })),
})
export type LineComment = z.infer<typeof LineComment>
export type Around = NonNullable<LineComment['around']>

export interface FileComments {
  /** Where they stand in the document. */
  marks: readonly { editorLine: number; count: number; pending: boolean }[]
  /** Keeps one until all are sent together. */
  queue: ((comment: LineComment) => void) | null
  /** The one that is being written. */
  begun: LineComment | null
  begin(comment: LineComment | null): void
  /** As nobody wants it. It can be had back for a moment. */
  drop(): void
}
