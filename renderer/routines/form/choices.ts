/** What one can choose for a routine, and what it begins with. */
import type { Automation } from '#core/engine/automations.ts'
import type { CatalogModel, ModelCatalog } from '#renderer/foundation/models/records.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import type { SummaryIndex } from '#renderer/foundation/state/summaries/summaries.ts'

// Where it reports -------------------------------------------------------------------------------------------------------

/** Beside the ids of conversations: a new one for each run, and the Vuzez's own, which may not be there yet. */
export const eachTime = ''
export const atHome = 'home'

interface Places {
  homeId: string | null
  /** The Vuzez's own conversation works in this folder. */
  homeFits: boolean
  conversations: readonly RosterRow[]
  summaries: SummaryIndex
  folder: string | null
}

/** A run works in the folder of its conversation, and agent programs keep to no rights of ours. */
export function placesFor({ homeId, conversations, summaries, folder }: Places): RosterRow[] {
  return conversations.filter(({ id, group, agent }) => {
    const other = summaries.get(id)?.workspace
    return id !== homeId && !group && !agent && (!other || !folder || samePath(other, folder))
  })
}

export function initialDestination(places: Places, activeId: string | null): string {
  if (placesFor(places).some(({ id }) => id === activeId)) return activeId!
  return places.homeFits ? atHome : eachTime
}

// Who does it ------------------------------------------------------------------------------------------------------------

export interface RoutineModel {
  key: string
  label: string
  model: string
  provider: string | null
  /** Of several entries of one kind. */
  route: string | null
}

type Saved = Pick<Automation, 'model' | 'model_provider' | 'model_provider_id'>

const modelOf = ({ key, name, id, provider }: CatalogModel): RoutineModel => ({
  ...{ key, label: name, model: id, provider: provider.kind, route: provider.routeId },
})

/** One that no list has goes by its id. */
const unlisted = (model: string, provider: string | null, route: string | null): RoutineModel => ({
  ...{ key: JSON.stringify([provider, route, model]), label: model, model, provider, route },
})

/** That of the routine; else what new conversations begin with. Null while nobody knows. */
export function pickRoutineModel(catalog: ModelCatalog | null, saved: Saved | null): RoutineModel | null {
  const models = catalog?.models ?? []
  const find = (id: string, provider?: string | null, route?: string | null) => {
    const alike = models.filter((one) => one.id === id)
    const fits = ({ provider: { kind, routeId } }: CatalogModel) =>
      (!provider || kind === provider) && (!route || routeId === route)
    const found = alike.find(fits) ?? alike[0]
    return found ? modelOf(found) : unlisted(id, provider ?? null, route ?? null)
  }
  if (saved?.model) return find(saved.model, saved.model_provider, saved.model_provider_id)
  if (!catalog) return null
  const { model, activeKind, activeRoute, providerKind, providerRoute } = catalog.defaults
  if (model) return find(model, activeKind ?? providerKind, activeRoute ?? providerRoute)
  return models[0] ? modelOf(models[0]) : null
}

export const modelByKey = (catalog: ModelCatalog | null, key: string | null): RoutineModel | null => {
  const model = key === null ? undefined : catalog?.byKey.get(key)
  return model ? modelOf(model) : null
}
