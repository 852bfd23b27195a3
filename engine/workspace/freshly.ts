/**
 * Lets one answer at a time be worked out for each question. Who asks while that happens gets the next one: the answer
 * on its way may be older than what made them ask. All who wait share it.
 */
export function createFreshly() {
  const running = new Map<string, Promise<unknown>>()
  const next = new Map<string, Promise<unknown>>()

  function begin<T>(question: string, work: () => Promise<T>): Promise<T> {
    const answer = work().finally(() => running.get(question) === answer && running.delete(question))
    running.set(question, answer)
    return answer
  }

  return function freshly<T>(question: string, work: () => Promise<T>): Promise<T> {
    const current = running.get(question)
    if (!current) return begin(question, work)
    let waiting = next.get(question) as Promise<T> | undefined
    if (!waiting) {
      const start = () => {
        next.delete(question)
        return begin(question, work)
      }
      waiting = current.then(start, start)
      next.set(question, waiting)
    }
    return waiting
  }
}
