/*
 * Puts the drawer and the card into their slots behind dynamic imports, while the hook goes in
 * directly, since hooks must run synchronously during a render.
 */
import { DecisionsCard, NeedsYouDrawer, useAddressedDecisions } from '#renderer/composer/view/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { useAddressed } from './dealtWith.ts'

fill(
  NeedsYouDrawer,
  lazyPart(async () => (await import('./NeedsYouDrawer.tsx')).NeedsYouDrawer),
)
fill(
  DecisionsCard,
  lazyPart(async () => (await import('./DecisionsCard.tsx')).DecisionsCard),
)
fill(useAddressedDecisions, useAddressed)
