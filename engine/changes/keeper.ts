/** Everything about what agents change: who keeps it, and what pages ask of that. */
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import type { Route } from '#engine/http/route.ts'
import type { Store } from '#engine/store/store.ts'
import type { ScopeNeeds } from '#engine/workspace/scope.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { type Changes, createChanges } from './changes.ts'
import { createCopies } from './copies.ts'
import { receiptRoutes } from './receiptRoutes.ts'
import { rewindRoutes } from './rewindRoutes.ts'
import { changeRoutes } from './routes.ts'
import { createSnapshots } from './snapshots.ts'

export interface KeeperNeeds {
  store: Store
  clock: Clock
  workspaces: Workspaces
  log(line: string): void
}

export interface Keeper {
  changes: Changes
  routes(scope: Omit<ScopeNeeds, 'workspaces'>): Route[]
}

/**
 * Builds one set of copies and changes and hands the same two to the routes, so what a call has
 * kept is what pages read. Tidying starts here too, and nobody waits for it.
 */
export function createKeeper({ store, clock, workspaces, log }: KeeperNeeds): Keeper {
  // Copies lie beside `work`, not in it, so they outlast the Engine that made them: `tidy` clears
  // only `work` by Engine.
  const copies = createCopies(join(workspaces.changes, 'copies'))
  /** Each Engine has a part of its own here. */
  const work = join(workspaces.changes, 'work')
  // Named by the id in the store, as `tidy` tells by that name whether the folder's owner still
  // lives.
  const own = join(work, store.alive.id)
  const changes = createChanges({
    ...{ store, clock, workspaces, copies, log },
    ...createSnapshots({ clock, run: workspaces.run, place: join(own, 'git') }),
    drafts: join(own, 'drafts'),
  })

  async function tidy() {
    await changes.tidy()
    // Whoever has something there was in the store before.
    const names = await readdir(work).catch(() => [])
    // Must come after `readdir`: were the ids read first, an Engine that starts in between would
    // show a folder but no id, and lose its work.
    const living = store.read((sql) => sql.all<{ id: string }>('select id from engines')).map(({ id }) => id)
    // With folders a, b and c, a being ours and only b in the store, just c goes.
    for (const name of names) {
      if (name !== store.alive.id && !living.includes(name))
        await rm(join(work, name), { recursive: true, force: true })
    }
  }
  // A failure is only logged, so changes work regardless; the next Engine to start tries again.
  tidy().catch((error) => log(`What is left of old changes stays where it is: ${String(error)}`))

  return {
    changes,
    routes: (scope) => [
      ...changeRoutes({ ...scope, workspaces, store, clock, changes, copies }),
      ...rewindRoutes({ store, clock, workspaces, changes, copies }),
      ...receiptRoutes({ store }),
    ],
  }
}
