import { useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { draftScope, holdDraft } from '#renderer/foundation/kept/drafts.ts'
import { useCurrentModel } from '#renderer/foundation/permissions/currentModel.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { updateStatusText } from '#renderer/shell/pieces/updateStatus.ts'
import { type Box, type BoxFacts, createBox } from './box.ts'
import { loadRecentPrompts } from './recentPrompts.ts'
import { carry, leaveIfPossible } from './send.ts'
import type { ComposerProps } from './types.ts'

/** The box of the draft that the props name, and the facts as this drawing has them. */
export function useBox(props: ComposerProps): [Box, BoxFacts] {
  const { conversationId, draftKey, cloudTarget = false, send, steer, onEmptyEnter, onStop, onEscape } = props
  const { attach = false, disabled = false, running = false, stopping = false } = props
  const { allowDraftWhileDisabled: writable = false, objection = null } = props
  const api = useHost(({ api }) => api)
  const waiting = useApp(({ waiting }) => waiting)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const folder = useHost(({ state }) => state.workspace)
  const updating = useHost(({ state: { update } }) =>
    update?.phase === 'waiting' || update?.phase === 'installing' ? updateStatusText(update) : null,
  )
  const isShared = useConversationPart(({ meta }) => meta.conversationId !== null, conversationId ?? null)
  const ownFolder = useConversationPart(({ state }) => state.workspace, conversationId ?? null)
  const model = useCurrentModel()

  const isHome = conversationId === undefined
  const workFolder = isHome ? folder : ownFolder
  const cloud = isHome ? cloudTarget : isShared === true
  // What is written during a turn can still wait in the queue.
  const held = running ? null : updating
  const facts: BoxFacts = {
    ...{ api, waiting, person, folder, workFolder, model, cloud, held },
    ...{ attach, disabled, objection: disabled ? objection : null, writable, running, stopping },
    ...{ send, steer, onEmptyEnter, onStop, onEscape },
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
  const last = useRef(box)
  useEffect(() => {
    const isOther = last.current !== box
    last.current = box
    return arriveAt(box, isHome && isOther)
  }, [box, isHome])
  useEffect(() => {
    carry(box)
    return () => leaveIfPossible(box)
  }, [box])
  // A place that is ready by now shows as another drawing.
  useEffect(() => leaveIfPossible(box))
  return [box, facts]
}

/** Another place of the home page greets nobody with an old failure, unless the draft was just handed back to it. */
function arriveAt({ draft }: Box, isOther: boolean) {
  const { sending, handedOver } = draft.getState()
  if (isOther && !sending && !handedOver) draft.setState({ problem: null, retryDraft: null, retryItems: null })
  const receive = () => {
    if (draft.getState().handedOver) draft.setState({ handedOver: false })
  }
  receive()
  return draft.subscribe(receive)
}
