/**
 * The person's account at the platform. All Engines of a person share one: it stands in a file that each reads, and
 * whoever changes it holds a lock. Keys leave here only on a lease, one at a time, for the host.
 */
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { z } from '#core/schema.ts'
import type { Clock } from '#core/clock.ts'
import { createLock } from '#engine/store/lock.ts'
import type { Box } from './box.ts'
import { accountFile, newRevision, type Saved, type SavedAccount } from './file.ts'
import { isHere } from './platform.ts'

const Key = z.string().regex(/^[\w-]{32,256}$/)
const Moment = z
  .string()
  .max(64)
  .refine((text) => !Number.isNaN(Date.parse(text)))

/** What the platform gives to whoever signs in, and again for each renewal. */
const Bundle = z.object({
  accessToken: Key,
  refreshToken: Key,
  session: z.object({ id: z.string().min(1).max(200), expiresAt: Moment, refreshExpiresAt: Moment }),
  user: z.object({
    id: z.string().min(1).max(256),
    displayName: z.string().max(512).nullish(),
    organization: z.string().max(512).nullish(),
  }),
})
type Bundle = z.infer<typeof Bundle>

export interface AccountStatus {
  apiBase: string
  profile: string
  /** `unknown`: nobody can say who is signed in, until somebody signs in or out. */
  state: 'signed_out' | 'unknown' | 'authenticated' | 'offline_cached' | 'expired' | 'revoked'
  revision: string
  /** A sign-in has begun, and the account that it brings may be handed over. */
  importAllowed: boolean
  accountId?: string
  sessionId?: string
  displayName?: string
  /** To which the person belongs, when the keys were last renewed. */
  organization?: string
  expiresAt?: string
}

interface Keys {
  access: string
  refresh: string
}

export interface AccountNeeds {
  clock: Clock
  fetch: typeof fetch
  box: Box
  /** Where the account stands. Neither files nor commands of the agent reach this folder. */
  folder: string
  profile: string
  /** The platform's origin at this moment. */
  platform(): string
  log(line: string): void
}

/** A key this close to its end is renewed first. */
const earlyMs = 60_000
const answerMs = 10_000
/** After a platform that can't be reached is left alone for a while. */
const restMs = 5_000

export type Account = ReturnType<typeof createAccount>

export function createAccount({ clock, fetch, box, folder, profile, platform, log }: AccountNeeds) {
  const alone = createLock(join(folder, 'lock'), clock)
  /** When the platform could not be reached for new keys; null once it was. */
  let unreachableAt: number | null = null
  let last: ReturnType<typeof fileFor> | undefined

  /** An account belongs to a platform and a profile; whoever changes either finds the other one again. */
  function here() {
    const apiBase = platform()
    if (last?.apiBase !== apiBase) last = fileFor(apiBase)
    return last
  }

  function fileFor(apiBase: string) {
    const name = createHash('sha256').update(`${apiBase}\n${profile}`).digest('hex').slice(0, 16)
    return { apiBase, ...accountFile(join(folder, `account-${name}.json`)) }
  }

  function stateOf({ revoked, refreshUntil, accessUntil }: SavedAccount) {
    if (revoked) return 'revoked'
    if (refreshUntil <= clock.now()) return 'expired'
    return accessUntil <= clock.now() && unreachableAt !== null ? 'offline_cached' : 'authenticated'
  }

  function describe(apiBase: string, { revision, claimed, account, lost }: Saved): AccountStatus {
    const base = { apiBase, profile, revision, importAllowed: claimed }
    if (!account) return { ...base, state: lost ? 'unknown' : 'signed_out' }
    const { id, name, organization, session, accessUntil } = account
    return {
      ...base,
      state: stateOf(account),
      accountId: id,
      sessionId: session,
      ...(name && { displayName: name }),
      ...(organization && { organization }),
      expiresAt: new Date(accessUntil).toISOString(),
    }
  }

  async function save({ accessToken, refreshToken, session, user }: Bundle, asks = false): Promise<SavedAccount> {
    return {
      id: user.id,
      name: user.displayName?.trim() || null,
      organization: user.organization?.trim() || null,
      session: session.id,
      accessUntil: Date.parse(session.expiresAt),
      refreshUntil: Date.parse(session.refreshExpiresAt),
      revoked: false,
      keys: await box.seal(
        JSON.stringify({ access: accessToken, refresh: refreshToken } satisfies Keys),
        asks,
        isHere(platform()),
      ),
    }
  }

  async function keysOf(account: SavedAccount | null): Promise<Keys | null> {
    const text = account && (await box.open(account.keys))
    return text ? JSON.parse(text) : null
  }

  async function post(apiBase: string, path: string, body: object) {
    const late = new AbortController()
    const inTime = clock.after(answerMs, () => late.abort())
    try {
      const answer = await fetch(new URL(path, apiBase), {
        method: 'POST',
        headers: { 'content-type': 'application/json', accept: 'application/json' },
        body: JSON.stringify(body),
        redirect: 'error',
        signal: late.signal,
      })
      return { status: answer.status, text: await answer.text() }
    } catch {
      return null
    } finally {
      inTime()
    }
  }

  /** Tells the platform that nobody needs these keys any more. If it doesn't hear, they end by themselves. */
  async function endSession(apiBase: string, account: SavedAccount | null) {
    if (!account || account.revoked) return
    const keys = await keysOf(account)
    if (keys) await post(apiBase, '/api/auth/logout', { refreshToken: keys.refresh })
  }

  /**
   * Gives a key that isn't `rejected`, renewed if need be. A renewal makes all older keys worthless, so one Engine does
   * it for all, and the others find the result when they get the lock. Who is signed in stays the same, and with it the
   * revision: a sign-in that has begun must not fail because of it.
   */
  async function renew(rejected: string | undefined): Promise<string | null> {
    // While somebody types the keyring's password, nobody else must wait for the lock.
    if (!(await keysOf(here().read().account))) return null
    return alone(async () => {
      const { apiBase, read, write } = here()
      const saved = read()
      const { account } = saved
      const keys = await keysOf(account)
      if (!account || !keys || stateOf(account) === 'revoked' || stateOf(account) === 'expired') return null
      const lasts = account.accessUntil - clock.now()
      if (keys.access !== rejected && lasts > earlyMs) return keys.access
      const spare = keys.access !== rejected && lasts > 0 ? keys.access : null
      if (unreachableAt !== null && clock.elapsed() - unreachableAt < restMs) return spare

      const answer = await post(apiBase, '/api/auth/refresh', { refreshToken: keys.refresh })
      // Whatever else comes may be from somebody in between, or from a platform that is just being changed.
      if (answer?.status === 401) {
        log('The platform has ended the session.')
        // A sign-in that has begun goes on: it is what the person needs now.
        const revision = saved.claimed ? saved.revision : newRevision()
        write({ ...saved, revision, account: { ...account, revoked: true, keys: '' } })
        return null
      }
      const bundle = answer?.status === 200 ? readBundle(answer.text, account.id) : null
      if (!bundle) {
        unreachableAt = clock.elapsed()
        return spare
      }
      unreachableAt = null
      write({ ...saved, account: await save(bundle) })
      return bundle.accessToken
    })
  }

  return {
    status(): AccountStatus {
      const { apiBase, read } = here()
      return describe(apiBase, read())
    },

    async lease(rejected?: string): Promise<AccountStatus & { accessToken?: string }> {
      const { apiBase, read } = here()
      const { account } = read()
      const fresh = account && !account.revoked && account.accessUntil - clock.now() > earlyMs
      const held = fresh ? (await keysOf(account))?.access : undefined
      const accessToken = held && held !== rejected ? held : account ? await renew(rejected) : null
      const status = describe(apiBase, read())
      const usable = accessToken && status.state === 'authenticated'
      return { ...status, ...(usable && { accessToken }) }
    },

    /**
     * Changes who is signed in, if nothing has changed since `revision`; null when something has. What `change` answers
     * is written down under a new revision; null leaves everything as it is.
     */
    change(revision: string, change: (saved: Saved) => Omit<Saved, 'revision'> | null): Promise<AccountStatus | null> {
      return alone(async () => {
        const { apiBase, read, write } = here()
        const before = read()
        if (before.revision !== revision) return null
        const next = change(before)
        if (!next) return describe(apiBase, before)
        const after: Saved = { ...next, revision: newRevision() }
        write(after)
        if (before.account?.session !== after.account?.session) void endSession(apiBase, before.account)
        return describe(apiBase, after)
      })
    },

    /** Reads what the platform gave to a host, ready to be written down; null when it is no such thing. */
    async receive(auth: unknown): Promise<SavedAccount | null> {
      const bundle = Bundle.safeParse(auth).data
      return bundle ? save(bundle, true) : null
    },
  }

  function readBundle(text: string, person: string): Bundle | null {
    try {
      const bundle = Bundle.safeParse(JSON.parse(text).auth).data
      return bundle?.user.id === person ? bundle : null
    } catch {
      return null
    }
  }
}
