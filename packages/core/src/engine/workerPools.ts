/** Which models of a provider workers of missions may run on. */
import { count, record, someWords } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const mostPoolModels = 512

/** With at least one letter or digit. */
export const PoolModelId = late(() => z.string().regex(/^(?=.*[A-Za-z0-9])[A-Za-z0-9_.:/~-]{1,256}$/))

const PoolMode = late(() => z.enum(['all', 'selected', 'none']))

export const WorkerModelPool = late(() =>
  record(() => ({
    mode: PoolMode,
    /** Only where the mode is 'selected', each once. */
    models: z.array(PoolModelId).max(mostPoolModels),
    revision: z.int().min(1),
    /** The provider is another one since: the person has to choose again. */
    needs_reselection: z.boolean(),
  })).refine(
    ({ mode, models, needs_reselection: needsChoice }) =>
      models.length > 0 === (mode === 'selected') &&
      new Set(models).size === models.length &&
      !(needsChoice && mode === 'none'),
  ),
)
export type WorkerModelPool = z.infer<typeof WorkerModelPool>

/** `route` is the provider's own id, not its kind. */
export const workerPoolLines = {
  /** Null where nobody has chosen yet: all of them. */
  'GET /v1/providers/{route}/worker-model-pool': { answer: WorkerModelPool.nullable() },
  /**
   * 409 `worker_pool_revision_conflict` when it is another by now, `provider_binding_changed` when the provider is, and
   * `provider_inventory_changed` when one of the models is gone.
   */
  'PUT /v1/providers/{route}/worker-model-pool': {
    body: late(() =>
      z.object({
        mode: PoolMode,
        models: z.array(PoolModelId).max(mostPoolModels),
        binding_id: someWords,
        /** As it was read; 0 where there was none. */
        expected_revision: count,
      }),
    ),
    answer: WorkerModelPool,
  },
} satisfies Lines
