/*
 * Puts the fleet's actions into the registry and its three parts into slots that other areas
 * declare. All of it happens on import, while each part's own module is imported only when
 * `lazyPart` calls its loader.
 */
import { FleetPoolPanel } from '#renderer/connect/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { FleetRuns } from '#renderer/panes/overview/slots.ts'
import { FleetPane } from '#renderer/panes/panel/slots.ts'
import { addActions } from '#renderer/shell/actions/registry.ts'
import { fleetActions } from './actions.ts'

addActions(fleetActions)
fill(
  FleetPane,
  lazyPart(async () => (await import('./board/FleetPane.tsx')).FleetPane),
)
fill(
  FleetPoolPanel,
  lazyPart(async () => (await import('./pools/FleetPoolPanel.tsx')).FleetPoolPanel),
)
fill(
  FleetRuns,
  lazyPart(async () => (await import('./runs/FleetRunsList.tsx')).FleetRunsList),
)
