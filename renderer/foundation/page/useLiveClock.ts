import { useEffect, useState } from 'react'

/** The time, which goes on while `active` and somebody sees the page, and stands still otherwise. */
export function useLiveClock(active: boolean, intervalMs = 1000): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!active) return
    const tick = () => {
      if (!document.hidden) setNow(Date.now())
    }
    tick()
    const timer = setInterval(tick, intervalMs)
    return () => clearInterval(timer)
  }, [active, intervalMs])
  return now
}
