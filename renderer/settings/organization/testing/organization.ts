/** For tests: an organization on a platform that the test speaks for. */
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { openSettingsWindow } from '#renderer/settings/testing/settings.tsx'

/**
 * An etag made from one letter. Revision 'a' and revision 'b' give different tags, which is all
 * that the comparison on saving needs.
 */
const tag = (letter: string) => `mcp-v1-${letter.repeat(64)}`

/**
 * Every capability that a test's person has unless it passes fewer as `may`.
 */
const all = [
  ...['org.member.invite', 'org.member.role.write', 'org.member.remove', 'org.audit.read', 'org.policy.write'],
  ...['org.sso.write', 'org.billing.read', 'org.billing.write'],
]

/**
 * A function may return undefined to leave a request to the built-in answers, for instance after
 * it has looked at the body.
 */
type Answer = (request: RequestEnvelope) => RequestResult | undefined

/**
 * The display name is the id with a capital: 'ben' becomes 'Ben'. The id mustn't be empty, as its
 * first letter is taken without asking.
 */
export const member = (userId: string, role = 'member', status = 'active') => ({
  ...{ userId, role, status, displayName: `${userId[0]!.toUpperCase()}${userId.slice(1)}` },
})

/**
 * `more` is spread last and so replaces any of the defaults, such as the actor or the date.
 */
export const event = (id: string, action: string, more: object = {}) => ({
  ...{ id, action: `organization.${action}`, actorUserId: 'ada', createdAt: '2026-03-04T10:00:00Z' },
  ...more,
})

/** `answers` go by method and what follows the organization in the path; they are asked first. */
export function openOrganization(at: string, answers: Record<string, Answer | RequestResult> = {}, may = all) {
  // Each request that isn't a GET, in the order in which it came.
  const written: string[] = []
  // The platform's state. It is read anew on each request and handed back to the test, which can
  // change it midway, for instance set another `revision` to bring about a conflict.
  const org = {
    isThere: true,
    answers,
    revision: 'a',
    members: [member('ben'), member('ada', 'owner'), member('eva', 'member', 'suspended'), member('cleo', 'owner')],
    connectors: { allowedCatalogIds: null as string[] | null, allowArbitraryMcp: true },
    internet: { locked: false, setup: { mode: 'open' }, agent: { mode: 'open' } } as object,
    limit: null as number | null,
  }
  const organization = { id: 'o1', slug: 'northlight', displayName: 'Northlight' }
  const window = openSettingsWindow({ at, state: hostState({}, 'ada') })
  // Taken before it is replaced in the next line, since requests that aren't about organizations
  // still go to it.
  const { answer } = window.world
  window.world.answer = (line, request) => {
    const [method, path] = line.split(' ') as [string, string]
    if (!path.startsWith('/api/organizations')) return answer(line, request)
    if (path === '/api/organizations') return ok({ organizations: org.isThere ? [organization] : [] })
    // Drops the path up to the organization's id: '/api/organizations/o1/members' becomes 'GET
    // members'. The organization itself leaves nothing after the method, hence the case 'GET '
    // with a space at its end.
    const short = `${method} ${path.split('/').slice(4).join('/')}`
    // Noted before it is answered, so refused changes are listed too. An entry reads like 'PUT
    // usage-cap {"monthlyRequestLimit":500}', or without the last part when there is no body.
    if (method !== 'GET') written.push([short, request.body && JSON.stringify(request.body)].filter(Boolean).join(' '))
    // The query is cut off, so a test's answer for 'GET audit' also serves 'GET audit?cursor=x'.
    // The switch below compares the text with its query.
    const given = org.answers[short.split('?')[0]!]
    const own = typeof given === 'function' ? given(request) : given
    if (own) return own
    switch (short) {
      case 'GET ':
        return ok({ organization, role: 'owner', capabilities: may })
      case 'GET members':
        return ok({ members: org.members })
      case 'GET connector-policy':
        return { ...ok({ effectivePolicy: org.connectors }), etag: tag(org.revision) }
      case 'GET internet-policy':
        return { ...ok({ effectivePolicy: org.internet }), etag: tag(org.revision) }
      case 'GET usage-cap':
        return ok({ cap: { monthlyRequestLimit: org.limit }, period: { used: { requests: 250 } } })
      case 'PUT connector-policy':
        // Like the platform, it refuses a change to an older version. The first save with the tag
        // of 'a' moves the revision to 'b', and a second one with the old tag gets the 409. Both
        // policies share this revision.
        if (request.ifMatch !== tag(org.revision)) return refusal(409, 'organization_policy_revision_conflict')
        // The body replaces the whole policy, so a save that left out a field would lose it here.
        org.connectors = request.body as typeof org.connectors
        org.revision = 'b'
        return ok({ audit: { id: 'e1', seq: 1 } })
      case 'PUT usage-cap':
        org.limit = (request.body as { monthlyRequestLimit: number | null }).monthlyRequestLimit
        return ok({ audit: { id: 'e1', seq: 1 } })
    }
    // Whatever has no case is answered with an empty record, and a change with no entry in the
    // log.
    return method === 'GET' ? ok({}) : ok({ audit: null })
  }
  // What was asked before the answers were there.
  dispatchEvent(new Event('focus'))
  // `org` and `written` are the live objects, not copies: a test sees later writes in them and can
  // go on changing the state.
  return { ...window, org, written }
}
