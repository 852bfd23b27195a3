/*
 * Fills the slots that the home composer, the conversation view, the content, the sidebar and the
 * transcript declare, so those parts needn't import this folder. The work is done by importing the
 * module. Hooks are handed over directly, since they must run while drawing, but the picker and
 * the start itself are imported when they are first needed.
 */
import * as home from '#renderer/composer/home/slots.ts'
import * as view from '#renderer/composer/view/slots.ts'
import * as content from '#renderer/content/slots.ts'
import { useCloudLaunchClosed } from '#renderer/foundation/cloud/stores.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import * as sidebar from '#renderer/sidebar/slots.ts'
import { useEnvironmentHasRepository } from '#renderer/transcript/publish/slots.ts'
import * as hooks from './hooks.ts'
import { useStartPlace } from './startPlace.ts'

fill(home.useStartPlace, useStartPlace)
// The slot wants a plain yes or no, so an unknown answer, null, counts as not closed.
fill(home.useCloudLaunchClosed, () => useCloudLaunchClosed() === true)
fill(
  home.WherePicker,
  lazyPart(async () => (await import('./WherePicker.tsx')).WherePicker),
)
fill(home.startInCloud, async (start: home.CloudStart) => (await import('./startInCloud.ts')).startInCloud(start))
fill(home.dropCloudStart, async (...sent) => (await import('./startInCloud.ts')).dropCloudStart(...sent))
fill(view.useComputerPlace, hooks.useComputerPlace)
fill(content.useActiveSessionInCloud, hooks.useActiveSessionInCloud)
fill(sidebar.useCloudEnvironments, hooks.useCloudEnvironments)
fill(sidebar.useComputers, hooks.useNamedComputers)
fill(useEnvironmentHasRepository, hooks.useEnvironmentHasRepository)
