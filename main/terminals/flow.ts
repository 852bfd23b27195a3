/**
 * The output of one terminal on its way to a page. The latest of it is kept, so that a page which comes back sees what was
 * there. A page that can't follow holds the program up. One that isn't there never does: the oldest output goes instead.
 */
import type { Clock } from '#core/clock.ts'
import { textPieces } from '#core/records/terminals.ts'
import { createLatest } from '#core/terminals/latest.ts'

export interface FlowNeeds {
  clock: Clock
  send(text: string): void
  /** Stops reading from the program, or goes on. */
  hold(held: boolean): void
}

export type Flow = ReturnType<typeof createFlow>

/** All lengths count UTF-16 units, as the page does. */
const mostAtOnce = 32_768
const batchMs = 6
const mostUnseen = 524_288
const fewUnseen = 131_072

export function createFlow({ clock, send, hold }: FlowNeeds) {
  const latest = createLatest()
  let queue = ''
  let cancelFlush: (() => void) | null = null
  let isAttached = false
  /** Sent, and not yet shown by the page. */
  let unseen = 0
  let isHeld = false

  function setHeld(held: boolean) {
    if (held === isHeld) return
    isHeld = held
    hold(held)
  }

  function dropQueue() {
    cancelFlush?.()
    cancelFlush = null
    queue = ''
  }

  function flush() {
    const text = queue
    dropQueue()
    if (!isAttached) return
    for (const piece of textPieces(text, mostAtOnce)) {
      unseen += piece.length
      send(piece)
    }
    if (unseen > mostUnseen) setHeld(true)
  }

  return {
    take(text: string) {
      latest.add(text)
      if (!isAttached) return
      queue += text
      if (queue.length >= mostAtOnce) flush()
      else cancelFlush ??= clock.after(batchMs, flush)
    },

    /** From here on the page gets what comes; the answer is what came before. */
    attach() {
      dropQueue()
      isAttached = true
      unseen = 0
      setHeld(false)
      return { replay: latest.text(), trimmed: latest.isTrimmed }
    },

    clear: latest.clear,

    /** Of what a program has drawn on the whole screen, something is missing. */
    get isPatchy() {
      return latest.isPatchy
    },

    detach() {
      dropQueue()
      isAttached = false
      unseen = 0
      setHeld(false)
    },

    acknowledge(shown: number) {
      unseen = Math.max(0, unseen - shown)
      if (unseen <= fewUnseen) setHeld(false)
    },

    /** Nothing more comes: what waits goes out now. */
    flush,
  }
}
