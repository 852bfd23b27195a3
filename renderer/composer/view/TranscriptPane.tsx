/** The transcript, and what its rows may do. All that it hands over but the rows stays the same while a reply grows. */
import { memo, type Ref, useMemo, useState } from 'react'
import { useStore } from 'zustand'
import type { Outbox } from '#renderer/composer/sending/outbox.ts'
import { mayStopAgent } from '#renderer/composer/sending/rights.ts'
import { useStoppedTurns } from '#renderer/composer/sending/stop.ts'
import { followStoppedMarks, timeOfEntry, turnOfEntry } from '#renderer/composer/sending/stoppedMarks.ts'
import { useRegistry } from '#renderer/foundation/state/contexts.ts'
import { useConversation } from '#renderer/foundation/state/useConversation.ts'
import { agentKeyOf } from '#renderer/foundation/thread/agents.ts'
import type { ApprovalView } from '#renderer/foundation/thread/types.ts'
import { markAllowedNotRun } from '#renderer/transcript/cells/allowedNotRun.ts'
import { Transcript } from '#renderer/transcript/list/Transcript.tsx'
import type { TranscriptHandle, TranscriptProps } from '#renderer/transcript/list/types.ts'
import type { Facts } from './facts.ts'
import { askRewind } from './rewind.ts'
import type { ThreadActions } from './threadActions.ts'
import { TranscriptSkeleton } from './TranscriptSkeleton.tsx'
import styles from './view.module.css'

/**
 * Of these only `bandApprovalId` and `apiRef` go on to the rows untouched; hooks and marks are
 * worked out below.
 */
interface TranscriptPaneProps {
  facts: Facts
  outbox: Outbox
  actions: ThreadActions
  bandApprovalId: string | null
  apiRef: Ref<TranscriptHandle>
}

/**
 * The memo compares the props shallowly, so a new render of the parent with the same values stops
 * here. A growing reply comes in through `useConversation` instead.
 */
export const TranscriptPane = memo(function TranscriptPane(props: TranscriptPaneProps) {
  const { facts, outbox, actions, bandApprovalId, apiRef } = props
  const { id, threadId, commands, shared, canAnswer } = facts
  const conversation = useConversation(id)
  const hooks = useRowHooks(facts, actions)
  const agentTitle = useAgentTitle(id)
  const stoppingTurn = useStore(outbox.status, ({ stoppingTurn }) => stoppingTurn)
  const stoppedTurns = useStoppedTurns()
  // The turn that is just being stopped counts beside those stopped before. The memo keeps one
  // array until either of the two changes.
  const stoppedByMe = useMemo(() => [...stoppedTurns, stoppingTurn ?? ''], [stoppedTurns, stoppingTurn])
  // React calls `followStoppedMarks` once and keeps the function it returns. A new follower for
  // each render would forget the marks it handed out before.
  const [marksOf] = useState(followStoppedMarks)
  // This may only come after the last hook, as React needs the same hooks in each render.
  if (!conversation) return null

  const { view, state } = conversation
  // Both must hold: a conversation that isn't hydrated but is in some other connection state goes
  // on to the transcript.
  if (!state.hydrated && state.connection.state === 'loading') return <TranscriptSkeleton />
  return (
    <div className={styles.transcript}>
      <Transcript
        {...{ threadId, commands, shared, canAnswer, bandApprovalId, agentTitle, apiRef }}
        {...hooks}
        {...marksOf(state, stoppedByMe)}
        rows={markAllowedNotRun(view.transcript, state)}
        approvers={view.overview.sections.approvals.approvers}
      />
    </div>
  )
})

/** Of the agent that asks for an approval. */
export function useAgentTitle(id: string): (approval: ApprovalView) => string | null {
  const registry = useRegistry()
  // The function reads the registry when it is called, so it stays the same until the registry or
  // the id changes.
  return useMemo(
    () => (approval) => {
      const state = registry.get(id)?.conv.store.getState()
      // The approval's own key serves where there is no state, or where `agentKeyOf` finds
      // nothing.
      const key = (state && agentKeyOf(state, approval.agentKey)) ?? approval.agentKey
      return registry.view(id)?.agents.find((agent) => agent.key === key)?.title ?? null
    },
    [registry, id],
  )
}

/**
 * The callbacks come in three groups, and the rights decide which groups the rows get.
 */
function useRowHooks({ id, threadId, shared, isAgent, running }: Facts, actions: ThreadActions) {
  const registry = useRegistry()
  const isMutating = useStore(actions.mutating)
  const canFork = !shared && !isAgent
  const canRetry = canFork && !running && !isMutating

  // Neither `running` nor `isMutating` is a dependency: they add or take away a group, but its
  // functions stay the same.
  const { reads, forks, retries } = useMemo(() => {
    const state = () => registry.get(id)?.conv.store.getState()
    const atTurn = (entry: string, act: (turn: string) => unknown) => {
      const turn = turnOfEntry(state()?.entries.get(entry))
      // Null means that the entry has no turn to act on. Otherwise the turn is bound now and acted
      // on when the person chooses it.
      return turn === null ? null : () => act(turn)
    }
    return {
      reads: {
        at: (entry) => timeOfEntry(state()?.entries.get(entry)),
        isMine: ({ you, author }) => you || (!shared && !author),
        mayStop({ key }) {
          const entry = registry.get(id)
          return Boolean(entry) && mayStopAgent({ state: entry!.conv.store.getState(), meta: entry!.meta }, key)
        },
      } satisfies Partial<TranscriptProps>,
      forks: { onFork: (entry) => atTurn(entry, actions.forkAt) } satisfies Partial<TranscriptProps>,
      retries: {
        onRetry: actions.retry,
        onRetryWithModel: actions.retryWithModel,
        onEditMessage: (entry) => atTurn(entry, actions.editFrom),
        onRewindMessage: (entry, text) => atTurn(entry, (turnId) => askRewind({ threadId, turnId, text })),
      } satisfies Partial<TranscriptProps>,
    }
  }, [registry, id, threadId, shared, actions])

  // Spreading false adds nothing, so a row without the right gets no callback at all.
  return { ...reads, ...(canFork && forks), ...(canRetry && retries) }
}
