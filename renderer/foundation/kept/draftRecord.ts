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
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import type { Codec, ReadPart } from './binding.ts'
import { type ComposerProblem, type Draft, isEmptyDraft } from './draft.ts'
import { hasSameIds, mergeLists } from './mergeLists.ts'
import { mergeTexts } from './mergeTexts.ts'

const some = z.string().min(1)
const count = z.int().min(0)
const countFromOne = z.int().min(1)

/** A file of the platform that an attachment was uploaded as. */
export const UploadedFile = z.object({
  fileId: z.string().regex(/^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/),
  version: countFromOne,
})
export type UploadedFile = z.infer<typeof UploadedFile>

const SavedImage = z.object({
  kind: z.literal('image'),
  id: some,
  name: z.string(),
  mime: z.enum(ATTACHMENT_LIMITS.mimes),
  /** In a record of its own. Here once that is read, and in older records. */
  dataBase64: z.union([some, z.instanceof(Blob)]).optional(),
  bytes: count,
})
type SavedImage = z.infer<typeof SavedImage>

export const SavedItem = z.discriminatedUnion('kind', [
  SavedImage,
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
export type SavedItem = z.infer<typeof SavedItem>

const SavedWords = z.object({ text: z.string(), items: z.array(SavedItem) })
type SavedWords = z.infer<typeof SavedWords>

/** What of a draft was written while nobody was signed in. It stays on this computer when its person leaves. */
const SignedOutWords = z.object({ text: z.string(), items: z.array(z.string()) })
type SignedOutWords = z.infer<typeof SignedOutWords>

export const SavedDraft = SavedWords.extend({
  operationKey: z
    .string()
    .regex(/^vl-[0-9A-Fa-f-]{32,36}$/)
    .optional(),
  uploaded: z.record(z.string(), UploadedFile).optional(),
  next: SavedWords.optional(),
  signedOut: SignedOutWords.optional(),
})
export type SavedDraft = z.infer<typeof SavedDraft>

/** What of a draft is kept. */
export interface DraftWords extends Draft {
  /** By the id of the attachment: what needn't be uploaded again. */
  uploaded: Readonly<Record<string, UploadedFile>>
  /** Under which it is sent, however often that is tried. */
  operationKey: OperationKey | null
  /** What was written while all of this was on its way. It is another message, unless that one comes back. */
  next: Draft
  /** Pictures that nobody can read now. They stay on the disk for as long as the draft does. */
  unread: readonly SavedImage[]
  signedOut: SignedOutWords | null
  /** How the last send failed, or what else is wrong with the draft. */
  problem: ComposerProblem | null
}

export const noWords: Draft = { text: '', items: [] }

export const emptyWords: DraftWords = {
  ...noWords,
  uploaded: {},
  operationKey: null,
  next: noWords,
  unread: [],
  signedOut: null,
  problem: null,
}

/** One below the other. */
export const joinLines = (...texts: string[]): string => texts.filter(Boolean).join('\n')

const noSavedWords: SavedWords = { text: '', items: [] }
const nothing: SavedDraft = noSavedWords

const blobs = new WeakMap<ImageItem, Blob>()

/** Made once, so that no write copies the picture again. */
export function blobOf(image: ImageItem): Blob {
  const blob = blobs.get(image) ?? new Blob([image.dataBase64])
  blobs.set(image, blob)
  return blob
}

const savedImage = ({ id, name, mime, bytes }: SavedImage): SavedImage => ({ id, kind: 'image', name, mime, bytes })

/** Without what is only for showing it. */
export function savedItem(item: AttachmentItem): SavedItem {
  const { id, name } = item
  switch (item.kind) {
    case 'image':
      return savedImage(item)
    case 'pasted':
      return { id, kind: 'pasted', name, text: item.text, lines: item.lines, chars: item.chars }
    case 'file':
      return { id, kind: 'file', name, path: item.path, ...(item.source && { source: item.source }) }
  }
}

const savedWords = ({ text, items }: Draft): SavedWords => ({ text, items: items.map(savedItem) })

/** Of most pictures a record only tells that they belong to the draft. */
const isWhole = (item: SavedItem) => item.kind !== 'image' || typeof item.dataBase64 === 'string'

const itemsIn = ({ items, next }: SavedDraft): readonly SavedItem[] => [...items, ...(next?.items ?? [])]

const hasItem = (items: readonly { id: string }[], { id }: { id: string }) => items.some((item) => item.id === id)

/** Still without its data: `isLost` when there is none any more. */
type TriedImage = SavedImage & { isLost?: boolean }

/** One that can't be read must not keep the words beside it from being read. */
async function unpacked(image: SavedImage, readPart: ReadPart): Promise<TriedImage> {
  const blob = image.dataBase64 ?? (await readPart(image.id))
  if (!(blob instanceof Blob)) return { ...image, isLost: true }
  try {
    return { ...image, dataBase64: await blob.text() }
  } catch (error) {
    console.warn('[ridavuz] a picture of a draft could not be read', error)
    const isLost = image.dataBase64 !== undefined || (error as DOMException).name === 'NotFoundError'
    return { ...savedImage(image), isLost }
  }
}

const unreadable = (images: readonly SavedImage[]): ComposerProblem => ({
  kind: 'error',
  message: translate('composer.images_unreadable', { name: images.map(({ name }) => name).join(', ') }),
})

export function restoredItem(item: SavedItem): AttachmentItem {
  if (item.kind !== 'image') return item
  const { mime, dataBase64 } = item
  if (typeof dataBase64 !== 'string') throw new Error('The picture is yet to be read')
  return { ...item, dataBase64, url: dataUrl(mime, dataBase64) }
}

const hasSource = (item: AttachmentItem) => isFile(item) && item.source !== undefined

/** Pictures aren't: they are written once, whatever is typed beside them. */
const isHeavy = (items: readonly AttachmentItem[]) => items.some(hasSource) || pastedBytes(items) > HEAVY_PASTE_BYTES

export const joinSignedOut = (one?: SignedOutWords | null, other?: SignedOutWords | null): SignedOutWords | null =>
  one && other
    ? { text: joinLines(one.text, other.text), items: [...one.items, ...other.items] }
    : (one ?? other ?? null)

/** Notes that all of a draft was written while nobody was signed in. */
export const asSignedOut = <Words extends SavedDraft | DraftWords>(draft: Words): Words => ({
  ...draft,
  signedOut: {
    text: joinLines(draft.text, draft.next?.text ?? ''),
    items: [...draft.items, ...(draft.next?.items ?? [])].map(({ id }) => id),
  },
})

/** The draft as it was then. Still the same, it keeps its key: nobody may know yet whether it has arrived. */
export function signedOutPart(draft: SavedDraft): SavedDraft | null {
  const { signedOut, next: _, ...first } = draft
  if (!signedOut) return null
  const items = itemsIn(draft).filter(({ id }) => signedOut.items.includes(id))
  const isSame = first.text === signedOut.text && items.length === first.items.length
  return isSame ? first : { text: signedOut.text, items }
}

/** The same, if nobody has written on since. */
export function untouchedPart(draft: SavedDraft): SavedDraft | null {
  const part = signedOutPart(draft)
  const isSame = part?.text === draft.text && part.items.length === itemsIn(draft).length && !draft.next?.text
  return isSame ? part : null
}

/** As if the person had gone on writing. A key belongs to the very words that it was made for. */
export function joinSavedDrafts({ next: later, ...first }: SavedDraft, second: SavedDraft): SavedDraft {
  const text = mergeTexts(second.text, joinLines(first.text, later?.text ?? ''), '')
  const items = mergeLists(second.items, [...first.items, ...(later?.items ?? [])], [], (item) => item)
  const uploaded = { ...first.uploaded, ...second.uploaded }
  if (text === second.text && items === second.items) return { ...second, uploaded }
  const signedOut = joinSignedOut(first.signedOut, second.signedOut)
  return {
    text,
    items: [...items],
    uploaded,
    ...(second.next && { next: second.next }),
    ...(signedOut && { signedOut }),
  }
}

export const draftCodec: Codec<DraftWords, SavedDraft> = {
  parse: (value) => SavedDraft.safeParse(value).data ?? null,

  encode(draft) {
    const { items, uploaded, operationKey, next, unread, signedOut } = draft
    const hasNext = !isEmptyDraft(next)
    if (isEmptyDraft(draft) && !hasNext && unread.length === 0) return null
    const words = savedWords(draft)
    return {
      text: words.text,
      ...(operationKey && { operationKey }),
      uploaded: Object.fromEntries(Object.entries(uploaded).filter(([id]) => hasItem(items, { id }))),
      items: [...unread, ...words.items],
      ...(hasNext && { next: savedWords(next) }),
      ...(signedOut && { signedOut }),
    }
  },

  // No write of words touches a picture: copying one that can't be read would stop the whole database.
  parts({ items, next, unread }) {
    const images = [...items, ...next.items].filter(isImage)
    return new Map<string, Blob | null>([
      ...unread.map(({ id }) => [id, null] as const),
      ...images.map((image) => [image.id, blobOf(image)] as const),
    ])
  },

  unpacker(saved, before) {
    const known = before ? itemsIn(before) : []
    const isNeeded = (item: SavedItem) => !isWhole(item) && !hasItem(known, item)
    if (!itemsIn(saved).some(isNeeded)) return null
    return async (readPart) => {
      const unpack = (items: readonly SavedItem[]) =>
        Promise.all(items.map((item) => (item.kind === 'image' && isNeeded(item) ? unpacked(item, readPart) : item)))
      const { next } = saved
      const items = await unpack(saved.items)
      return { ...saved, items, ...(next && { next: { ...next, items: await unpack(next.items) } }) }
    }
  },

  restore(draft, saved, before) {
    const { text, items, uploaded, operationKey, next } = draft
    const there = saved ?? nothing
    const known = before ?? nothing
    const present = [...items, ...next.items, ...itemsIn(known)]
    const failed = itemsIn(there).filter((item): item is TriedImage => !isWhole(item) && !hasItem(present, item))
    const unread = [
      ...draft.unread.filter((item) => itemsIn(there).some((entry) => entry.id === item.id && !isWhole(entry))),
      ...failed.filter(({ isLost }) => !isLost).map(savedImage),
    ]
    const isRead = (item: SavedItem) => !hasItem(failed, item) && !hasItem(unread, item)
    // What couldn't be read was never here, and so wasn't taken out here either.
    const wasRead = (item: SavedItem) => !hasItem(draft.unread, item)

    const merge = (own: Draft, theirs: SavedWords = noSavedWords, common: SavedWords = noSavedWords): Draft => {
      const merged = {
        text: mergeTexts(own.text, theirs.text, common.text),
        items: mergeLists(own.items, theirs.items.filter(isRead), common.items.filter(wasRead), restoredItem),
      }
      return merged.text === own.text && merged.items === own.items ? own : merged
    }
    const merged = merge({ text, items }, there, known)
    // A key belongs to the very words that it was made for, and words that came first had none.
    const isOurs = merged.text === text && merged.items === items
    const isTheirs = merged.text === there.text && hasSameIds(merged.items, there.items.filter(isRead))
    const theirKey = isTheirs && (before || isEmptyDraft(draft)) ? (there.operationKey ?? null) : null
    return {
      ...merged,
      uploaded: { ...there.uploaded, ...uploaded },
      operationKey: (isOurs && operationKey) || theirKey,
      next: merge(next, there.next, known.next),
      unread,
      signedOut: there.signedOut?.text === known.signedOut?.text ? draft.signedOut : (there.signedOut ?? null),
      ...(failed.length > 0 && { problem: unreadable(failed) }),
    }
  },

  changed: (next, previous) =>
    next.text !== previous.text ||
    next.items !== previous.items ||
    next.operationKey !== previous.operationKey ||
    next.uploaded !== previous.uploaded ||
    next.next !== previous.next ||
    next.signedOut !== previous.signedOut ||
    next.unread !== previous.unread,

  heavy: ({ items, next }) => isHeavy([...items, ...next.items]),

  // The words stay: they are small, and must be in the field the moment that it shows again.
  lighten: ({ items, operationKey, next }) =>
    (isHeavy(items) || items.some(isImage)) && !operationKey && isEmptyDraft(next)
      ? { items: items.filter((item) => isFile(item) && !hasSource(item)) }
      : null,
}
