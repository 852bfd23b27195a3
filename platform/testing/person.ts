/** Somebody at a browser, for tests: opens the page that asks who they are, says so, and follows where it leads. */
import { createHash, randomBytes } from 'node:crypto'
import { entryHeader } from '#core/routes/platform.ts'

export interface Answered {
  /** Where the page sends the browser; null when it stays. */
  to: string | null
  page: string
}

/** With `null` the person says no. What they are invited to waits. */
export async function answerSignIn(authorizationUrl: string, name: string | null): Promise<Answered> {
  const answer = await fetch(authorizationUrl, {
    method: 'POST',
    body: new URLSearchParams(name === null ? { answer: 'no' } : { name, answer: 'later' }),
    redirect: 'manual',
  })
  return { to: answer.headers.get('location'), page: await answer.text() }
}

/** What the platform gives to a program that somebody has signed in with. */
export interface Bundle {
  tokenType: string
  accessToken: string
  refreshToken: string
  session: { id: string; expiresAt: string; refreshExpiresAt: string }
  user: { id: string; displayName: string; email: string }
}

async function post(address: string, body: object, entry = '') {
  const headers = { 'content-type': 'application/json', [entryHeader]: entry }
  const answer = await fetch(address, { method: 'POST', headers, body: JSON.stringify(body) })
  return (await answer.json()) as { authorizationUrl: string; auth: Bundle }
}

/**
 * Announces a sign-in, as an application does. Answers where its person says who they are. `entry` is what the platform wants
 * to be shown, if it does.
 */
export async function beginSignIn(platform: string, entry?: string) {
  const [attemptId, state, nonce, codeVerifier] = Array.from({ length: 4 }, () => randomBytes(32).toString('base64url'))
  const who = { attemptId, state, nonce, clientId: 'test' }
  const attempt = {
    ...{ ...who, platform: 'linux', deviceName: 'Test', returnTo: '/' },
    codeChallenge: createHash('sha256').update(codeVerifier!).digest('base64url'),
    loopbackRedirectUri: 'http://127.0.0.1:9/auth/callback',
  }
  const { authorizationUrl } = await post(`${platform}/api/desktop/auth/start`, attempt, entry)
  return { authorizationUrl, proof: { ...who, codeVerifier } }
}

/** Signs somebody in without any application. */
export async function signInAs(name: string, platform: string, entry?: string): Promise<Bundle> {
  const { authorizationUrl, proof } = await beginSignIn(platform, entry)
  const { to } = await answerSignIn(authorizationUrl, name)
  const code = new URL(to!).searchParams.get('code')
  return (await post(`${platform}/api/desktop/auth/token`, { ...proof, code })).auth
}

/** Signs somebody in and asks in their name, as the host does for them. */
export async function callerFor(name: string, platform: string, entry?: string) {
  const { accessToken } = await signInAs(name, platform, entry)
  return async function ask(method: string, path: string, body?: object, headers: Record<string, string> = {}) {
    const answer = await fetch(platform + path, {
      method,
      headers: { authorization: `Bearer ${accessToken}`, 'content-type': 'application/json', ...headers },
      ...(body && { body: JSON.stringify(body) }),
    })
    const etag = answer.headers.get('etag')
    // biome-ignore lint/suspicious/noExplicitAny: each test knows what it asked for
    return { status: answer.status, ...(etag && { etag }), ...((await answer.json()) as any) }
  }
}
