import type { Site } from './site.ts'

/** Something has happened at the code host, and only this page knows: its lists and the repository's first checkout don't. */
export async function tellOfPullRequest(
  { api, repository: root }: Pick<Site, 'api' | 'repository'>,
  merged: number | null = null,
): Promise<void> {
  await Promise.all([
    import('#renderer/review/pulls/load.ts').then(({ reloadEverywhere }) =>
      reloadEverywhere(merged === null ? undefined : { root, number: merged }),
    ),
    // Out of reach for now, the next one who looks will see.
    api.worktrees?.fetch(root).catch(() => null),
  ])
}
