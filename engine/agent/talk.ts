import type { Clock } from '#core/clock.ts'
import type { Turn } from './provider.ts'

export type Talk = ReturnType<typeof createTalk>

/** Quick enough not to be waited for, slow enough to be followed. */
const pieceEvery = 50
const earEvery = 150

/** Speaks with the person during one turn, and hears what they say meanwhile. */
export function createTalk(turn: Turn, clock: Clock) {
  /** What was said since, oldest first; each word is heard once. */
  const next = (): string | undefined => turn.takeSteers(1)[0]?.text

  /** Rejects as soon as the turn ends. */
  function wait(ms: number): Promise<void> {
    return new Promise((done, failed) => {
      const stop = () => {
        cancel()
        failed(turn.signal.reason)
      }
      const cancel = clock.after(ms, () => {
        turn.signal.removeEventListener('abort', stop)
        done()
      })
      if (turn.signal.aborted) stop()
      else turn.signal.addEventListener('abort', stop, { once: true })
    })
  }

  /** Streams a reply in small pieces. When the person says something, it ends with the line that it is on. */
  async function say(markdown: string) {
    const reply = turn.reply()
    for (const piece of piecesOf(markdown)) {
      await reply.write(piece)
      if (piece.endsWith('\n') && turn.hasSteers()) break
      await wait(pieceEvery)
    }
    await reply.end()
  }

  /** Waits for something that takes its time, and lets `answer` see to what is said until then. */
  async function during<T>(work: Promise<T>, answer: (words: string) => Promise<void>): Promise<T> {
    let over = false
    const end = () => {
      over = true
    }
    const settled = work.then(end, end)
    while (!over) {
      await Promise.race([settled, wait(earEvery)])
      const words = over ? undefined : next()
      if (words !== undefined) await answer(words)
    }
    return work
  }

  return { next, say, during }
}

/**
 * Two or three words at a time, more of a long text, so that none takes longer than some six seconds. A line ends a
 * piece: Markdown grows line by line.
 */
export function piecesOf(text: string): string[] {
  const size = Math.max(12, Math.ceil(text.length / 120))
  return text.match(new RegExp(`[^\\n]{0,${size}}[^\\s]*[^\\S\\n]*\\n*`, 'g'))?.filter(Boolean) ?? []
}
