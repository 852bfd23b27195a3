import { useEffect, useLayoutEffect, useMemo } from 'react'
import { draftScope, holdDraft } from '#renderer/foundation/kept/drafts.ts'
import { useCurrentModel } from '#renderer/foundation/permissions/currentModel.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { type Box, type BoxFacts, createBox } from './box.ts'
import { loadRecentPrompts } from './recentPrompts.ts'
import type { ComposerProps } from './types.ts'

/** The box of the draft that the props name, and the facts as this drawing has them. */
export function useBox(props: ComposerProps): [Box, BoxFacts] {
  const { conversationId, draftKey, cloudTarget = false, send, steer, onEmptyEnter, onStop } = props
  const { attach = false, disabled = false, running = false, stopping = false } = props
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const folder = useHost(({ state }) => state.workspace)
  const isUpdating = useHost(({ state }) => state.update?.phase === 'waiting' || state.update?.phase === 'installing')
  const isShared = useConversationPart(({ meta }) => meta.conversationId !== null, conversationId ?? null)
  const isBlank = !useConversationPart(({ state }) => state.entries.all.length > 0, conversationId ?? null)
  const model = useCurrentModel()

  const isHome = conversationId === undefined
  const cloud = isHome ? cloudTarget : isShared === true
  // What is written during a turn can still wait in the queue.
  const held = isUpdating && !running
  const facts: BoxFacts = {
    ...{ api, person, folder, model, isHome, isBlank, cloud, held },
    ...{ attach, disabled, running, stopping },
    ...{ send, steer, onEmptyEnter, onStop },
  }

  const key = conversationId ?? draftKey
  const scope = key === undefined ? undefined : draftScope(person, key)
  // biome-ignore lint/correctness/useExhaustiveDependencies: later facts are handed over below
  const box = useMemo(() => createBox(scope, facts), [scope])
  useLayoutEffect(() => {
    box.facts = facts
  })

  useEffect(() => (scope === undefined ? undefined : holdDraft(scope)), [scope])
  useEffect(() => loadRecentPrompts(person, folder), [person, folder])
  useEffect(() => arriveAt(box, isHome), [box, isHome])
  return [box, facts]
}

/** The home page greets nobody with an old failure, but for that of a draft which was just handed back to it. */
function arriveAt({ draft }: Box, isHome: boolean) {
  const { sending, handedOver } = draft.getState()
  if (isHome && !sending && !handedOver) draft.setState({ problem: null, retryDraft: null, retryItems: null })
  const receive = () => {
    if (draft.getState().handedOver) draft.setState({ handedOver: false })
  }
  receive()
  return draft.subscribe(receive)
}
