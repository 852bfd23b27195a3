/** What a person says about the changes, on its way to the agent: into the turn that runs, or as the next message. */
import { useContext } from 'react'
import type { StoreApi } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { systemClock } from '#core/clock.ts'
import type { HostState } from '#core/records/hostState.ts'
import { guidanceKey } from '#renderer/composer/sending/delivery.ts'
import { awaitsAnswer } from '#renderer/composer/sending/drain.ts'
import { outboxOf } from '#renderer/composer/sending/outboxes.ts'
import { isAgentConversation } from '#renderer/composer/sending/rights.ts'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { enqueue, queueStore } from '#renderer/foundation/kept/queues.ts'
import { flushRecord } from '#renderer/foundation/kept/records.ts'
import { HostContext, type HostView, useApp, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import type { RosterEntry, SessionRoster } from '#renderer/foundation/state/conversations/types.ts'
import { readConversation } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { findSentTurn } from '#renderer/foundation/thread/commands/turns.ts'
import type { CommandOutcome, OperationKey } from '#renderer/foundation/thread/types.ts'

/** No message: the person has gone elsewhere meanwhile, and nothing was sent. */
export type FeedbackResult = { ok: true } | { ok: false; message: string | null }

const ok: FeedbackResult = { ok: true }

/** For whom a comment was written. It reaches nobody else. */
export const reviewFeedbackOwner = ({ account, workspace }: HostState, conversation: string | null): string =>
  JSON.stringify([account.person?.id ?? null, account.incarnation ?? null, workspace, conversation])

export interface Feedback {
  /** The open conversation. */
  conversation: string
  /** Words with the same key arrive once, however often they are sent. */
  send(text: string, key: OperationKey): Promise<FeedbackResult>
  /** Whether words with that key have arrived. */
  find(key: OperationKey): Promise<'arrived' | 'none' | 'unknown'>
}

/** Null while no conversation is open. */
export function useFeedback(): Feedback | null {
  const host = useContext(HostContext)
  const owner = useHost(({ state }) => state)
  const registry = useRegistry()
  const conversation = useApp(({ activeId }) => activeId)
  if (!host || conversation === null) return null
  const { api } = host.getState()
  return {
    conversation,
    send: (text, key) => sendReviewFeedback({ host, registry, conversation, owner, text, key }),
    find: (key) => findFeedback(api, registry, conversation, key),
  }
}

async function findFeedback(api: HostApi, registry: SessionRoster, conversation: string, key: OperationKey) {
  const threadId = readConversation(registry, conversation)?.state.threadId
  if (!threadId) return 'unknown'
  const ask = (one: OperationKey) => findSentTurn({ host: api, clock: systemClock }, threadId, one)
  const found = await Promise.all([ask(key), ask(guidanceKey(key))])
  if (found.some((turn) => typeof turn === 'object')) return 'arrived'
  return found.includes('unknown') ? 'unknown' : 'none'
}

interface Sending {
  host: StoreApi<HostView>
  registry: SessionRoster
  conversation: string
  /** The host as it was when the person pressed. */
  owner: HostState
  text: string
  key: OperationKey
}

async function sendReviewFeedback(sending: Sending): Promise<FeedbackResult> {
  const { host, registry, conversation, owner } = sending
  const now = await host
    .getState()
    .api.state()
    .catch(() => null)
  const isSame = now && reviewFeedbackOwner(now, conversation) === reviewFeedbackOwner(owner, conversation)
  const entry = registry.get(conversation)
  if (!isSame || !entry) return { ok: false, message: null }
  const outcome = await deliver(sending, entry).catch(() => null)
  if (outcome && ['sent', 'delivered', 'queued'].includes(outcome.kind)) return ok
  return { ok: false, message: outcome?.message || translate('outcome.not_sent') }
}

async function deliver(
  { host, registry, owner, conversation, text, key }: Sending,
  entry: RosterEntry,
): Promise<CommandOutcome> {
  const { store, commands } = entry.conv
  const state = store.getState()
  const outbox = outboxOf(registry, host, entry)
  outbox.follow()
  const person = owner.account.person?.id ?? null
  const isAgent = isAgentConversation(state, entry.meta)
  if (state.activeTurnId !== null) {
    // Who has asked hears nothing but the answer, and an agent from outside hears nothing while it works.
    if (isAgent || awaitsAnswer(state)) {
      const scope = draftScope(person, conversation)
      enqueue(queueStore(scope), { id: key, text, images: [], ...(!isAgent && { afterAnswer: true }) })
      await flushRecord(`queue:${scope}`)
      return { kind: 'queued', message: null }
    }
    const outcome = await commands.steer(text, guidanceKey(key))
    if (outcome.kind !== 'no_turn' && outcome.kind !== 'dropped') return outcome
  }
  return outbox.deliver({ text, images: [], key })
}
