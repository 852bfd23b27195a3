/** The pictures of an item. */
import type { EngineItem } from '#core/engine/conversation.ts'
import { ATTACHMENT_LIMITS } from '#core/records/images.ts'
import { isRecord } from '#core/records/open.ts'

/** A picture that the Engine shows with an item. */
export interface RuntimeImage {
  mime: string
  bytes: number
  /** The whole picture as a data address. */
  url: string
}

/** As many of the item's pictures as a message may have. One that doesn't fit is left out; later ones may still fit. */
export function runtimeImages(item: EngineItem): RuntimeImage[] {
  const content = item.metadata?.runtime_image_content
  const images: RuntimeImage[] = []
  let total = 0
  for (const part of Array.isArray(content) ? content : []) {
    if (images.length === ATTACHMENT_LIMITS.count) break
    const image = isRecord(part) && isRecord(part.image_url) ? parseImageDataUrl(part.image_url.url) : null
    if (!image || total + image.bytes > ATTACHMENT_LIMITS.total) continue
    total += image.bytes
    images.push(image)
  }
  return images
}

const longestImageUrl = Math.ceil(ATTACHMENT_LIMITS.bytes / 3) * 4 + 32

/** What the address of a picture holds, or null when it is none that a page may show. */
export function parseImageDataUrl(url: unknown): RuntimeImage | null {
  if (typeof url !== 'string' || url.length > longestImageUrl) return null
  const [, mime, data] = /^data:(image\/(?:png|jpeg|gif|webp));base64,([A-Za-z0-9+/]*={0,2})$/.exec(url) ?? []
  if (!mime || !data) return null
  const padding = data.endsWith('==') ? 2 : data.endsWith('=') ? 1 : 0
  const bytes = Math.floor(((data.length - padding) * 3) / 4)
  if (!bytes || bytes > ATTACHMENT_LIMITS.bytes) return null
  if (data.length % 4 === 1 || (padding && data.length % 4)) return null
  return { mime, bytes, url }
}
