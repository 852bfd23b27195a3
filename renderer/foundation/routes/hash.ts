/** The page's place, as it stands in its address after "#". */
import type { Off } from '#core/signal.ts'

/** With its "#"; empty when there is none. */
export const readHash = (): string => location.hash

/** With `replace`, going back doesn't lead to the place that was left. Whoever follows the hash has heard when it returns. */
export function writeHash(hash: string, replace = false): void {
  if (replace) history.replaceState(history.state, '', hash || location.pathname + location.search)
  else location.hash = hash
  dispatchEvent(new HashChangeEvent('hashchange'))
}

/** Once for each change, however often the browser tells. */
export function subscribeHash(listener: () => void): Off {
  let last = readHash()
  const hear = () => {
    const now = readHash()
    if (now === last) return
    last = now
    listener()
  }
  addEventListener('hashchange', hear)
  return () => removeEventListener('hashchange', hear)
}
