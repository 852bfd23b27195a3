import { ok, type Route } from './route.ts'

/** Lists that pages ask for at every start or poll, of things that this Engine has none of. */
export const emptyLists: Route[] = [
  { method: 'GET', path: '/v1/agent-runs', handle: () => ok({ runs: [] }) },
  { method: 'GET', path: '/v1/automations', handle: () => ok([]) },
  { method: 'GET', path: '/v1/jobs', handle: () => ok({ jobs: [] }) },
]
