/** Which models of a provider the workers of missions may run on, as the person has chosen. */
import { type WorkerModelPool, workerPoolLines } from '#core/engine/workerPools.ts'
import type { Connection, FullCatalog } from '#engine/models/catalog.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import { answers } from './answers.ts'
import { type Answer, ok, problem, type Route } from './route.ts'

interface Kept extends Omit<WorkerModelPool, 'needs_reselection'> {
  /** Of the provider as it was then. */
  binding: string
}

const load = (sql: Sql, route: string) => {
  const row = sql.get<{ json: string }>('select json from pools where route = ?', route)
  return (row && readKept<Kept>(row.json)) ?? null
}

/** Null: any. None, when the provider is another one since. */
export function workerModels(sql: Sql, { id, binding }: Connection): readonly string[] | null {
  const pool = load(sql, id)
  if (!pool) return null
  if (pool.binding !== binding) return []
  return pool.mode === 'all' ? null : pool.models
}

const save = (sql: Sql, route: string, pool: Kept) =>
  sql.run(
    'insert into pools (route, json) values (?, ?) on conflict (route) do update set json = excluded.json',
    ...([route, JSON.stringify(pool)] as const),
  )

const show = ({ binding, ...pool }: Kept, now: Connection): WorkerModelPool => ({
  ...pool,
  needs_reselection: pool.mode !== 'none' && binding !== now.binding,
})

const noProvider = () => problem(404, 'unknown_provider', 'There is no such provider.')
const refused = () => problem(422, 'invalid_pool', 'These models can’t be chosen.')

export function poolRoutes(store: Pick<Store, 'read' | 'write'>, catalog: FullCatalog): Route[] {
  const { body: Choice } = workerPoolLines['PUT /v1/providers/{route}/worker-model-pool']
  return answers(workerPoolLines, {
    'GET /v1/providers/{route}/worker-model-pool'({ params: { route } }) {
      const provider = catalog.connection(route)
      if (!provider) return noProvider()
      const pool = store.read((sql) => load(sql, route))
      return ok<WorkerModelPool | null>(pool && show(pool, provider))
    },
    async 'PUT /v1/providers/{route}/worker-model-pool'({ params: { route }, body }) {
      const provider = catalog.connection(route)
      if (!provider) return noProvider()
      const { data: given } = Choice.safeParse(body)
      if (!given) return refused()
      const { mode, models, binding_id: binding, expected_revision: expected } = given
      const isClear = models.length > 0 === (mode === 'selected') && new Set(models).size === models.length
      if (!isClear) return refused()
      if (binding !== provider.binding) {
        return problem(409, 'provider_binding_changed', `${provider.name} is another one by now.`)
      }
      const known = new Set((await catalog.models(provider)).map(({ id }) => id))
      if (models.some((id) => !known.has(id))) {
        return problem(409, 'provider_inventory_changed', `${provider.name} doesn’t have all of these models any more.`)
      }
      return store.write((sql): Answer<WorkerModelPool> => {
        const revision = load(sql, route)?.revision ?? 0
        if (revision !== expected) {
          return problem(409, 'worker_pool_revision_conflict', 'Another choice was made meanwhile.')
        }
        const pool = { mode, models, revision: revision + 1, binding }
        save(sql, route, pool)
        return ok(show(pool, provider))
      })
    },
  })
}
