/** Hands each frame of an event stream to who listens to that stream, also when it comes before the stream has a name. */
import type { Clock } from '#core/clock.ts'
import type { StreamFrame } from '#core/records/streams.ts'

const EARLY_STREAMS = 64
const EARLY_FRAMES = 256
const EARLY_MS = 15_000
const CLOSED_IDS = 256

type Hear = (frame: StreamFrame) => void

const isLast = ({ kind }: StreamFrame) => kind === 'end' || kind === 'error'

export function frameRouter({ elapsed }: Pick<Clock, 'elapsed'>) {
  const listeners = new Map<string, Hear>()
  const early = new Map<string, { at: number; frames: StreamFrame[] }>()
  /** In the order in which they ended; what still comes for them belongs to nobody. */
  const closed = new Set<string>()
  let opening = 0

  function close(id: string) {
    const listened = listeners.delete(id)
    early.delete(id)
    closed.delete(id)
    closed.add(id)
    const [oldest] = closed
    if (closed.size > CLOSED_IDS) closed.delete(oldest!)
    return listened
  }

  function hold(frame: StreamFrame) {
    const id = frame.subscription
    if (opening === 0 || closed.has(id)) return
    for (const [other, { at }] of early) if (elapsed() - at > EARLY_MS) early.delete(other)
    const held = early.get(id)
    if (held) {
      if (held.frames.length < EARLY_FRAMES) held.frames.push(frame)
    } else if (early.size < EARLY_STREAMS) early.set(id, { at: elapsed(), frames: [frame] })
  }

  return {
    deliver(frame: StreamFrame) {
      const hear = listeners.get(frame.subscription)
      if (!hear) return hold(frame)
      if (isLast(frame)) close(frame.subscription)
      hear(frame)
    },
    /** `start` opens a stream and answers its id. The answer ends it here and says whether anybody still listened. */
    async open(start: () => Promise<string>, hear: Hear): Promise<() => boolean> {
      let id: string | undefined
      let frames: StreamFrame[] = []
      opening++
      try {
        id = await start()
        frames = early.get(id)?.frames ?? []
      } finally {
        opening--
        if (id !== undefined) early.delete(id)
        if (opening === 0) early.clear()
      }
      const stream = id
      if (frames.some(isLast)) close(stream)
      else listeners.set(stream, hear)
      for (const frame of frames) hear(frame)
      return () => close(stream)
    },
  }
}
