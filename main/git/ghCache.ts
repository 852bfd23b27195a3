/** Lets windows that ask the same of the code host share one answer, and asks it only little at once. */
import type { Clock } from '#core/clock.ts'
import type { GhAnswer } from '#core/records/pullRequests.ts'

const freshMs = 15_000
const mostAtOnce = 2

interface Entry {
  /** Null while it runs. */
  settledAt: number | null
  answer: Promise<GhAnswer<unknown>>
}

/** The first word says what kind of question it is. */
type Question = ['account' | 'repo' | 'detail', ...string[]]

export function createGhCache(clock: Pick<Clock, 'elapsed'>) {
  const entries = new Map<string, Entry>()
  const waiting: (() => void)[] = []
  let running = 0

  async function inTurn<T>(run: () => Promise<T>): Promise<T> {
    if (running < mostAtOnce) running++
    else await new Promise<void>((begin) => waiting.push(begin))
    try {
      return await run()
    } finally {
      // Whoever waits longest takes the place over.
      const next = waiting.shift()
      if (next) next()
      else running--
    }
  }

  return function cachedGhCall<Value>(
    question: Question,
    force: boolean | undefined,
    run: () => Promise<GhAnswer<Value>>,
  ): Promise<GhAnswer<Value>> {
    const key = question.join('\0')
    for (const [other, { settledAt }] of entries) {
      const isOld = settledAt !== null && clock.elapsed() - settledAt >= freshMs
      // Who reads a list anew wants to see its entries anew, too.
      if (isOld || (force && question[0] !== 'detail' && other.startsWith('detail\0'))) entries.delete(other)
    }
    const known = entries.get(key)
    if (known && (known.settledAt === null || !force)) return known.answer as Promise<GhAnswer<Value>>

    const answer = inTurn(run)
    const entry: Entry = { settledAt: null, answer }
    entries.set(key, entry)
    const forget = () => entries.get(key) === entry && entries.delete(key)
    answer.then(({ ok }) => {
      if (ok) entry.settledAt = clock.elapsed()
      else forget()
    }, forget)
    return answer
  }
}
