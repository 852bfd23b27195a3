/** How the setup of an environment is tried, and what became of it. */
import { isRepository } from '#core/records/environments.ts'
import type { Repositories } from '#platform/codeHost/repositories.ts'
import type { Environment, Environments } from '#platform/environments/environments.ts'
import { readSetupForm } from '#platform/environments/form.ts'
import { type Answer, type Asked, notFound, ok, problem, refuse, type Route } from '#platform/http/route.ts'
import type { Organizations } from '#platform/organizations/organizations.ts'
import { proposeSetup } from './proposal.ts'
import type { Runs } from './runs.ts'
import type { Setups } from './setups.ts'

export interface SetupRoutesNeeds {
  repositories: Repositories
  environments: Environments
  runs: Runs
  setups: Setups
  organizations: Organizations
}

/**
 * Node gives a header as text, as a list or not at all; all but text count as no key.
 */
const keyOf = ({ headers }: Asked) => {
  const key = headers['idempotency-key']
  return typeof key === 'string' ? key : null
}

const isRunning = refuse(409, 'environment_setup_test_running', 'Another test of this environment is still running.')

export function setupRoutes(needs: SetupRoutesNeeds): Route[] {
  const { repositories, environments, runs, setups, organizations } = needs
  // Looks the environment up for the person who asks before `act` runs. Whatever `load` doesn't
  // give them is a 404, so no handler below has to check for it again.
  const within = (act: (asked: Asked, environment: Environment) => Answer) => (asked: Asked) => {
    const environment = environments.load(asked.params.id ?? '', asked.person)
    return environment ? act(asked, environment) : problem(404, 'environment_not_found')
  }

  return [
    {
      method: 'GET',
      path: '/api/environments/setup-proposal',
      async handle({ person, query }) {
        const repo = query.get('repo') ?? ''
        const known = repositories.find(repo, person)
        // `all` decides the folder of the checkout: next to another repository with the same last
        // name, the owner becomes part of the path. The asked repository is always among them, and
        // the set drops it when it was also selected.
        const all = [...new Set([...query.getAll('selectedRepo').filter(isRepository), repo])]
        // An empty `branch` counts as none, and the proposal then looks at `HEAD`.
        const asked = { repo, branch: query.get('branch') || null, all }
        // An unknown repository and an unknown branch get the same answer.
        const proposal = known && (await proposeSetup(repositories.pathTo(known), asked))
        return proposal ? ok({ proposal }) : notFound
      },
    },
    {
      method: 'GET',
      path: '/api/environments/{id}/setup-tests',
      handle: within((asked, { id }) => {
        // With a key the answer is one `run`, which is null if nothing was begun under that key;
        // without one it is the list of `runs`.
        const key = keyOf(asked)
        return ok(key ? { run: runs.underKey(id, key) } : { runs: runs.of(id) })
      }),
    },
    {
      method: 'POST',
      path: '/api/environments/{id}/setup-tests',
      handle: within((asked, environment) => {
        // The key comes before every refusal. A client that lost the first answer can repeat its
        // request and get the same run, even if that run is still going or the environment has
        // been archived since.
        const key = keyOf(asked)
        const known = key && runs.underKey(environment.id, key)
        if (known) return ok({ run: known })
        if (environment.archived) return problem(409, 'environment_archived')
        if (!setups.areOffered) return problem(503, 'hosted_compute_coming_soon')
        const refusal = organizations.refuseComputer(asked.person)
        if (refusal) return refusal
        const setup = readSetupForm(asked.body)
        // The form reader gives either a setup or a finished answer; only the answer has a
        // `status`.
        if ('status' in setup) return setup
        if (setups.isTesting(environment)) return isRunning
        // 202, since the run has merely begun. Its outcome is read from the routes with GET.
        return { status: 202, body: { run: setups.test(environment, setup, key) } }
      }),
    },
    {
      method: 'GET',
      path: '/api/environments/{id}/setup-tests/{run}',
      handle: within(({ params, query }, { id }) => {
        const run = runs.load(id, params.run ?? '')
        if (!run) return notFound
        const after = Math.max(0, Number.parseInt(query.get('after') ?? '0', 10) || 0)
        const lines = runs.lines(run, after)
        // `next` is the number of the last line given. If nothing is new it stays at `after`, so a
        // reader can go on asking with it.
        return ok({ run, lines, next: lines.at(-1)?.n ?? after })
      }),
    },
  ]
}
