/** The latest of what a terminal has shown. Each byte has its number, counted from the first one that ever came. */
export function createLog(limit = 512 * 1024) {
  let pieces: Buffer[] = []
  let size = 0
  let end = 0

  /** Into one piece, from the beginning of a line if something had to go. */
  function join() {
    const all = Buffer.concat(pieces)
    const from = all.length > limit ? all.indexOf(10, all.length - limit) + 1 || all.length - limit : 0
    // A copy, so that what is gone takes no memory.
    pieces = [from ? Buffer.from(all.subarray(from)) : all]
    size = all.length - from
  }

  return {
    write(chunk: Buffer) {
      pieces.push(chunk)
      size += chunk.length
      end += chunk.length
      if (size > limit * 2 || pieces.length > 4096) join()
    },
    read(cursor: number, most: number) {
      if (pieces.length !== 1 || size > limit) join()
      const start = end - size
      const offset = Math.min(Math.max(cursor, start), end)
      const data = pieces[0]!.subarray(offset - start, offset - start + most)
      return { offset, next: offset + data.length, gap: cursor < start, data }
    },
    get endsLine() {
      return end === 0 || pieces.at(-1)?.at(-1) === 10
    },
  }
}
