import type { AgentChoice } from '#core/engine/externalAgents.ts'
import type { PickerAgent } from '#renderer/composer/models/list/rows.ts'
import type { CatalogModel, CatalogProvider, ModelCatalog } from '#renderer/foundation/models/records.ts'

/** The Engine's catalog, or one of the same shape that knows of no providers without a key. */
export type PickerCatalog = Omit<ModelCatalog, 'missingKey'> & { missingKey?: readonly CatalogProvider[] }

export interface ModelPickerProps {
  open: boolean
  onOpenChange(open: boolean): void
  /** Null while there is none. */
  catalog: PickerCatalog | null
  loading: boolean
  failed: boolean
  onRefresh(): void
  /** In use; a catalog may no longer list it. */
  current: CatalogModel | null
  currentEffort: string | null
  /** The row that new conversations begin with. */
  defaultKey: string | null
  /** The provider that comes first. */
  activeProvider: string | null
  /** True: done. A text says why not. */
  onApply(model: CatalogModel, effort: string | null): Promise<boolean | string>
  /** Without it a choice counts for this conversation only. */
  onSetDefault?(model: CatalogModel): Promise<boolean>
  /** By route or kind; without one the person chooses the provider there. */
  onConnect?: ((provider?: string) => void) | undefined
  /** These three are keys of models, in order. */
  recents: readonly string[]
  pinned: readonly string[]
  hiddenModels: ReadonlySet<string>
  hiddenProviders: ReadonlySet<string>
  onTogglePin?(model: CatalogModel): void
  /** Agent programs that can be chosen in place of a model. */
  agents?: readonly PickerAgent[]
  currentAgent?: PickerAgent | null
  currentAgentModel?: string | null
  agentModels?: ReadonlyMap<string, readonly AgentChoice[]>
  onAgent?(agent: PickerAgent): void
  onAgentModel?(agent: PickerAgent, model: string): void
  initialQuery?: string
}
