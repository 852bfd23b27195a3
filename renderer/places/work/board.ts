/** What of all work the page shows, and what there is to choose from. */
import type { ListedApproval } from '#core/engine/asks.ts'
import {
  buildWorkBoardItems,
  callingMissions,
  type SubagentRun,
  type WorkBoardItem,
  type WorkBoardSources,
} from '#renderer/foundation/fleet/work.ts'
import {
  agentsOf,
  countWorkerRows,
  isCloudExtra,
  repositoriesOf,
  type WorkerFilter,
  type WorkerSort,
} from '#renderer/foundation/state/workers/boards.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'
import { type AccountWorkRow, filterAccountRows, sortAccountRows } from './account.ts'

/** What the person looks for; it is forgotten with the page. */
export interface Looking {
  repository: string
  agent: string
  search: string
}

/**
 * `all` is the word for no choice, and `buildBoard` compares with it to tell whether anything is
 * filtered. `WorkPlace` puts this same object back when the filters are reset.
 */
export const everything: Looking = { repository: 'all', agent: 'all', search: '' }

interface BoardSources extends Omit<WorkBoardSources, 'filters' | 'sort'> {
  sort: WorkerSort
  /** What runs elsewhere. */
  account: readonly AccountWorkRow[]
  looking: Looking
  filters: Pick<WorkerFilter, 'status' | 'environment'>
}

/**
 * `wanted` must be in small letters already, as just the texts are lowered here. Texts that are
 * null match nothing, and a kind without texts of its own is searched by the four shared ones.
 */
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

export function buildBoard({ looking, filters, account, ...sources }: BoardSources) {
  const { sessions } = sources
  // Account repositories are cut to their last part: `acme/site` is offered as `site`. Rows
  // without one add nothing, because `flatMap` drops the empty array.
  const elsewhere = account.flatMap(({ repository }) => repository?.split('/').at(-1) ?? [])
  const repositories = [...new Set([...repositoriesOf(sessions), ...elsewhere])].sort()
  const agents = agentsOf(sessions)
  // Without any work in the cloud, the kept choice of environment is overruled with `all` below;
  // otherwise it could empty the list.
  const hasCloud = sessions.some(({ computerId }) => computerId !== null) || account.some(isCloudExtra)
  // What was chosen and is there no more hides nothing.
  const chosen: Required<WorkerFilter> = {
    status: filters.status ?? 'all',
    repository: repositories.includes(looking.repository) ? looking.repository : 'all',
    agent: agents.some(({ key }) => key === looking.agent) ? looking.agent : 'all',
    environment: hasCloud ? (filters.environment ?? 'all') : 'all',
  }
  // An empty search hides nothing: the items skip the test, and each account row passes because
  // its id contains the empty text.
  const wanted = looking.search.trim().toLowerCase()
  // Filters come first, the search after them. `counts` gets the chosen filters but not the
  // search, and `hasWork` looks at the raw sources, so the page can tell no work at all from work
  // that is hidden.
  const items = buildWorkBoardItems({ ...sources, filters: chosen })
  return {
    ...{ repositories, hasCloud, chosen },
    items: wanted ? items.filter((item) => holds(item, wanted)) : items,
    account: sortAccountRows(filterAccountRows(account, chosen), sources.sort).filter(({ id, title, repository }) =>
      [id, title, repository].some((text) => text?.toLowerCase().includes(wanted)),
    ),
    counts: countWorkerRows(sessions, chosen, account),
    /** Where all are the program's own, nobody needs to be told. */
    namesAgents: agents.length > 1 || agents.some(({ kind }) => kind === 'acp'),
    isFiltered: wanted !== '' || Object.values(chosen).some((one) => one !== 'all'),
    hasWork: [sessions, account, sources.agentRuns, sources.fleetRuns, sources.approvals].some(
      ({ length }) => length > 0,
    ),
  }
}

/** A question of a conversation that calls the person already is the same need. */
export function countNeeds(
  rows: readonly WorkerRow[],
  approvals: readonly ListedApproval[],
  account: readonly AccountWorkRow[] = [],
  agentRuns: readonly SubagentRun[] = [],
): number {
  // Four separate sums, each leaving out what another has. Say that rows a and b call, and
  // approvals belong to a, to c and to no conversation: a's is covered by its row, so it makes 2 +
  // 2 = 4, plus the needs in the account and the calling missions.
  const elsewhere = account.filter(({ needsYou }) => needsYou).length
  const calling = new Set(rows.filter(({ needsYou }) => needsYou).map(({ id }) => id))
  // An approval without a conversation can't be covered by a row and so counts by itself.
  const others = approvals.filter(({ thread_id: thread }) => !thread || !calling.has(thread)).length
  return elsewhere + calling.size + others + callingMissions({ sessions: rows, agentRuns, approvals }).size
}
