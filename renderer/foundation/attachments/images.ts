/** Looking at pictures, and making those smaller that are too large for a message. */
import { ATTACHMENT_LIMITS, imageTypeOf } from '#core/records/images.ts'
import type { ImageType } from './items.ts'

export interface Size {
  width: number
  height: number
}

export const headBytes = 12

/** What a file is by its first bytes; what it says of itself is never trusted. */
export const sniffImageType = (bytes: Uint8Array): ImageType | null =>
  imageTypeOf(String.fromCharCode(...bytes.subarray(0, headBytes)))

export const extensions: Record<ImageType, string> = {
  'image/png': '.png',
  'image/jpeg': '.jpg',
  'image/gif': '.gif',
  'image/webp': '.webp',
}

const blockBytes = 32_768

export async function toBase64(file: Blob): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer())
  let signs = ''
  // In blocks: a call takes only so many arguments.
  for (let at = 0; at < bytes.length; at += blockBytes) {
    signs += String.fromCharCode(...bytes.subarray(at, at + blockBytes))
  }
  return btoa(signs)
}

async function loadImage(url: string): Promise<HTMLImageElement | null> {
  const image = new Image()
  image.src = url
  try {
    await image.decode()
  } catch {
    return null
  }
  return image.naturalWidth > 0 && image.naturalHeight > 0 ? image : null
}

/** Null when no picture can be made of it. */
export async function imageSizeOf(url: string, file: Blob): Promise<Size | null> {
  const image = await loadImage(url)
  if (image) return { width: image.naturalWidth, height: image.naturalHeight }
  const bitmap = await createImageBitmap(file).catch(() => null)
  if (!bitmap) return null
  const { width, height } = bitmap
  bitmap.close()
  return width > 0 && height > 0 ? { width, height } : null
}

export const isTooLarge = ({ width, height }: Size): boolean =>
  Math.max(width, height) > ATTACHMENT_LIMITS.side || width * height > ATTACHMENT_LIMITS.pixels

/** The size at this scale, or less where a picture may not be so large. */
export function scaledSize(width: number, height: number, scale: number): Size {
  const { side, pixels } = ATTACHMENT_LIMITS
  const times = (size: Size, by: number, whole: (value: number) => number): Size => ({
    width: Math.max(1, whole(size.width * by)),
    height: Math.max(1, whole(size.height * by)),
  })
  let size = times({ width, height }, scale, Math.round)
  const longer = Math.max(size.width, size.height)
  if (longer > side) size = times(size, side / longer, Math.round)
  const area = size.width * size.height
  return area > pixels ? times(size, Math.sqrt(pixels / area), Math.floor) : size
}

type Encoding = [type: ImageType, quality?: number]

const encodingsOf = (type: ImageType): Encoding[] =>
  type === 'image/png' || type === 'image/gif'
    ? [['image/png'], ['image/webp', 0.88], ['image/jpeg', 0.86], ['image/webp', 0.74], ['image/jpeg', 0.72]]
    : [
        [type, 0.86],
        [type, 0.72],
        ['image/jpeg', 0.78],
      ]

export interface Smaller extends Size {
  file: Blob
  mime: ImageType
  original: Size
}

const passes = 5
const shrink = 0.72

/** The picture in as few bytes as `budget` says, as large and as close to the original as that allows. */
export async function downscaleImage(
  file: Blob,
  type: ImageType,
  url: string,
  budget: number,
): Promise<Smaller | null> {
  if (budget <= 0) return null
  const picture = (await createImageBitmap(file).catch(() => null)) ?? (await loadImage(url))
  if (!picture) return null
  const original =
    picture instanceof HTMLImageElement
      ? { width: picture.naturalWidth, height: picture.naturalHeight }
      : { width: picture.width, height: picture.height }
  try {
    let scale = file.size > budget ? Math.min(1, 0.92 * Math.sqrt(budget / file.size)) : 1
    for (let pass = 0; pass < passes; pass++, scale *= shrink) {
      const size = scaledSize(original.width, original.height, scale)
      const canvas = new OffscreenCanvas(size.width, size.height)
      const drawing = canvas.getContext('2d')
      if (!drawing) return null
      drawing.drawImage(picture, 0, 0, size.width, size.height)
      for (const encoding of encodingsOf(type)) {
        const encoded = await encode(canvas, encoding)
        if (encoded && encoded.file.size <= budget) return { ...size, ...encoded, original }
      }
    }
    return null
  } finally {
    if (picture instanceof ImageBitmap) picture.close()
  }
}

/** A browser that can't write a type takes another one without a word, so the result is looked at. */
async function encode(canvas: OffscreenCanvas, [type, quality]: Encoding) {
  const file = await canvas.convertToBlob({ type, quality }).catch(() => null)
  if (!file?.size) return null
  const head = new Uint8Array(await file.slice(0, headBytes).arrayBuffer())
  return { file, mime: sniffImageType(head) ?? type }
}

const nameLength = 160

/** The name with the ending of its type, another than those taken. */
export function uniqueImageName(name: string, taken: ReadonlySet<string>, type: ImageType): string {
  const trimmed = name.trim()
  const dot = trimmed.lastIndexOf('.')
  const ending = dot > 0 && dot < trimmed.length - 1 ? trimmed.slice(dot) : ''
  const isRight =
    ending.toLowerCase() === extensions[type] || (type === 'image/jpeg' && ending.toLowerCase() === '.jpeg')
  const stem = trimmed ? trimmed.slice(0, trimmed.length - ending.length) : 'pasted-image'
  const extension = isRight ? ending : extensions[type]
  const withSuffix = (suffix: string) =>
    stem.slice(0, Math.max(1, nameLength - suffix.length - extension.length)) + suffix + extension
  for (let count = 1; count < 10_000; count++) {
    const full = withSuffix(count === 1 ? '' : `-${count}`)
    if (!taken.has(full)) return full
  }
  return withSuffix(`-${Date.now()}`)
}
