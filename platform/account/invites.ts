/** Asking somebody into something by their address. An invitation is good for a week, and for one person. */
import { randomBytes } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import { text } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import type { Person } from './people.ts'

export interface Invite<Role extends string> {
  /** Whoever knows it may look at the invitation. */
  id: string
  /** The conversation, project or organization. */
  target: string
  email: string
  role: Role
  inviter: string
  status: 'pending' | 'accepted' | 'revoked'
  created_at: string
  expires_at: string
}

export interface InvitesNeeds {
  store: Store
  clock: Clock
}

const week = 7 * 86_400_000

/** Undefined for what is no address. */
export function readEmail(value: unknown): string | undefined {
  const email = text(value, 254)?.toLowerCase()
  return email && /^[^\s@]+@[^\s@]+$/.test(email) ? email : undefined
}

/** Those into things of one kind. */
export function createInvites<Role extends string>(
  kind: 'conversation' | 'project' | 'organization',
  { store, clock }: InvitesNeeds,
) {
  const at = (ms: number) => new Date(ms).toISOString()
  const all = (which: string, value: string) =>
    store.all<Invite<Role>>(`select * from invitations where kind = '${kind}' and ${which} = ? order by n`, value)
  const isFor = ({ email }: Invite<Role>, person: Person) => email === person.email.toLowerCase()
  const stateOf = ({ status, expires_at }: Invite<Role>) =>
    status === 'pending' && Date.parse(expires_at) <= clock.now() ? 'expired' : status
  const isOpen = (invite: Invite<Role>) => stateOf(invite) === 'pending'
  const find = (id: string | undefined): Invite<Role> | undefined => all('id', id ?? '')[0]

  return {
    find,
    isFor,
    isOpen,
    stateOf,
    into: (target: string) => all('target', target),
    /** What this person can answer now. */
    to: ({ email }: Person) => all('email', email.toLowerCase()).filter(isOpen),
    add(target: string, email: string, role: Role, inviter: Pick<Person, 'id'>): Invite<Role> {
      const id = randomBytes(24).toString('base64url')
      store.run(
        `insert into invitations (id, kind, target, email, role, inviter, status, created_at, expires_at)
         values (?, ?, ?, ?, ?, ?, 'pending', ?, ?)`,
        ...[id, kind, target, email.toLowerCase(), role, inviter.id, at(clock.now()), at(clock.now() + week)],
      )
      return find(id)!
    },
    settle: (id: string, status: 'accepted' | 'revoked') =>
      store.run('update invitations set status = ? where id = ?', status, id),
  }
}

/** It is gone, or somebody who was invited or has invited others. */
export const forgetInvites = (store: Store, { target = '', person = '', email = '' }) =>
  store.run('delete from invitations where target = ? or inviter = ? or email = ?', target, person, email.toLowerCase())
