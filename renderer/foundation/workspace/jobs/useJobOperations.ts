import type { JobOperation } from '#core/engine/jobs.ts'
import { usePolledEngineResource } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'

const storeOf = (info: { job_operation_store_id?: unknown }) =>
  typeof info.job_operation_store_id === 'string' ? info.job_operation_store_id || null : null
const operationsOf = ({ operations }: { operations: JobOperation[] }) => operations

export interface JobOperationsSnapshot {
  /** Where the Engine keeps them; null when it keeps none. */
  storeId: string | null
  /** Of all conversations. Null when nobody can say. */
  operations: readonly JobOperation[] | null
  loading: boolean
}

/** What pages have started, and what became of it. Who writes or deletes by it looks again first. */
export function useJobOperations(enabled = true): JobOperationsSnapshot {
  const asked = enabled ? {} : null
  const info = usePolledEngineResource('GET /v1/runtime/info', asked, { view: storeOf })
  const list = usePolledEngineResource('GET /v1/job-operations', asked, { view: operationsOf, poll: 1500 })
  const storeId = info.data
  const isOurs = storeId !== null && list.data?.every(({ store_id }) => store_id === storeId)
  return {
    storeId,
    operations: isOurs ? list.data : null,
    loading: enabled && (info.status === null || list.status === null),
  }
}
