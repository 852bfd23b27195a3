/** Conversations that the person's account keeps: work on other computers, which no window here lists. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { count, orElse, orNull, read, record, someWords, words } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import { type Answer, isDone } from '#renderer/foundation/failure/failure.ts'
import {
  type CloudExtra,
  isCloudExtra,
  type WorkerFilter,
  type WorkerSort,
} from '#renderer/foundation/state/workers/boards.ts'
import { getLocale } from '#renderer/foundation/texts/texts.ts'

/**
 * A text with an upper bound on its length, or null. Titles, times and ids each get a bound of
 * their own.
 */
const short = (most: number) => orNull(words.max(most))
const word = orElse(words, 'unknown')

/**
 * `threadId` is the one field without `orNull` or `orElse` around it: a row can do without a title
 * or a time, but not without the id by which it is listed and opened.
 */
const Item = record(() => ({
  threadId: someWords.max(256),
  title: short(1000),
  updatedAt: short(64),
  archived: orElse(z.boolean(), false),
  session: orNull(record(() => ({ binding: word, engine: orNull(record(() => ({ status: word }))) }))),
  environment: orNull(record(() => ({ state: word, computerId: short(256) }))),
  repository: orNull(record(() => ({ state: word, repo: short(512) }))),
  pullRequest: orNull(record(() => ({ state: word, number: orNull(z.int().min(1)) }))),
  needsYou: orNull(record(() => ({ state: word, total: orNull(count) }))),
  engineThreadId: short(256),
}))

/** One wrong item refuses the page: a list with holes would look whole. */
const Page = late(() =>
  record(() => ({ items: z.array(Item), hasMore: orElse(z.boolean(), false), nextCursor: orNull(words) })),
)

/**
 * `unknown` isn't `none`: the first says that the account couldn't tell, the second that there is
 * no pull request.
 */
export interface AccountPull {
  kind: 'attached' | 'dismissed' | 'none' | 'unknown'
  number: number | null
}

export interface AccountWorkRow extends CloudExtra {
  id: string
  /** Under which a window here would list it. */
  localIds: readonly string[]
  title: string
  /** ISO 8601; empty where nobody knows. */
  updatedAt: string
  state: 'needs_you' | 'running' | 'ready' | 'unknown'
  /** The account couldn't tell all of it. */
  isPartial: boolean
  environment: 'known' | 'none' | 'unknown'
  pull: AccountPull
}

/**
 * Any other word, and a missing one, becomes `unknown`, so a state that is added on the other side
 * later doesn't reach the page unread.
 */
const ofKind = (state: string | undefined) => (state === 'known' || state === 'none' ? state : 'unknown')

const pullKinds = ['attached', 'dismissed', 'none'] as const

/**
 * The number is kept whatever the kind is, so a reader who cares whether the pull request is still
 * attached must look at `kind` too.
 */
const pullOf = (pull: z.infer<typeof Item>['pullRequest']): AccountPull => ({
  kind: pullKinds.find((kind) => kind === pull?.state) ?? 'unknown',
  number: pull?.number ?? null,
})

function rowOf({ threadId, session, needsYou, ...item }: z.infer<typeof Item>): AccountWorkRow {
  const { engineThreadId, environment, repository } = item
  // Calls for the person just when the state is known and the total is above zero. A total that is
  // null counts as zero.
  const calls = needsYou?.state === 'known' && (needsYou.total ?? 0) > 0
  const status = session?.engine?.status
  // The order of the cases is the rule: a need outranks a running engine. With a known total of 2
  // and the status `running`, the row is `needs_you`; with a total of 0 it is `running`. A status
  // other than `running` or `idle` gives `unknown`.
  const state = calls ? 'needs_you' : status === 'running' ? 'running' : status === 'idle' ? 'ready' : 'unknown'
  return {
    ...{ id: threadId, localIds: engineThreadId ? [threadId, engineThreadId] : [threadId], state, needsYou: calls },
    ...{
      title: conversationTitle(null, { title: item.title ?? null }),
      updatedAt: item.updatedAt ?? '',
      pull: pullOf(item.pullRequest),
    },
    isPartial: session?.binding === 'unknown' || needsYou?.state === 'unknown',
    repository: (repository?.state === 'known' && repository.repo) || null,
    computerId: (environment?.state === 'known' && environment.computerId) || null,
    environment: ofKind(environment?.state),
  }
}

export type AccountWorkProblem = 'auth' | 'not_offered' | 'failed'
export interface AccountWorkPage {
  rows: readonly AccountWorkRow[]
  /** Where the next page begins; null at the end. */
  next: string | null
}

/**
 * Whatever doesn't fit this shape is treated as no cursor at all, before it can be sent back in a
 * request.
 */
const cursor = /^[A-Za-z0-9_-]{8,512}$/

/**
 * Tells the refusals apart by status before the body is read: 401 asks for signing in, while 403,
 * 404 and 405 mean that this isn't offered. No answer, one that isn't done and a body that doesn't
 * fit `Page` all end as `failed`.
 */
export function readAccountWorkAnswer(answer: Answer): AccountWorkPage | AccountWorkProblem {
  if (answer?.status === 401) return 'auth'
  if ([403, 404, 405].includes(answer?.status ?? 0)) return 'not_offered'
  const page = answer && isDone(answer) ? read(Page, answer.body) : null
  if (!page) return 'failed'
  const { items, hasMore, nextCursor } = page
  const next = nextCursor && cursor.test(nextCursor) ? nextCursor : null
  // More is promised, but there is no way to get it. Taking the page anyway would make a cut list
  // look complete.
  if (hasMore && !next) return 'failed'
  // Archived rows go after the page is read, so a page may have no rows and still have a next one:
  // go by `next`, not by the number of rows. A cursor that comes with `hasMore` false is dropped.
  return { rows: items.filter(({ archived }) => !archived).map(rowOf), next: hasMore ? next : null }
}

export interface AccountOwner {
  person: string
  incarnation: string | null
}

export async function loadAccountWorkPage(
  api: Pick<HostApi, 'request'>,
  { person, incarnation }: AccountOwner,
  after: string | null,
): Promise<AccountWorkPage | AccountWorkProblem> {
  // The first page is asked for without a cursor; later ones pass on the `next` of the page
  // before.
  const path = `/v1/work/account${after ? `?cursor=${encodeURIComponent(after)}` : ''}`
  // The incarnation is left out altogether where it is null, not sent as an empty value.
  const account = { accountId: person, ...(incarnation && { accountIncarnation: incarnation }) }
  return readAccountWorkAnswer(
    await api.request({ target: 'platform', method: 'GET', path, ...account }).catch(() => null),
  )
}

// What is shown of it ----------------------------------------------------------------------------------------------------

/** Without those that a window here lists: they are shown as what they are here. */
export const accountRowsNotHere = (rows: readonly AccountWorkRow[], here: ReadonlySet<string>): AccountWorkRow[] =>
  rows.filter(({ localIds }) => !localIds.some((id) => here.has(id)))

/**
 * Matches the full name or its last part: `acme/site` is found by `acme/site` and by `site`. The
 * board needs the second, because it offers account repositories by their last part.
 */
const isInRepository = (repository: string | null, wanted: string): boolean =>
  repository === wanted || repository?.split('/').at(-1) === wanted

export function filterAccountRows(rows: readonly AccountWorkRow[], filter: Required<WorkerFilter>): AccountWorkRow[] {
  // The four filters must all hold for a row. `attention` goes by `needsYou`; any other status is
  // compared with the row's `state`.
  const { environment, repository, agent, status } = filter
  // They have no agent, as far as anybody here knows.
  if (environment === 'local' || agent !== 'all') return []
  return rows.filter(
    (row) =>
      (environment !== 'cloud' || isCloudExtra(row)) &&
      (repository === 'all' || isInRepository(row.repository, repository)) &&
      (status === 'all' || (status === 'attention' ? row.needsYou : row.state === status)),
  )
}

const ranks = { needs_you: 0, running: 1, ready: 2, unknown: 3 }

export function sortAccountRows(rows: readonly AccountWorkRow[], sort: WorkerSort): AccountWorkRow[] {
  const byText = (a: string, b: string) => a.localeCompare(b, getLocale())
  // Each order compares by its own rule alone and returns 0 for a tie, which the age and then the
  // title decide. `recent` is a tie throughout, so it is the age that sorts. Rows without a
  // repository come after those with one.
  const orders: Record<WorkerSort, (a: AccountWorkRow, b: AccountWorkRow) => number> = {
    name: (a, b) => byText(a.title, b.title),
    recent: () => 0,
    repository: (a, b) =>
      Number(a.repository === null) - Number(b.repository === null) || byText(a.repository ?? '', b.repository ?? ''),
    attention: (a, b) => ranks[a.state] - ranks[b.state],
  }
  // Newest first, compared as text, which works for ISO 8601 times written in the same form and
  // zone. An empty time is less than any other text and so comes last.
  const byAge = (a: AccountWorkRow, b: AccountWorkRow) =>
    a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0
  // `toSorted` returns a new array, so the rows that the caller holds in a memo keep their order.
  return rows.toSorted((a, b) => orders[sort](a, b) || byAge(a, b) || byText(a.title, b.title))
}
