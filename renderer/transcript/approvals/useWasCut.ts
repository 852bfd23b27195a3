import { type RefObject, useLayoutEffect, useState } from 'react'

/** Measured as it is drawn: whole pixels would miss the last letter. */
function isCut(line: HTMLElement): boolean {
  const words = document.createRange()
  words.selectNodeContents(line)
  return words.getBoundingClientRect().width > line.getBoundingClientRect().width
}

/**
 * Whether a line has been too narrow for its words. It stays so when there is room again, or what depends on it would
 * come and go while somebody drags the window's edge.
 */
export function useWasCut(line: RefObject<HTMLElement | null>): boolean {
  const [wasCut, setWasCut] = useState(false)
  useLayoutEffect(() => {
    const element = line.current
    if (!element || wasCut) return
    const look = () => isCut(element) && setWasCut(true)
    // Before the first picture, so that nothing moves under the pointer.
    look()
    const observer = new ResizeObserver(look)
    observer.observe(element)
    return () => observer.disconnect()
  }, [line, wasCut])
  return wasCut
}
