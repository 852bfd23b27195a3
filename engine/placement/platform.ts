/** Asks the person's platform, in their name. */
import type { Account } from '#engine/account/account.ts'

export interface Told {
  status: number
  // biome-ignore lint/suspicious/noExplicitAny: whoever asks reads it with care
  body: any
}

export type AskPlatform = ReturnType<typeof createAskPlatform>

const patienceMs = 20_000

/** Null when it doesn't answer, or somebody else than `person` is signed in now. */
export function createAskPlatform(account: Account) {
  async function send(lease: Awaited<ReturnType<Account['lease']>>, method: string, path: string, body?: object) {
    try {
      const answer = await fetch(new URL(path, lease.apiBase), {
        method,
        headers: { authorization: `Bearer ${lease.accessToken}`, 'content-type': 'application/json' },
        ...(body && { body: JSON.stringify(body) }),
        redirect: 'error',
        signal: AbortSignal.timeout(patienceMs),
      })
      return { status: answer.status, body: await answer.json().catch(() => null) } satisfies Told
    } catch {
      return null
    }
  }

  async function leaseFor(person: string, rejected?: string) {
    const lease = await account.lease(rejected)
    return lease.accessToken && lease.accountId === person ? lease : null
  }

  return {
    person: () => account.status().accountId ?? null,
    async ask(person: string, method: string, path: string, body?: object): Promise<Told | null> {
      const lease = await leaseFor(person)
      const told = lease && (await send(lease, method, path, body))
      if (told?.status !== 401) return told
      const fresh = await leaseFor(person, lease!.accessToken)
      return fresh && send(fresh, method, path, body)
    },
    /** What opens the platform's repositories to git. */
    async meeting(person: string, repository: string) {
      const lease = await leaseFor(person)
      return lease && { address: `${lease.apiBase}/git/${repository}.git`, key: lease.accessToken! }
    },
  }
}
