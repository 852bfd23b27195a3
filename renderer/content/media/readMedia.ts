/** Reads a picture, sound or film from the Engine, and shows nothing of one that isn't what it says, or changes meanwhile. */
import { ATTACHMENT_LIMITS } from '#core/records/images.ts'
import { isRecord } from '#core/records/open.ts'
import { imageSizeOf, isTooLarge } from '#renderer/foundation/attachments/images.ts'
import { supportsThreadScopedReads } from '#renderer/foundation/engine/capabilities.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { MediaRef } from './refs.ts'
import { sniffMedia } from './sniffMedia.ts'

/**
 * The most that one request asks for, 4 MiB. A clip of the full 16 MiB takes four requests.
 */
const pieceBytes = 4_194_304
const clipBytes = 16_777_216

/**
 * A picture comes as a data URL, ready for use. A clip comes as a Blob, and whoever receives it
 * has to make an address for it.
 */
export type ReadMedia = { kind: 'image'; src: string } | { kind: 'audio' | 'video'; blob: Blob }

/** It will be the same another time. Every other failure may pass. */
export class MediaError extends Error {
  readonly label: TextKey
  constructor(label: TextKey) {
    super(label)
    this.name = 'MediaError'
    this.label = label
  }
}

const isImage = ({ mime }: Pick<MediaRef, 'mime'>) => mime.startsWith('image/')
export const mostBytesOf = (ref: Pick<MediaRef, 'mime'>): number => (isImage(ref) ? ATTACHMENT_LIMITS.bytes : clipBytes)
/**
 * An unknown size doesn't count as too long; the first answer then tells it, and readMediaBytes
 * checks it there.
 */
export const isTooLong = ({ size, mime }: MediaRef): boolean => size !== undefined && size > mostBytesOf({ mime })

/**
 * Zero is no size, so an empty file ends as unavailable.
 */
const isSize = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 1

/**
 * Reads piece after piece, holds each against what is known so far, and joins them only when all
 * fit. It throws a MediaError for what is settled and lets other errors and an abort through.
 */
export async function readMediaBytes(
  api: EngineHost,
  thread: string,
  turn: string,
  ref: MediaRef,
  signal: AbortSignal,
): Promise<ReadMedia> {
  const most = mostBytesOf(ref)
  if (isTooLong(ref)) throw new MediaError('media.preview_limit')
  const isSound = ref.size === undefined || isSize(ref.size)
  // An artifact is read by its id and needs no question about abilities. Only a file of the folder
  // makes the Engine tell whether it can read within a thread.
  if (!isSound || (!ref.id && !(await supportsThreadScopedReads(api)))) throw new MediaError('media.unavailable')

  const pieces: Uint8Array<ArrayBuffer>[] = []
  let { size, revision } = ref
  // With an unknown size the first round runs anyway, and its answer sets the size. Every accepted
  // piece has at least one byte, so the offset grows and the loop ends.
  for (let offset = 0; size === undefined || offset < size; ) {
    signal.throwIfAborted()
    // A clip of 5 MiB with unknown size is asked for 4,194,304 bytes first, then for the 1,048,576
    // that are left.
    const limit = Math.min(pieceBytes, (size ?? most) - offset)
    const body = await readPiece(api, thread, turn, ref, { offset, limit })
    signal.throwIfAborted()
    // This stands before pieceOf so that a file that is too big is told as such, even if the rest
    // of the answer doesn't fit.
    if (typeof body.size === 'number' && body.size > most) throw new MediaError('media.preview_limit')
    const piece = pieceOf(body, { ref, size, revision, offset, limit })
    if (!piece) throw new MediaError('media.unavailable')
    // Only the beginning shows the format, so later pieces aren't checked for it.
    if (offset === 0 && !sniffMedia(piece.bytes, ref.mime)) {
      throw new MediaError(isImage(ref) ? 'editor.preview_invalid' : 'media.playback_unavailable')
    }
    // A picture ends here with its first piece and is refused if that isn't the whole.
    if (isImage(ref)) return await asImage(piece, ref.mime, body)
    ;({ size, revision } = piece)
    // From now on, size and revision are those of the first answer, and the next piece must repeat
    // them.
    pieces.push(piece.bytes)
    offset += piece.bytes.length
  }
  return { kind: ref.mime.startsWith('video/') ? 'video' : 'audio', blob: new Blob(pieces, { type: ref.mime }) }
}

interface Range {
  offset: number
  limit: number
}

/**
 * With an id, the revision goes along and asks for that very version. Without one, the path is
 * read within the thread, as the file is now.
 */
async function readPiece(api: EngineHost, thread: string, turn: string, ref: MediaRef, range: Range) {
  const { id: artifact, revision, path } = ref
  const told = artifact
    ? await ask(api, 'GET /v1/threads/{id}/turns/{turn}/artifacts/{artifact}', {
        params: { id: thread, turn, artifact },
        query: { revision, ...range },
      })
    : await ask(api, 'GET /v1/workspace/files/read', { query: { thread_id: thread, path, ...range } })
  // A plain Error, because nothing is known about the file yet and another attempt may succeed.
  if (told.kind === 'not_sent' || told.kind === 'unknown') throw new Error('Media read failed')
  const { status, body } = told.answer
  if (status === 413) throw new MediaError('media.preview_limit')
  if (status !== 200 || !isRecord(body)) throw new MediaError('media.unavailable')
  return body
}

interface Expected extends Range, Pick<MediaRef, 'size' | 'revision'> {
  ref: MediaRef
}

interface Piece {
  size: number
  revision: string
  bytes: Uint8Array<ArrayBuffer>
}

/** Null for anything but the very piece that was asked for, of the very file whose beginning is here. */
function pieceOf(body: Record<string, unknown>, { ref, offset, limit, ...known }: Expected): Piece | null {
  const { size, revision, content } = body
  const named = ref.id ? body.artifact : body
  // The path must match in both cases, and for an artifact the id too.
  const isIt = isRecord(named) && named.path === ref.path && (!ref.id || named.id === ref.id)
  if (!isIt || body.offset !== offset || !isSize(size) || typeof content !== 'string') return null
  if (typeof revision !== 'string' || !/^[0-9a-f]{64}$/.test(revision)) return null
  // For the first piece of a file of the folder nothing is known, so each value is compared with
  // itself and passes. Later it must equal what the first piece said.
  if (size !== (known.size ?? size) || revision !== (known.revision ?? revision)) return null
  // The length follows from the request: of 5,242,880 bytes at offset 4,194,304, the rest is
  // 1,048,576. An answer with fewer or more is refused, so no gap can arise between pieces.
  const length = Math.min(limit, size - offset)
  if (body.bytes !== length || body.truncated !== offset + length < size) return null
  const bytes = decode(content, body.encoding, length)
  return bytes?.length === length ? { size, revision, bytes } : null
}

function decode(content: string, encoding: unknown, length: number): Uint8Array<ArrayBuffer> | null {
  // A sign of a string takes at least one byte in UTF-8, so a text longer than length can't fit
  // and needn't be encoded. pieceOf compares the exact number of bytes afterwards.
  if (encoding === 'utf-8') return content.length <= length ? new TextEncoder().encode(content) : null
  // Base64 makes four signs of every three bytes, with padding: 8,044 bytes give 2,682 groups, so
  // 10,728 signs.
  if (encoding !== 'base64' || content.length !== Math.ceil(length / 3) * 4) return null
  try {
    // atob throws on signs outside its alphabet, and that counts as a wrong piece, not as a
    // failure that may pass.
    return Uint8Array.from(atob(content), (sign) => sign.charCodeAt(0))
  } catch {
    return null
  }
}

async function asImage({ bytes, size }: Piece, mime: string, body: Record<string, unknown>): Promise<ReadMedia> {
  // A part of a picture would show cut off, as if it were whole.
  if (body.encoding !== 'base64' || bytes.length < size) throw new MediaError('media.unavailable')
  // The Engine's own base64 goes into the address unchanged, which is why text in UTF-8 is refused
  // above.
  const src = `data:${mime};base64,${body.content}`
  const shape = await imageSizeOf(src, new Blob([bytes], { type: mime }))
  // Right first bytes don't prove a whole picture, so one whose measures can't be found is
  // refused, and one with too large measures after it.
  if (!shape) throw new MediaError('editor.preview_invalid')
  if (isTooLarge(shape)) throw new MediaError('editor.preview_too_large')
  return { kind: 'image', src }
}
