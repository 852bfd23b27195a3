import { StringDecoder } from 'node:string_decoder'
import { stripVTControlCharacters } from 'node:util'

/** Keeps the beginning and the end of what a program writes, within a limit; what lay between is only counted. */
export function createOutput(limit: number, end: number = Math.floor(limit * 0.75)) {
  const head: Buffer[] = []
  let tail: Buffer[] = []
  let room = limit - end
  let tailSize = 0
  /** Bytes that are gone, and so missing between head and tail. */
  let gone = 0

  function write(chunk: Buffer) {
    const first = chunk.subarray(0, room)
    if (first.length) head.push(first)
    room -= first.length
    const rest = chunk.subarray(first.length)
    if (!rest.length) return
    tail.push(rest)
    tailSize += rest.length
    // Put together now and then, so that neither many small pieces nor one copy a piece become dear.
    if (tailSize > end * 2 || tail.length > 4096) trim()
  }

  function trim() {
    const all = Buffer.concat(tail)
    const kept = all.subarray(Math.max(0, all.length - end))
    gone += all.length - kept.length
    tail = [kept]
    tailSize = kept.length
  }

  return {
    write,
    /** More than nothing once some of it had to go. */
    get left() {
      return gone + Math.max(0, tailSize - end)
    },
    read() {
      trim()
      return { head: Buffer.concat(head), tail: tail[0]!, left: gone }
    },
  }
}

export type Output = ReturnType<typeof createOutput>

/** Text of both ends, cut at whole lines where something is missing between them. */
export function outputText({ head, tail, left }: ReturnType<Output['read']>): string {
  if (!left) return Buffer.concat([head, tail]).toString()
  const before = head.subarray(0, head.lastIndexOf(10) + 1 || head.length)
  const after = tail.subarray(tail.indexOf(10) + 1)
  const missing = left + head.length - before.length + tail.length - after.length
  return `${before}… ${missing.toLocaleString('en')} bytes left out …\n${after}`
}

/** As a person sees it: without the signs that colour a terminal, and of a line that was written over and over the last. */
export const plainText = (text: string) =>
  stripVTControlCharacters(text)
    .split('\n')
    .map((line) => line.slice(line.lastIndexOf('\r', line.length - 2) + 1))
    .join('\n')

/** The longest sign that may come in two pieces. */
const longestSign = 256

/**
 * Passes on what a program writes to a terminal as if it had written into a pipe. Of a line that is written over and over
 * it passes on less, so that what matters isn't crowded out.
 */
export function withoutTerminal(write: (chunk: Buffer) => void): (chunk: Buffer) => void {
  const decoder = new StringDecoder()
  let rest = ''
  return (chunk) => {
    let text = rest + decoder.write(chunk)
    const sign = text.lastIndexOf('\x1b')
    const isCut = sign >= 0 && text.length - sign < longestSign && !wholeSign.test(text.slice(sign))
    const end = isCut ? sign : text.endsWith('\r') ? text.length - 1 : text.length
    rest = text.slice(end)
    text = text.slice(0, end)
    if (text.includes('\x1b')) text = stripVTControlCharacters(text)
    text = text.replaceAll('\r\n', '\n')
    if (text.includes('\r')) text = text.split('\n').map(fromLastReturn).join('\n')
    if (text) write(Buffer.from(text))
  }
}

/** With that sign, because the line may have begun in an earlier piece. */
const fromLastReturn = (line: string) => line.slice(Math.max(0, line.lastIndexOf('\r', line.length - 2)))

/** "ESC [ 31 m", "ESC ] title BEL", "ESC ( B" and "ESC =". */
const wholeSign = /^\x1b(\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(\x07|\x1b\\)|[ -/]+[0-~]|[0-Z\\^-~])/
