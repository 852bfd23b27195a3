/** What has happened, in four lists: what needs the person, what is ready for them, what goes on, and what has gone quiet. */
import type { ListedApproval } from '#core/engine/asks.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import type { FleetRunSummary } from '#renderer/foundation/fleet/runs.ts'
import {
  callingMissions,
  fleetRunGroup,
  fleetRunStateWord,
  ownAgents,
  type SubagentRun,
  subagentGroup,
  subagentStateWord,
} from '#renderer/foundation/fleet/work.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'
import { approvalHeading } from '#renderer/foundation/thread/approvalView.ts'
import { getLocale, translate } from '#renderer/foundation/texts/texts.ts'
import type { AccountWorkRow } from './account.ts'

/**
 * The order here is the order in the pasted text, and `CatchUpList` is derived from it: a new list
 * needs just one more word here, and the types then ask for its label and its entries.
 */
export const CATCH_UP_LISTS = ['needsYou', 'readyToReview', 'inFlight', 'stale'] as const
export type CatchUpList = (typeof CATCH_UP_LISTS)[number]

export interface CatchUpEntry {
  id: string
  /** The conversation to open. */
  sessionId: string | null
  title: string
  repository: string | null
  branch: string | null
  detail: string | null
  /** ISO 8601; empty where nobody knows. */
  updatedAt: string
  /** Where it runs, or what runs it. */
  environment: string | null
  pullNumber: number | null
  checksState: string | null
}

export type CatchUpDigest = Readonly<Record<CatchUpList, readonly CatchUpEntry[]>>

interface Sources {
  rows: readonly WorkerRow[]
  /** Those that aren't among `rows`. */
  account: readonly AccountWorkRow[]
  approvals: readonly ListedApproval[]
  agentRuns: readonly SubagentRun[]
  fleetRuns: readonly FleetRunSummary[]
  computers: ReadonlyMap<string, string>
}

/**
 * 24 hours in milliseconds, the default for how long something may rest before it counts as quiet.
 */
const dayMs = 86_400_000
/**
 * Spread first into entries that have few facts, so that whatever is set after it wins. Spread
 * last, it would wipe those facts out.
 */
const nothing = {
  sessionId: null,
  repository: null,
  branch: null,
  environment: null,
  pullNumber: null,
  checksState: null,
}

export function buildCatchUp(sources: Sources, now: number, staleMs = dayMs): CatchUpDigest {
  const { rows, account, approvals, agentRuns, fleetRuns, computers } = sources
  // Exactly `staleMs` old is stale already: by default 24 hours are, 23 hours and 59 minutes
  // aren't. A time that can't be read parses to NaN, and the comparison is then false, so work of
  // unknown age isn't called quiet.
  const isStale = ({ updatedAt }: { updatedAt: string }) => now - Date.parse(updatedAt) >= staleMs
  const lists: Record<CatchUpList, CatchUpEntry[]> = { needsYou: [], readyToReview: [], inFlight: [], stale: [] }
  // Null stands for work that isn't worth telling of; its entry is dropped here, which spares each
  // caller the test.
  const put = (list: CatchUpList | null, entry: CatchUpEntry) => list && lists[list].push(entry)

  for (const row of rows) put(listOfWorker(row, isStale(row)), entryOfWorker(row))
  for (const row of account) {
    const quiet = isStale(row) ? 'stale' : null
    // Age matters for two of the states. A running row stays in flight however old it is, a ready
    // one moves to `stale`, and an unknown one is told of just when it has gone quiet.
    const list = {
      needs_you: 'needsYou',
      running: 'inFlight',
      ready: quiet ?? 'readyToReview',
      unknown: quiet,
    } as const
    put(list[row.state], {
      ...{ ...nothing, id: row.id, sessionId: row.id, title: row.title, repository: row.repository, detail: null },
      ...{ updatedAt: row.updatedAt, environment: (row.computerId && computers.get(row.computerId)) || null },
      pullNumber: row.pull.number,
    })
  }
  // These rows were put under `needsYou` above, so their approvals are passed over below.
  const calling = new Set(rows.filter(({ needsYou }) => needsYou).map(({ id }) => id))
  for (const one of approvals) {
    // Its conversation stands for it already.
    if (one.thread_id && calling.has(one.thread_id)) continue
    put('needsYou', {
      ...{ ...nothing, id: `approval:${one.approval_id}`, sessionId: one.thread_id ?? null },
      ...{ title: approvalHeading(one.tool_name), updatedAt: one.asked_at ?? '' },
      detail: one.target || one.summary || translate('approval.needs'),
    })
  }
  // Ids of the runs that call for the person, looked up for agents and fleets alike. They outrank
  // the run's own group in both loops.
  const missions = callingMissions({ sessions: rows, agentRuns, approvals })
  for (const run of ownAgents(agentRuns, fleetRuns)) {
    const quiet = isStale(run) ? 'stale' : null
    const group = missions.has(run.id) ? 'needs_you' : subagentGroup(run)
    // `ready` is missing here because its list depends on age and is chosen in the next line. An
    // idle run is told of just when it is quiet; a failed one needs the person at any age.
    const list = { needs_you: 'needsYou', failed: 'needsYou', working: 'inFlight', idle: quiet } as const
    put(group === 'ready' ? (quiet ?? 'readyToReview') : list[group], {
      ...{ ...nothing, id: `agent:${run.id}`, sessionId: run.ownerSessionId, title: run.title, environment: run.model },
      ...{ detail: run.summary ?? subagentStateWord(run), updatedAt: run.updatedAt },
    })
  }
  for (const run of fleetRuns) {
    // Fleet runs have no age here: `updatedAt` is empty, so they sort after dated entries in their
    // list. An idle one is told of as `stale` if it is paused, and is left out otherwise.
    const list = { needs_you: 'needsYou', failed: 'needsYou', working: 'inFlight', ready: 'readyToReview' } as const
    const isCalling = missions.has(run.id)
    const group = isCalling ? 'needs_you' : fleetRunGroup(run)
    put(group === 'idle' ? (run.status === 'paused' ? 'stale' : null) : list[group], {
      ...{ ...nothing, id: `fleet:${run.id}`, sessionId: run.coordinatorThreadId, title: run.name, updatedAt: '' },
      environment: translate('work.kind.fleet'),
      detail: `${isCalling ? translate('VuzezStateWaiting') : fleetRunStateWord(run.status)} · ${run.tasksDone}/${run.tasks}`,
    })
  }
  // Sorts in place after all the sources are in, since each list mixes rows, account work,
  // approvals and runs.
  for (const list of CATCH_UP_LISTS) lists[list].sort(byAge)
  return lists
}

/**
 * The order of the tests decides. A need comes first, then running work at any age. A result that
 * waits, unsaved changes or an open pull request, is kept from going stale: a dirty row untouched
 * for three days is still ready to review, a clean one is `stale`.
 */
function listOfWorker({ needsYou, state, dirty, pull }: WorkerRow, isStale: boolean): CatchUpList | null {
  if (needsYou) return 'needsYou'
  if (state === 'running' || state === 'stopping') return 'inFlight'
  const hasResult = dirty || pull.kind === 'open'
  if (isStale && !hasResult) return 'stale'
  return hasResult || state === 'ready' ? 'readyToReview' : null
}

/**
 * The most telling text becomes the detail: what it needs, else its state in a word, else null.
 * The number and the checks are given for an open pull request and for no other kind.
 */
function entryOfWorker({ id, title, repository, branch, needs, word, updatedAt, pull, ...row }: WorkerRow) {
  return {
    ...{ id, sessionId: id, title, repository, branch, updatedAt, detail: needs || word || null },
    // Most of it runs here.
    environment: row.computerId === null ? null : row.environment,
    pullNumber: pull.kind === 'open' ? pull.pull.number : null,
    checksState: pull.kind === 'open' ? pull.pull.checks.state : null,
  }
}

/**
 * An unreadable time becomes minus infinity, so such entries sink to the end. Left as NaN, it
 * would make each comparison false and the order haphazard.
 */
const timeOf = ({ updatedAt }: CatchUpEntry) => Date.parse(updatedAt) || Number.NEGATIVE_INFINITY

function byAge(a: CatchUpEntry, b: CatchUpEntry): number {
  // Newest first. The times are compared and not subtracted: two unknown ones are equal here and
  // go by title, whereas minus infinity less itself would be NaN.
  const [one, other] = [timeOf(a), timeOf(b)]
  return one === other ? a.title.localeCompare(b.title, getLocale()) : other > one ? 1 : -1
}

// As text ----------------------------------------------------------------------------------------------------------------

/** Secrets are known by their looks: they go before any sign is escaped. */
const oneLine = (text: string) => redactCredentials(text).replace(/\s+/g, ' ').trim()
/**
 * Puts a backslash before the signs that Markdown or HTML would read as markup: `fix_[a]` becomes
 * `fix\_\[a\]`.
 */
const plain = (text: string) => oneLine(text).replace(/[\\`*_[\]<>]/g, '\\$&')

/** Made to be pasted elsewhere, so without anything that looks like a secret. */
export function catchUpLine(entry: CatchUpEntry): string {
  const { title, repository, branch, pullNumber, checksState, environment, detail } = entry
  // Checks that are missing, `none` or `unknown` say nothing to a reader and are left out of the
  // tags.
  const checks = ['none', 'unknown'].includes(checksState ?? 'none') ? null : checksState
  const tags = [repository, branch, pullNumber === null ? null : `#${pullNumber}`, checks, environment].filter(Boolean)
  // The tags stand in a code span, where a backslash doesn't escape, so backticks are turned into
  // apostrophes instead; one left in would end the span early. Repository `site`, branch `main`
  // and pull request 7 give `site · main · #7`.
  const about = tags.length > 0 ? ` (\`${oneLine(tags.join(' · ')).replaceAll('`', "'")}\`)` : ''
  return `- **${plain(title)}**${about}${detail ? ` — ${plain(detail)}` : ''}`
}

type Labels = Record<CatchUpList | 'title' | 'empty', string>

/**
 * Empty lists get no heading. If all four are empty, the text is the title, a blank line and
 * `labels.empty`; otherwise each heading has a blank line before it and the number of its entries
 * after it.
 */
export function catchUpMarkdown(digest: CatchUpDigest, labels: Labels): string {
  const parts = CATCH_UP_LISTS.filter((list) => digest[list].length > 0).flatMap((list) => [
    ...['', `## ${labels[list]} (${digest[list].length})`],
    ...digest[list].map(catchUpLine),
  ])
  return [`# ${labels.title}`, ...(parts.length > 0 ? parts : ['', labels.empty])].join('\n')
}
