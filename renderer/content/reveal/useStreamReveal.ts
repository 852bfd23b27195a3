import { useLayoutEffect, useState } from 'react'
import { useStore } from 'zustand'
import { useVuzezStillOrReducedMotion } from '#renderer/foundation/page/look/useVuzezStill.ts'
import { createStreamReveal, type Revealed } from './pacing.ts'

/** As much of a text as is shown by now. What is there when the view is made, is shown at once. */
export function useStreamReveal(text: string, streaming: boolean): Revealed {
  const [reveal] = useState(() => createStreamReveal(text))
  const isPaced = !useVuzezStillOrReducedMotion() && streaming
  const paced = useStore(reveal.output, (revealed) => (isPaced ? revealed : null))

  useLayoutEffect(() => (isPaced ? reveal.follow(text) : reveal.showAtOnce(text)), [reveal, text, isPaced])
  useLayoutEffect(() => reveal.stop, [reveal])
  return paced ?? { text, monotonic: false }
}
