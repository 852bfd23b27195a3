/**
 * Who is signed in where. A computer holds two keys: one for requests, which lasts a quarter of an hour, and one to get
 * the next pair. The second is good for one exchange, or for more until the keys that it brought are used: their answer
 * may have been lost on the way.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import { platformTokenPrefix } from '#core/secrets/redact.ts'
import { findPerson, type Kept, type Person, type Session } from '#platform/data.ts'

const day = 86_400_000

export type Sessions = ReturnType<typeof createSessions>

export interface SessionsNeeds {
  data: Kept
  clock: Clock
  /** How long a key for requests lasts. */
  accessMs?: number
}

const digest = (key: string) => createHash('sha256').update(key).digest('base64url')
const makeKey = (kind: 'key' | 'refresh') => `${platformTokenPrefix}_${kind}_${randomBytes(32).toString('base64url')}`

export function createSessions({ data, clock, accessMs = 900_000 }: SessionsNeeds) {
  const moment = (time: number) => new Date(time).toISOString()

  function end(session: Session) {
    data.sessions = data.sessions.filter((other) => other !== session)
    data.save()
  }

  /** Gives a session new keys, and answers what its computer must know. */
  function renew(session: Session, person: Person) {
    const accessToken = makeKey('key')
    const refreshToken = makeKey('refresh')
    session.access = digest(accessToken)
    session.accessUntil = clock.now() + accessMs
    session.refresh = digest(refreshToken)
    session.refreshUntil = clock.now() + 30 * day
    data.save()
    return {
      tokenType: 'bearer',
      accessToken,
      refreshToken,
      session: {
        id: session.id,
        expiresAt: moment(session.accessUntil),
        refreshExpiresAt: moment(session.refreshUntil),
      },
      user: { id: person.id, displayName: person.name, email: person.email },
    }
  }

  return {
    begin(person: Person, device: string) {
      const session: Session = {
        id: randomUUID(),
        person: person.id,
        device,
        access: '',
        accessUntil: 0,
        refresh: '',
        refreshUntil: 0,
      }
      data.sessions.push(session)
      return renew(session, person)
    },
    /** Null when the key is good for nothing any more. */
    refresh(key: string) {
      const known = digest(key)
      const session = data.sessions.find(({ refresh, before }) => refresh === known || before === known)
      const person = session && findPerson(data, session.person)
      if (!person || session.refreshUntil <= clock.now()) return null
      session.before = known
      return renew(session, person)
    },
    endByRefresh(key: string) {
      const session = data.sessions.find(({ refresh }) => refresh === digest(key))
      if (session) end(session)
    },
    personOf(key: string): Person | null {
      const session = data.sessions.find(({ access }) => access === digest(key))
      if (!session || session.accessUntil <= clock.now()) return null
      // The latest keys have arrived, so those before them are nobody's any more.
      delete session.before
      return findPerson(data, session.person)
    },
  }
}
