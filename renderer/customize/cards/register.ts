import { createElement } from 'react'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import type { VuzezCardRecord } from '#renderer/transcript/cardRecords/cards.ts'
import { ConnectorResultCard, VuzezCard } from '#renderer/transcript/tools/slots.ts'

fill(
  ConnectorResultCard,
  lazyPart(async () => (await import('./ConnectorResultCard.tsx')).ConnectorResultCard),
)

const ConnectionCard = lazyPart(async () => (await import('./ConnectionCard.tsx')).ConnectionCard)
// Cards about other things have nobody who draws them yet.
fill(VuzezCard, ({ card }: { card: VuzezCardRecord }) =>
  card.kind === 'connection_required' ? createElement(ConnectionCard, { card }) : null,
)
