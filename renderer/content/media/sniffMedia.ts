/*
 * Checks a file's first bytes against the MIME type claimed for it. Images go to the image
 * sniffer, the rest to a table of signature tests, where a type without an entry gives false.
 */
import { sniffImageType } from '#renderer/foundation/attachments/images.ts'

/** The kinds of files that begin with "ftyp". */
const brands = /^(?:iso.|mp4.|avc1|M4[AV] |qt {2}|dash|MSNV|3g..)$/s
const isIsoMedia = (head: string) => head.slice(4, 8) === 'ftyp' && brands.test(head.slice(8, 12))

const clips = new Map<string, (head: string) => boolean>([
  ['audio/wav', (head) => head.startsWith('RIFF') && head.slice(8, 12) === 'WAVE'],
  ['audio/ogg', (head) => head.startsWith('OggS')],
  ['audio/mpeg', (head) => head.startsWith('ID3') || /^\xff[\xe0-\xff]/.test(head)],
  ['audio/mp4', isIsoMedia],
  ['video/mp4', isIsoMedia],
  ['video/quicktime', isIsoMedia],
  ['video/webm', (head) => head.startsWith('\x1a\x45\xdf\xa3') && head.slice(4).includes('webm')],
])

/** Whether a file begins like one of its type. */
export function sniffMedia(bytes: Uint8Array, mime: string): boolean {
  if (mime.startsWith('image/')) return sniffImageType(bytes) === mime
  // Each byte becomes one character from 0 to 255, so signatures can be compared as strings.
  return clips.get(mime)?.(String.fromCharCode(...bytes.subarray(0, 516))) === true
}
