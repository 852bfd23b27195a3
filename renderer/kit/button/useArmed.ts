import { useEffect, useState } from 'react'
import { afterFrame, afterTask } from '#renderer/kit/core/page/timing.ts'

/**
 * True once it has been on the screen for so long. What appears where the person's hands are isn't answered by a key or click
 * that was meant for something else.
 */
export function useArmed(delayMs: number): boolean {
  const [armed, setArmed] = useState(false)
  useEffect(() => {
    const arm = () => setArmed(true)
    let cancel = afterFrame(() => {
      cancel = afterFrame(() => {
        if (delayMs > 0) cancel = afterTask(arm, delayMs)
        else arm()
      })
    })
    return () => cancel()
  }, [delayMs])
  return armed
}
