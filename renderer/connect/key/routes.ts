/** One provider can be paid for in several ways, and a key is for one of them. */
import type { EngineProvider } from '#core/engine/providers.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

export const ROUTE_CHOICE_LABELS: Readonly<Record<string, TextKey>> = {
  'stepfun-payg': 'connect.stepfun_route.payg',
  'stepfun-plan': 'connect.stepfun_route.plan',
}

/** None where there is nothing to choose, or nothing that we could name. */
export function routeChoices({ billingRoutes }: EngineProvider): { id: string; label: TextKey; selected: boolean }[] {
  const routes = (billingRoutes ?? []).flatMap((route) => {
    const label = Object.hasOwn(ROUTE_CHOICE_LABELS, route.id) ? ROUTE_CHOICE_LABELS[route.id] : undefined
    return label ? [{ ...route, label }] : []
  })
  return routes.length > 1 && routes.length === billingRoutes?.length ? routes : []
}
