import { useEffect, useState } from 'react'
import { afterFrame, afterTask } from '#renderer/kit/core/page/timing.ts'

/**
 * True once it has been on the screen for so long. What appears where the person's hands are isn't answered by a key or click
 * that was meant for something else. With another `place` it counts as having appeared just now.
 */
export function useArmed(delayMs: number, place = ''): boolean {
  const [armedAt, setArmedAt] = useState<string | null>(null)
  useEffect(() => {
    const arm = () => setArmedAt(place)
    let cancel = afterFrame(() => {
      cancel = afterFrame(() => {
        if (delayMs > 0) cancel = afterTask(arm, delayMs)
        else arm()
      })
    })
    return () => cancel()
  }, [delayMs, place])
  return armedAt === place
}
