import type { Route } from '#engine/http/route.ts'
import { approvalRoutes } from './routes/approvals.ts'
import { asideRoutes } from './routes/asides.ts'
import { askRoutes } from './routes/asks.ts'
import { controlRoutes } from './routes/control.ts'
import { copyRoutes } from './routes/copies.ts'
import { goalRoutes } from './routes/goals.ts'
import { listRoutes } from './routes/lists.ts'
import type { ThreadNeeds } from './routes/needs.ts'
import { modeRoutes } from './routes/modes.ts'
import { planRoutes } from './routes/plan.ts'
import { readRoutes } from './routes/reads.ts'
import { ruleRoutes } from './routes/rules.ts'
import { settingRoutes } from './routes/settings.ts'
import { streamRoutes } from './routes/stream.ts'
import { turnRoutes } from './routes/turns.ts'
import { usageRoutes } from './routes/usage.ts'

/** Everything that can be asked about conversations. */
export const threadRoutes = (needs: ThreadNeeds): Route[] => [
  ...listRoutes(needs),
  ...settingRoutes(needs),
  ...readRoutes(needs),
  ...streamRoutes(needs),
  ...turnRoutes(needs),
  ...asideRoutes(needs),
  ...controlRoutes(needs),
  ...copyRoutes(needs),
  ...goalRoutes(needs),
  ...askRoutes(needs),
  ...approvalRoutes(needs),
  ...planRoutes(needs),
  ...ruleRoutes(needs),
  ...usageRoutes(needs),
  ...modeRoutes,
]
