/** Which addresses are the application's own, and which may be handed to the system's browser or mail program. */

export function isAppUrl(address: string) {
  const url = URL.parse(address)
  return url?.protocol === 'app:' && url.host === 'ridavuz'
}

/** Served by a program that runs here. */
export const isLocalUrl = ({ protocol, hostname }: URL) =>
  protocol === 'http:' && ['localhost', '127.0.0.1', '[::1]'].includes(hostname)

/** Names that lead nowhere, by agreement. The browser that shows our pages knows them under one of these. */
const nowhere = /(^|\.)invalid\.?$/

export interface ExternalOptions {
  /** Lets local addresses pass as well, for who works on a service that runs here. */
  local?: boolean
}

/** The address as the system gets it; null when it must not leave. */
export function safeExternalUrl(address: string, { local = false }: ExternalOptions = {}): string | null {
  const url = URL.parse(address)
  if (!url) return null
  if (url.protocol === 'mailto:') return url.pathname ? url.href : null
  const isPage = url.protocol === 'https:' || (local && isLocalUrl(url))
  return isPage && !url.username && !url.password && !nowhere.test(url.hostname) ? url.href : null
}
