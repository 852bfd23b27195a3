/**
 * One sign-in at the platform through the system's browser. It proves at the end that it is the program that began: the
 * platform gets a digest first, and what it was made of only with the code.
 */
import { createHash } from 'node:crypto'
import { z } from '#core/schema.ts'
import { text } from '#core/records/fields.ts'
import type { Clock } from '#core/clock.ts'
import type { Ask, Reply } from '#main/engine/ask.ts'
import { clientId, isLocalOrigin, platformApiOrigin, platformWebOrigin } from '#main/account/platform.ts'
import { type AttemptSecrets, listenForCallback } from './callback.ts'
import type { CallbackPageCopy } from './callbackPage.ts'

const withStatus = (what: string, status: number | null) => (status === null ? what : `${what} (${status})`)

export class SignInStartError extends Error {
  constructor(status: number | null = null) {
    super(withStatus('sign-in start failed', status))
  }
}

export class SignInExchangeError extends Error {
  /** The platform may answer the next time. */
  readonly retryable: boolean

  constructor(retryable: boolean, status: number | null = null) {
    super(withStatus('sign-in exchange failed', status))
    this.retryable = retryable
  }
}

export interface DesktopSignInNeeds {
  /** The platform. */
  api: URL
  ask: Ask
  clock: Clock
  random(bytes: number): Uint8Array
  /** Keeps a secret out of every text until the sign-in is over. */
  hold(secret: string): void
  copy: CallbackPageCopy
  platform: 'macos' | 'windows' | 'linux'
  deviceName: string
}

export interface DesktopSignIn {
  /** Where the person says who they are. */
  readonly authorizationUrl: string
  /** What the browser brought back; null when the waiting ended without it. */
  readonly code: Promise<string | null>
  timedOut(): boolean
  /** What the platform gives for the code. */
  exchange(code: string): Promise<unknown>
  cancel(): void
}

const patienceMs = 600_000
const askMs = 30_000

const Started = z.object({ attemptId: z.string(), authorizationUrl: text(1, 2048), expiresAt: text(0, 64) })
const Exchanged = z.object({ auth: z.unknown(), returnTo: z.string() })

export async function startDesktopSignIn(needs: DesktopSignInNeeds): Promise<DesktopSignIn> {
  const { api, ask, clock, random, hold, copy, platform, deviceName } = needs
  const [attemptId, state, nonce, codeVerifier] = Array.from({ length: 4 }, () =>
    Buffer.from(random(32)).toString('base64url'),
  ) as [string, string, string, string]
  const secrets: AttemptSecrets = { attemptId, state, nonce }
  for (const secret of [attemptId, state, nonce, codeVerifier]) hold(secret)
  const deadline = clock.elapsed() + patienceMs
  let finished = false
  let late = false
  let settle = (_: string | null) => {}
  const code = new Promise<string | null>((done) => (settle = done))

  function finish(brought: string | null) {
    if (finished) return
    finished = true
    inTime()
    callback.close()
    settle(brought)
  }

  const post = (path: string, body: object): Promise<Reply> =>
    ask(new URL(path, api), { method: 'POST', body, limitMs: askMs })

  let inTime = () => {}
  const callback = await listenForCallback({
    secrets,
    copy,
    isWaiting: () => !finished && clock.elapsed() < deadline,
    arrived: finish,
  })
  inTime = clock.after(deadline - clock.elapsed(), () => {
    late = true
    finish(null)
  })

  const codeChallenge = createHash('sha256').update(codeVerifier).digest('base64url')
  const begun = await post('/api/desktop/auth/start', {
    ...secrets,
    codeChallenge,
    clientId,
    platform,
    deviceName,
    returnTo: '/',
    loopbackRedirectUri: callback.redirectUri,
  }).catch(() => null)
  const started = begun?.ok ? Started.safeParse(begun.body).data : undefined
  if (started?.attemptId !== attemptId || !isAuthorizationUrl(started.authorizationUrl, api, secrets)) {
    finish(null)
    throw new SignInStartError(begun?.status)
  }

  return {
    authorizationUrl: started.authorizationUrl,
    code,
    timedOut: () => late,
    async exchange(brought) {
      hold(brought)
      if (clock.elapsed() >= deadline) throw new SignInExchangeError(false)
      const body = { ...secrets, code: brought, codeVerifier, clientId }
      const reply = await post('/api/desktop/auth/token', body).catch(() => null)
      if (!reply) throw new SignInExchangeError(true)
      if (!reply.ok) throw new SignInExchangeError(reply.status < 400 || reply.status >= 500, reply.status)
      const read = Exchanged.safeParse(reply.body).data
      if (!read || !isSafeReturnPath(read.returnTo)) throw new SignInExchangeError(false, reply.status)
      return read.auth
    },
    cancel() {
      const isOpen = !finished && !callback.taken
      finish(null)
      // The platform forgets it by itself if it doesn't hear this.
      if (isOpen) post('/api/desktop/auth/cancel', secrets).catch(() => {})
    },
  }
}

const isLoopbackName = (host: string) => /^((.+\.)?localhost|127(\.\d+){3}|\[::1\])$/i.test(host)

/** Whether it is the platform's own page, for this sign-in and no other. */
export function isAuthorizationUrl(address: string, api: URL, { attemptId, state, nonce }: AttemptSecrets): boolean {
  const url = URL.parse(address)
  if (!url || url.username || url.password || url.hash || url.pathname !== '/desktop/authorize') return false
  const fits =
    api.origin === platformApiOrigin
      ? url.origin === platformWebOrigin
      : isLoopbackName(api.hostname) && isLoopbackName(url.hostname) && /^https?:$/.test(url.protocol)
  const wanted = [
    ['attempt', attemptId],
    ['state', state],
    ['nonce', nonce],
  ]
  return fits && JSON.stringify([...url.searchParams]) === JSON.stringify(wanted)
}

/** What the system's browser may be asked to show: pages over https, and in development those of this computer. */
export function urlToOpen(address: string, packaged: boolean): string | null {
  const url = URL.parse(address)
  if (!url || url.username || url.password) return null
  return url.protocol === 'https:' || (!packaged && isLocalOrigin(url)) ? url.href : null
}

/** A place on the platform's site that may be shown after signing in; none that would begin it again. */
export function isSafeReturnPath(path: string): boolean {
  if (path.length > 512 || !path.startsWith('/') || path.startsWith('//')) return false
  const url = URL.parse(path, platformWebOrigin)
  if (url?.origin !== platformWebOrigin) return false
  return !/^\/\/|^\/auth\/|^\/(desktop|ios|android)\/authorize/.test(url.pathname)
}
