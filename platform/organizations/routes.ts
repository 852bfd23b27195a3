/** An organization as its people see and change it. Who may do what depends on their role; each change goes into the log. */
import { createHash } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { readEmail } from '#platform/account/invites.ts'
import type { People } from '#platform/account/people.ts'
import {
  type Answer,
  type Asked,
  notFound,
  ok,
  type OpenRoute,
  problem,
  type Route,
  text,
} from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import { createDomains, type LookUp, readDomain, recordOf } from './domains.ts'
import { type Decisions, memberOf, type Organization, type Organizations, type Role, roles } from './organizations.ts'
import { atFirst, internetPresets, readConnectorRule, readInternetRule } from './rules.ts'
import type { Deed } from './trail.ts'

export interface OrganizationRoutesNeeds {
  store: Store
  people: People
  organizations: Organizations
  lookUp: LookUp
}

/**
 * Admins see the usage but can't set its limit; that is for owners and billing. Changing roles and
 * showing domains is for owners alone.
 */
const forAdmins = ['org.member.invite', 'org.member.remove', 'org.audit.read', 'org.policy.write', 'org.billing.read']
const forOwners = ['org.member.role.write', 'org.sso.write', 'org.billing.write']
const capabilities: Record<Role, readonly string[]> = {
  owner: ['org.read', ...forAdmins, ...forOwners],
  admin: ['org.read', ...forAdmins],
  billing: ['org.read', 'org.billing.read', 'org.billing.write'],
  member: ['org.read'],
}

const isRole = (value: unknown): value is Role => roles.includes(value as Role)

/** Somebody else was quicker. */
const gone = problem(404, 'organization_gone')
const ownerRequired = problem(409, 'organization_owner_required')
const domainTaken = problem(409, 'organization_domain_already_verified')
const most = 1000

/**
 * The standing is that of the moment when the request came. Whoever waits for something in between
 * has to ask `standingOf` again, as the check of a domain does.
 */
interface Within extends Asked {
  organization: Organization
  role: Role
  may(capability: string): boolean
}

export function organizationRoutes(needs: OrganizationRoutesNeeds): (Route | OpenRoute)[] {
  const { store, people, organizations, lookUp } = needs
  const { trail } = organizations
  const domains = createDomains(store)
  const nameOf = (id: string) => people.find(id)?.name ?? null
  const shown = ({ id, slug, name: displayName }: Organization, role: Role) => ({
    ...{ id, slug, displayName, status: 'active', role },
  })

  // Called when the change has been made, since the entry says that it was done. The entry is also
  // the answer's body.
  const done = ({ organization, person }: Within, deed: Deed) => ok(trail.add(organization.id, person.id, deed))

  function denied({ organization, person }: Within, tried: string) {
    trail.add(organization.id, person.id, { action: 'capability_denied', metadata: { capability: tried } })
    return problem(403, 'organization_capability_denied')
  }

  // Gives null both for an unknown organization and for one in which the person isn't active, so
  // that the two can't be told apart from outside.
  function standingOf(asked: Asked): Within | null {
    const found = organizations.of(asked.person).find(({ organization: { id } }) => id === asked.params.id)
    return found ? { ...asked, ...found, may: (one) => capabilities[found.role].includes(one) } : null
  }

  /** For its people, and of them for those who may. What somebody has tried to change all the same is written down. */
  const within =
    (capability: string, act: (asked: Within) => Answer | Promise<Answer>, isRead = false) =>
    (asked: Asked) => {
      const whole = standingOf(asked)
      if (!whole) return notFound
      if (whole.may(capability)) return act(whole)
      // Someone who merely looks is refused without an entry; a refused change leaves one.
      return isRead ? problem(403, 'organization_capability_denied') : denied(whole, capability)
    }
  const reads = (capability: string, act: (asked: Within) => Answer) => within(capability, act, true)

  // Asks whether no other active owner remains, not whether this person is one. A suspended owner
  // doesn't count as a remaining one.
  const isLastOwner = (organization: Organization, person: string) =>
    !organizations
      .members(organization.id)
      .some((member) => member.role === 'owner' && member.status === 'active' && member.person !== person)

  // Made from the revision and not from the rule: when a rule is changed and changed back, the old
  // tag still doesn't fit. What was never decided has a tag as well, with revision 0, so that the
  // first change can name what it saw.
  const tagOf = ({ id, decisions }: Organization, name: keyof Decisions) =>
    `mcp-v1-${createHash('sha256')
      .update(`${id} ${name} ${decisions[name]?.revision ?? 0}`)
      .digest('hex')}`

  /** What is decided can only be changed by whoever has seen it. */
  function policy<Name extends 'connectors' | 'internet'>(
    path: string,
    name: Name,
    read: (body: Record<string, unknown>) => NonNullable<Decisions[Name]>['rule'] | null,
    more: object = {},
  ): Route[] {
    return [
      {
        method: 'GET',
        path,
        handle: reads('org.read', ({ organization }) => {
          // `policy` stays null until somebody decides, while `effectivePolicy` is what holds
          // meanwhile. That way a page can tell a default from a decision that says the same.
          const { rule = null, updatedBy = null, updatedAt = null } = organization.decisions[name] ?? {}
          const body = { effectivePolicy: rule ?? atFirst[name], policy: rule, updatedBy, updatedAt, ...more }
          // The quotes belong to the syntax of an ETag. The PUT compares them too, so the header
          // has to come back exactly as it was sent.
          return { ...ok(body), headers: { etag: `"${tagOf(organization, name)}"` } }
        }),
      },
      {
        method: 'PUT',
        path,
        handle: within('org.policy.write', (asked) => {
          const { organization, person, body, headers } = asked
          const known = headers['if-match']
          // Comes before the body is read: without a tag it can't be known whether the person has
          // seen the present rule.
          if (known === undefined) return problem(428, 'organization_policy_revision_required')
          const rule = read(body)
          if (!rule) return problem(422, 'organization_policy_invalid')
          // One exact tag is expected. A list of tags, `*` or a weak tag doesn't match and ends in
          // the conflict.
          if (known !== `"${tagOf(organization, name)}"`) {
            const last = organization.decisions[name]
            // They ask again because no answer has come.
            const isDone = last?.updatedBy === person.id && isDeepStrictEqual(last.rule, rule)
            return isDone ? ok({ audit: null }) : problem(409, 'organization_policy_revision_conflict')
          }
          // Nothing is awaited between the comparison and this, so no other request of this
          // process can decide in between.
          organizations.decide(organization, name, rule, person)
          return done(asked, { action: name === 'internet' ? 'internet_policy_set' : 'connector_policy_set' })
        }),
      },
    ]
  }

  const at = '/api/organizations/{id}'
  return [
    {
      // No page makes one.
      open: true,
      isEntry: true,
      method: 'POST',
      path: '/api/dev/organizations',
      handle({ body }) {
        const name = text(body.name, 80)
        const owner = text(body.owner, 80)
        if (!name || !owner) return problem(422, 'organization_invalid')
        return ok({ organization: shown(organizations.found(name, people.named(owner)), 'owner') })
      },
    },
    {
      method: 'GET',
      path: '/api/organizations',
      // In the order in which the person joined them.
      handle: ({ person }) =>
        ok({ organizations: organizations.of(person).map(({ organization, role }) => shown(organization, role)) }),
    },
    {
      method: 'GET',
      path: at,
      handle: reads('org.read', ({ organization, role }) =>
        ok({ organization: shown(organization, role), role, capabilities: capabilities[role] }),
      ),
    },

    {
      method: 'GET',
      path: `${at}/members`,
      handle: reads('org.read', ({ organization }) =>
        ok({
          members: organizations.members(organization.id).map(({ person, role, status, joined_at: joinedAt }) => ({
            ...{ userId: person, displayName: nameOf(person), role, status, joinedAt },
          })),
        }),
      ),
    },
    {
      method: 'PATCH',
      path: `${at}/members/{member}`,
      handle: within('org.member.role.write', (asked) => {
        const { organization, params, body } = asked
        const member = organizations.members(organization.id).find(({ person }) => person === params.member)
        if (!member) return gone
        if (!isRole(body.role)) return problem(422, 'organization_role_invalid')
        // Of two owners the first may step down; the second then gets the conflict. Whoever stays
        // an owner needs no check.
        if (body.role !== 'owner' && isLastOwner(organization, member.person)) return ownerRequired
        organizations.setRole(organization.id, member.person, body.role)
        // `member` was read before the change, so `from` is still the old role.
        const metadata = { from: member.role, to: body.role }
        return done(asked, { action: 'member_role_changed', ...memberOf(organization.id, member.person), metadata })
      }),
    },
    {
      method: 'DELETE',
      path: `${at}/members/{member}`,
      handle: within('org.read', (asked) => {
        // Everybody who belongs to it gets this far, because anyone may leave. What it takes to
        // remove somebody else is checked below.
        const { organization, person, params, may } = asked
        const member = organizations.members(organization.id).find((one) => one.person === params.member)
        if (!member) return gone
        const self = member.person === person.id
        if (!self && !may('org.member.remove')) return denied(asked, 'org.member.remove')
        // An admin may remove others but not an owner. Otherwise admins could take the
        // organization away from those above them.
        if (!self && member.role === 'owner' && !may('org.member.role.write'))
          return denied(asked, 'org.member.role.write')
        // Holds for leaving as well as for being removed: the last owner must first make somebody
        // else one.
        if (member.role === 'owner' && isLastOwner(organization, member.person)) return ownerRequired
        organizations.remove(organization.id, member.person)
        const metadata = { self }
        return done(asked, { action: 'member_removed', ...memberOf(organization.id, member.person), metadata })
      }),
    },

    {
      method: 'GET',
      path: `${at}/invitations`,
      handle: reads('org.member.invite', ({ organization }) =>
        ok({
          invitations: organizations.invites.into(organization.id).map((invite) => ({
            ...{ id: invite.id, role: invite.role, createdAt: invite.created_at, expiresAt: invite.expires_at },
            status: organizations.invites.stateOf(invite),
          })),
        }),
      ),
    },
    {
      method: 'POST',
      path: `${at}/invitations`,
      handle: within('org.member.invite', (asked) => {
        const { organization, person, body, may } = asked
        // An address that `readEmail` accepts comes back in the form that is stored and compared,
        // which is why the check for members uses it and not the body.
        const email = readEmail(body.email)
        if (!email) return problem(422, 'organization_invitation_email_invalid')
        if (!isRole(body.role)) return problem(422, 'organization_role_invalid')
        // Without this an admin could make an owner by invitation, although they may not change a
        // role.
        if (body.role === 'owner' && !may('org.member.role.write')) return denied(asked, 'org.member.role.write')
        const isThere = organizations.members(organization.id).some((one) => people.find(one.person)?.email === email)
        if (isThere) return problem(409, 'organization_member_exists')
        // An older open invitation to the same address is revoked by this, so asking again isn't
        // an error.
        const id = organizations.invite(organization, email, body.role, person)
        const about = { targetType: 'organization_invitation', targetId: id, metadata: { role: body.role } }
        return done(asked, { action: 'invitation_created', ...about })
      }),
    },
    {
      method: 'DELETE',
      path: `${at}/invitations/{invite}`,
      handle: within('org.member.invite', (asked) => {
        const { organization, params } = asked
        const invite = organizations.invites.find(params.invite)
        // `find` knows the id alone, whatever organization it belongs to. The target must be
        // compared, or an admin here could revoke an invitation elsewhere. An unknown id ends here
        // too, since its target is undefined.
        if (invite?.target !== organization.id || invite.status !== 'pending') return gone
        const { id } = invite
        organizations.invites.settle(id, 'revoked')
        return done(asked, { action: 'invitation_revoked', targetType: 'organization_invitation', targetId: id })
      }),
    },

    {
      method: 'GET',
      path: `${at}/domains`,
      handle: reads('org.sso.write', ({ organization }) =>
        ok({
          domains: domains.of(organization.id).map(({ domain, proof, verified_at: verifiedAt }) => ({
            ...{ domain, status: verifiedAt ? 'verified' : 'pending', verifiedAt },
            verification: verifiedAt ? null : { name: recordOf(domain), value: proof },
          })),
        }),
      ),
    },
    {
      method: 'POST',
      path: `${at}/domains`,
      handle: within('org.sso.write', (asked) => {
        const { organization, body } = asked
        // A missing domain becomes the text 'undefined', which has no dot and is refused like
        // other bad names.
        const domain = readDomain(String(body.domain))
        if (!domain) return problem(422, 'organization_domain_invalid')
        // Asked before `isTaken`, so that an organization hears about its own entry even when that
        // one is verified. Others who have merely begun with the name don't stand in the way.
        if (domains.find(organization.id, domain)) return problem(409, 'organization_domain_exists')
        if (domains.isTaken(domain)) return domainTaken
        domains.add(organization.id, domain)
        return done(asked, { action: 'domain_added', metadata: { domain } })
      }),
    },
    {
      method: 'POST',
      path: `${at}/domains/{domain}/verify`,
      handle: within('org.sso.write', (asked) => {
        // Has to be the form that was stored, such as 'xn--bcher-kva.example'; it isn't converted
        // again here.
        const { domain = '' } = asked.params
        const { id } = asked.organization
        const known = domains.find(id, domain)
        if (!known) return gone
        // Also the answer when the organization has verified this name itself. It spares the
        // question to DNS.
        if (domains.isTaken(domain)) return domainTaken
        // DNS can take seconds, and nothing is held meanwhile. So everything that was checked
        // above is checked again afterwards, in one write together with the change.
        return lookUp(recordOf(domain)).then((texts) =>
          store.write(() => {
            // One of the texts must be the whole proof. When DNS fails there are no texts, and the
            // answer is the same as for a missing record.
            if (!texts.includes(known.proof)) return problem(422, 'organization_domain_verification_failed')
            const isStillTheirs = standingOf(asked)?.may('org.sso.write') === true
            // Meanwhile the person may have lost the role, or the domain may have been removed and
            // added again. Then it has a new random proof, and the texts found for the old one
            // show nothing.
            if (!isStillTheirs || domains.find(id, domain)?.proof !== known.proof) return gone
            // Two organizations may both have been waiting for DNS. The first to get here wins,
            // and the other sees it now.
            if (domains.isTaken(domain)) return domainTaken
            domains.verify(id, domain, organizations.now())
            return done(asked, { action: 'domain_verified', metadata: { domain } })
          }),
        )
      }),
    },
    {
      method: 'DELETE',
      path: `${at}/domains/{domain}`,
      handle: within('org.sso.write', (asked) => {
        const { domain = '' } = asked.params
        if (!domains.find(asked.organization.id, domain)) return gone
        // Verified or not, the row goes. A name that was verified is then free for other
        // organizations, and adding it here again makes a new proof.
        domains.remove(asked.organization.id, domain)
        return done(asked, { action: 'domain_revoked', metadata: { domain } })
      }),
    },

    ...policy(`${at}/connector-policy`, 'connectors', readConnectorRule),
    ...policy(`${at}/internet-policy`, 'internet', readInternetRule, { presets: internetPresets }),

    {
      method: 'GET',
      path: `${at}/usage-cap`,
      handle: reads('org.billing.read', ({ organization }) => {
        const { rule, updatedBy, updatedAt } = organization.decisions.limit ?? {}
        const requests = organizations.requests(organization.id)
        // A limit taken away looks like one that was never set: both give a cap of null. The
        // requests are shown in either case, because they are counted without a limit too.
        return ok({
          cap: rule ? { monthlyRequestLimit: rule, updatedBy, updatedAt } : null,
          period: { start: `${organizations.month()}-01T00:00:00.000Z`, used: { requests } },
        })
      }),
    },
    {
      method: 'PUT',
      path: `${at}/usage-cap`,
      handle: within('org.billing.write', (asked) => {
        const { monthlyRequestLimit } = asked.body
        // Whole numbers from 1 on. 0, 2.5 and the text '5' are refused, and so is a missing value:
        // only an explicit null takes the limit away.
        const isLimit = Number.isSafeInteger(monthlyRequestLimit) && (monthlyRequestLimit as number) > 0
        if (!isLimit && monthlyRequestLimit !== null) return problem(422, 'organization_limit_invalid')
        // No tag is asked for here, unlike with the policies: of two who change the limit the
        // later one wins.
        organizations.decide(asked.organization, 'limit', monthlyRequestLimit as number | null, asked.person)
        if (monthlyRequestLimit === null) return done(asked, { action: 'usage_cap_cleared' })
        return done(asked, { action: 'usage_cap_set', metadata: { monthlyRequestLimit } })
      }),
    },

    {
      method: 'GET',
      path: `${at}/audit`,
      handle: reads('org.audit.read', ({ organization, query }) => {
        const asked = Number(query.get('limit') ?? 50)
        // Without a limit it is 50. 0 becomes 1 and 5000 becomes 1000, while 'abc' or 2.5 fall
        // back to 50.
        const limit = Number.isSafeInteger(asked) ? Math.min(Math.max(asked, 1), most) : 50
        const cursor = Number(query.get('cursor') ?? Number.MAX_SAFE_INTEGER)
        // A bad cursor is refused rather than replaced as a bad limit is: starting over at the
        // default would show the reader the same entries again.
        if (!Number.isSafeInteger(cursor)) return problem(422, 'invalid_cursor')
        const { events, nextCursor } = trail.page(organization.id, cursor, limit)
        const names = new Map<string, string | null>()
        const actor = (id: string) => {
          // Each person is looked up once for a page. `has` is needed because null, for somebody
          // who is no longer known, is an answer worth keeping too.
          if (!names.has(id)) names.set(id, nameOf(id))
          return { displayName: names.get(id) }
        }
        return ok({
          events: events.map((event) => ({ ...event, actor: actor(String(event.actorUserId)) })),
          nextCursor,
        })
      }),
    },
    {
      method: 'GET',
      path: `${at}/audit/verify`,
      handle: reads('org.audit.read', ({ organization }) => ok({ verification: trail.verify(organization.id) })),
    },
  ]
}
