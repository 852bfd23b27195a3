/*
 * Puts the cards' views into the slots that other parts of the page draw. Each view is imported
 * lazily, so registering loads none of them.
 */
import { createElement } from 'react'
import * as conversation from '#renderer/composer/view/slots.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import type { VuzezCardRecord } from '#renderer/transcript/cardRecords/cards.ts'
import { ConnectorResultCard, VuzezCard } from '#renderer/transcript/tools/slots.ts'
import { isTold } from './isTold.ts'

// Filled as it is; no card is left out here.
fill(
  ConnectorResultCard,
  lazyPart(async () => (await import('./ConnectorResultCard.tsx')).ConnectorResultCard),
)
fill(
  conversation.SynthesizedVuzezCards,
  lazyPart(async () => (await import('./SynthesizedVuzezCards.tsx')).SynthesizedVuzezCards),
)

const VuzezCardView = lazyPart(async () => (await import('./VuzezCardView.tsx')).VuzezCardView)
// Asked before the view is created, so a card that is told already draws nothing.
fill(VuzezCard, ({ card, item }: { card: VuzezCardRecord; item?: EngineItem }) =>
  isTold(card, item) ? null : createElement(VuzezCardView, { card }),
)
