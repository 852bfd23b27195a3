/** Where the platform is, and how the host speaks with it: without cookies, and never sent on to somewhere else. */
import { entryHeader } from '#core/routes/platform.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import type { Environment } from '#main/run/run.ts'

/** The platform of installed programs that have one, and the site on which its people sign in. The Engine means the same. */
export const platformApiOrigin = 'https://api.ridavuz.invalid'
export const platformWebOrigin = 'https://account.ridavuz.invalid'

/** By this the platform knows which program asks. */
export const clientId = 'app.ridavuz.desktop'

/** An address on this computer, given by number and with its port: a name could be made to lead elsewhere. */
export const isLocalOrigin = ({ protocol, hostname, port }: URL) =>
  protocol === 'http:' && port !== '' && (/^127(\.\d+){3}$/.test(hostname) || hostname === '[::1]')

export interface PlatformNeeds {
  environment: Environment
  build: { packaged: boolean; accounts?: boolean }
  fetch: Fetch
}

export type Platform = ReturnType<typeof createPlatform>

export function createPlatform({ environment, build, fetch }: PlatformNeeds) {
  const { packaged, accounts } = build
  const installed = accounts ? new URL(platformApiOrigin) : null
  const base = packaged ? installed : namedPlatform(environment.RIDAVUZ_PLATFORM_URL)
  const entry = base && !packaged && isLocalOrigin(base) ? environment.RIDAVUZ_PLATFORM_ENTRY?.trim() : undefined
  const platformFetch: Fetch = (url, options) => {
    const headers = new Headers(options?.headers)
    const isOurs = entry && URL.parse(String(url))?.origin === base?.origin
    if (isOurs) headers.set(entryHeader, entry)
    return fetch(url, { ...options, ...(isOurs && { headers }), credentials: 'omit', redirect: 'error' })
  }

  return {
    /** Null without a platform, and then without accounts. */
    platformBaseUrl: () => base,
    /** The platform when it runs on this computer, for what only development has. */
    devPlatformOrigin: () => (!packaged && base && isLocalOrigin(base) ? base : null),
    platformFetch,
    /** For event streams. They need nothing of their own here: what Node fetches is never kept. */
    platformStreamFetch: platformFetch,
  }
}

/** The one that a checkout was told of. */
export function namedPlatform(named: string | undefined) {
  const url = URL.parse(named?.trim() ?? '')
  if (!url || url.username || url.password || url.search || url.hash) return null
  return url.protocol === 'https:' || isLocalOrigin(url) ? new URL(url.origin) : null
}

export const accountProfile = ({ RIDAVUZ_PROFILE, BRELLUM_PROFILE }: Environment) =>
  (RIDAVUZ_PROFILE || BRELLUM_PROFILE)?.trim() || 'default'
