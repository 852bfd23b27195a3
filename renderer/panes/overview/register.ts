/*
 * Fills the composer's slots for what follows a plan. Both components are imported on demand,
 * whereas `buildFromPlan` is loaded along with this module.
 */
import * as view from '#renderer/composer/view/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { buildFromPlan } from './plan/buildFromPlan.ts'

// After a plan, in the conversation.
fill(
  view.NextStepBox,
  lazyPart(async () => (await import('./plan/NextStep.tsx')).NextStep),
)
fill(
  view.PlanBuildChoices,
  lazyPart(async () => (await import('./plan/PlanBuildChoices.tsx')).PlanBuildChoices),
)
fill(view.buildFromPlan, buildFromPlan)
