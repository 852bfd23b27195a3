/** What the model picker lists: for what is typed, else for the place that was chosen in its rail. */
import type { AgentChoice } from '#core/engine/externalAgents.ts'
import { normalizeSearchText } from '#renderer/foundation/engine/names.ts'
import { agentOrder } from '#renderer/foundation/models/order.ts'
import type { CatalogModel, CatalogProvider, ModelCatalog } from '#renderer/foundation/models/records.ts'
import { isDefaultModelUsable } from '#renderer/foundation/models/usable.ts'
import { compareCatalogModels, compareModelDates, compareProviders } from './order.ts'
import { agentModelValue, agentValue, type ModelPickerRow, type ModelPickerSection, type PickerAgent } from './rows.ts'
import { matchAgents, type ModelQuery, parseModelQuery, scoreAgentModelMatch, scoreModelMatch } from './search.ts'

/** 'all', 'recommended', 'agents', or the key of a provider. */
export type PickerScope = string

/**
 * Everything the section builders below read apart from the catalog. None of them changes it: they
 * copy before they sort.
 */
export interface PickerRequest {
  /**
   * The raw text. As soon as parseModelQuery makes a query of it, scope no longer counts.
   */
  query: string
  scope: PickerScope
  /** In use. It may be one that no list has any more. */
  current: CatalogModel | null
  /** The key of the provider that comes first. */
  activeProvider: string | null
  /** Providers of which all models are shown. */
  expanded: ReadonlySet<string>
  /**
   * Only these sections take their heading from here. Provider groups use the provider's name, and
   * the other lists go without one.
   */
  labels: { current: string; pinned: string; recent: string; agents: string }
  /** Keys of models, the newest first. */
  recents: readonly string[]
  /** Keys of models, in the order in which they show. */
  pinned: readonly string[]
  hiddenModels: ReadonlySet<string>
  /**
   * Consulted for recommended, recent and grouped models. Search, pinned models and a provider
   * chosen as the scope pass over it.
   */
  hiddenProviders: ReadonlySet<string>
  /**
   * True makes both hidden sets count for nothing.
   */
  includeHidden: boolean
  /** Empty where none can be chosen. */
  agents: readonly PickerAgent[]
  /** Chosen for the next conversation. */
  currentAgent: PickerAgent | null
  /** By agent, as far as they are known. */
  agentModels: ReadonlyMap<string, readonly AgentChoice[]>
}

const mostRecommended = 5
/** Longer groups end in a row that shows the rest. */
const mostInGroup = 8

type Listed = Pick<ModelCatalog, 'providers' | 'models' | 'byKey'>

/**
 * Builds new sections on each call. What was typed wins over the scope, and only the scope 'all'
 * puts several kinds of section together.
 */
export function buildPickerSections(catalog: Listed, request: PickerRequest): ModelPickerSection[] {
  const { scope, currentAgent, labels } = request
  const query = parseModelQuery(request.query)
  if (query) {
    const [models, agents] = [modelResults(catalog, request, query), agentResults(request, query)]
    // The order decides which row is first, and so what Enter takes. Agents lead only when the
    // text is the whole id or name of one.
    return isAgentNamed(request, query) ? [...agents, ...models] : [...models, ...agents]
  }
  if (scope === 'agents') return agentSection(request, request.agents, true)
  if (scope === 'recommended') return recommended(catalog, request)
  // Any other scope is taken for a provider's key. One that no model has gives no sections at all.
  if (scope !== 'all') return ofProvider(catalog, request, scope)

  // The current agent gets the 'current' section to itself, so it leaves the common list.
  // Otherwise the same row value would stand there twice.
  const agents = request.agents.filter(({ id }) => id !== currentAgent?.id)
  const { chosen, groups } = everything(catalog, request)
  return [
    ...section('current', labels.current, currentAgent ? [agentRow(currentAgent)] : []),
    ...chosen,
    ...agentSection(request, agents, false),
    ...groups,
  ]
}

/**
 * Gives a list of one section or none, so callers can spread it and a heading never stands over
 * nothing.
 */
const section = (value: string, label: string | null, items: ModelPickerRow[]): ModelPickerSection[] =>
  items.length > 0 ? [{ value, label, items }] : []

// Models -----------------------------------------------------------------------------------------------------------------

const modelRow = (model: CatalogModel, showProvider: boolean): ModelPickerRow => ({
  kind: 'model',
  value: model.key,
  model,
  showProvider,
})

/** All that fit, hidden ones too, the best first. */
function modelResults({ models }: Listed, { activeProvider }: PickerRequest, query: ModelQuery) {
  // A number, so that the sort can subtract it: for equal scores, 1 - 0 puts the model of the
  // active provider first.
  const isActive = ({ provider }: CatalogModel) => Number(provider.key === activeProvider)
  // Null means no match. A score of 0 would still be a match and stays, so the test must not be
  // for a falsy value.
  const found = models.flatMap((model) => {
    const score = scoreModelMatch(model, query)
    return score === null ? [] : [{ model, score }]
  })
  // Each comparison counts only where those before it give 0; last of all the shorter name wins.
  // Sorting in place is fine here, as flatMap has just made this array.
  found.sort(
    (a, b) =>
      b.score - a.score ||
      isActive(b.model) - isActive(a.model) ||
      compareModelDates(a.model, b.model) ||
      a.model.name.length - b.model.name.length,
  )
  return section(
    'results',
    null,
    found.map(({ model }) => modelRow(model, true)),
  )
}

/** What the person has hidden stays away, unless it is in use or they ask for it. */
function visibility({ includeHidden, hiddenModels, hiddenProviders, current }: PickerRequest) {
  const isHidden = (keys: ReadonlySet<string>, key: string) => !includeHidden && keys.has(key)
  // The exception for the model in use holds for models only. A hidden provider stays hidden even
  // if the current model is one of its own.
  return {
    showsProvider: ({ key }: CatalogProvider) => !isHidden(hiddenProviders, key),
    showsModel: ({ key }: CatalogModel) => !isHidden(hiddenModels, key) || key === current?.key,
  }
}

function recommended({ models }: Listed, request: PickerRequest) {
  const { showsProvider, showsModel } = visibility(request)
  const compare = compareProviders(request.activeProvider)
  // Sorting is stable, so defaults of the same provider keep the order of the catalog.
  const defaults = models
    .filter((model) => isDefaultModelUsable(model) && showsProvider(model.provider) && showsModel(model))
    .toSorted((a, b) => compare(a.provider, b.provider))
  // Cut after the sort: of seven usable defaults the first five by provider order remain, with
  // those of the active provider not lost to the catalog's order.
  return section(
    'recommended',
    null,
    defaults.slice(0, mostRecommended).map((model) => modelRow(model, true)),
  )
}

/**
 * Hidden providers aren't checked, since this one was asked for by its key. Hidden models still
 * stay away. Rows leave out the provider, which is the same for all.
 */
function ofProvider({ models }: Listed, request: PickerRequest, key: string) {
  const { showsModel } = visibility(request)
  const own = models.filter((model) => model.provider.key === key && showsModel(model)).toSorted(compareCatalogModels)
  return section(
    key,
    null,
    own.map((model) => modelRow(model, false)),
  )
}

/** What the person has chosen before, and then provider by provider what is left. Nothing stands there twice. */
function everything(catalog: Listed, request: PickerRequest) {
  const { current, labels, activeProvider, expanded } = request
  const { showsProvider, showsModel } = visibility(request)
  // Keeps the order of the keys. A key that the catalog no longer knows becomes an empty list and
  // drops out.
  const lookUp = (keys: readonly string[]) => keys.flatMap((key) => catalog.byKey.get(key) ?? [])
  const pinned = lookUp(request.pinned).filter(showsModel)
  // Taken from the request and not looked up, so a model that left the catalog still shows. If it
  // is pinned, it stands among the pinned ones and gets no section of its own.
  const alone = current && !pinned.some(({ key }) => key === current.key) ? [current] : []
  // The keys already placed. Each later step leaves them out and the recent ones are added below,
  // so the order of these steps decides where a model lands.
  const shown = new Set([...alone, ...pinned].map(({ key }) => key))
  const recent = lookUp(request.recents).filter(
    (model) => !shown.has(model.key) && showsProvider(model.provider) && showsModel(model),
  )
  // Must come before what is left is worked out, or recent models would show again in their
  // provider's group.
  for (const { key } of recent) shown.add(key)

  // Holds models of hidden providers too; those fall away because their provider gets no group.
  const left = catalog.models.filter((model) => !shown.has(model.key) && showsModel(model))
  const groups = catalog.providers
    .filter(showsProvider)
    .toSorted(compareProviders(activeProvider))
    .flatMap(({ key, name }) => {
      const models = left.filter(({ provider }) => provider.key === key).toSorted(compareCatalogModels)
      // Eight models show whole. Nine show eight rows and a ninth that offers the rest, unless the
      // provider is expanded.
      const isWhole = expanded.has(key) || models.length <= mostInGroup
      const rows = models.slice(0, isWhole ? models.length : mostInGroup).map((model) => modelRow(model, false))
      // The count is of all models in the group, not of those held back: PickerSection reads it
      // from this last row for the heading.
      if (!isWhole) rows.push({ kind: 'more', value: `more ${key}`, provider: key, count: models.length })
      return section(key, name, rows)
    })
  const rowsOf = (models: CatalogModel[]) => models.map((model) => modelRow(model, true))
  const chosen = [
    ...section('current', labels.current, rowsOf(alone)),
    ...section('pinned', labels.pinned, rowsOf(pinned)),
    ...section('recent', labels.recent, rowsOf(recent)),
  ]
  // Kept apart because the caller puts the agents between the two.
  return { chosen, groups }
}

// Agent programs -----------------------------------------------------------------------------------------------------------

const agentRow = (agent: PickerAgent): ModelPickerRow => ({ kind: 'agent', value: agentValue(agent.id), agent })

const agentModelRow = (agent: PickerAgent, choice: AgentChoice): ModelPickerRow => ({
  kind: 'agent-model',
  value: agentModelValue(agent.id, choice.value),
  agent,
  choice,
})

/**
 * Sorts a copy, as the list belongs to the caller.
 */
const inOrder = (agents: readonly PickerAgent[]) => agents.toSorted((a, b) => agentOrder(a.id) - agentOrder(b.id))

function agentSection({ labels, agentModels }: PickerRequest, agents: readonly PickerAgent[], withModels: boolean) {
  // Without models, or for an agent whose models aren't known yet, this is an empty list and the
  // agent's row stands alone.
  const modelsOf = (agent: PickerAgent) => (withModels && agentModels.get(agent.id)) || []
  const rows = inOrder(agents).flatMap((agent) => [
    agentRow(agent),
    ...modelsOf(agent).map((choice) => agentModelRow(agent, choice)),
  ])
  return section('agents', labels.agents, rows)
}

/**
 * Agents are matched against the text as typed, their models against the parsed query; hence the
 * two names.
 */
function agentResults({ agents, agentModels, labels, query: typed }: PickerRequest, query: ModelQuery) {
  const models = inOrder(agents).flatMap((agent) =>
    (agentModels.get(agent.id) ?? []).flatMap((choice) => {
      const score = scoreAgentModelMatch(agent, choice, query)
      return score === null ? [] : [{ row: agentModelRow(agent, choice), score }]
    }),
  )
  // A stable sort: models with equal scores stay in the order of their agents.
  const rows = models.toSorted((a, b) => b.score - a.score).map(({ row }) => row)
  // Agents that match come before all agent models, whatever those score.
  return section('agents', labels.agents, [...inOrder(matchAgents(agents, typed)).map(agentRow), ...rows])
}

/** Who types an agent's whole name means the agent. */
const isAgentNamed = ({ agents }: PickerRequest, { tokens }: ModelQuery) =>
  agents.some(({ id, name }) => [id, name].some((text) => normalizeSearchText(text) === tokens.join(' ')))
