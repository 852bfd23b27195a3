import { agentListLines } from '#core/engine/agentRuns.ts'
import { automationLines } from '#core/engine/automations.ts'
import { jobLines } from '#core/engine/jobs.ts'
import { answers } from './answers.ts'
import { ok } from './route.ts'

/** Lists that pages ask for at every start or poll, of things that this Engine has none of. */
export const emptyLists = answers(
  { ...agentListLines, ...automationLines, ...jobLines },
  {
    'GET /v1/agent-runs': () => ok({ runs: [] }),
    'GET /v1/automations': () => ok([]),
    'GET /v1/jobs': () => ok({ jobs: [] }),
    'GET /v1/threads/{id}/jobs': () => ok({ jobs: [] }),
  },
)
