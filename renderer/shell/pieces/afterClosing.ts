import { useCallback, useEffect, useState } from 'react'
import { asAskedThen, personWaits } from '#renderer/foundation/page/personWaits.ts'

function createChosen() {
  let waiting: (() => void) | null = null
  return {
    set(effect: () => unknown) {
      const stillWaits = personWaits()
      waiting = () => asAskedThen(stillWaits, effect)
    },
    run() {
      const effect = waiting
      waiting = null
      effect?.()
    },
  }
}

/** What is chosen in a dialog happens once that has gone, and has given the focus back. */
export function useAfterClosing(open: boolean) {
  const [chosen] = useState(createChosen)
  useEffect(() => {
    // Opened again before it had gone.
    if (open) chosen.run()
  }, [open, chosen])
  const onOpenChangeComplete = useCallback(
    (isOpen: boolean) => {
      if (!isOpen) requestAnimationFrame(chosen.run)
    },
    [chosen],
  )
  return { afterClosing: chosen.set, onOpenChangeComplete }
}
