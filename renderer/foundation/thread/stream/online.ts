/** Whether this computer has any network, as far as the browser can tell. Nothing here concerns this computer itself. */
import type { Off } from '#core/signal.ts'

export interface Network {
  isOffline(): boolean
  subscribeOnline(listener: (online: boolean) => void): Off
}

export const isOffline = () => globalThis.navigator?.onLine === false

export function subscribeOnline(listener: (online: boolean) => void): Off {
  if (typeof window === 'undefined') return () => {}
  const ended = new AbortController()
  const { signal } = ended
  window.addEventListener('online', () => listener(true), { signal })
  window.addEventListener('offline', () => listener(false), { signal })
  return () => ended.abort()
}
