/**
 * What accounts have signed in to elsewhere. The tokens lie sealed in the store, and leave this platform only for the service
 * that gave them: no page ever sees one, and no cloud computer.
 */
import type { AuthProvider } from '@modelcontextprotocol/client'
import { randomBytes } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import { type Held, heldProvider } from '#core/heldProvider.ts'
import type { Seal } from '#platform/store/seal.ts'
import type { Store } from '#platform/store/store.ts'
import { patiently } from './serverTools.ts'

export interface SignInsNeeds {
  store: Store
  seal: Seal
  clock: Clock
  /** Of this platform. */
  origin(): string
  reach: typeof fetch
}

interface Shown extends Held {
  /** Where the person says yes. */
  page?: URL
}

export interface Attempt {
  connection: string
  person: string
  /** Of the service. */
  url: string
  until: number
}

export type SignIns = ReturnType<typeof createSignIns>

/** Where services send the browser back to. */
export const returnPath = '/plugins'

const patienceMs = 600_000
const answerMs = 15_000

export function createSignIns({ store, seal, clock, origin, reach }: SignInsNeeds) {
  const attempts = new Map<string, Attempt & { held: Shown }>()
  const renewals = new Map<string, Promise<void>>()
  const fetchFn = () => patiently(reach, answerMs)

  const sealedFor = (connection: string) =>
    store.get<{ sealed: string }>('select sealed from connection_keys where connection = ?', connection)?.sealed

  function read(connection: string): Pick<Held, 'client' | 'tokens'> | null {
    const sealed = sealedFor(connection)
    try {
      return sealed ? JSON.parse(seal.open(sealed)) : null
    } catch {
      // The platform's key is another one by now.
      return null
    }
  }

  /** Unless the connection has gone meanwhile. */
  const keep = (connection: string, { client, tokens }: Held) =>
    store.run(
      `insert into connection_keys (connection, sealed) select id, ? from connections where id = ?
       on conflict (connection) do update set sealed = excluded.sealed`,
      ...[seal.seal(JSON.stringify({ client, tokens })), connection],
    )
  const forget = (connection: string) => store.run('delete from connection_keys where connection = ?', connection)

  const providerFor = (held: Shown) => heldProvider(held, origin() + returnPath, (page) => void (held.page = page))

  /** Gets another token for one that the service takes no more. */
  async function renew(connection: string, serverUrl: string, used: string | undefined) {
    const before = sealedFor(connection)
    const held: Shown = { state: '', verifier: '', ...read(connection) }
    if (held.tokens && held.tokens.access_token !== used) return
    if (held.tokens?.refresh_token) {
      const { auth } = await import('@modelcontextprotocol/client')
      const ask = fetchFn()
      // Whoever doesn't answer is away.
      let status = 503
      const asking: typeof ask = async (address, init) => {
        const answer = await ask(address, init)
        // Before it is asked for a token, it is only asked where to do that.
        if (init?.method === 'POST') ({ status } = answer)
        return answer
      }
      const how = await auth(providerFor(held), { serverUrl, fetchFn: asking }).catch(() => null)
      // The person has signed in anew meanwhile, or has left the app.
      if (sealedFor(connection) !== before) return
      if (how === 'AUTHORIZED') return void keep(connection, held)
      // While the service is away, it has not said no.
      const isAway = status === 429 || status >= 500
      if (held.tokens && isAway) throw new Error('Its sign-in can’t be renewed just now.')
    }
    forget(connection)
    throw new Error('It wants its person to sign in again.')
  }

  return {
    forget,
    isThere: (connection: string) => read(connection) !== null,
    /** Answers the page on which the person says yes. Rejects when the service can't be signed in to. */
    async start({ connection, person, url }: Omit<Attempt, 'until'>) {
      for (const [state, { until }] of attempts) if (until <= clock.now()) attempts.delete(state)
      const { auth } = await import('@modelcontextprotocol/client')
      const held: Shown = { state: randomBytes(32).toString('base64url'), verifier: '' }
      await auth(providerFor(held), { serverUrl: url, fetchFn: fetchFn() })
      if (!held.page) throw new Error('It has no page to sign in on.')
      // It asks for what it gives to everybody, as the person was told.
      held.page.searchParams.delete('scope')
      const until = clock.now() + patienceMs
      attempts.set(held.state, { connection, person, url, until, held })
      return { authorizationUrl: held.page.href, expiresAt: new Date(until).toISOString(), state: held.state }
    },
    find(state: string | null): Attempt | null {
      const attempt = attempts.get(state ?? '')
      return attempt && attempt.until > clock.now() ? attempt : null
    },
    giveUp: (state: string | null) => void attempts.delete(state ?? ''),
    /** What the service has sent along is good once. Rejects when the service says no. */
    async finish(answer: URLSearchParams): Promise<void> {
      const state = answer.get('state') ?? ''
      const { connection, url, held } = attempts.get(state)!
      attempts.delete(state)
      const { auth } = await import('@modelcontextprotocol/client')
      const [authorizationCode, iss] = [answer.get('code') ?? '', answer.get('iss')]
      await auth(providerFor(held), { serverUrl: url, authorizationCode, ...(iss && { iss }), fetchFn: fetchFn() })
      keep(connection, held)
    },
    /** What requests to the service carry. */
    authFor(connection: string, url: string): AuthProvider {
      let used: string | undefined
      return {
        token: async () => (used = read(connection)?.tokens?.access_token),
        // Most of what renews a token serves once, so only one of them asks.
        async onUnauthorized() {
          const renewal = renewals.get(connection) ?? renew(connection, url, used)
          renewals.set(connection, renewal)
          await renewal.finally(() => renewals.delete(connection))
        },
      }
    },
  }
}
