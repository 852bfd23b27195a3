/** The work of a project that a private chat can open. */
import { isRecord } from '#core/records/open.ts'
import type { PlatformHost, PlatformRefusal } from '#renderer/foundation/cloud/call.ts'
import { isPlaceholderTitle } from '#renderer/foundation/thread/titles.ts'
import {
  type ChannelWorkDestination,
  type ChannelWorkTarget,
  loadCloudThread,
  loadRoomSessions,
  loadRun,
  loadWorkDestinations,
} from './client.ts'

export interface Candidate {
  target: ChannelWorkTarget
  title: string
  updatedAt: string | null
}

export interface ChannelWork {
  destinations: ChannelWorkDestination[]
  candidates: Candidate[]
}

const CHANNEL_RUN_BATCH = 6

/** What is gone is left out; anything else that goes wrong leaves nobody knowing. */
class Unavailable extends Error {}

function unless(refusal: PlatformRefusal, expected: readonly number[]): null {
  if (!expected.includes(refusal.status)) throw new Unavailable()
  return null
}

/** Null when nobody can say. `isWanted` is asked before each of the many questions. */
export async function loadChannelWorkOf(
  host: PlatformHost,
  person: string,
  project: string,
  isWanted: () => boolean,
): Promise<ChannelWork | null> {
  const account = { accountId: person }
  const listed = await loadWorkDestinations(host, account)
  if (!listed.ok) return null
  const destinations = listed.value.filter(({ projectId }) => projectId === project)
  if (destinations.length === 0) return { destinations, candidates: [] }
  const sessions = await loadRoomSessions(host, account, project)
  if (!sessions.ok) return null

  async function fromRun([rootId, id]: [string, string]): Promise<Candidate | null> {
    const answer = await loadRun(host, account, id)
    if (!answer.ok) return unless(answer.refusal, [404])
    const { run } = answer.value
    const { threadId, agentId, title, updatedAt = null } = run
    const isOurs = run.id === id && run.projectId === project
    if (!isOurs || !threadId || !agentId || !destinations.some((one) => one.agentId === agentId)) return null
    return { target: { projectId: project, rootId, runId: id, threadId, agentId }, title: title ?? '', updatedAt }
  }

  async function confirmed(candidate: Candidate): Promise<Candidate | null> {
    const { threadId, agentId } = candidate.target
    const answer = await loadCloudThread(host, account, threadId)
    if (!answer.ok) return unless(answer.refusal, [403, 404])
    const thread: Record<string, unknown> = isRecord(answer.value.thread) ? answer.value.thread : {}
    const isOwn = answer.value.membership.role === 'owner' && thread.id === threadId && thread.userId === person
    const isWork = thread.projectId === project && thread.agentId === agentId && thread.kind !== 'room'
    if (!isOwn || !isWork || thread.archivedAt) return null
    const ownTitle = typeof thread.title === 'string' ? thread.title : ''
    return isPlaceholderTitle(candidate.title) ? { ...candidate, title: ownTitle } : candidate
  }

  const entries = Object.entries(sessions.value)
  const candidates: Candidate[] = []
  try {
    for (let at = 0; at < entries.length && isWanted(); at += CHANNEL_RUN_BATCH) {
      const runs = await Promise.all(entries.slice(at, at + CHANNEL_RUN_BATCH).map(fromRun))
      const found = await Promise.all(runs.flatMap((one) => (one ? [confirmed(one)] : [])))
      candidates.push(...found.filter((one) => one !== null))
    }
  } catch (error) {
    if (error instanceof Unavailable) return null
    throw error
  }
  return { destinations, candidates }
}
