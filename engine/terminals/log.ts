import { createLatest } from '#core/terminals/latest.ts'

/**
 * What a terminal has shown: the latest of it for whoever begins to look, then byte by byte what follows. Each byte has its
 * number, counted from the first one that ever came.
 */
export function createLog(limit = 512 * 1024) {
  // A letter of its text is a byte here.
  const latest = createLatest()
  let pieces: Buffer[] = []
  let size = 0
  let end = 0

  function join() {
    const all = Buffer.concat(pieces)
    // A copy, so that what is gone takes no memory.
    pieces = [all.length > limit ? Buffer.from(all.subarray(-limit)) : all]
    size = pieces[0]!.length
  }

  return {
    write(chunk: Buffer) {
      latest.add(chunk.toString('latin1'))
      pieces.push(chunk)
      size += chunk.length
      end += chunk.length
      if (size > limit * 2 || pieces.length > 4096) join()
    },
    read(cursor: number, most: number) {
      if (cursor === 0) {
        return { offset: 0, next: end, gap: latest.isTrimmed, data: Buffer.from(latest.text(), 'latin1') }
      }
      if (pieces.length !== 1 || size > limit) join()
      const start = end - size
      const offset = Math.min(Math.max(cursor, start), end)
      const data = pieces[0]!.subarray(offset - start, offset - start + most)
      return { offset, next: offset + data.length, gap: cursor < start, data }
    },
    clear: latest.clear,
    get endsLine() {
      return end === 0 || pieces.at(-1)?.at(-1) === 10
    },
    /** Of what a program has drawn on the whole screen, something is missing. */
    get isPatchy() {
      return latest.isPatchy
    },
  }
}
