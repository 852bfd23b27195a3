/** Who belongs to which organization, and what that means for their cloud work. */
import { randomBytes, randomUUID } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import { createInvites, forgetInvites } from '#platform/account/invites.ts'
import { type People, type Person, plainName } from '#platform/account/people.ts'
import { type Answer, refuse } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import { allowsConnector, atFirst, type ConnectorRule, type InternetRule } from './rules.ts'
import { createTrail } from './trail.ts'

/**
 * The order is a ranking: when an owner's account ends, `forget` picks the heir by the lowest
 * index here.
 */
export const roles = ['owner', 'admin', 'member', 'billing'] as const
export type Role = (typeof roles)[number]

export interface Member {
  person: string
  role: Role
  status: 'active' | 'suspended'
  joined_at: string
}

/** Something that was decided, and by whom. Its number rises each time. */
interface Decided<Rule> {
  rule: Rule
  /**
   * Begins at 1 and rises with each decision, even when the rule stays the same. Whoever compares
   * revisions takes 0 for what was never decided.
   */
  revision: number
  updatedBy: string
  updatedAt: string
}

/**
 * A missing key means that nobody has decided yet, and the defaults hold. For `limit` a rule of
 * null is a decision too: the limit was taken away.
 */
export interface Decisions {
  connectors?: Decided<ConnectorRule>
  internet?: Decided<InternetRule>
  /** Requests a month, by everybody together. */
  limit?: Decided<number | null>
}

export interface Organization {
  id: string
  slug: string
  name: string
  decisions: Decisions
}

/** How the log names a member. */
export const memberOf = (organization: string, person: string) => ({
  targetType: 'organization_member',
  targetId: `${organization}:${person}`,
})

export type Organizations = ReturnType<typeof createOrganizations>

const reasons = {
  organization_internet_limited: 'limits the internet of cloud work, and these cloud computers can’t keep to that.',
  organization_request_limit: 'has reached its limit of requests for this month.',
}

/**
 * Name and reason make one sentence, as in 'Northlight has reached its limit of requests for this
 * month.' The reasons therefore begin with a verb.
 */
const refused = (status: number, code: keyof typeof reasons, { name }: Organization) =>
  refuse(status, code, `${name} ${reasons[code]}`)

export function createOrganizations({ store, people, clock }: { store: Store; people: People; clock: Clock }) {
  const now = () => new Date(clock.now()).toISOString()
  const invites = createInvites<Role>('organization', { store, clock })
  const trail = createTrail({ store, now })

  // Read from the store at each call, so a decision holds from the next request on. `found`
  // inserts no `json`, so the column's default has to be something that can be parsed.
  function load(id: string): Organization | null {
    const row = store.get<{ id: string; slug: string; name: string; json: string }>(
      'select id, slug, name, json from organizations where id = ?',
      id,
    )
    return row ? { id: row.id, slug: row.slug, name: row.name, decisions: JSON.parse(row.json) } : null
  }

  // Suspended members are among them, unlike in `of`. Whoever needs the active ones must filter.
  const members = (organization: string) =>
    store.all<Member>(
      'select person, role, status, joined_at from organization_members where organization = ? order by n',
      organization,
    )

  /** Those in which this person may do anything, in the order in which they have joined. */
  const of = ({ id }: Pick<Person, 'id'>) =>
    store
      .all<{ organization: string; role: Role }>(
        "select organization, role from organization_members where person = ? and status = 'active' order by n",
        id,
      )
      .map(({ organization, role }) => ({ organization: load(organization)!, role }))

  // Doesn't look whether the person is a member already; the callers have to.
  const join = (organization: string, { id }: Pick<Person, 'id'>, role: Role) =>
    store.run(
      'insert into organization_members (organization, person, role, joined_at) values (?, ?, ?, ?)',
      ...[organization, id, role, now()],
    )

  // Neither this nor `remove` asks whether an owner is left or writes to the log. The routes and
  // `forget` see to both.
  const setRole = (organization: string, person: string, role: Role) =>
    store.run(
      'update organization_members set role = ? where organization = ? and person = ?',
      ...[role, organization, person],
    )

  // The first seven characters of the time in UTC, such as '2026-01'. The month therefore turns at
  // midnight UTC, wherever the people are.
  const month = () => now().slice(0, 7)
  const requests = (organization: string) =>
    store.get<{ requests: number }>(
      'select requests from organization_requests where organization = ? and month = ?',
      ...[organization, month()],
    )?.requests ?? 0

  function found(name: string, owner: Person): Organization {
    const id = randomUUID()
    const plain = plainName(name)
    // A free slug is used as it is: 'zurich-west'. A taken one gets six random hex digits behind
    // it, and a name of which nothing is left becomes 'organization-' with such digits.
    const isFree = plain !== '' && !store.get('select 1 as some from organizations where slug = ?', plain)
    const slug = isFree ? plain : `${plain || 'organization'}-${randomBytes(3).toString('hex')}`
    store.run('insert into organizations (id, slug, name) values (?, ?, ?)', id, slug, name)
    join(id, owner, 'owner')
    trail.add(id, owner.id, { action: 'created', targetType: 'organization', targetId: id })
    return load(id)!
  }

  function remove(organization: string, person: string) {
    store.run('delete from organization_members where organization = ? and person = ?', organization, person)
  }

  // Runs once at each start and as one write, so that no half of it stays when something fails.
  store.write(() => {
    // Some people come with an organization: the first founds it, the others are its members.
    const begun = new Map<string, string>()
    for (const { org, ...person } of people.all()) {
      if (!org) continue
      const known = begun.get(org)
      if (known) join(known, person, 'member')
      else begun.set(org, found(org, person).id)
      // `person` no longer has `org`. Saving it that way keeps the next start from founding the
      // organization again.
      people.save(person)
    }
  })

  return {
    ...{ now, trail, members, of, found, setRole, remove, invites, month, requests },
    decide<Name extends keyof Decisions>(
      { id, decisions }: Organization,
      name: Name,
      rule: NonNullable<Decisions[Name]>['rule'],
      by: Person,
    ) {
      // Built from the decisions handed in, not from the store. They must be fresh, because the
      // whole of `json` is replaced and a decision made in between would be lost.
      const revision = (decisions[name]?.revision ?? 0) + 1
      const next = { ...decisions, [name]: { rule, revision, updatedBy: by.id, updatedAt: now() } }
      store.run('update organizations set json = ? where id = ?', JSON.stringify(next), id)
    },
    /** Whoever is asked again has one invitation: the last. */
    invite({ id }: Organization, email: string, role: Role, by: Person) {
      // The older ones are settled before the new one is added, or the loop would revoke that one
      // too.
      for (const one of invites.into(id))
        if (one.email === email && one.status === 'pending') invites.settle(one.id, 'revoked')
      return invites.add(id, email, role, by).id
    },

    /** What somebody has been asked into, for the page on which they answer. */
    invitations: {
      // An invitation's organization is taken to exist: `forget` removes the invitations along
      // with it.
      of: (person: Person) =>
        invites.to(person).map(({ id, target, role, inviter }) => ({
          ...{ id, into: load(target)!.name, as: role },
          by: people.find(inviter)?.name ?? null,
        })),
      answer(id: string, person: Person, joins: boolean) {
        // Looked for among this person's own invitations, so the id of somebody else's does
        // nothing.
        const invite = invites.to(person).find((one) => one.id === id)
        if (!invite) return
        const { target: organization, role } = invite
        invites.settle(id, joins ? 'accepted' : 'revoked')
        // Whoever belongs to it already keeps their role. The invitation is settled as accepted
        // all the same, without a second membership.
        const isMember = members(organization).some((member) => member.person === person.id)
        if (joins && !isMember) join(organization, person, role)
        const action = joins ? 'invitation_accepted' : 'invitation_revoked'
        trail.add(organization, person.id, { action, targetType: 'organization_invitation', targetId: id })
      },
    },

    // What binds people wherever the platform works for them. Whoever is in several organizations keeps to all their rules.
    /** Whether somebody's account may have this connector, and their cloud conversations use it. */
    mayConnect: (person: Pick<Person, 'id'>, connector: string): boolean =>
      of(person).every(({ organization: { decisions } }) =>
        allowsConnector(decisions.connectors?.rule ?? atFirst.connectors, connector),
      ),
    /** Why this person may have no cloud computer; null when they may. Those that there are reach all of the internet. */
    refuseComputer(person: Pick<Person, 'id'>): Answer | null {
      // The first organization that binds is enough, and its name goes into the answer. Suspended
      // memberships don't bind, since `of` leaves them out.
      const binding = of(person).find(({ organization: { decisions } }) => {
        const { locked = false, setup, agent } = decisions.internet?.rule ?? {}
        // Setup and agent must both be open. A locked rule with setup open and the agent off
        // refuses; the same rule unlocked does not.
        return locked && !(setup?.mode === 'open' && agent?.mode === 'open')
      })
      return binding ? refused(403, 'organization_internet_limited', binding.organization) : null
    },
    /** Why this person's next request is one too many; null when it isn't. */
    refuseRequest(person: Pick<Person, 'id'>): Answer | null {
      // This only looks; `countRequest` does the counting. With a limit of 1 the first request
      // finds 0 >= 1 and passes, the second finds 1 >= 1 and is refused.
      const spent = of(person).find(({ organization: { id, decisions } }) => {
        const limit = decisions.limit?.rule ?? null
        return limit !== null && requests(id) >= limit
      })
      return spent ? refused(429, 'organization_request_limit', spent.organization) : null
    },
    // One request counts in full for every organization the person is active in. Those without a
    // limit count too, so one that is set later in the month includes what was used before.
    countRequest(person: Pick<Person, 'id'>) {
      for (const { organization } of of(person)) {
        store.run(
          `insert into organization_requests values (?, ?, 1)
           on conflict (organization, month) do update set requests = requests + 1`,
          ...[organization.id, month()],
        )
      }
    },

    /** Their account ends. What would have no owner gets another one, and what is empty goes. */
    forget({ id }: Person) {
      // Asks the table itself and not `of`, so that suspended memberships end as well.
      for (const { organization } of store.all<{ organization: string }>(
        'select organization from organization_members where person = ?',
        id,
      )) {
        // Has to come before the choice of the next one, who could otherwise be the person
        // leaving.
        remove(organization, id)
        // The highest role wins, and among equals whoever joined first, because sorting keeps the
        // order of `members`. With a member who joined second and an admin who joined third, the
        // admin is next.
        const [next] = members(organization)
          .filter(({ status }) => status === 'active')
          .sort((one, other) => roles.indexOf(one.role) - roles.indexOf(other.role))
        // Suspended members don't keep an organization alive: when nobody active is left it goes,
        // and their memberships with it.
        if (!next) {
          store.run('delete from organizations where id = ?', organization)
          forgetInvites(store, { target: organization })
          for (const table of ['members', 'domains', 'requests', 'trail'])
            store.run(`delete from organization_${table} where organization = ?`, organization)
          continue
        }
        trail.add(organization, id, {
          action: 'member_removed',
          ...memberOf(organization, id),
          metadata: { self: true },
        })
        // The list is sorted by role, so if the first one isn't an owner, no active owner is left.
        if (next.role === 'owner') continue
        setRole(organization, next.person, 'owner')
        const metadata = { from: next.role, to: 'owner' }
        trail.add(organization, id, { action: 'member_role_changed', ...memberOf(organization, next.person), metadata })
      }
    },
  }
}
