import { useCallback, useInsertionEffect, useRef } from 'react'

/**
 * Whether the view is still there, for what it does after a wait. It is while it rests out of sight, too: what it waits for
 * must have come when somebody looks again. Other effects end then; this kind ends only with the view.
 */
export function useIsHere(): () => boolean {
  const isHere = useRef(true)
  useInsertionEffect(() => {
    isHere.current = true
    return () => {
      isHere.current = false
    }
  }, [])
  return useCallback(() => isHere.current, [])
}
