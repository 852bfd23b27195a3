/** Whether the person looks at this window. */
import { useEffect, useState } from 'react'
import { type Clock, systemClock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'

/** Who looks something up elsewhere, with the window still in sight, is back soon. */
export const AWAY_MIN_MS = 2500

const isVisible = () => document.visibilityState !== 'hidden'
export const windowAttentive = (): boolean => isVisible() && document.hasFocus()

/** Tells at once how it is, and each time that it changes. */
export function followAttention(clock: Clock, heard: (attentive: boolean) => void): Off {
  let now = windowAttentive()
  let cancel: Off = () => {}
  const set = (attentive: boolean) => {
    if (attentive === now) return
    now = attentive
    heard(now)
  }
  const look = () => {
    cancel()
    if (isVisible() && !document.hasFocus()) cancel = clock.after(AWAY_MIN_MS, () => set(windowAttentive()))
    else set(windowAttentive())
  }
  addEventListener('focus', look)
  addEventListener('blur', look)
  document.addEventListener('visibilitychange', look)
  heard(now)
  return () => {
    cancel()
    removeEventListener('focus', look)
    removeEventListener('blur', look)
    document.removeEventListener('visibilitychange', look)
  }
}

export function useWindowAttention(): boolean {
  const [attentive, setAttentive] = useState(windowAttentive)
  useEffect(() => followAttention(systemClock, setAttentive), [])
  return attentive
}
