/**
 * An open conversation. Its composer is there from the first moment and stays the same element, so that one can write
 * while the conversation, and the code that draws it, are still on their way.
 */
import { memo, type ReactNode, type Ref } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { Composer } from '#renderer/composer/box/Composer.tsx'
import type { ComposerApi } from '#renderer/composer/box/types.ts'
import { HeaderBar } from '#renderer/composer/header/HeaderBar.tsx'
import { refusal } from '#renderer/composer/sending/delivery.ts'
import type { Outbox } from '#renderer/composer/sending/outbox.ts'
import { useOutbox } from '#renderer/composer/sending/outboxes.ts'
import type { OutboxState } from '#renderer/composer/sending/types.ts'
import { ComposerContext } from '#renderer/foundation/kept/composer.ts'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { queueStore } from '#renderer/foundation/kept/queues.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { revealNeed } from '#renderer/shell/stores/reveal.ts'
import { Coverable } from './Coverable.tsx'
import { type Facts, factsOf, useConversationFacts } from './facts.ts'
import { TranscriptSkeleton } from './TranscriptSkeleton.tsx'
import { useComposerHandle } from './useComposerHandle.ts'
import styles from './view.module.css'

/**
 * Exported because ConversationMain begins to load it as soon as the window is drawn, so that
 * opening a conversation needn't be what starts the loading.
 */
export const LateConversation = lazyPart(async () => (await import('./Conversation.tsx')).Conversation)

export function ConversationView({ id }: { id: string }): ReactNode {
  // One handle for all: the composer below fills it through `composerRef`, and the transcript's
  // side reaches it through the context and the `composer` prop.
  const { composer, composerRef } = useComposerHandle()
  const facts = useConversationFacts(factsOf, id)
  const outbox = useOutbox(id)
  // What this computer has is known: it can only be on the platform.
  const isAway = useApp(({ cloudAway, localRead }) => cloudAway && localRead)
  // The composer stands outside the branch that swaps the skeleton for the conversation. Inside,
  // the swap would mount a new one, and the focus would be lost in the middle of a word. It is
  // also outside Coverable, and so can still be used while the rest is inert.
  return (
    <ComposerContext value={composer}>
      <Coverable>
        {facts && outbox ? (
          <LateConversation facts={facts} outbox={outbox} composer={composer} />
        ) : (
          <>
            <HeaderBar />
            {isAway ? (
              <div role="status" className={styles.skeleton}>
                <Notice announce={false}>{translate('env.unreachable')}</Notice>
              </div>
            ) : (
              <TranscriptSkeleton />
            )}
          </>
        )}
      </Coverable>
      <div className={styles.composer}>
        <ConversationComposer id={id} facts={facts} outbox={outbox} apiRef={composerRef} />
      </div>
    </ComposerContext>
  )
}

interface ConversationComposerProps {
  id: string
  /** Both are null until the window lists the conversation. */
  facts: Facts | null
  /**
   * Has to come together with the facts: while either is missing, the composer takes a draft but
   * sends nothing.
   */
  outbox: Outbox | null
  apiRef: Ref<ComposerApi>
}

/**
 * Read in place of the outbox's status while there is no outbox, since a hook can't be left out of
 * a render. It is made once, out here: a new store for each render would mean a new subscription
 * each time.
 */
const nothingLeaves = createStore<OutboxState>(() => ({ leaving: [], stoppingTurn: null, stopFailure: null }))

/**
 * Drawn again only for a changed prop or for one of the values it selects itself, not each time
 * ConversationView is.
 */
const ConversationComposer = memo(function ConversationComposer(props: ConversationComposerProps) {
  const { id, facts, outbox, apiRef } = props
  useLocale()
  const model = useApp(({ config }) => config)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  // The queue belongs to a person and a conversation together. After a change of account it is the
  // next person's queue that counts here.
  const hasQueue = useStore(queueStore(draftScope(person, id)), ({ items }) => items.length > 0)
  const stoppingTurn = useStore(outbox?.status ?? nothingLeaves, ({ stoppingTurn }) => stoppingTurn)

  // Both branches return a Composer in the same place, so React keeps the instance, and with it
  // what has been typed, when the facts arrive. Until then a send is answered with a refusal.
  if (!facts || !outbox) {
    return (
      <Composer
        {...{ apiRef, model }}
        conversationId={id}
        placeholder={translate('composer.placeholder')}
        send={() => refusal('outcome.not_sent')}
        disabled
        allowDraftWhileDisabled
        attach
      />
    )
  }
  const { shared, solo, running, canSteer, canControlTurn, questionId } = facts
  // A null handler means that the action isn't open now: no steering without `canSteer`, no Enter
  // on an empty field without a queue, no Escape without a question. `stopping` holds only if the
  // turn being stopped is the active one, so a turn that follows doesn't look as if it were
  // stopping.
  return (
    <Composer
      {...{ apiRef, model, running }}
      conversationId={id}
      placeholder={translate(placeholderOf(facts, hasQueue))}
      send={outbox.send}
      steer={canSteer ? outbox.steer : null}
      onEmptyEnter={hasQueue ? outbox.steerWaiting : null}
      onStop={canControlTurn ? outbox.stop : null}
      stopping={running && stoppingTurn === facts.activeTurnId}
      onEscape={questionId === null ? null : () => revealNeed({ id, questionId, skips: true })}
      showModel={!shared || solo}
      cloudTarget={shared}
      disabled={!facts.canSend}
      attach
    />
  )
})

function placeholderOf({ shared, solo, canSend, canSteer, running, awaitsAnswer }: Facts, hasQueue: boolean) {
  // Shared but not solo: the text depends only on whether the person may write. A solo one goes on
  // to the rule below, like one that isn't shared.
  if (shared && !solo) return canSend ? 'composer.placeholder_group_plain' : 'groups.reading_along'
  // The hint speaks of steering with what is queued, so it needs a turn that can take it. With a
  // message queued and a question open, the plain placeholder stays.
  return running && canSteer && hasQueue && !awaitsAnswer ? 'queue.hint' : 'composer.placeholder'
}
