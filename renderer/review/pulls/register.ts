import { fill } from '#renderer/foundation/slots.ts'
import { reloadPullRequests } from '#renderer/review/slots.ts'
import * as palette from '#renderer/shell/palette/slots.ts'
import { loadPullRequestsOnce, usePullRequestRepositories } from '#renderer/sidebar/slots.ts'
import { usePullItems } from './paletteItems.tsx'
import { usePullRequests } from './state.ts'

/** Fetched once the window stands: nobody waits for pull requests to begin. */
const loader = () => import('./load.ts')

fill(palette.usePullItems, usePullItems)
fill(usePullRequestRepositories, function useRepositories() {
  return usePullRequests(({ repositories }) => repositories)
})
fill(loadPullRequestsOnce, async (api, summaries, scratchFolder, folder) => {
  const threads = [...summaries.values()]
  await (await loader()).pullRequests.loadOnce({ api, threads, scratchFolder, folder, folders: [] })
})
fill(reloadPullRequests, async (merged) => (await loader()).reloadEverywhere(merged))
