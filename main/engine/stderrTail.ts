/** The last of what a program wrote as errors, however much it writes. */
export class StderrTail {
  readonly max: number
  private chunks: Uint8Array[] = []
  private size = 0
  private cut = false

  constructor(max: number) {
    this.max = max
  }

  push(chunk: Uint8Array) {
    this.chunks.push(chunk)
    this.size += chunk.length
    // Dropped only while the rest still holds the last `max` bytes.
    while (this.chunks.length > 1 && this.size - this.chunks[0]!.length >= this.max) {
      this.size -= this.chunks.shift()!.length
      this.cut = true
    }
  }

  /** As plain text of whole lines. */
  text() {
    const all = Buffer.concat(this.chunks)
    const text = all
      .subarray(-this.max)
      .toString('utf8')
      .replace(/\u001b\[[0-?]*[ -/]*[@-~]/g, '')
    const lineEnd = this.cut || all.length > this.max ? text.indexOf('\n') : -1
    return (lineEnd === text.length - 1 ? text : text.slice(lineEnd + 1)).trimEnd()
  }
}

export function stderrSuffix(tail: StderrTail | null) {
  const text = tail?.text()
  return text ? `\nstderr (last 4 KB):\n${text}` : ''
}
