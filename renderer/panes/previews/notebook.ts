/** Reads notebooks in the Jupyter format, version 4. A broken or oversized one ends in a word, not in a guess. */
import { ATTACHMENT_LIMITS, type MessageImage } from '#core/records/images.ts'
import { read, record, words } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { base64ByteLength } from './pdf.ts'

/**
 * Only the bytes lead to `too-large`. More than 1000 cells, or more than 1000 outputs in one cell,
 * fail the schema and make the notebook `invalid`.
 */
const limits = { bytes: 4 * 1024 * 1024, cells: 1000, outputs: 1000 }

export type NotebookOutput =
  { kind: 'text'; text: string } | { kind: 'image'; image: MessageImage } | { kind: 'unavailable' }

export interface NotebookCell {
  kind: 'markdown' | 'raw' | 'code'
  source: string
  outputs: NotebookOutput[]
}

export type ParsedNotebook = { kind: 'ready'; cells: NotebookCell[] } | { kind: 'too-large' } | { kind: 'invalid' }

/**
 * Text may come whole or in pieces. Pieces are joined with nothing between them, as they carry
 * their own line breaks: ['a\n', 'b'] becomes 'a\nb'.
 */
const Lines = z.union([words, z.array(words)]).transform((text) => (typeof text === 'string' ? text : text.join('')))

/**
 * Fields not named here are let through, but an output of another type fails the schema, and with
 * it the whole notebook.
 */
const Output = z.discriminatedUnion('output_type', [
  z.looseObject({ output_type: z.literal('stream'), text: Lines }),
  z.looseObject({ output_type: z.literal('error'), ename: words, evalue: words, traceback: z.array(words) }),
  z.looseObject({
    output_type: z.enum(['display_data', 'execute_result']),
    data: z.record(words, z.unknown()),
  }),
])

const Cell = z.discriminatedUnion('cell_type', [
  z.looseObject({ cell_type: z.enum(['markdown', 'raw']), source: Lines }),
  z.looseObject({ cell_type: z.literal('code'), source: Lines, outputs: z.array(Output).max(limits.outputs) }),
])

const Notebook = record(() => ({ nbformat: z.literal(4), cells: z.array(Cell).max(limits.cells) }))

export function parseNotebook(text: string): ParsedNotebook {
  // The length is a cheap first test: UTF-8 never takes fewer bytes than a string has units. The
  // exact count is needed for the rest: 3,000,000 letters of two bytes each pass the first test,
  // yet make 6,000,000 bytes, over the limit of 4,194,304.
  if (text.length > limits.bytes || new Blob([text]).size > limits.bytes) return { kind: 'too-large' }
  let notebook: z.output<typeof Notebook> | null
  try {
    // Text that isn't JSON throws, and JSON of another shape reads as null; both end as `invalid`.
    notebook = read(Notebook, JSON.parse(text))
  } catch {
    notebook = null
  }
  if (!notebook) return { kind: 'invalid' }
  const cells = notebook.cells.map((cell) => ({
    kind: cell.cell_type,
    source: cell.source,
    outputs: cell.cell_type === 'code' ? cell.outputs.map(outputOf) : [],
  }))
  return { kind: 'ready', cells }
}

/** Programs write for a terminal, which would make colours of these. */
const colours = /\x1b\[[\d;]*m/g
/**
 * Takes out the colour codes: '\x1b[31mred\x1b[0m' becomes 'red'.
 */
const printed = (text: string): NotebookOutput => ({ kind: 'text', text: text.replace(colours, '') })

function outputOf(output: z.output<typeof Output>): NotebookOutput {
  if (output.output_type === 'stream') return printed(output.text)
  if (output.output_type === 'error') {
    const { traceback, ename, evalue } = output
    // Without a traceback, the name and the value of the error stand in for it.
    return printed(traceback.length > 0 ? traceback.join('\n') : `${ename}: ${evalue}`)
  }
  // Null when the output has no such type or its value isn't text.
  const shown = (type: string) => read(Lines, output.data[type])
  // One output can hold the same result in several types. The order of the permitted picture types
  // decides which is taken, and plain text counts only when there is no picture.
  const mime = ATTACHMENT_LIMITS.mimes.find((type) => shown(type) !== null)
  if (mime) return imageOf(mime, shown(mime)!)
  const text = shown('text/plain')
  return text === null ? { kind: 'unavailable' } : { kind: 'text', text }
}

function imageOf(mime: MessageImage['mime'], text: string): NotebookOutput {
  const dataBase64 = text.replace(/\s+/g, '')
  // Line breaks within the base64 are gone by now, as they would make it invalid. Null for a
  // broken text and 0 for an empty one both lead to `unavailable`.
  const size = base64ByteLength(dataBase64)
  return size && size <= ATTACHMENT_LIMITS.bytes
    ? { kind: 'image', image: { mime, dataBase64 } }
    : { kind: 'unavailable' }
}
