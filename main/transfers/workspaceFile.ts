/** Reads a file of the Engine's folder whole, however large, and makes sure that it didn't change on the way. */
import { createHash } from 'node:crypto'
import type { RequestResult } from '#core/records/requests.ts'
import { Sha256 } from '#core/records/fields.ts'
import { z } from '#core/schema.ts'
import { decodeBase64 } from './cloudFile.ts'

export const chunkLimit = 4_194_304

const WorkspaceFileChunk = z.object({
  offset: z.int().min(0),
  bytes: z.int().min(0),
  /** Of the whole file, as is the revision. */
  size: z.int().min(0),
  revision: Sha256,
  /** More follows. */
  truncated: z.boolean(),
  encoding: z.enum(['utf-8', 'base64']),
  content: z.string(),
})

/** Answers whether all of it arrived, as one and the same file. */
export async function readWorkspaceFileChunks(
  fetchChunk: (offset: number) => Promise<RequestResult>,
  write: (bytes: Uint8Array) => Promise<void>,
): Promise<boolean> {
  const hash = createHash('sha256')
  let offset = 0
  let first: { size: number; revision: string } | null = null
  for (;;) {
    const answer = await fetchChunk(offset)
    const chunk = answer.status === 200 ? WorkspaceFileChunk.safeParse(answer.body).data : undefined
    if (!chunk) return false
    first ??= chunk
    const bytes = chunk.encoding === 'base64' ? decodeBase64(chunk.content) : Buffer.from(chunk.content, 'utf8')
    const fits =
      bytes &&
      chunk.offset === offset &&
      chunk.bytes === bytes.length &&
      chunk.size === first.size &&
      chunk.revision === first.revision
    if (!fits) return false
    await write(bytes)
    hash.update(bytes)
    offset += bytes.length
    if (!chunk.truncated) return offset === first.size && hash.digest('hex') === first.revision
    if (bytes.length === 0) return false
  }
}
