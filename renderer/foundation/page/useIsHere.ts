import { useCallback, useEffect, useRef } from 'react'

/** Whether the view is still there, for what it does after a wait. */
export function useIsHere(): () => boolean {
  const isHere = useRef(true)
  useEffect(() => {
    isHere.current = true
    return () => {
      isHere.current = false
    }
  }, [])
  return useCallback(() => isHere.current, [])
}
