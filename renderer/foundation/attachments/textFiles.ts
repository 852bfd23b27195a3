/** Files that travel with a message as text. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { type AttachmentItem, isFile } from './items.ts'

/** A file above `bytes` isn't even read. */
export const textFileLimits = { bytes: 72_000, base64: 96_000, each: 24_000, together: 48_000 }

/** Null when it isn't plain text. */
function textOf(dataBase64: string): string | null {
  try {
    const bytes = Uint8Array.from(atob(dataBase64), (sign) => sign.charCodeAt(0))
    const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
    return text === '' || text.includes('\0') ? null : text
  } catch {
    return null
  }
}

/** Why one of these files can't leave this computer, for the person; null when all can. */
export function checkCloudTextFiles(items: readonly AttachmentItem[]): string | null {
  let sum = 0
  for (const { name, source } of items.filter(isFile)) {
    const refuse = (key: TextKey) => translate(key, { name })
    if (!source) return refuse('composer.cloud_file_reattach')
    if (source.dataBase64.length > textFileLimits.base64) return refuse('composer.cloud_text_limits')
    const text = textOf(source.dataBase64)
    if (text === null) return refuse('composer.cloud_file_format')
    sum += text.length
    if (text.length > textFileLimits.each || sum > textFileLimits.together) return refuse('composer.cloud_text_limits')
  }
  return null
}
