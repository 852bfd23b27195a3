/*
 * Importing this fills the slots through which the rest of the renderer reaches Customize: the
 * check for a page, the place, its rail and a card for the overview. The list of pages is imported
 * outright because the check searches it, while the components come by dynamic import.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill, hasCustomizePage } from '#renderer/foundation/slots.ts'
import { StandingContext } from '#renderer/panes/overview/slots.ts'
import { CustomizeSlot } from '#renderer/shell/slots.ts'
import { CustomizeRail } from '#renderer/sidebar/slots.ts'
import { customizePages } from './pages.ts'

fill(hasCustomizePage, (page) => customizePages.some(({ id }) => id === page))
fill(
  CustomizeSlot,
  lazyPart(async () => (await import('./Customize.tsx')).Customize),
)
fill(
  CustomizeRail,
  lazyPart(async () => (await import('./CustomizeRail.tsx')).CustomizeRail),
)
fill(
  StandingContext,
  lazyPart(
    async () => (await import('#renderer/customize/skills/StandingContextBudgetCard.tsx')).StandingContextBudgetCard,
  ),
)
