/** Reads the pictures of a screen out of what the Engine's display says (RFC 6143), and draws them. */

const largestSide = 16_384
const longestCutText = 1_048_576

/** What has come and isn't read yet. */
export class DisplayByteQueue {
  private chunks: Uint8Array[] = []
  length = 0

  push(chunk: Uint8Array) {
    if (chunk.length === 0) return
    this.chunks.push(chunk)
    this.length += chunk.length
  }

  /** The first bytes, which stay. Nothing is copied while they lie in one chunk. */
  peek(count: number): Uint8Array {
    const [first] = this.chunks
    if (first && first.length >= count) return first.subarray(0, count)
    const all = new Uint8Array(count)
    let at = 0
    for (const chunk of this.chunks) {
      if (at === count) break
      const piece = chunk.subarray(0, count - at)
      all.set(piece, at)
      at += piece.length
    }
    return all
  }

  take(count: number): Uint8Array {
    const taken = this.peek(count)
    this.length -= count
    for (let left = count; left > 0; ) {
      const first = this.chunks[0]!
      if (first.length > left) this.chunks[0] = first.subarray(left)
      else this.chunks.shift()
      left -= Math.min(left, first.length)
    }
    return taken
  }
}

const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)

const messages = { update: 0, colours: 1, bell: 2, cutText: 3, endOfUpdates: 150 }
const encodings = { raw: 0, copy: 1, size: -223 }

export interface DisplayNews {
  size(width: number, height: number): void
  /** All of an update is drawn. */
  frame(): void
  /** It said something that can't be. Nothing is drawn any more. */
  fail(): void
}

export class DisplayFrameDecoder {
  private readonly queue = new DisplayByteQueue()
  private readonly context: CanvasRenderingContext2D
  private isSized = false
  private rectangles = 0
  private hasFailed = false

  private readonly canvas: HTMLCanvasElement
  private readonly news: DisplayNews

  constructor(canvas: HTMLCanvasElement, news: DisplayNews) {
    this.canvas = canvas
    this.news = news
    this.context = canvas.getContext('2d', { alpha: false })!
  }

  push(chunk: Uint8Array) {
    if (this.hasFailed) return
    this.queue.push(chunk)
    try {
      while (this.step());
    } catch {
      this.hasFailed = true
      this.news.fail()
    }
  }

  /** False: more has to come first. */
  private step(): boolean {
    if (!this.isSized) {
      if (this.queue.length < 4) return false
      const size = viewOf(this.queue.take(4))
      this.resize(size.getUint16(0), size.getUint16(2))
      this.isSized = true
      return true
    }
    return this.rectangles > 0 ? this.rectangle() : this.message()
  }

  private resize(width: number, height: number) {
    if (Math.min(width, height) < 1 || Math.max(width, height) > largestSide) throw new RangeError('No such screen')
    // The same size again would wipe away the last picture of a stream that was lost.
    if (this.canvas.width !== width) this.canvas.width = width
    if (this.canvas.height !== height) this.canvas.height = height
    this.news.size(width, height)
  }

  private message(): boolean {
    const { queue } = this
    if (queue.length < 1) return false
    const [type] = queue.peek(1)
    if (type === messages.bell || type === messages.endOfUpdates) return this.skip(1)
    if (type === messages.update) {
      if (queue.length < 4) return false
      this.rectangles = viewOf(queue.take(4)).getUint16(2)
      if (this.rectangles === 0) this.news.frame()
      return true
    }
    if (type === messages.colours) return queue.length >= 6 && this.skip(6 + 6 * viewOf(queue.peek(6)).getUint16(4))
    if (type !== messages.cutText) throw new Error('No such message')
    if (queue.length < 8) return false
    const length = viewOf(queue.peek(8)).getUint32(4)
    if (length > longestCutText) throw new RangeError('Too long a text')
    return this.skip(8 + length)
  }

  private skip(count: number): boolean {
    if (this.queue.length < count) return false
    this.queue.take(count)
    return true
  }

  private rectangle(): boolean {
    const { queue, canvas, context } = this
    if (queue.length < 12) return false
    const head = viewOf(queue.peek(12))
    const [x, y, width, height] = [head.getUint16(0), head.getUint16(2), head.getUint16(4), head.getUint16(6)]
    const encoding = head.getInt32(8)
    const isSize = encoding === encodings.size
    // What is announced has to fit before it is waited for: it could be more than there is memory.
    if (!isSize && (x + width > canvas.width || y + height > canvas.height)) throw new RangeError('Beyond the screen')
    const length = { [encodings.raw]: width * height * 4, [encodings.copy]: 4, [encodings.size]: 0 }[encoding]
    if (length === undefined) throw new Error('No such encoding')
    if (queue.length < 12 + length) return false
    queue.take(12)
    const data = queue.take(length)
    if (isSize) this.resize(width, height)
    else if (width > 0 && height > 0) {
      if (encoding === encodings.raw) context.putImageData(new ImageData(opaque(data), width, height), x, y)
      else {
        const from = viewOf(data)
        const [left, top] = [from.getUint16(0), from.getUint16(2)]
        context.drawImage(canvas, left, top, width, height, x, y, width, height)
      }
    }
    this.rectangles--
    if (this.rectangles === 0) this.news.frame()
    return true
  }
}

/** The fourth byte of each pixel says nothing yet. */
function opaque(pixels: Uint8Array): Uint8ClampedArray<ArrayBuffer> {
  const { buffer, byteOffset, length } = pixels
  // Most pictures lie there as they can be used. A copy costs more than drawing.
  const own =
    buffer instanceof ArrayBuffer && byteOffset % 4 === 0
      ? new Uint8ClampedArray(buffer, byteOffset, length)
      : new Uint8ClampedArray(pixels)
  const words = new Uint32Array(own.buffer, own.byteOffset, length / 4)
  const [last] = new Uint32Array(new Uint8Array([0, 0, 0, 255]).buffer)
  for (let at = 0; at < words.length; at++) words[at]! |= last!
  return own
}
