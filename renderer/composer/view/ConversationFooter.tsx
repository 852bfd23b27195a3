/** Between transcript and composer: what waits, what must be answered, and how things stand. */
import type { ReactNode, Ref } from 'react'
import { useStore } from 'zustand'
import { liftToastsAbove } from '#renderer/composer/focus/useToastLift.ts'
import { QueueCard } from '#renderer/composer/sending/QueueCard.tsx'
import { SharedQueueCard } from '#renderer/composer/sending/SharedQueueCard.tsx'
import { FooterStatusLine } from '#renderer/composer/status/FooterStatusLine.tsx'
import { TaskStripHost } from '#renderer/composer/status/TaskStrip.tsx'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { DecisionBand, type DecisionBandHandle } from '#renderer/transcript/approvals/DecisionBand.tsx'
import { MarkStatusLine } from '#renderer/transcript/marks/marks.tsx'
import type { ViewProps } from './facts.ts'
import { PlanNextStep } from './PlanNextStep.tsx'
import { askRewind } from './rewind.ts'
import { PlanBuildChoices } from './slots.ts'
import type { ThreadActions } from './threadActions.ts'
import { useAgentTitle } from './TranscriptPane.tsx'
import styles from './view.module.css'

export const LateRewindPicker = lazyPart(
  async () => (await import('#renderer/composer/rewind/RewindPicker.tsx')).RewindPicker,
)

interface ConversationFooterProps extends ViewProps {
  actions: ThreadActions
  band: Ref<DecisionBandHandle>
  /**
   * Hears from the band which approval it shows. Conversation keeps the id and works out from it
   * which approval the transcript and the focus take for the band's.
   */
  onBandShow(approvalId: string | null): void
  /** The person has asked for a new connection. */
  isReconnecting: boolean
}

/**
 * Besides the view's props it gets what Conversation holds for several parts at once: the thread
 * actions, the band's ref, and whether the person is reconnecting.
 */
export function ConversationFooter(props: ConversationFooterProps): ReactNode {
  const { facts, outbox, composer, actions, band, onBandShow, isReconnecting } = props
  const { id, threadId, commands, shared, running, isAgent, canAnswer, canControlTurn, awaitsAnswer } = facts
  useLocale()
  const approvals = useConversationPart(({ view }) => view.approvals, id)
  // Null unless the conversation is shared, and that alone decides whether the shared queue's card
  // is drawn. An empty queue still goes to the card.
  const sharedQueue = useConversationPart(({ view }) => (shared ? view.queue : null), id)
  const me = useConversationPart(({ state }) => state.me, id)
  const connection = useConversationPart(({ view }) => view.connection.state, id)
  // The same condition as in `useReconnect`. The two must agree, or the status line would be
  // silent without a notice above, or say the same thing twice.
  const isEngineGone = useHost(({ state }) => !shared && state.engine.state === 'unavailable')
  // Drawn only while the turn it belongs to is the active one: a stop that failed for turn A is no
  // longer shown once turn B is active.
  const stopFailure = useStore(outbox.status, ({ stopFailure }) => stopFailure)
  const agentTitle = useAgentTitle(id)

  // Without this the queue card gets `never`, whatever the next line says, and the shared queue
  // can't steer either.
  const takesGuidance = canControlTurn && !isAgent
  // A running turn that waits for an answer takes no guidance at once: running with an open
  // question gives `later`, running without one gives `now`. At rest it is `later` too.
  const whenToSteer = running && !awaitsAnswer ? 'now' : 'later'
  // A notice above the transcript says it then.
  const isToldAbove = isEngineGone || connection === 'blocked' || (isReconnecting && connection === 'reconnecting')
  // A connection that reconnects by itself has no notice above, so the status line goes on showing
  // its state. When the person asked for it, the notice says so and the line leaves it out.
  return (
    <footer ref={liftToastsAbove} className={styles.footer}>
      <LateRewindPicker
        {...{ shared, running }}
        onRewind={(turnId, text) => askRewind({ threadId, turnId, text, mode: 'conversation' })}
      />
      {sharedQueue && (
        <SharedQueueCard {...{ commands, me }} queue={sharedQueue} rights={facts} canSteer={running && takesGuidance} />
      )}
      <QueueCard outbox={outbox} steering={takesGuidance ? whenToSteer : 'never'} onFocusLost={composer.focus} />
      {!shared && isFilled(PlanBuildChoices) && <PlanNextStep {...{ facts, outbox, composer }} />}
      <DecisionBand
        {...{ commands, canAnswer, agentTitle }}
        approvals={approvals ?? []}
        ref={band}
        onShow={onBandShow}
      />
      {stopFailure && stopFailure.turn === facts.activeTurnId && (
        <p role="alert" className={styles.line} data-stop-failure="">
          <MarkStatusLine mark="danger" word={translate('action.stop')} detail={stopFailure.message} multiline />
        </p>
      )}
      <TaskStripHost />
      <FooterStatusLine facts={facts} showsState={!isToldAbove} onMakeRoom={shared ? null : actions.makeRoom} />
    </footer>
  )
}
