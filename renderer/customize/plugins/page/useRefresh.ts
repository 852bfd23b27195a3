import { useRef, useState } from 'react'

/** So long one sees that something is done. */
const LEAST_MS = 400

/** Reads everything anew, when the person wants it. `round` is another number then. */
export function useRefresh(...reads: (() => Promise<unknown>)[]) {
  const [round, setRound] = useState(0)
  const [refreshing, setRefreshing] = useState(false)
  const isBusy = useRef(false)

  async function refreshAll() {
    if (isBusy.current) return
    isBusy.current = true
    setRefreshing(true)
    setRound((count) => count + 1)
    await Promise.all([...reads.map((read) => read()), new Promise((done) => setTimeout(done, LEAST_MS))])
    isBusy.current = false
    setRefreshing(false)
  }

  return { round, refreshing, refreshAll }
}
