import { reloadPullRequests } from '#renderer/review/slots.ts'
import type { Site } from './site.ts'

/** Something has happened at the code host, and only this page knows: its lists and the repository's first checkout don't. */
export async function tellOfPullRequest({ api, repository }: Pick<Site, 'api' | 'repository'>): Promise<void> {
  // Out of reach for now, the next one who looks will see.
  await api.worktrees?.fetch(repository).catch(() => null)
  await reloadPullRequests()
}
