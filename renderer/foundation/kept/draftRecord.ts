/** A message that isn't sent, as it lies in the database. */
import { ATTACHMENT_LIMITS } from '#core/records/images.ts'
import { z } from '#core/schema.ts'
import {
  type AttachmentItem,
  dataUrl,
  type ImageItem,
  isFile,
  isImage,
} from '#renderer/foundation/attachments/items.ts'
import { HEAVY_PASTE_BYTES, pastedBytes } from '#renderer/foundation/attachments/pastes.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import type { Codec } from './binding.ts'
import { hasSameIds, mergeLists } from './mergeLists.ts'

const some = z.string().min(1)
const count = z.int().min(0)
const countFromOne = z.int().min(1)

/** A file of the platform that an attachment was uploaded as. */
export const UploadedFile = z.object({
  fileId: z.string().regex(/^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/),
  version: countFromOne,
})
export type UploadedFile = z.infer<typeof UploadedFile>

const SavedItem = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('image'),
    id: some,
    name: z.string(),
    mime: z.enum(ATTACHMENT_LIMITS.mimes),
    /** Written as a blob, which a record only points to. A text once that is read, and in older records. */
    dataBase64: z.union([some, z.instanceof(Blob)]),
    bytes: count,
  }),
  z.object({
    kind: z.literal('file'),
    id: some,
    name: z.string(),
    path: some,
    source: z.object({ mime: z.string(), dataBase64: some, bytes: countFromOne }).optional(),
  }),
  z.object({
    kind: z.literal('pasted'),
    id: some,
    name: z.string(),
    text: some,
    lines: countFromOne,
    chars: countFromOne,
  }),
])
type SavedItem = z.infer<typeof SavedItem>

export const SavedDraft = z.object({
  text: z.string(),
  operationKey: z
    .string()
    .regex(/^vl-[0-9A-Fa-f-]{32,36}$/)
    .optional(),
  uploaded: z.record(z.string(), UploadedFile).optional(),
  items: z.array(SavedItem),
})
export type SavedDraft = z.infer<typeof SavedDraft>

/** What of a draft is kept. */
export interface DraftWords {
  text: string
  items: readonly AttachmentItem[]
  /** By the id of the attachment: what needn't be uploaded again. */
  uploaded: Readonly<Record<string, UploadedFile>>
  /** Under which it is sent, however often that is tried. */
  operationKey: OperationKey | null
}

const nothing: SavedDraft = { text: '', items: [] }

const blobs = new WeakMap<ImageItem, Blob>()

/** Made once, so that no write copies the picture again. */
function blobOf(image: ImageItem): Blob {
  const blob = blobs.get(image) ?? new Blob([image.dataBase64])
  blobs.set(image, blob)
  return blob
}

/** Without what is only for showing it. */
function savedItem(item: AttachmentItem): SavedItem {
  const { id, name } = item
  switch (item.kind) {
    case 'image':
      return { id, kind: 'image', name, mime: item.mime, dataBase64: blobOf(item), bytes: item.bytes }
    case 'pasted':
      return { id, kind: 'pasted', name, text: item.text, lines: item.lines, chars: item.chars }
    case 'file':
      return { id, kind: 'file', name, path: item.path, ...(item.source && { source: item.source }) }
  }
}

const blobIn = (item: SavedItem) => (item.kind === 'image' && item.dataBase64 instanceof Blob ? item.dataBase64 : null)

/** A picture whose file is lost or damaged is left out, or the words beside it could never be read again. */
async function unpacked(item: SavedItem) {
  try {
    return [{ ...item, dataBase64: await blobIn(item)!.text() }]
  } catch (error) {
    console.warn('[ridavuz] a picture of a draft could not be read', error)
    return []
  }
}

function restoredItem(item: SavedItem): AttachmentItem {
  if (item.kind !== 'image') return item
  const { mime, dataBase64 } = item
  if (dataBase64 instanceof Blob) throw new Error('The picture is yet to be read')
  return { ...item, dataBase64, url: dataUrl(mime, dataBase64) }
}

const isHeavy = ({ items }: DraftWords) =>
  items.some((item) => isImage(item) || (isFile(item) && item.source)) || pastedBytes(items) > HEAVY_PASTE_BYTES

function mergeTexts(text: string, saved: string, before: string): string {
  if (saved === before || saved === text) return text
  if (text === before) return saved
  return text && saved ? `${saved}\n${text}` : text || saved
}

/** As if the person had gone on writing. A key belongs to the very words that it was made for. */
export function joinSavedDrafts(first: SavedDraft, second: SavedDraft): SavedDraft {
  const text = mergeTexts(second.text, first.text, '')
  const items = mergeLists(second.items, first.items, [], (item) => item)
  const uploaded = { ...first.uploaded, ...second.uploaded }
  return text === second.text && items === second.items
    ? { ...second, uploaded }
    : { text, items: [...items], uploaded }
}

export const draftCodec: Codec<DraftWords, SavedDraft> = {
  parse: (value) => SavedDraft.safeParse(value).data ?? null,

  encode({ text, items, uploaded, operationKey }) {
    if (!text && items.length === 0) return null
    const present = Object.entries(uploaded).filter(([id]) => items.some((item) => item.id === id))
    return {
      text,
      ...(operationKey && { operationKey }),
      uploaded: Object.fromEntries(present),
      items: items.map(savedItem),
    }
  },

  unpacker(saved, before) {
    const isNeeded = (item: SavedItem) => blobIn(item) !== null && !before?.items.some(({ id }) => id === item.id)
    if (!saved.items.some(isNeeded)) return null
    return async () => {
      const items = await Promise.all(saved.items.map((item) => (isNeeded(item) ? unpacked(item) : [item])))
      return { ...saved, items: items.flat() }
    }
  },

  restore({ text, items, uploaded, operationKey }, saved, before) {
    const there = saved ?? nothing
    const known = before ?? nothing
    const merged = {
      text: mergeTexts(text, there.text, known.text),
      items: mergeLists(items, there.items, known.items, restoredItem),
    }
    // A key belongs to the very words that it was made for, and words that came first had none.
    const isOurs = merged.text === text && merged.items === items
    const isTheirs = merged.text === there.text && hasSameIds(merged.items, there.items)
    const wasEmpty = !text && items.length === 0
    const theirKey = isTheirs && (before || wasEmpty) ? (there.operationKey ?? null) : null
    return {
      ...merged,
      uploaded: { ...there.uploaded, ...uploaded },
      operationKey: (isOurs && operationKey) || theirKey,
    }
  },

  changed: (next, previous) =>
    next.text !== previous.text ||
    next.items !== previous.items ||
    next.operationKey !== previous.operationKey ||
    next.uploaded !== previous.uploaded,

  heavy: isHeavy,

  // The words stay: they are small, and must be in the field the moment that it shows again.
  lighten: (draft) =>
    isHeavy(draft) && !draft.operationKey
      ? { items: draft.items.filter((item) => isFile(item) && !item.source) }
      : null,
}
