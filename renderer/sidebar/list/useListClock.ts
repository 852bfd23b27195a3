import { useEffect, useState } from 'react'

const tickMs = 30_000

/** The time by which rows tell their age. It rests while nobody can see them. */
export function useListClock(): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    let timer: ReturnType<typeof setInterval> | undefined
    const tick = () => setNow(Date.now())
    const restart = () => {
      clearInterval(timer)
      if (document.hidden) return
      tick()
      timer = setInterval(tick, tickMs)
    }
    restart()
    document.addEventListener('visibilitychange', restart)
    return () => {
      clearInterval(timer)
      document.removeEventListener('visibilitychange', restart)
    }
  }, [])
  return now
}
