/** Finding models by what a person types: "gpt5" is "GPT-5". */
import type { AgentChoice } from '#core/engine/externalAgents.ts'
import { compactSearchText, normalizeSearchText } from '#renderer/foundation/engine/names.ts'
import { lowerCaseInPlace } from '#renderer/foundation/texts/lowerCase.ts'
import type { CatalogModel } from '#renderer/foundation/models/records.ts'
import type { PickerAgent } from './rows.ts'

export interface ModelQuery {
  tokens: readonly string[]
  /** All of it in one word. */
  whole: string
}

/** Null where nothing is left of what was typed. */
export function parseModelQuery(query: string): ModelQuery | null {
  const text = normalizeSearchText(query)
  return text ? { tokens: text.split(' '), whole: text.replaceAll(' ', '') } : null
}

/** A word of the text begins with it. */
export const hasWordPrefix = (text: string, token: string): boolean =>
  text.startsWith(token) || text.includes(` ${token}`)

interface Sought {
  name: string
  id: string
  /** Whose it is. */
  owners: readonly string[]
  /** Further words by which the owner is known: a part of one, or of an owner's name, counts too. */
  near?: readonly string[]
  more?: string
}

function searchFields({ name, id, owners, near = [], more = '' }: Sought) {
  return {
    name: normalizeSearchText(name),
    id: normalizeSearchText(id),
    owners: owners.map(normalizeSearchText),
    near: near.map(normalizeSearchText),
    // From here on without spaces.
    compactName: compactSearchText(name),
    compactId: compactSearchText(id),
    ownedName: compactSearchText(`${owners[0]}${name}`),
    all: compactSearchText([...owners, ...near, name, id, more].join(' ')),
  }
}

type SearchFields = ReturnType<typeof searchFields>

function pointsOf({ name, id, owners, near, all }: SearchFields, token: string): number {
  if (hasWordPrefix(name, token)) return 4
  if (name.includes(token)) return 3
  if (hasWordPrefix(id, token)) return 2.5
  if (id.includes(token)) return 2
  if (owners.some((owner) => hasWordPrefix(owner, token))) return 1.5
  if (near.some((text) => text.includes(token))) return 1.25
  return all.includes(token) ? 1 : 0
}

function bonusOf({ compactName, compactId, ownedName }: SearchFields, whole: string): number {
  if (whole === compactName || whole === compactId) return 10
  if (compactName.startsWith(whole)) return 5
  return ownedName.includes(whole) || compactId.includes(whole) ? 2 : 0
}

/** Null: it isn't what is sought. */
function score(fields: SearchFields, { tokens, whole }: ModelQuery): number | null {
  const points = tokens.map((token) => pointsOf(fields, token))
  return points.includes(0) ? null : points.reduce((sum, some) => sum + some, bonusOf(fields, whole))
}

/** Every key that is pressed looks at all models. */
const known = new WeakMap<CatalogModel, SearchFields>()

function modelSearchFields(model: CatalogModel): SearchFields {
  const { name, id, provider, snapshot = '' } = model
  const fields = known.get(model) ?? searchFields({ name, id, owners: [provider.name, provider.kind], more: snapshot })
  known.set(model, fields)
  return fields
}

export const scoreModelMatch = (model: CatalogModel, query: ModelQuery): number | null =>
  score(modelSearchFields(model), query)

// Agent programs -----------------------------------------------------------------------------------------------------------

/** Who makes them, and what their models are called. */
const AGENT_SEARCH_ALIASES = new Map([
  ['codex', 'openai gpt'],
  ['claude', 'anthropic'],
  ['antigravity', 'google gemini'],
  ['muse', 'meta'],
  ['bmh', 'brellum'],
  ['grok', 'xai'],
  ['kimi', 'moonshot'],
  ['qwen-code', 'alibaba qwen'],
  ['copilot', 'github'],
])

const aliasesOf = ({ id }: PickerAgent) => AGENT_SEARCH_ALIASES.get(id) ?? ''

export function matchAgents<Agent extends PickerAgent>(agents: readonly Agent[], query: string): Agent[] {
  const tokens = parseModelQuery(query)?.tokens ?? []
  return agents.filter((agent) => {
    const text = normalizeSearchText(`${agent.name} ${agent.id} ${aliasesOf(agent)}`)
    return tokens.every((token) => text.includes(token))
  })
}

export function scoreAgentModelMatch(agent: PickerAgent, { name, value }: AgentChoice, query: ModelQuery) {
  const owners = [agent.name, agent.id]
  return score(searchFields({ name, id: value, owners, near: [...owners, aliasesOf(agent)] }), query)
}

// What was found -------------------------------------------------------------------------------------------------------------

export interface TextRun {
  text: string
  hit: boolean
}

/** The label in pieces. Of each word that was typed, the first occurrence is a hit. */
export function highlightMatches(label: string, query: string): TextRun[] {
  const text = lowerCaseInPlace(label)
  const hits = new Set<number>()
  for (const token of parseModelQuery(query)?.tokens ?? []) {
    const start = text.indexOf(token)
    for (let at = start; start >= 0 && at < start + token.length; at++) hits.add(at)
  }
  const runs: TextRun[] = []
  for (let at = 0; at < label.length; at++) {
    const last = runs.at(-1)
    const hit = hits.has(at)
    if (last?.hit === hit) last.text += label[at]
    else runs.push({ text: label[at]!, hit })
  }
  return runs
}
