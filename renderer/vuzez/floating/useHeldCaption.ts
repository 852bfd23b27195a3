import { useEffect, useRef, useState } from 'react'
import { systemClock } from '#core/clock.ts'
import type { VuzezMark } from '#renderer/foundation/thread/types.ts'

const HOLD_MS = 1000

interface Told {
  caption: string
  mark: VuzezMark | null
}

/** Words that change more often than once a second can't be read. Only a need is said at once. */
export function useHeldCaption(caption: string, mark: VuzezMark | null): Told {
  const [held, hold] = useState<Told>({ caption, mark })
  const changedAt = useRef(Number.NEGATIVE_INFINITY)
  useEffect(() => {
    const apply = () => {
      changedAt.current = systemClock.elapsed()
      hold((now) => (now.caption === caption && now.mark === mark ? now : { caption, mark }))
    }
    const wait = mark === 'lantern' ? 0 : changedAt.current + HOLD_MS - systemClock.elapsed()
    if (wait > 0) return systemClock.after(wait, apply)
    apply()
  }, [caption, mark])
  return held
}
