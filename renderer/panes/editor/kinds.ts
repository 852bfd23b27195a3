/** What a file is for the editor: text to write in, or something to look at. */
import { ATTACHMENT_LIMITS } from '#core/records/images.ts'
import { headBytes, sniffImageType } from '#renderer/foundation/attachments/images.ts'
import type { ImageType } from '#renderer/foundation/attachments/items.ts'
import type { WorkspaceFileContent } from '#renderer/foundation/state/shared/files.ts'
import { type ParsedNotebook, parseNotebook } from '#renderer/panes/previews/notebook.ts'
import { base64ByteLength, checkPdfContent, type PdfContent } from '#renderer/panes/previews/pdf.ts'

/** Longer texts can be read, and not changed. */
const longestEditable = 3 * 1024 * 1024

export interface TextFile {
  kind: 'text'
  text: string
  /** Only its beginning is here. */
  isCut: boolean
}

interface ImageFile {
  kind: 'image'
  mime: ImageType
  /** In base64. */
  data: string
  isTooLarge: boolean
}

export type FileKind =
  | TextFile
  | ImageFile
  | { kind: 'pdf'; content: PdfContent | 'too-large' }
  | { kind: 'notebook'; notebook: ParsedNotebook }
  | { kind: 'binary' }

/** The file as it stands on disk. */
export type DiskFile = FileKind & {
  /** Names this very content. Null where the Engine has no names for them. */
  revision: string | null
  /** In bytes. */
  size: number | null
}

export function fileOf(path: string, answer: WorkspaceFileContent): DiskFile {
  const { revision = null, size = null } = answer
  return { ...kindOf(path, answer), revision, size }
}

function kindOf(path: string, answer: WorkspaceFileContent): FileKind {
  const { content, truncated, size = null, preview_unavailable } = answer
  if (preview_unavailable) return { kind: 'binary' }
  const encoded = answer.encoding === 'base64'
  const pdf = checkPdfContent({ content, encoded }, { truncated, size })
  if (pdf) return { kind: 'pdf', content: pdf }
  if (encoded) return imageOf(content, truncated) ?? { kind: 'binary' }
  if (/\.ipynb$/i.test(path)) {
    return { kind: 'notebook', notebook: truncated ? { kind: 'too-large' } : parseNotebook(content) }
  }
  return { kind: 'text', text: content, isCut: truncated }
}

export function imageOf(data: string, truncated: boolean): ImageFile | null {
  const mime = sniffImageType(Uint8Array.from(headOf(data), (sign) => sign.charCodeAt(0)))
  if (!mime) return null
  const bytes = base64ByteLength(data)
  return { kind: 'image', mime, data, isTooLarge: truncated || bytes === null || bytes > ATTACHMENT_LIMITS.bytes }
}

function headOf(data: string): string {
  try {
    return atob(data.slice(0, Math.ceil(headBytes / 3) * 4))
  } catch {
    return ''
  }
}

export const isTooLongToEdit = ({ text, size }: TextFile & { size: number | null }): boolean =>
  (size ?? new Blob([text]).size) > longestEditable
