/** Which contents are PDF documents, told by their first bytes, and how much of one is shown. */

export const PDF_PREVIEW_LIMIT = 4 * 1024 * 1024

export interface PdfContent {
  content: string
  /** In base64; else the bytes as text. */
  encoded: boolean
}

export const isPdfName = (path: string): boolean => /\.pdf$/i.test(path)

const base64 = /^[A-Za-z0-9+/]*={0,2}$/
const signature = '%PDF-'

/** How many bytes a text in base64 stands for; null when it is none. */
export function base64ByteLength(text: string): number | null {
  if (text.length % 4 !== 0 || !base64.test(text)) return null
  const padding = text.endsWith('==') ? 2 : text.endsWith('=') ? 1 : 0
  return (text.length / 4) * 3 - padding
}

function isPdf({ content, encoded }: PdfContent): boolean {
  if (!encoded) return content.startsWith(signature)
  const head = content.slice(0, 16)
  if (content.length < 12 || !base64.test(head)) return false
  try {
    return atob(head).startsWith(signature)
  } catch {
    return false
  }
}

interface Whole {
  truncated: boolean
  /** Of the file, where that is known. */
  size: number | null
}

/** Null when it is another kind of file. */
export function checkPdfContent(pdf: PdfContent, { truncated, size }: Whole): PdfContent | 'too-large' | null {
  if (!isPdf(pdf)) return null
  const { content, encoded } = pdf
  const longest = encoded ? Math.ceil(PDF_PREVIEW_LIMIT / 3) * 4 : PDF_PREVIEW_LIMIT
  if (truncated || (size ?? 0) > PDF_PREVIEW_LIMIT || content.length > longest) return 'too-large'
  const bytes = encoded ? base64ByteLength(content) : new Blob([content]).size
  if (bytes === null) return null
  return bytes > PDF_PREVIEW_LIMIT ? 'too-large' : pdf
}

export function bytesOf({ content, encoded }: PdfContent): Uint8Array {
  return encoded ? Uint8Array.from(atob(content), (sign) => sign.charCodeAt(0)) : new TextEncoder().encode(content)
}
