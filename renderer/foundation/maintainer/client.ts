/** Asks the platform about the repositories that the Vuzez looks after, and changes what it may do there. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { read } from '#core/records/open.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { canTryAgain, codeOf, isDone } from '#renderer/foundation/failure/failure.ts'
import { humanErrorText } from '#renderer/foundation/failure/reasons.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import {
  type MaintainerActivity,
  type MaintainerLevel,
  type MaintainerRepository,
  type MaintainerTicket,
  RepositoriesAnswer,
  RepositoryAnswer,
  TicketsAnswer,
} from './records.ts'
import { getMaintainerState, MaintainerStore, maintainedById, nothingMaintained } from './state.ts'

type Platform = Pick<HostApi, 'request'>

/** Why something wasn't done, in words for the person; null once it is. */
type Problem = string | null

const longestReason = 200

/** Whose repositories these are. Answers for somebody else come too late. */
let reign: { person: string | null } = { person: null }

export function beginMaintainer(person: string): () => void {
  // A new object each time, since `ask` compares by identity: answers from an earlier stay are
  // late even if the same person comes back.
  reign = { person }
  // Has to run before the next `beginMaintainer`, as React does with the cleanup of an effect. Run
  // after it, this would take away the new person and empty the new store.
  return () => {
    reign = { person: null }
    MaintainerStore.setState(nothingMaintained)
  }
}

/**
 * `pathOf()` is the whole list; `pathOf('7', '/limit')` gives
 * `/api/maintainer/repositories/7/limit`.
 */
const pathOf = (id?: string, rest = '') =>
  `/api/maintainer/repositories${id === undefined ? '' : `/${encodePathSegment(id)}`}${rest}`

/** `isLate`: somebody else is there by now. */
async function ask(host: Platform, request: Pick<RequestEnvelope, 'method' | 'path' | 'body' | 'ifMatch'>) {
  // Held before the request goes out, to be compared once it is back. A request that rejects
  // becomes a null answer, so callers needn't catch, and whatever isn't a GET gets an operation
  // key of its own.
  const asked = reign
  const answer = await host
    .request({
      target: 'platform',
      ...request,
      ...(asked.person !== null && { accountId: asked.person }),
      ...(request.method !== 'GET' && { operationKey: newOperationKey() }),
    })
    .catch(() => null)
  return { answer, isLate: asked !== reign || asked.person === null }
}

/** What says the same stays the same object: nothing is drawn again. */
const keep = <Value>(before: Value, next: Value): Value =>
  JSON.stringify(before) === JSON.stringify(next) ? before : next

/**
 * Null for a request that failed as well as for one that was refused; the readers below treat both
 * as nothing told.
 */
const bodyOf = (answer: RequestResult | null) => (answer && isDone(answer) ? answer.body : null)

export async function reloadMaintainerRepositories(host: Platform): Promise<void> {
  const { answer, isLate } = await ask(host, { method: 'GET', path: pathOf() })
  if (isLate) return
  const told = read(RepositoriesAnswer, bodyOf(answer))
  // What was there stays while the platform is away.
  if (!told && canTryAgain(answer) && getMaintainerState().available) return
  // Reached without a list if trying again is no use, or if no list was there before: then
  // `available` becomes false and the repositories are emptied. `keep` leaves the old array in
  // place when the content is equal, so components that select it aren't drawn again.
  MaintainerStore.setState(({ repositories }) => ({
    available: told !== null,
    repositories: keep(repositories, told?.repositories ?? []),
  }))
}

export async function reloadMaintainerTickets(host: Platform, id: string): Promise<void> {
  const { answer, isLate } = await ask(host, { method: 'GET', path: pathOf(id, '/tickets') })
  const told = read(TicketsAnswer, bodyOf(answer))
  // Unlike the list of repositories, a failed reading changes nothing here: the tickets known
  // before stay. Likewise an amount spent that is null leaves the one already shown.
  if (isLate || !told) return
  const { tickets, wouldHaveDone, spentTodayUsd } = told
  MaintainerStore.setState(({ repositories, work }) => ({
    work: keep(work, { ...work, [id]: { tickets, wouldHaveDone } }),
    repositories: keep(
      repositories,
      repositories.map((one) => (one.id === id && spentTodayUsd != null ? { ...one, spentTodayUsd } : one)),
    ),
  }))
}

/**
 * A stale revision has words of its own, as the person can simply try again on what was reloaded.
 * The platform's reason is shown only when it is shorter than 200 characters; a missing answer
 * ends in the general text.
 */
function problemOf(answer: RequestResult | null): Problem {
  if (answer && isDone(answer)) return null
  if (answer && codeOf(answer) === 'stale_revision') return translate('maintainer.stale')
  const reason = humanErrorText(answer?.body)
  return reason && reason.length < longestReason ? reason : translate('actions.not_done')
}

// A repository -----------------------------------------------------------------------------------------------------------

type Change = Pick<RequestEnvelope, 'method' | 'path' | 'body'>

/**
 * The end of the queue. All repositories share it, so a slow change to one also holds up the
 * others.
 */
let writing: Promise<unknown> = Promise.resolve()

/** One after the other, so that each is made to what the one before has left. */
function write(host: Platform, id: string, changeOf: (now: MaintainerRepository) => Change): Promise<Problem> {
  const written = writing.then(async () => {
    // Looked up when its turn comes, not when it was queued. Of two quick additions to `allowed`,
    // the second thus gets the list that the first has left, and sends the revision that came back
    // with it.
    const seen = maintainedById(getMaintainerState(), id)
    if (!seen) return translate('actions.not_done')
    const { answer, isLate } = await ask(host, { ...changeOf(seen), ifMatch: seen.revision })
    const problem = problemOf(answer)
    // The store belongs to somebody else by now, so neither a reload nor the answer may touch it.
    if (isLate) return problem
    // The next try is made to what is there now.
    if (problem !== null) await reloadMaintainerRepositories(host)
    const now = read(RepositoryAnswer, bodyOf(answer))?.repository
    // Puts the new revision into the store before the next in the queue reads it there; with the
    // old one its `ifMatch` would no longer fit.
    if (now) {
      MaintainerStore.setState(({ repositories }) => ({
        repositories: repositories.map((one) => (one.id === now.id ? now : one)),
      }))
    }
    return problem
  })
  writing = written
  return written
}

export type RepositoryChange =
  { enabled: boolean } | { allowed: string[] } | { levels: Partial<Record<MaintainerActivity, MaintainerLevel>> }

export const updateMaintainerRepository = (
  host: Platform,
  id: string,
  changeOf: (now: MaintainerRepository) => RepositoryChange,
): Promise<Problem> => write(host, id, (now) => ({ method: 'PATCH', path: pathOf(id), body: changeOf(now) }))

/**
 * Needs nothing of the present repository, but still goes through `write` for its place in the
 * queue and its revision.
 */
export const setMaintainerLimit = (
  host: Platform,
  id: string,
  limit: { perTicketUsd: number; perDayUsd: number },
): Promise<Problem> => write(host, id, () => ({ method: 'PUT', path: pathOf(id, '/limit'), body: limit }))

// A ticket ---------------------------------------------------------------------------------------------------------------

const ticketPath = (id: string, rest: string) => `/api/maintainer/tickets/${encodePathSegment(id)}/${rest}`

/** `by` dollars, for this ticket only. */
export async function raiseTicketLimit(
  host: Platform,
  repoId: string,
  { id, revision }: Pick<MaintainerTicket, 'id' | 'revision'>,
  by: number,
): Promise<Problem> {
  const path = ticketPath(id, 'allowance')
  const { answer } = await ask(host, { method: 'POST', path, body: { addUsd: by }, ifMatch: revision })
  // Neither reload is awaited, so the person hears at once how it went. They run after a refusal
  // too, which brings a fresh revision of the ticket for the next try.
  void reloadMaintainerTickets(host, repoId)
  void reloadMaintainerRepositories(host)
  return problemOf(answer)
}

export async function stopTicket(host: Platform, repoId: string, id: string): Promise<Problem> {
  // Sent without a revision, unlike the raised limit: it is meant for the ticket in whatever state
  // it is by now.
  const { answer } = await ask(host, { method: 'POST', path: ticketPath(id, 'stop'), body: {} })
  void reloadMaintainerTickets(host, repoId)
  return problemOf(answer)
}
