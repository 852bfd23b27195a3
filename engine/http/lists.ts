import { agentListLines } from '#core/engine/agentRuns.ts'
import { automationLines } from '#core/engine/automations.ts'
import { answers } from './answers.ts'
import { ok } from './route.ts'

/** Lists that pages ask for at every start or poll, of things that this Engine has none of. */
export const emptyLists = answers(
  { ...agentListLines, 'GET /v1/automations': automationLines['GET /v1/automations'] },
  {
    'GET /v1/agent-runs': () => ok({ runs: [] }),
    'GET /v1/automations': () => ok([]),
  },
)
