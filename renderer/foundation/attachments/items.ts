/** What goes with a message: pictures, files, and pasted text that would clutter the field. */
import { ATTACHMENT_LIMITS, type MessageImage } from '#core/records/images.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'

export type ImageType = MessageImage['mime']

export interface ImageItem {
  /** Also the key under which it is uploaded, so that this happens once. */
  id: string
  kind: 'image'
  name: string
  mime: ImageType
  dataBase64: string
  /** Its size, without base64. */
  bytes: number
  /** The picture as an address, for showing it. */
  url: string
  width?: number
  height?: number
  resized?: Resized
}

export interface Resized {
  originalBytes: number
  bytes: number
  originalWidth: number
  originalHeight: number
  width: number
  height: number
  /** For the person. */
  summary: string
}

export interface FileItem {
  id: string
  kind: 'file'
  name: string
  /** On this computer. For a message that leaves it, the name. */
  path: string
  /** What the file says, for a message that leaves this computer. */
  source?: { mime: string; dataBase64: string; bytes: number }
  /** A recording can be played while it is attached. */
  clip?: File
}

export interface PastedItem {
  id: string
  kind: 'pasted'
  name: string
  text: string
  lines: number
  chars: number
}

export type AttachmentItem = ImageItem | FileItem | PastedItem

export const isImage = (item: AttachmentItem): item is ImageItem => item.kind === 'image'
export const isFile = (item: AttachmentItem): item is FileItem => item.kind === 'file'
export const isPasted = (item: AttachmentItem): item is PastedItem => item.kind === 'pasted'

const megabyte = 1_048_576

export const inMegabytes = (bytes: number): number => Math.round(bytes / megabyte)

export function formatSize(bytes: number): string {
  if (bytes >= megabyte) return `${(bytes / megabyte).toFixed(1)} MB`
  return bytes >= 1024 ? `${Math.round(bytes / 1024)} KB` : `${bytes} B`
}

export const attachmentLabel = (item: AttachmentItem): string =>
  isImage(item) && item.resized ? `${item.name} (${item.resized.summary})` : item.name

/** As a request takes them. */
export const imagePayloads = (items: readonly AttachmentItem[]): MessageImage[] =>
  items.filter(isImage).map(({ mime, dataBase64 }) => ({ mime, dataBase64 }))

export const dataUrl = (mime: string, dataBase64: string): string => `data:${mime};base64,${dataBase64}`

/** A picture that comes back from a message. */
export function imageItemFromData(mime: ImageType, dataBase64: string): ImageItem {
  const padding = dataBase64.endsWith('==') ? 2 : dataBase64.endsWith('=') ? 1 : 0
  return {
    id: newOperationKey(),
    kind: 'image',
    name: translate('composer.image_pasted'),
    mime,
    dataBase64,
    bytes: Math.floor((dataBase64.length * 3) / 4) - padding,
    url: dataUrl(mime, dataBase64),
  }
}

export const imageBytes = (items: readonly AttachmentItem[]): number =>
  items.filter(isImage).reduce((sum, { bytes }) => sum + bytes, 0)

/** Why these pictures are too much for one message, for the person; null when they aren't. */
export function checkImageLimits(items: readonly AttachmentItem[]): string | null {
  const { count, total } = ATTACHMENT_LIMITS
  if (items.filter(isImage).length > count) return translate('composer.images_count', { count })
  if (imageBytes(items) > total) return translate('composer.images_total', { size: inMegabytes(total) })
  return null
}
