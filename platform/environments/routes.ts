/** A person's environments as they see and change them. */
import { availableParallelism, totalmem } from 'node:os'
import type { Computers } from '#platform/computers/computers.ts'
import type { Setups } from '#platform/setups/setups.ts'
import { type Answer, type Asked, ifMatch, ok, problem, type Route } from '#platform/http/route.ts'
import type { Environment, Environments } from './environments.ts'
import { readEnvironmentForm, theSize } from './form.ts'

export interface EnvironmentRoutesNeeds {
  environments: Environments
  computers: Computers
  setups: Setups
}

/**
 * Checked only when one is added: with 49 a person still gets another, with 50 the answer is 409.
 */
const most = 50
/** Nothing keeps a cloud computer from using all that this one has. */
const sizes = [
  {
    ...{ id: theSize, label: 'Standard', available: true },
    ...{ cpu: availableParallelism(), memoryGb: Math.round(totalmem() / 2 ** 30) },
  },
]

/**
 * Every environment that is sent goes through shown, and every form through readForm. Routes with
 * an id are wrapped: within finds the environment, current also demands its revision, and only
 * then the route's own part runs.
 */
export function environmentRoutes({ environments, computers, setups }: EnvironmentRoutesNeeds): Route[] {
  function shown(environment: Environment) {
    // Of a variable only its name, secret and version are read, so anything else it holds stays
    // out of the answer, for plain ones as well as secret ones.
    const { id, name, revision, repositories, script, variables, createdAt, updatedAt } = environment
    return {
      ...{ id, kind: 'environment', label: name, revision, size: theSize, sizes, repositories, setup: { script } },
      variables: Object.entries(variables).map(([name, { secret, version }]) => ({
        ...{ name, kind: secret ? 'secret' : 'env', set: true, version },
      })),
      ...{ network: { preset: 'open', domains: [] }, warmStart: setups.outlook(environment), idleSleepMinutes: 10 },
      ...{ actions: { save: { allowed: true }, testSetup: { allowed: setups.areOffered } }, lifecycle: null },
      ...{ createdAt, updatedAt },
    }
  }

  /** What a form says, or what is wrong with it. */
  function readForm({ person, body }: Asked, own?: Environment) {
    // Returns either a form or a finished refusal, told apart by the member status, so a form may
    // not get a member of that name.
    const form = readEnvironmentForm(body)
    if ('status' in form) return form
    const { name, repositories, script } = form
    if (environments.isNamed(person, name, own?.id)) return problem(409, 'environment_name_taken')
    // A string here is no set of variables but the reason against them: a returned abc would
    // become the code environment_abc, both of the error and of the problem at the field
    // variables.
    const variables = environments.variablesAfter(form, own?.variables)
    if (typeof variables !== 'string') return { name, repositories, script, variables }
    const code = `environment_${variables}`
    return problem(422, code, { details: { problems: [{ code, field: 'variables' }] } })
  }

  const within = (act: (asked: Asked, environment: Environment) => Answer | Promise<Answer>) => (asked: Asked) => {
    const environment = environments.load(asked.params.id ?? '', asked.person)
    if (!environment) return problem(404, 'environment_not_found')
    // An archived environment is refused before act sees it, so act can count on one that is still
    // in use.
    return environment.archived ? problem(409, 'environment_archived') : act(asked, environment)
  }

  const current = (act: (asked: Asked, environment: Environment) => Answer) =>
    within((asked, environment) => {
      const { revision } = environment
      // Reads only whole digits in quotes: with revision 4, the header "4" goes on, "3" is a
      // conflict, and a bare 4 counts as no header and gives 428. Both refusals tell the present
      // revision.
      const known = ifMatch(asked)
      if (known === undefined) return problem(428, 'environment_revision_required', { details: { revision } })
      if (known !== revision) return problem(409, 'environment_revision_conflict', { details: { revision } })
      return act(asked, environment)
    })

  return [
    {
      method: 'GET',
      path: '/api/environments',
      handle({ person }) {
        if (!computers.isOffered) return problem(503, 'hosted_compute_coming_soon')
        const own = environments.of(person)
        return ok({
          defaultEnvironmentId: own.find(({ is_default }) => is_default)?.id ?? null,
          placement: { available: true },
          vms: [],
          environments: own.map(shown),
        })
      },
    },
    {
      method: 'POST',
      path: '/api/environments',
      handle(asked) {
        const form = readForm(asked)
        if ('status' in form) return form
        // Comes after the form is read, so a faulty form is told its own fault even when the limit
        // is reached.
        if (environments.of(asked.person).length >= most) return problem(409, 'environment_limit_reached')
        return ok({ environment: shown(environments.add(asked.person, form)) })
      },
    },
    {
      method: 'PATCH',
      path: '/api/environments/{id}',
      handle: current((asked, environment) => {
        const form = readForm(asked, environment)
        if ('status' in form) return form
        if (environment.is_default && form.name !== environment.name) return problem(409, 'environment_default_locked')
        return ok({ environment: shown(environments.change(environment, form)) })
      }),
    },
    {
      method: 'POST',
      path: '/api/environments/{id}/default',
      handle: current((_, environment) => ok({ environment: shown(environments.makeDefault(environment)) })),
    },
    {
      method: 'POST',
      path: '/api/environments/{id}/archive',
      handle: within(({ person }, environment) => {
        // By then the page has erased its computers. Nobody could make another one the default.
        const isOnly = environments.of(person).length === 1
        // The default one may go only as the last one left; with others there, another has to be
        // made the default first.
        if (environment.is_default && !isOnly) return problem(409, 'environment_default_locked')
        const archived = environments.archive(environment)
        const own = computers.of(person).filter((computer) => computer.environment === environment.id)
        setups.forget(environment)
        // Answers once all erasures are through; if one fails, the promise rejects and there is no
        // 200.
        return Promise.all(own.map(({ id }) => computers.erase(id))).then(() => ok({ environment: shown(archived) }))
      }),
    },
  ]
}
