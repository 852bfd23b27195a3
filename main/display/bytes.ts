/** What a display says before its pictures begin, to be taken piece by piece. */
const mostHeld = 64 * 1024 * 1024

export function createBytes() {
  let chunks: Uint8Array[] = []
  let held = 0
  let isClosed = false
  let wake = () => {}

  return {
    push(chunk: Uint8Array) {
      chunks.push(chunk)
      held += chunk.length
      // With more than 64 MiB waiting the stream counts as ended, and a `take` that still lacks
      // bytes throws.
      if (held > mostHeld) isClosed = true
      wake()
    },
    end() {
      isClosed = true
      wake()
    },
    async take(length: number): Promise<Buffer> {
      while (held < length) {
        // Asked only while bytes are missing, so what came before the end can still be taken.
        if (isClosed) throw new Error('display stream ended')
        await new Promise<void>((done) => {
          // There is one `wake`, so only one `take` may wait at a time.
          wake = done
        })
      }
      const all = Buffer.concat(chunks)
      // With 2 and 4 bytes held, `take(3)` joins them and keeps the last 3.
      chunks = [all.subarray(length)]
      held -= length
      return all.subarray(0, length)
    },
    drain(): Uint8Array[] {
      // A `take` can leave an empty rest, which is no piece to hand on.
      const all = chunks.filter((chunk) => chunk.length > 0)
      chunks = []
      held = 0
      return all
    },
  }
}
