import { agentListLines } from '#core/engine/agentRuns.ts'
import { answers } from './answers.ts'
import { ok } from './route.ts'

/** Lists that pages ask for at every start or poll, of things that this Engine has none of. */
export const emptyLists = answers(agentListLines, {
  'GET /v1/agent-runs': () => ok({ runs: [] }),
})
