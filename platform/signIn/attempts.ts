/**
 * Signing in from a desktop application: it announces itself, the person says yes on a page of ours in their browser,
 * the browser carries a code back to the application, and only the program that announced itself can exchange it.
 */
import { createHash, randomBytes } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import type { People, Person } from '#platform/account/people.ts'
import { ok, type OpenRoute, problem } from '#platform/http/route.ts'
import type { Sessions } from '#platform/account/sessions.ts'

/** What a program says of itself when it announces a sign-in. */
export interface Attempt {
  attemptId: string
  state: string
  nonce: string
  codeChallenge: string
  clientId: string
  platform: 'macos' | 'windows' | 'linux'
  deviceName: string
  returnTo: string
  loopbackRedirectUri: string
}

interface Running extends Attempt {
  until: number
  /** Set once the person has agreed. */
  agreed?: { code: string; person: string }
  /** What the code was exchanged for, for a program that lost the answer. */
  auth?: ReturnType<Sessions['begin']>
}

export type Attempts = ReturnType<typeof createAttempts>

export interface AttemptsNeeds {
  people: People
  sessions: Sessions
  clock: Clock
  /** Where this platform is reached. */
  origin(): string
}

const patienceMs = 600_000
const secret = /^[\w-]{43}$/
const makeSecret = () => randomBytes(32).toString('base64url')

export function createAttempts({ people, sessions, clock, origin }: AttemptsNeeds) {
  const running = new Map<string, Running>()

  /** The attempt that these three belong to, as long as it waits. */
  function find(given: Record<string, unknown>): Running | null {
    const attempt = running.get(String(given.attemptId))
    if (!attempt || attempt.state !== given.state || attempt.nonce !== given.nonce) return null
    if (attempt.until > clock.now()) return attempt
    running.delete(attempt.attemptId)
    return null
  }

  const routes: OpenRoute[] = [
    {
      open: true,
      isEntry: true,
      method: 'POST',
      path: '/api/desktop/auth/start',
      handle({ body }) {
        const attempt = readAttempt(body)
        if (!attempt || running.has(attempt.attemptId)) return problem(422, 'invalid_attempt')
        const until = clock.now() + patienceMs
        running.set(attempt.attemptId, { ...attempt, until })
        const { attemptId, state, nonce } = attempt
        const page = new URL('/desktop/authorize', origin())
        page.search = new URLSearchParams({ attempt: attemptId, state, nonce }).toString()
        return ok({ attemptId, authorizationUrl: page.href, expiresAt: new Date(until).toISOString() })
      },
    },
    {
      open: true,
      method: 'POST',
      path: '/api/desktop/auth/token',
      handle({ body }) {
        const attempt = find(body)
        const person = attempt?.agreed && people.find(attempt.agreed.person)
        const proof = createHash('sha256').update(String(body.codeVerifier)).digest('base64url')
        const fits =
          attempt?.agreed?.code === body.code && attempt?.clientId === body.clientId && attempt?.codeChallenge === proof
        if (!attempt || !person || !fits) return problem(400, 'invalid_code')
        attempt.auth ??= sessions.begin(person, attempt.deviceName)
        return ok({ auth: attempt.auth, returnTo: attempt.returnTo })
      },
    },
    {
      open: true,
      method: 'POST',
      path: '/api/desktop/auth/cancel',
      handle({ body }) {
        const attempt = find(body)
        if (attempt) running.delete(attempt.attemptId)
        return ok()
      },
    },
  ]

  return {
    find,
    /** The person agrees. Answers where their browser must go. */
    agree(attempt: Running, person: Person) {
      attempt.agreed = { code: makeSecret(), person: person.id }
      const { attemptId, state, nonce } = attempt
      const back = new URL(attempt.loopbackRedirectUri)
      back.search = new URLSearchParams({ attempt: attemptId, state, nonce, code: attempt.agreed.code }).toString()
      return back.href
    },
    refuse: (attempt: Running) => void running.delete(attempt.attemptId),
    routes,
  }
}

function readAttempt(body: Record<string, unknown>): Attempt | null {
  const { attemptId, state, nonce, codeChallenge, clientId, platform, deviceName, returnTo, loopbackRedirectUri } = body
  const random = [attemptId, state, nonce, codeChallenge].every(
    (value) => typeof value === 'string' && secret.test(value),
  )
  const words = [clientId, deviceName, returnTo].every((value) => typeof value === 'string' && value.length <= 512)
  const known = platform === 'macos' || platform === 'windows' || platform === 'linux'
  const back = URL.parse(String(loopbackRedirectUri))
  const home = back?.protocol === 'http:' && back.hostname === '127.0.0.1' && back.pathname === '/auth/callback'
  return random && words && known && home ? (body as unknown as Attempt) : null
}
