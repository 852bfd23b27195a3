/** What the agent may do in a person's cloud conversations without asking: the person chooses it once, for all of them. */
import { ok, problem, type Route } from '#platform/http/route.ts'
import { type People, type Person, rights, rightsOf } from './people.ts'

export interface RightsRoutesNeeds {
  people: People
  /** They hold also for what runs. */
  changed(person: Person): void
}

export function rightsRoutes({ people, changed }: RightsRoutesNeeds): Route[] {
  const shown = (person: Person) =>
    ok({
      policySettings: { account: { profile: rightsOf(person) } },
      profiles: rights.map((id) => ({ id, permissionPosture: id })),
    })
  return [
    { method: 'GET', path: '/api/policy-settings', handle: ({ person }) => shown(person) },
    {
      method: 'PATCH',
      path: '/api/policy-settings',
      handle({ person, body: { scope, settings } }) {
        const { profile } = (settings ?? {}) as { profile?: unknown }
        const chosen = rights.find((one) => one === profile)
        if (scope !== 'account' || !chosen) return problem(422, 'invalid_policy_settings')
        person.rights = chosen
        people.save(person)
        changed(person)
        return shown(person)
      },
    },
  ]
}
