/** How much room a window has. The widths are those of the look's tokens, which queries can't read. */
import type { Off } from '#core/signal.ts'

export const WIDE_QUERY = '(min-width: 1200px)'
export const MEDIUM_QUERY = '(min-width: 900px)'

export interface Widths {
  /** Both panels fit beside the conversation. */
  wide: boolean
  /** One of them does. */
  medium: boolean
}

export const readWidths = (): Widths => ({
  wide: matchMedia(WIDE_QUERY).matches,
  medium: matchMedia(MEDIUM_QUERY).matches,
})

export function followWidths(heard: (widths: Widths) => void): Off {
  const lists = [WIDE_QUERY, MEDIUM_QUERY].map((query) => matchMedia(query))
  const look = () => heard(readWidths())
  for (const list of lists) list.addEventListener('change', look)
  return () => {
    for (const list of lists) list.removeEventListener('change', look)
  }
}
