/** What of all work the page shows, and what there is to choose from. */
import type { ListedApproval } from '#core/engine/asks.ts'
import { buildWorkBoardItems, type WorkBoardItem, type WorkBoardSources } from '#renderer/foundation/fleet/work.ts'
import {
  agentsOf,
  countWorkerRows,
  repositoriesOf,
  type WorkerFilter,
} from '#renderer/foundation/state/workers/boards.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'

/** What the person looks for; it is forgotten with the page. */
export interface Looking {
  repository: string
  agent: string
  search: string
}

export const everything: Looking = { repository: 'all', agent: 'all', search: '' }

interface BoardSources extends Omit<WorkBoardSources, 'filters'> {
  looking: Looking
  filters: Pick<WorkerFilter, 'status' | 'environment'>
}

const holds = (item: WorkBoardItem, wanted: string) => {
  const own =
    item.kind === 'session'
      ? [item.workRow.branch]
      : item.kind === 'subagent'
        ? [item.agentRun.id, item.agentRun.summary]
        : item.kind === 'approval'
          ? [item.approval.summary, item.approval.target]
          : []
  const texts = [item.title, item.subtitle, item.repository, item.environment, ...own]
  return texts.some((text) => text?.toLowerCase().includes(wanted))
}

export type Board = ReturnType<typeof buildBoard>

export function buildBoard({ looking, filters, ...sources }: BoardSources) {
  const { sessions } = sources
  const repositories = repositoriesOf(sessions)
  const agents = agentsOf(sessions)
  const hasCloud = sessions.some(({ computerId }) => computerId !== null)
  // What was chosen and is there no more hides nothing.
  const chosen: Required<WorkerFilter> = {
    status: filters.status ?? 'all',
    repository: repositories.includes(looking.repository) ? looking.repository : 'all',
    agent: agents.some(({ key }) => key === looking.agent) ? looking.agent : 'all',
    environment: hasCloud ? (filters.environment ?? 'all') : 'all',
  }
  const wanted = looking.search.trim().toLowerCase()
  const items = buildWorkBoardItems({ ...sources, filters: chosen })
  return {
    ...{ repositories, hasCloud, chosen },
    items: wanted ? items.filter((item) => holds(item, wanted)) : items,
    counts: countWorkerRows(sessions, chosen),
    /** Where all are the program's own, nobody needs to be told. */
    namesAgents: agents.length > 1 || agents.some(({ kind }) => kind === 'acp'),
    isFiltered: wanted !== '' || Object.values(chosen).some((one) => one !== 'all'),
    hasWork: Object.values([sessions, sources.agentRuns, sources.fleetRuns, sources.approvals]).some(
      ({ length }) => length > 0,
    ),
  }
}

/** A question of a conversation that calls the person already is the same need. */
export function countNeeds(rows: readonly WorkerRow[], approvals: readonly ListedApproval[]): number {
  const calling = new Set(rows.filter(({ needsYou }) => needsYou).map(({ id }) => id))
  return calling.size + approvals.filter(({ thread_id: thread }) => !thread || !calling.has(thread)).length
}
