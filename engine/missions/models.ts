/** On which model a worker runs, and whether the person lets workers do that. */
import type { Specialist } from '#engine/crew/specialists.ts'
import { workerModels } from '#engine/http/pools.ts'
import type { FullCatalog } from '#engine/models/catalog.ts'
import type { ThreadSummary } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Task } from './kept.ts'

type Thinking = {
  [name in 'model' | 'model_provider' | 'model_provider_id' | 'reasoning_effort']?: string | null | undefined
}

type Models = Pick<FullCatalog, 'askedBy'>

/** What it would run on though it may not, and what it may run on there; null where nothing speaks against it. */
function objectionTo(sql: Sql, catalog: Models, worker: Thinking) {
  const asked = catalog.askedBy(worker)
  const allowed = asked && workerModels(sql, asked.provider)
  return !allowed || allowed.includes(asked.model ?? '') ? null : { ...asked, allowed }
}

/** As its task, its profile or its Vuzez names it, or else as in the conversation that it works for. */
export function thinkingFor(
  sql: Sql,
  catalog: Models,
  { task, leader, specialist }: { task: Task; leader: ThreadSummary | null; specialist: Specialist | null | undefined },
): Thinking {
  const { model, model_provider, model_provider_id, reasoning_effort } = leader?.executor ? {} : (leader ?? {})
  const { manner } = task
  const own = [
    { model: task.model, provider: task.provider },
    { model: manner?.model, provider: manner?.provider },
    { model: specialist?.model, provider: specialist?.model_provider_id },
  ].find((one) => one.model)
  const thinks = {
    ...(own?.provider ? { model_provider_id: own.provider } : { model_provider, model_provider_id }),
    ...{ model: own?.model ?? model, reasoning_effort: manner?.reasoning_effort ?? reasoning_effort },
  }
  // Where nobody has named a model, another one of the same provider will do.
  const objection = own ? null : objectionTo(sql, catalog, thinks)
  const [other] = objection?.allowed ?? []
  return other ? { ...thinks, model_provider_id: objection!.provider.id, model: other } : thinks
}

/** Why it can't begin; null when it can. */
export function refusalFor(sql: Sql, catalog: Models, worker: Thinking): string | null {
  const objection = objectionTo(sql, catalog, worker)
  if (!objection) return null
  const { model, provider } = objection
  return `No worker may run on ${model ?? 'a model'} of ${provider.name}. The person says which may, under “Fleet models”.`
}
