/*
 * Connects provenance to the review slots as a side effect of being imported; the card's module is
 * fetched by a dynamic import, the rest loads at once.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import * as review from '#renderer/review/slots.ts'
import { askFileHistory, askLineOrigin } from './asked.ts'
import { ProvenanceHost } from './ProvenanceHost.tsx'

fill(review.askLineOrigin, askLineOrigin)
fill(review.askFileHistory, askFileHistory)
fill(
  review.LineOriginCard,
  lazyPart(async () => (await import('./LineOriginCard.tsx')).LineOriginCard),
)
fill(review.ProvenanceHost, ProvenanceHost)
