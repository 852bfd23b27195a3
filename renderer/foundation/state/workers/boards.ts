/** Choosing, counting and sorting workers. */
import { sortByAttention } from '#renderer/foundation/thread/attention.ts'
import { getLocale } from '#renderer/foundation/texts/texts.ts'
import type { ExecutorInfo } from '#renderer/foundation/state/summaries/executor.ts'
import type { WorkerRow } from './rows.ts'

/**
 * Narrows a list of worker rows, counts it and puts it in order, without keeping state or changing
 * the arrays it is given. Each part of a filter becomes a test of one row, and `both` joins these
 * tests, for the list as well as for the counts. The counts also take in cloud work that has no
 * row, so they can be higher than the number of rows `filterWorkerRows` returns for the same
 * filter. Names are compared in the current locale.
 */
export const WORKER_SORTS = ['attention', 'recent', 'name', 'repository'] as const
export type WorkerSort = (typeof WORKER_SORTS)[number]
export const WORKER_STATUS_FILTERS = ['all', 'attention', 'running', 'ready'] as const
export type WorkerStatusFilter = (typeof WORKER_STATUS_FILTERS)[number]
export const WORKER_ENVIRONMENTS = ['all', 'local', 'cloud'] as const
export type WorkerEnvironment = (typeof WORKER_ENVIRONMENTS)[number]

/**
 * Narrows any text to one of the listed words; the match is exact, so 'Name' is no sort.
 */
const isOneOf =
  <Word extends string>(words: readonly Word[]) =>
  (text: string): text is Word =>
    (words as readonly string[]).includes(text)

export const isWorkerSort = isOneOf(WORKER_SORTS)
export const isWorkerStatusFilter = isOneOf(WORKER_STATUS_FILTERS)
export const isWorkerEnvironment = isOneOf(WORKER_ENVIRONMENTS)

/**
 * A field left out counts as 'all', so an empty filter keeps every row.
 */
export interface WorkerFilter {
  environment?: WorkerEnvironment
  /** "all" or a name. */
  repository?: string
  /** "all" or the key of an agent. */
  agent?: string
  status?: WorkerStatusFilter
}

type Test = (row: WorkerRow) => boolean

/**
 * A shared row without a `computerId` is neither local nor cloud, and shows up under 'all' alone.
 */
const isLocal: Test = ({ shared, computerId }) => !shared && computerId === null
const isCloud: Test = ({ computerId }) => computerId !== null
/**
 * One that is stopping still counts as running, in the filter as well as in the numbers.
 */
const isRunning: Test = ({ state }) => state === 'running' || state === 'stopping'

const inEnvironment = ({ environment = 'all' }: WorkerFilter): Test =>
  environment === 'all' ? () => true : environment === 'local' ? isLocal : isCloud

/**
 * A row without a repository passes only under 'all'.
 */
const inRepository =
  ({ repository = 'all' }: WorkerFilter): Test =>
  (row) =>
    repository === 'all' || row.repository === repository

const ofAgent =
  ({ agent = 'all' }: WorkerFilter): Test =>
  (row) =>
    agent === 'all' || row.agent.key === agent

const statusTests: Record<WorkerStatusFilter, Test> = {
  all: () => true,
  attention: ({ needsYou }) => needsYou,
  running: isRunning,
  ready: ({ state }) => state === 'ready',
}

/**
 * Every test must hold, however many there are; with none, each row passes.
 */
const both =
  (...tests: Test[]): Test =>
  (row) =>
    tests.every((test) => test(row))

export function filterWorkerRows(rows: readonly WorkerRow[], filter: WorkerFilter): WorkerRow[] {
  const status = statusTests[filter.status ?? 'all']
  return rows.filter(both(inEnvironment(filter), inRepository(filter), ofAgent(filter), status))
}

/** Work that runs in the cloud and that no window lists. */
export interface CloudExtra {
  state: string
  needsYou: boolean
  /** "owner/name" */
  repository: string | null
  computerId: string | null
  environment: string
}

/**
 * An extra without a `computerId` still counts as cloud work if its environment is 'known'.
 */
export const isCloudExtra = ({ computerId, environment }: CloudExtra) => computerId !== null || environment === 'known'

/**
 * Each group leaves out the part of the filter that it offers as a choice: `counts` the status,
 * `agents` the agent, `cloud` the environment. Otherwise the choices not taken would drop to zero.
 */
export interface WorkerCounts {
  counts: Record<WorkerStatusFilter, number>
  agents: { agent: ExecutorInfo; count: number; running: number; attention: number }[]
  cloud: { total: number; count: number; running: number; attention: number }
}

/** How many each filter would leave, the others staying as they are. */
export function countWorkerRows(
  rows: readonly WorkerRow[],
  filter: WorkerFilter = {},
  cloudExtras: readonly CloudExtra[] = [],
): WorkerCounts {
  const { environment = 'all', agent: agentKey = 'all', status = 'all' } = filter
  const count = (from: readonly WorkerRow[], ...tests: Test[]) => from.filter(both(...tests)).length
  const countExtras = (from: readonly CloudExtra[], of: WorkerStatusFilter) => from.filter(extraTests[of]).length

  // Not yet narrowed by agent, because the numbers of each agent are taken from it below.
  const placed = rows.filter(both(inEnvironment(filter), inRepository(filter)))
  const main = placed.filter(ofAgent(filter))
  // Extras name no agent, so none of them can match once an agent is chosen.
  const matching = agentKey === 'all' ? cloudExtras.filter(extraInRepository(filter)) : []
  // Of three extras, two of them cloud by `isCloudExtra`, 'all' adds three, 'cloud' two and
  // 'local' none.
  const extras = environment === 'local' ? [] : matching.filter((one) => environment === 'all' || isCloudExtra(one))
  // Built from `rows` and not from `placed`, so the cloud numbers stay when 'local' is chosen.
  // `total` below goes further and ignores the whole filter.
  const cloud = rows.filter(both(isCloud, inRepository(filter), ofAgent(filter)))
  const cloudMatching = matching.filter(isCloudExtra)

  const counts = Object.fromEntries(
    WORKER_STATUS_FILTERS.map((of) => [of, count(main, statusTests[of]) + countExtras(extras, of)]),
  ) as WorkerCounts['counts']
  return {
    counts,
    agents: agentsOf(rows).map((agent) => {
      // The agents come from all rows, so one without a row in the chosen place stays listed with
      // 0. Only `count` follows the chosen status: with 'ready', two ready rows and one running
      // give `count` 2 and `running` 1.
      const own = placed.filter((row) => row.agent.key === agent.key)
      return {
        agent,
        count: count(own, statusTests[status]),
        running: count(own, isRunning),
        attention: count(own, statusTests.attention),
      }
    }),
    cloud: {
      total: count(rows, isCloud) + cloudExtras.filter(isCloudExtra).length,
      count: count(cloud, statusTests[status]) + countExtras(cloudMatching, status),
      running: count(cloud, isRunning) + countExtras(cloudMatching, 'running'),
      attention: count(cloud, statusTests.attention) + countExtras(cloudMatching, 'attention'),
    },
  }
}

const extraTests: Record<WorkerStatusFilter, (extra: CloudExtra) => boolean> = {
  all: () => true,
  attention: ({ needsYou }) => needsYou,
  running: ({ state }) => state === 'running',
  ready: ({ state }) => state === 'ready',
}

/**
 * Takes the full name or its last part: 'acme/tools' matches both 'acme/tools' and 'tools'. An
 * extra without a repository matches only 'all'.
 */
const extraInRepository =
  ({ repository = 'all' }: WorkerFilter) =>
  (extra: CloudExtra) =>
    repository === 'all' || extra.repository === repository || extra.repository?.split('/').at(-1) === repository

const byName = (a: string, b: string) => a.localeCompare(b, getLocale())
/**
 * The newest comes first; equal times give 0 and leave the order to the next criterion.
 */
const byAge = (a: WorkerRow, b: WorkerRow) => (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0)

export function sortWorkerRows(rows: readonly WorkerRow[], sort: string): WorkerRow[] {
  // Sorting is stable, so rows that tie in the orders below stay newest first. It is a copy, which
  // is why it may be sorted in place.
  const newest = rows.toSorted(byAge)
  switch (sort) {
    case 'name':
      return newest.sort((a, b) => byName(a.title, b.title))
    case 'recent':
      return rows.toSorted((a, b) => byAge(a, b) || byName(a.title, b.title))
    case 'repository':
      // Rows without a repository go last: null against a name gives 1 - 0 = 1. Two of them give 0
      // and stay newest first.
      return newest.sort((a, b) =>
        a.repository === null || b.repository === null
          ? Number(a.repository === null) - Number(b.repository === null)
          : byName(a.repository, b.repository),
      )
    // 'attention' ends here, and so does any word that is no known sort.
    default:
      return sortByAttention(newest, ({ state }) => state)
  }
}

/**
 * Only `workers` is limited to local rows; the numbers cover all. Two local rows and one in the
 * cloud give two workers and a `total` of 3.
 */
export function summarizeWorkerRows(rows: readonly WorkerRow[]) {
  const count = (test: Test) => rows.filter(test).length
  return {
    /** Those of this computer, the most urgent first. */
    workers: sortWorkerRows(rows.filter(isLocal), 'attention'),
    total: rows.length,
    running: count(isRunning),
    attention: count(statusTests.attention),
    ready: count(statusTests.ready),
  }
}

/**
 * The empty array stands for a missing repository, and `flatMap` makes it vanish.
 */
export const repositoriesOf = (rows: readonly WorkerRow[]): string[] =>
  [...new Set(rows.flatMap(({ repository }) => repository ?? []))].sort(byName)

/** Each agent once, the Engine's own first. */
export function agentsOf(rows: readonly WorkerRow[]): ExecutorInfo[] {
  // An agent seen only in rows that aren't located, or whose kind is 'unknown', isn't offered.
  const known = rows.filter(({ located, agent }) => located && agent.kind !== 'unknown')
  // When a key comes more than once, the last row's agent is kept.
  const agents = [...new Map(known.map(({ agent }) => [agent.key, agent])).values()]
  // Only 'acp' agents are sorted by name; the others get an empty one, which sorts before any
  // name.
  const nameOf = (agent: ExecutorInfo) => (agent.kind === 'acp' ? agent.name : '')
  return agents.sort((a, b) => byName(nameOf(a), nameOf(b)))
}
