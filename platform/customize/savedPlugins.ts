/** Plugins that people keep in their account. Each computer installs and reviews them by itself. */
import { savedPluginStatus, type SavedPluginsAnswer } from '#core/records/savedPlugins.ts'
import { notFound, ok, problem, type Route } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import { readShelf } from './shelf.ts'

export interface SavedPluginsNeeds {
  store: Store
  marketplace: string | null
}

/**
 * For each person. It is also sent along as `limit`, so that an app can tell how many fit.
 */
const most = 50

export function savedPluginRoutes({ store, marketplace }: SavedPluginsNeeds): Route[] {
  // The aliases give the rows the names that the answer uses, so they can be spread into it as
  // they are.
  const savedOf = (person: string) =>
    store.all<{ marketplaceEntryId: string; pinnedRevision: string }>(
      `select entry as marketplaceEntryId, revision as pinnedRevision from saved_plugins where person = ? order by n`,
      person,
    )

  return [
    {
      method: 'GET',
      path: '/api/plugins/saved',
      handle({ person }) {
        // The catalog is read on every request, so a change in its folder shows without a restart.
        const { revision, entries } = readShelf(marketplace)
        const listed = new Set(entries.map(({ id }) => id))
        const plugins = savedOf(person.id).map((plugin) => ({
          ...plugin,
          status: savedPluginStatus(plugin, revision, listed),
        }))
        const index = { marketplace: 'ridavuz', revision, entries } as const
        return ok({ limit: most, index, plugins } satisfies SavedPluginsAnswer)
      },
    },
    {
      method: 'PUT',
      path: '/api/plugins/saved/{id}',
      handle({ person, params: { id = '' }, body: { pinnedRevision, expectedAbsent } }) {
        const { revision, entries } = readShelf(marketplace)
        if (!entries.some((entry) => entry.id === id)) return notFound
        if (pinnedRevision !== revision) return problem(409, 'revision_superseded')
        const saved = savedOf(person.id)
        const isSaved = saved.some(({ marketplaceEntryId }) => marketplaceEntryId === id)
        // Refuses when the caller is wrong about what is saved. Expected absent but saved is true
        // === true: `plugin_saved`. Not expected absent and not saved is false === false:
        // `plugin_not_saved`.
        if (isSaved === (expectedAbsent === true)) return problem(409, isSaved ? 'plugin_saved' : 'plugin_not_saved')
        // Counts for new ones alone: with 50 saved, each of them can still move to another
        // revision.
        if (!isSaved && saved.length >= most) return problem(409, 'plugin_limit_reached')
        store.run(
          `insert into saved_plugins (person, entry, revision) values (?, ?, ?)
           on conflict (person, entry) do update set revision = excluded.revision`,
          ...[person.id, id, revision],
        )
        return ok()
      },
    },
    {
      method: 'DELETE',
      path: '/api/plugins/saved/{id}',
      handle({ person, params: { id = '' } }) {
        // The catalog isn't consulted, so a plugin that is no longer listed can be removed too.
        // Removing one that isn't saved is also fine.
        store.run('delete from saved_plugins where person = ? and entry = ?', person.id, id)
        return ok()
      },
    },
  ]
}
