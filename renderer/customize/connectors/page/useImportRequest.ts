import { useEffect } from 'react'
import { takeSetupsImportRequest, useSetupsImportRequest } from '#renderer/foundation/state/shared/customize.ts'

/** Somebody elsewhere wants setups to be taken over. The palette in which they said so closes first. */
export function useImportRequest(open: () => void): void {
  const isAsked = useSetupsImportRequest()
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is asked once
  useEffect(() => {
    if (!isAsked) return
    let frame = 0
    const look = () => {
      if (document.querySelector('[data-palette]')) frame = requestAnimationFrame(look)
      else if (takeSetupsImportRequest()) open()
    }
    look()
    return () => cancelAnimationFrame(frame)
  }, [isAsked])
}
