/** What the picker shows beside its rows: the places in its rail, their counts, and what it says when there is nothing. */
import type { AgentChoice } from '#core/engine/externalAgents.ts'
import { compareProviders } from '#renderer/composer/models/list/order.ts'
import type { ModelPickerSection, PickerAgent } from '#renderer/composer/models/list/rows.ts'
import { hasWordPrefix, matchAgents, parseModelQuery } from '#renderer/composer/models/list/search.ts'
import { buildPickerSections, type PickerScope } from '#renderer/composer/models/list/sections.ts'
import { normalizeSearchText } from '#renderer/foundation/engine/names.ts'
import type { CatalogModel, CatalogProvider } from '#renderer/foundation/models/records.ts'
import { isDefaultModelUsable } from '#renderer/foundation/models/usable.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { ModelPickerProps, PickerCatalog } from './types.ts'

/**
 * What the props say, apart from what is done in the open picker. Agents and their models are
 * required here: `useView` puts in fixed empty ones, so that a prop left out doesn't look like a
 * new value at each render.
 */
export type PickerFacts = Pick<
  ModelPickerProps,
  'catalog' | 'current' | 'activeProvider' | 'recents' | 'pinned' | 'hiddenModels' | 'hiddenProviders'
> & {
  agents: readonly PickerAgent[]
  currentAgent: PickerAgent | null
  agentModels: ReadonlyMap<string, readonly AgentChoice[]>
  /**
   * False when there is no `onConnect`; then `offers` stays empty.
   */
  canConnect: boolean
}

/** What the person has done in the open picker. */
export interface PickerWishes {
  query: string
  /**
   * The place that was chosen. `PickerView.scope` may differ from it during a search or when the
   * place is gone.
   */
  scope: PickerScope
  /** Providers of which all models are shown. */
  expanded: ReadonlySet<string>
  includeHidden: boolean
}

export interface RailProvider {
  provider: CatalogProvider
  label: string
  /**
   * During a search the models found, otherwise those the provider has.
   */
  count: number
}

export interface PickerView {
  /** Where the list is: what is typed, or no longer there, changes it. */
  scope: PickerScope
  isSearching: boolean
  sections: readonly ModelPickerSection[]
  /** Providers that fit what is typed, and only need a key. */
  offers: readonly CatalogProvider[]
  /**
   * Doesn't depend on `includeHidden`: showing hidden models makes none of them recommended.
   */
  hasRecommended: boolean
  /**
   * Models and agents together.
   */
  total: number
  agentCount: number
  providers: readonly RailProvider[]
  /**
   * A hidden provider counts as one, and its models aren't counted again.
   */
  hiddenCount: number
}

/**
 * Stands in for a catalog that is still null, so that the code below needs no second path.
 */
const empty: PickerCatalog = {
  providers: [],
  unlisted: [],
  models: [],
  byKey: new Map(),
  activeProvider: null,
  defaults: {
    model: null,
    effort: null,
    providerKind: null,
    providerRoute: null,
    activeKind: null,
    activeRoute: null,
  },
  publicCatalog: null,
  failed: false,
  revision: '',
  inventories: new Map(),
}

/**
 * One thing in use, pinned, recent, set as default or typed is enough to begin with `all`. Where
 * nothing is recommended, `viewPicker` goes to `all` anyway.
 */
export function initialScope(props: ModelPickerProps): PickerScope {
  const { current, currentAgent, defaultKey, pinned, recents, initialQuery } = props
  const isNew = !(current || currentAgent || defaultKey || pinned.length || recents.length || initialQuery)
  return isNew ? 'recommended' : 'all'
}

/**
 * Settles the scope first, then builds the sections for it, and then counts. The order matters:
 * during a search the counts are taken from the sections. The result holds translated words, so
 * whoever keeps it must build it anew when the language changes.
 */
export function viewPicker(facts: PickerFacts, wishes: PickerWishes): PickerView {
  const { catalog, current, activeProvider, hiddenModels, hiddenProviders, agents, currentAgent } = facts
  const { providers, unlisted, models, missingKey = [] } = catalog ?? empty
  const { query, includeHidden, expanded } = wishes
  const isSearching = query.trim() !== ''
  // `every` is true for an empty list, so `offers` also asks for at least one token; otherwise a
  // blank field would offer all providers without a key.
  const tokens = parseModelQuery(query)?.tokens ?? []

  const isInUse = (provider: string) => provider === activeProvider || provider === current?.provider.key
  const isProviderHidden = ({ key }: CatalogProvider) => hiddenProviders.has(key)
  // The model in use doesn't count as hidden by itself, though its provider may still be hidden.
  const isModelHidden = ({ key }: CatalogModel) => hiddenModels.has(key) && key !== current?.key
  const isHidden = (model: CatalogModel) => isModelHidden(model) || isProviderHidden(model.provider)
  // Asks `hiddenModels` directly, so a hidden model isn't recommended even while it is in use.
  const hasRecommended = models.some(
    (model) => isDefaultModelUsable(model) && !hiddenModels.has(model.key) && !isProviderHidden(model.provider),
  )

  // Hiding the provider one is looking at takes its place away, unless it is in use or hidden ones
  // are shown.
  const isGone =
    wishes.scope === 'recommended'
      ? !hasRecommended
      : !includeHidden && hiddenProviders.has(wishes.scope) && !isInUse(wishes.scope)
  // A search looks everywhere. The wish itself isn't touched, so ending the search leads back to
  // the chosen place.
  const scope = isSearching || isGone ? 'all' : wishes.scope
  const sections = buildPickerSections(catalog ?? empty, {
    ...{ query, scope, current, activeProvider, hiddenModels, hiddenProviders, includeHidden, expanded },
    ...{ recents: facts.recents, pinned: facts.pinned, agents, currentAgent, agentModels: facts.agentModels },
    labels: {
      current: translate('model.section_current'),
      pinned: translate('model.section_pinned'),
      recent: translate('model.section_recent'),
      agents: translate('model.coding_agents'),
    },
  })

  const listed = sections.flatMap(({ items }) => items).flatMap((row) => (row.kind === 'model' ? [row.model] : []))
  // Outside a search this asks only whether the model itself is hidden, so a hidden provider that
  // is shown in the rail still has its full count.
  const counted = isSearching ? listed : models.filter((model) => includeHidden || !isModelHidden(model))
  const countOf = ({ key }: CatalogProvider) => counted.filter(({ provider }) => provider.key === key).length

  const compare = compareProviders(activeProvider)
  /** A server that doesn't run, say, has nothing to show. */
  const hasMore = ({ key }: CatalogProvider) => isInUse(key) || catalog?.inventories.has(key)
  // Unlisted providers come after all the others, whatever their names. `toSorted` copies, so the
  // catalog keeps its own order.
  const known = [...providers.toSorted(compare), ...unlisted.filter(hasMore).toSorted(compare)]
  // A token may stand anywhere in the name or kind, even within a word. `isMeant` is stricter and
  // wants the beginning of a word.
  const isNamed = ({ name, kind }: CatalogProvider) => {
    const text = normalizeSearchText(`${name} ${kind}`)
    return tokens.every((token) => text.includes(token))
  }
  // During a search a provider whose name fits stays, even with a count of 0.
  const rail = known.filter((provider) =>
    isSearching
      ? countOf(provider) > 0 || isNamed(provider)
      : includeHidden || !isProviderHidden(provider) || isInUse(provider.key),
  )

  /** What is in use or pinned can be seen whatever is hidden. */
  const isSeen = (model: CatalogModel) =>
    includeHidden || model.key === current?.key || facts.pinned.includes(model.key) || !isHidden(model)
  const agentCount = isSearching ? matchAgents(agents, query).length : agents.length

  return {
    ...{ scope, isSearching, sections, hasRecommended, agentCount },
    offers:
      facts.canConnect && tokens.length > 0
        ? missingKey.filter((provider) => !isProviderHidden(provider) && isMeant(provider, tokens))
        : [],
    total: (isSearching ? listed : models.filter(isSeen)).length + agentCount,
    providers: rail.map((provider) => ({
      provider,
      label: shortProviderLabel(provider, rail),
      count: countOf(provider),
    })),
    hiddenCount:
      known.filter(isProviderHidden).length +
      models.filter((model) => isModelHidden(model) && !isProviderHidden(model.provider)).length,
  }
}

/** Every word that was typed begins one of its own. */
function isMeant({ name, key, defaultModel }: CatalogProvider, tokens: readonly string[]): boolean {
  // The key and the default model count too, so one can find a provider by its model.
  const words = normalizeSearchText(`${name} ${key} ${defaultModel ?? ''}`)
  return tokens.every((token) => hasWordPrefix(words, token))
}

/** Two long names that begin alike would be cut where they differ: then the end of each counts. */
export function shortProviderLabel(provider: CatalogProvider, all: readonly CatalogProvider[]): string {
  const name = provider.name.trim()
  const start = (text: string) => text.trim().toLowerCase().slice(0, 14)
  // Fourteen characters are compared without regard to case. The provider is left out by its key,
  // or it would be its own twin.
  const hasTwin = all.some((other) => other.key !== provider.key && start(other.name) === start(name))
  if (name.length <= 18 || !hasTwin) return name
  // Brackets are tried before the dash. `Northlight inference (EU)` gives `EU` as the detail and
  // becomes `Northlight · EU`. The first dash counts even within a word: `Multi-region inference`
  // beside a twin becomes `Multi · region inference`.
  const [, head, detail] = /^(.+?)\s*\(([^()]+)\)$/.exec(name) ?? /^(.+?)\s*[-–—]\s*(.+)$/.exec(name) ?? []
  const words = name.split(/\s+/)
  if (head && detail) return `${head.split(/\s+/)[0]} · ${detail}`
  // With only two words the last two would repeat the first, so such a name stays whole.
  return words.length >= 3 ? `${words[0]} · ${words.slice(-2).join(' ')}` : name
}

// What it says ---------------------------------------------------------------------------------------------------------------

/** Why there is no row; null while there are some, or may yet come. */
export function emptyText({ catalog }: Pick<ModelPickerProps, 'catalog'>, view: PickerView): TextKey | null {
  if (!catalog || view.sections.length > 0 || view.offers.length > 0) return null
  // Inventories are kept by provider, and a search sets the scope to `all`, so this is said only
  // at a provider's own place.
  if (catalog.inventories.get(view.scope)?.discoverySupported === false) return 'model.discovery_unsupported'
  if (view.isSearching) return 'model.no_match'
  return catalog.providers.length > 0 ? 'model.provider_empty' : 'settings.providers_empty'
}

/** How current the lists are, where that is worth a word. `isAsked`: the person has asked for a refresh. */
export function statusText(props: ModelPickerProps, view: PickerView, isAsked: boolean): TextKey | null {
  const { catalog, loading } = props
  // Loading that the person didn't ask for isn't announced.
  if (isAsked && loading) return 'model.refreshing'
  const state = catalog?.inventories.get(view.scope)?.status
  const isEmpty = emptyText(props, view) !== null
  const hasFailed = (isCatalogToo: boolean) => isCatalogToo || state === 'failed'
  // Three cases: there is no catalog at all, the place is empty although there are providers, or
  // the person has asked. A failure behind a list that still has rows stays unsaid unless one
  // asked.
  const isWorthSaying =
    (!catalog && props.failed) ||
    (isEmpty && catalog && catalog.providers.length > 0 && hasFailed(props.failed)) ||
    (isAsked && hasFailed(props.failed || catalog?.publicCatalog?.freshness === 'failed'))
  if (!loading && isWorthSaying) return 'model.refresh_failed'
  // Old or unknown lists matter only where there is no row to show.
  if (isEmpty && state === 'stale') return 'model.inventory_stale'
  return isEmpty && state === 'unknown' ? 'model.inventory_unknown' : null
}
