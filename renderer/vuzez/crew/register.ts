/*
 * Fills slots that other parts of the renderer call with the implementations from here, as a side
 * effect of being imported. The select is loaded through a dynamic import, and the result of
 * recycling a home becomes a toast key before the caller gets it.
 */
import { recycleVuzezHome } from '#renderer/composer/view/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill, parseVuzezRegistry, syncCrew } from '#renderer/foundation/slots.ts'
import { CrewAssignment } from '#renderer/transcript/agents/slots.ts'
import { recycleToastKey } from './homeResult.ts'
import * as homes from './homes.ts'
import * as registry from './registry.ts'
import * as sync from './sync.ts'

fill(parseVuzezRegistry, registry.parseVuzezRegistry)
fill(syncCrew, sync.syncCrew)
fill(
  CrewAssignment,
  lazyPart(async () => (await import('./CrewAssignmentSelect.tsx')).CrewAssignmentSelect),
)
fill(recycleVuzezHome, async (recycling: homes.Recycling) =>
  recycleToastKey(await homes.recycleVuzezHome(recycling), 'sessions.not_done'),
)
