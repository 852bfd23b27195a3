/** Lets a change happen once, however often it is asked for with the same key: also after the platform was killed. */
import type { Clock } from '#core/clock.ts'
import type { Store } from '#platform/store/store.ts'
import type { Answer } from './route.ts'

const month = 30 * 86_400_000

export function createRepeats({ store, clock }: { store: Store; clock: Clock }) {
  const running = new Map<string, Promise<Answer>>()
  store.run('delete from operations where at < ?', clock.now() - month)

  /** A refusal may not hold any more at the next try, and neither may "not yet". */
  function keep(key: string, answer: Answer) {
    if (answer.status >= 300 || answer.isPassing) return
    store.run('insert or replace into operations values (?, ?, ?)', key, JSON.stringify(answer), clock.now())
  }

  /** What `act` does before its first wait is kept together with its answer, if it has one by then. */
  return function once(key: string, act: () => Answer | Promise<Answer>): Answer | Promise<Answer> {
    const now = running.get(key)
    if (now) return now
    const earlier = store.get<{ answer: string }>('select answer from operations where key = ?', key)
    if (earlier) return JSON.parse(earlier.answer)
    const begun = store.write(() => {
      const answer = act()
      if (!(answer instanceof Promise)) keep(key, answer)
      return answer
    })
    if (!(begun instanceof Promise)) return begun
    const whole = begun
      .then((answer) => {
        keep(key, answer)
        return answer
      })
      .finally(() => running.delete(key))
    running.set(key, whole)
    return whole
  }
}
