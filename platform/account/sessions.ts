/**
 * Who is signed in where. A computer holds two keys: one for requests, which lasts a quarter of an hour, and one to get
 * the next pair. The second is good for one exchange, or for more until the keys that it brought are used: their answer
 * may have been lost on the way.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import { platformTokenPrefix } from '#core/secrets/redact.ts'
import type { Store } from '#platform/store/store.ts'
import type { Organizations } from '#platform/organizations/organizations.ts'
import type { People, Person } from './people.ts'

const day = 86_400_000

export type Sessions = ReturnType<typeof createSessions>

export interface SessionsNeeds {
  store: Store
  people: People
  organizations: Pick<Organizations, 'of'>
  clock: Clock
  /** How long a key for requests lasts. */
  accessMs?: number | undefined
}

/** Keys are kept as digests only. */
const digest = (key: string) => createHash('sha256').update(key).digest('base64url')
const makeKey = (kind: 'key' | 'refresh') => `${platformTokenPrefix}_${kind}_${randomBytes(32).toString('base64url')}`

export function createSessions({ store, people, organizations, clock, accessMs = 900_000 }: SessionsNeeds) {
  const moment = (time: number) => new Date(time).toISOString()

  /** Gives a session new keys, and answers what its computer must know. `earlier` still counts until these are used. */
  function renew(id: string, person: Person, earlier: string | null) {
    const accessToken = makeKey('key')
    const refreshToken = makeKey('refresh')
    const accessUntil = clock.now() + accessMs
    const refreshUntil = clock.now() + 30 * day
    const organization = organizations.of(person)[0]?.organization.name
    store.run(
      'update sessions set access = ?, access_until = ?, refresh = ?, refresh_until = ?, earlier = ? where id = ?',
      ...[digest(accessToken), accessUntil, digest(refreshToken), refreshUntil, earlier, id],
    )
    return {
      tokenType: 'bearer',
      accessToken,
      refreshToken,
      session: { id, expiresAt: moment(accessUntil), refreshExpiresAt: moment(refreshUntil) },
      user: { id: person.id, displayName: person.name, email: person.email, organization },
    }
  }

  return {
    begin(person: Person, device: string) {
      return store.write(() => {
        const id = randomUUID()
        store.run("insert into sessions values (?, ?, ?, '', 0, '', 0, null)", id, person.id, device)
        return renew(id, person, null)
      })
    },
    /** Null when the key is good for nothing any more. */
    refresh(key: string) {
      const known = digest(key)
      return store.write(() => {
        const session = store.get<{ id: string; person: string }>(
          'select id, person from sessions where (refresh = ? or earlier = ?) and refresh_until > ?',
          ...[known, known, clock.now()],
        )
        const person = session && people.find(session.person)
        return person ? renew(session.id, person, known) : null
      })
    },
    endByRefresh: (key: string) => void store.run('delete from sessions where refresh = ?', digest(key)),
    personOf(key: string): Person | null {
      const session = store.get<{ id: string; person: string; earlier: string | null }>(
        'select id, person, earlier from sessions where access = ? and access_until > ?',
        ...[digest(key), clock.now()],
      )
      if (!session) return null
      // The latest keys have arrived, so those before them are nobody's any more.
      if (session.earlier !== null) store.run('update sessions set earlier = null where id = ?', session.id)
      return people.find(session.person)
    },
  }
}
