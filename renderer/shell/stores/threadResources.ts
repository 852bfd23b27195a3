/** What the Engine knows of the open conversation and sends no events of: its to-do list, its jobs, its context, its cost. */
import { useMemo } from 'react'
import type { RequestResult } from '#core/records/requests.ts'
import { pathWithin } from '#renderer/foundation/page/paths.ts'
import { contextOf, type EngineJob, jobsOf, totalsOf } from '#renderer/foundation/state/polled/resources.ts'
import { type PollOptions, usePolledEngineResource } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { isRecord } from '#core/records/open.ts'

export interface ThreadResourceKey {
  threadId: string
  seq: number
  goalRevision: number
  todoRevision: number
  running: boolean
}

/**
 * Null without a conversation of this computer. `seq` moves with every word of a reply, and so does whoever calls this:
 * those who only read the to-do list or the goal pass `followSeq: false`.
 */
export function useThreadResourceKey({ followSeq = true } = {}): ThreadResourceKey | null {
  const threadId = useConversationPart(({ id, meta }) => (meta.conversationId ? null : id))
  const seq = useConversationPart(({ state }) => (followSeq ? state.engineSeq : 0)) ?? 0
  const goalRevision = useConversationPart(({ state }) => state.goalRevision) ?? 0
  const todoRevision = useConversationPart(({ state }) => state.todoRevision) ?? 0
  const running = useConversationPart(({ state }) => state.activeTurnId !== null) ?? false
  return useMemo(
    () => (threadId === null ? null : { threadId, seq, goalRevision, todoRevision, running }),
    [threadId, seq, goalRevision, todoRevision, running],
  )
}

type Key = ThreadResourceKey | null

/** What each question about the conversation says. */
const askedOf = (key: Key) => key && { params: { id: key.threadId } }

const SLOW_MS = 1500

export const useThreadJobs = (key: Key) =>
  usePolledEngineResource('GET /v1/threads/{id}/jobs', askedOf(key), { view: jobsOf, seq: key?.seq, poll: SLOW_MS })

export const useThreadContext = (key: Key) =>
  usePolledEngineResource('GET /v1/threads/{id}/context', askedOf(key), {
    view: contextOf,
    seq: key?.seq,
    gap: SLOW_MS,
  })

export const useThreadUsage = (key: Key) =>
  usePolledEngineResource('GET /v1/threads/{id}/usage', askedOf(key), { view: totalsOf, seq: key?.seq, gap: SLOW_MS })

// The to-do list ---------------------------------------------------------------------------------------------------------

const begun = ['in_progress', 'completed', 'cancelled'] as const

export interface ThreadTodo {
  items: { content: string; status: 'pending' | (typeof begun)[number] }[]
}

export function parseThreadTodo(body: unknown): ThreadTodo | null {
  if (!isRecord(body) || !Array.isArray(body.items)) return null
  const items = body.items.filter(isRecord).flatMap(({ content, status }): ThreadTodo['items'] => {
    const text = typeof content === 'string' ? content.trim() : ''
    return text ? [{ content: text, status: begun.find((known) => known === status) ?? 'pending' }] : []
  })
  return { items }
}

const underWay = new Map<string, Promise<RequestResult>>()

/** Several views show the list, and all ask at the same moment. */
const sendTogether: PollOptions['send'] = (api, owner, request, seq) => {
  const question = JSON.stringify([owner, request.path, seq])
  const answer = underWay.get(question) ?? api.request(request).finally(() => underWay.delete(question))
  underWay.set(question, answer)
  return answer
}

export const useThreadTodo = (key: Key) =>
  usePolledEngineResource('GET /v1/threads/{id}/todo', askedOf(key), {
    view: parseThreadTodo,
    seq: key?.todoRevision,
    send: sendTogether,
  })

// Jobs -------------------------------------------------------------------------------------------------------------------

/** Not what a page only looks something up with, like the state of a pull request: nobody would say that it runs. */
export const backgroundJobs = (jobs: readonly EngineJob[] | null): EngineJob[] =>
  (jobs ?? []).filter(({ background, status, owner }) => background || (status === 'Running' && owner !== 'client'))

/** Null when one of them can't be placed: it might be in the folder. `either`: also those that work above it. */
export function jobsUnderFolder(jobs: readonly EngineJob[] | null, folder: string, either = false): EngineJob[] | null {
  if (!jobs || jobs.some(({ cwd, threadId }) => !cwd || !threadId)) return null
  return jobs.filter(({ cwd }) => pathWithin(folder, cwd!, either))
}

export function useWorkspaceJobs(folder: string | null, seq: number) {
  const asked = folder ? {} : null
  const { data, status } = usePolledEngineResource('GET /v1/jobs', asked, { view: jobsOf, seq, poll: SLOW_MS })
  return useMemo(
    () => ({
      data: folder ? jobsUnderFolder(data, folder) : null,
      overlaps: folder ? jobsUnderFolder(data, folder, true) : null,
      status,
    }),
    [data, status, folder],
  )
}
