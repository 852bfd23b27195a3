/** Follows a line back through what was done to its file, to the call that wrote it. */
import { isNew, isOld, type UnifiedHunk } from '#renderer/foundation/workspace/hunks.ts'
import type { ProvenanceCall } from './calls.ts'

/** What one call has done to the file. */
export interface Touch {
  call: ProvenanceCall
  hunks: readonly UnifiedHunk[]
  /** There was more, and nobody has kept it. */
  isCut: boolean
}

/** One call or more of a conversation. */
export interface LaterTouch {
  thread: string
  at: string
  calls: number
}

export interface LineOrigin {
  call: ProvenanceCall
  /** Other conversations that have changed the file since. */
  later: LaterTouch[]
}

const plain = (text: string) => text.replace(/\r$/, '')

/** A line such as "}" stands in many places: it says nothing of who wrote this one. */
const isTelling = (text: string) => (text.match(/[\p{L}\d]/gu)?.length ?? 0) >= 10

const firstLine = (start: number, count: number) => (count === 0 ? start + 1 : start)

/** Where the lines of a hunk stand, in the old file and in the new one. */
function numbered({ oldStart, newStart, lines }: UnifiedHunk) {
  let before = firstLine(oldStart, lines.filter(isOld).length)
  let now = firstLine(newStart, lines.filter(isNew).length)
  return lines.map(({ type, text }) => ({
    ...{ type, text: plain(text) },
    before: type === '+' ? null : before++,
    now: type === '-' ? null : now++,
  }))
}

/** The number that the line had before. With its text where the patch shows it, and null if it wasn't there. */
export function lineBeforePatch(
  hunks: readonly UnifiedHunk[],
  line: number,
): { text: string | null; line: number | null } {
  let offset = 0
  for (const hunk of hunks) {
    const count = hunk.lines.filter(isNew).length
    const start = firstLine(hunk.newStart, count)
    if (line < start) break
    const found = line < start + count && numbered(hunk).find(({ now }) => now === line)
    if (found) return { text: found.text, line: found.before }
    offset += count - hunk.lines.filter(isOld).length
  }
  return { text: null, line: line - offset }
}

/** Where the patch took a line away that it put somewhere else. */
const movedFrom = (hunks: readonly UnifiedHunk[], text: string): number | null =>
  isTelling(text)
    ? (hunks.flatMap(numbered).find((line) => line.now === null && line.text === text)?.before ?? null)
    : null

const hasWritten = ({ hunks }: Touch, text: string) =>
  movedFrom(hunks, text) === null &&
  hunks.some(({ lines }) => lines.some((line) => line.type === '+' && plain(line.text) === text))

/** The newest first. */
export function groupByThread(touches: readonly Touch[]): LaterTouch[] {
  const threads = new Map<string, LaterTouch>()
  for (const { call } of touches) {
    const known = threads.get(call.thread)
    if (known) known.calls++
    else threads.set(call.thread, { thread: call.thread, at: call.at, calls: 1 })
  }
  return [...threads.values()]
}

/**
 * `touches` come the newest first, and no more of them are read than are needed. Where somebody else has written in the file
 * between two of them, its numbers no longer lead anywhere: then the newest call counts that wrote such a line at all.
 */
export async function traceLineOrigin(
  touches: AsyncIterable<Touch>,
  asked: { line: number; text: string },
): Promise<LineOrigin | null> {
  const text = plain(asked.text)
  const seen: Touch[] = []
  let line: number | null = asked.line
  let likely: ProvenanceCall | null = null
  const by = (call: ProvenanceCall): LineOrigin => ({
    call,
    later: groupByThread(seen.filter((one) => one.call.thread !== call.thread && one.call.at > call.at)),
  })
  for await (const touch of touches) {
    seen.push(touch)
    const { call, hunks, isCut } = touch
    if (!likely && isTelling(text) && hasWritten(touch, text)) likely = call
    if (line !== null) {
      const before = lineBeforePatch(hunks, line)
      const isSame = before.text === null || before.text === text
      const isNewHere = before.text !== null && before.line === null
      const from = isNewHere ? movedFrom(hunks, text) : before.line
      if (isSame && isNewHere && from === null) return by(call)
      line = isSame && !(isCut && before.text === null) ? from : null
    }
    if (line === null && likely) return by(likely)
  }
  return likely && by(likely)
}
