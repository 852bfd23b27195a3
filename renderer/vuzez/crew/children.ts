/** Conversations in which agents work for another one: on this computer, and in the account. */
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { onTheBeat, systemClock } from '#core/clock.ts'
import type { PullRequestView } from '#renderer/foundation/thread/viewTypes.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { type SummaryIndex, threadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { type AccountAgent, type AccountAgentSession, listAccountAgents, listAgentSessions } from './accountAgents.ts'
import { personIn } from './sync.ts'

/**
 * Children from the Engine and from the account share this shape. The prefix of `key` keeps them
 * apart where the same thread id comes from both.
 */
export interface ChildSession {
  key: string
  threadId: string
  title: string
  /** What it works for. */
  initiative: string | null
  state: ChildState
  started: true
  pr: PullRequestView | null
}

export type ChildState = 'running' | 'needs_you' | 'blocked' | 'ready' | 'stopped'

const words: Record<ChildState, readonly string[]> = {
  running: ['running', 'in_progress', 'queued', 'starting'],
  needs_you: ['needs_you', 'waiting', 'awaiting_approval'],
  blocked: ['failed', 'blocked', 'error'],
  ready: ['completed', 'ready', 'succeeded', 'idle'],
  stopped: [],
}
/**
 * The table turned round, from word to state: 'queued' leads to 'running'. A word must stand in
 * one list only, or the later list would win.
 */
const states = new Map(Object.entries(words).flatMap(([state, all]) => all.map((word) => [word, state as ChildState])))

/**
 * Open needs outrank the status: 'running' with 2 needs is 'needs_you'. Case doesn't matter, and a
 * missing or unknown status counts as stopped.
 */
export const childSessionState = (status: string | null | undefined, needs = 0): ChildState =>
  needs > 0 ? 'needs_you' : (states.get(status?.toLowerCase() ?? '') ?? 'stopped')

/** Those of `open` are seen there. */
export const childrenIn = (
  threads: SummaryIndex,
  { home, open }: { home: string | null; open: string | null },
): ChildSession[] =>
  [...threads.values()]
    .filter(({ id, archived }) => id !== open && !archived)
    .flatMap(({ id: leader, title, preview, helpers }) =>
      helpers.map(({ id, title: own, latest_turn_status: status, pending_attention_count: needs }) => ({
        key: `thread:${id}`,
        threadId: id,
        title: own?.trim() || 'Child session',
        initiative: leader === home ? null : (title ?? preview),
        state: childSessionState(status, needs ?? 0),
        started: true,
        pr: null,
      })),
    )

/**
 * A session with runs is replaced by them: 'plan' with runs a and b gives `cloud:plan:a` and
 * `cloud:plan:b`, both working for the session's title. One without runs stands for itself and
 * works for the agent.
 */
export function childrenOf(agent: AccountAgent, sessions: readonly AccountAgentSession[]): ChildSession[] {
  return sessions.flatMap(({ threadId, title, pullRequest, engineStatus, needsYouTotal, childRuns }) => {
    const shared = { threadId, started: true as const, pr: pullRequest as PullRequestView | null }
    if (childRuns.length > 0) {
      return childRuns.map(({ id, name, status }) => ({
        ...{ ...shared, key: `cloud:${threadId}:${id}`, title: name, initiative: title },
        state: childSessionState(status),
      }))
    }
    // This stands after the runs on purpose: the home is no child itself, but runs that were begun
    // from it are still listed.
    if (threadId === agent.homeConversationId) return []
    const state = childSessionState(engineStatus, needsYouTotal)
    return [{ ...shared, key: `cloud-session:${threadId}`, title, initiative: agent.name, state }]
  })
}

const lookAgainMs = 8000
/**
 * Each agent costs a request of its own at every look, so only the first few are asked.
 */
const mostAgents = 6

/** The sidebar keeps the Engine's list fresh. A platform that has no agents is asked once. */
export function useChildSessions(): ChildSession[] {
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const person = useHost(({ state }) => personIn(state))
  const home = useApp(({ homeId }) => homeId)
  const open = useApp(({ activeId }) => activeId)
  const threads = useStore(threadSummaries(api).store, ({ rows }) => rows)
  // The person is kept beside the children, so that after a change of account the former person's
  // list isn't shown while the new one loads.
  const [theirs, setTheirs] = useState<{ person: string | null; children: ChildSession[] }>({ person, children: [] })

  useEffect(() => {
    if (person === null) return
    let isOver = false
    let cancel = () => {}
    async function load() {
      cancel()
      // Whoever comes back brings the focus, and with it the next look.
      const agents = document.hidden ? null : await listAccountAgents(api, person)
      // Without a list no timer is set: a hidden page or a platform that gives none is left alone
      // until the window gets the focus. What was shown before stays.
      if (isOver || !agents) return
      const first = agents.slice(0, mostAgents)
      const sessions = await Promise.all(first.map(({ id }) => listAgentSessions(api, id, person)))
      if (isOver) return
      // `Promise.all` keeps the order, so the sessions at an index belong to the agent at that
      // index.
      setTheirs({ person, children: first.flatMap((agent, at) => childrenOf(agent, sessions[at]!)) })
      // A look on focus can overlap with one from the timer. Cancelling again just before setting
      // leaves one timer, whichever look ends last.
      cancel()
      cancel = systemClock.after(onTheBeat(systemClock, lookAgainMs), () => void load())
    }
    const look = () => void load()
    look()
    addEventListener('focus', look)
    return () => {
      isOver = true
      cancel()
      removeEventListener('focus', look)
    }
  }, [api, person])

  // The Engine's rows count only while it is ready; the account's children don't depend on it.
  const own = isReady ? childrenIn(threads, { home, open }) : []
  return theirs.person === person ? [...own, ...theirs.children] : own
}
