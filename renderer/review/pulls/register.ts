/*
 * Fills the slots of the palette and the sidebar with pull requests. The hooks are there from the
 * start, while the loader is imported only when the sidebar first calls for it.
 */
import { fill } from '#renderer/foundation/slots.ts'
import * as palette from '#renderer/shell/palette/slots.ts'
import { loadPullRequestsOnce, usePullRequestRepositories } from '#renderer/sidebar/slots.ts'
import { usePullItems } from './paletteItems.tsx'
import { usePullRequests } from './state.ts'

fill(palette.usePullItems, usePullItems)
fill(usePullRequestRepositories, function useRepositories() {
  return usePullRequests(({ repositories }) => repositories)
})
fill(loadPullRequestsOnce, async (api, summaries, scratchFolder, folder) => {
  const threads = [...summaries.values()]
  // Fetched once the window stands: nobody waits for pull requests to begin.
  const { pullRequests } = await import('./load.ts')
  // Archived conversations are passed along too; the loader leaves them out itself.
  await pullRequests.loadOnce({ api, threads, scratchFolder, folder, folders: [] })
})
