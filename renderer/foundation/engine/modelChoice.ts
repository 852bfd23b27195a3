/**
 * What the person has chosen about models, for a conversation that exists and for the next one: how hard to think, a
 * model, or an agent from outside that does all of it. Kept, but read only when the page loads: another window's choice
 * never changes what this one is about to begin.
 */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { RouteSelection } from '#core/engine/models.ts'
import { z } from '#core/schema.ts'
import { changePref, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { type CatalogModel, isEffortLevel } from '#renderer/foundation/models/records.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isRecord, orNull, parseJson, someWords, words } from '#core/records/open.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { cachedThoughtLevels } from './agentOptions.ts'
import { externalAgentsEnabled } from './externalAgents.ts'

export interface ChosenAgentName {
  id: string
  name: string
  version?: string | null
}

const ChosenAgent = z.object({
  id: someWords,
  name: someWords,
  version: words.nullish().transform((version) => version ?? null),
  /** Of the agent's own models and levels; null: as it likes. */
  model: orNull(someWords).transform((model) => model ?? null),
  thoughtLevel: orNull(someWords).transform((level) => level ?? null),
})
type ChosenAgent = z.infer<typeof ChosenAgent>

/** A model for the next conversation. Compared by identity: whoever has chosen anew has another one. */
export interface PendingModelSelection {
  model: string
  kind: string
  routeId: string | null
  effort: string | null
  /** Names the very way to the model; null when its provider has but one. */
  selection: RouteSelection | null
}

interface Choices {
  /** By person and conversation. */
  efforts: Readonly<Record<string, string | null>>
  defaultEffort: string | null
  pending: PendingModelSelection | null
  agent: ChosenAgent | null
}

const effortKey = (person: string | null, thread: string) => `${person ?? ''}\0${thread}`

export type ModelChoice = ReturnType<typeof createModelChoice>

export function createModelChoice() {
  const store = createStore<Choices>(() => ({
    efforts: readEfforts(),
    defaultEffort: readDefaultEffort(),
    pending: null,
    agent: readAgent(),
  }))
  const get = store.getState

  function setAgentChoice(agent: ChosenAgent | null, more: Partial<Choices> = {}) {
    writePref('agent-choice', agent && JSON.stringify(agent))
    store.setState({ ...more, agent })
  }

  /** The agent with another model. It keeps its level if that goes with the model. */
  const withModel = (agent: ChosenAgent, model: string | null): ChosenAgent => {
    const keeps = model === agent.model || isLevelOffered(agent.id, model, agent.thoughtLevel)
    return { ...agent, model, thoughtLevel: keeps ? agent.thoughtLevel : null }
  }

  return {
    store,

    defaultEffort: () => get().defaultEffort,
    setDefaultEffort(effort: string) {
      const { defaultEffort, pending } = get()
      if (effort === defaultEffort && (!pending || pending.effort === effort)) return
      writePref('default-effort', effort)
      store.setState({ defaultEffort: effort, pending: pending && { ...pending, effort } })
    },

    effort(person: string | null, thread: string): string | null {
      const { efforts, defaultEffort } = get()
      const key = effortKey(person, thread)
      return Object.hasOwn(efforts, key) ? efforts[key]! : defaultEffort
    },
    setEffort(person: string | null, thread: string, effort: string | null) {
      const chosen = { [effortKey(person, thread)]: effort }
      changePref('efforts', (text) => JSON.stringify({ ...parseEfforts(text), ...chosen }))
      store.setState({ efforts: { ...get().efforts, ...chosen } })
    },

    pending: () => get().pending,
    /** Does nothing when somebody has chosen anew meanwhile. */
    clearPending(selection: PendingModelSelection) {
      if (get().pending === selection) store.setState({ pending: null })
    },
    /** The conversation that was to have it is no more. Whatever was chosen since stays. */
    restorePending(selection: PendingModelSelection) {
      const { pending, agent } = get()
      if (!pending && !agent) store.setState({ pending: selection })
    },
    /** A model takes the place of an agent. */
    setPending({ id, provider, route }: Pick<CatalogModel, 'id' | 'provider' | 'route'>, effort: string | null) {
      const { kind, routeId } = provider
      setAgentChoice(null, { pending: { model: id, kind, routeId, effort, selection: route?.selection ?? null } })
    },

    /** New conversations begin with another model from now on, and that is the one that is meant for the next. */
    forget() {
      setAgentChoice(null, { pending: null })
    },

    agent: () => (externalAgentsEnabled() ? get().agent : null),
    agentModel: () => (externalAgentsEnabled() ? (get().agent?.model ?? null) : null),
    agentThoughtLevel: () => (externalAgentsEnabled() ? (get().agent?.thoughtLevel ?? null) : null),

    /** An agent takes the place of a model. Null: the Engine's own. */
    setAgent(next: ChosenAgentName | null) {
      const { agent, pending } = get()
      // Another window may have left one for those who load next.
      if (!next && !agent) writePref('agent-choice', null)
      if (next?.id === agent?.id && !(next && pending)) return
      const kept = agent?.id === next?.id ? agent : null
      const { model = null, thoughtLevel = null } = kept ?? {}
      setAgentChoice(next && { ...named(next), model, thoughtLevel }, next ? { pending: null } : {})
    },
    setAgentModel(model: string | null) {
      const { agent } = get()
      if (agent && (model || null) !== agent.model) setAgentChoice(withModel(agent, model || null))
    },
    setAgentThoughtLevel(level: string | null) {
      const { agent } = get()
      if (agent && (level || null) !== agent.thoughtLevel) setAgentChoice({ ...agent, thoughtLevel: level || null })
    },
    /** Both in one step. */
    selectAgentModel(next: ChosenAgentName, model: string | null) {
      const { agent, pending } = get()
      const same = agent?.id === next.id ? agent : null
      if (same && !pending && (model || null) === same.model) return
      const from = same ?? { ...named(next), model: null, thoughtLevel: null }
      setAgentChoice({ ...withModel(from, model || null), ...named(next) }, { pending: null })
    },
  }
}

const named = ({ id, name, version = null }: ChosenAgentName) => ({ id, name, version })

const isLevelOffered = (agent: string, model: string | null, level: string | null) =>
  cachedThoughtLevels(agent, model)?.choices.some(({ value }) => value === level) ?? false

// What is kept -----------------------------------------------------------------------------------------------------------

const parseEfforts = (text: string | null): Record<string, string | null> => {
  const all = parseJson(text)
  const isEffort = ([, effort]: [string, unknown]) => typeof effort === 'string' || effort === null
  return Object.fromEntries(Object.entries(isRecord(all) ? all : {}).filter(isEffort)) as Record<string, string | null>
}

function readEfforts() {
  const text = readPref('efforts')
  if (text !== null && parseJson(text) == null) writePref('efforts', null)
  return parseEfforts(text)
}

function readDefaultEffort(): string | null {
  const text = readPref('default-effort')
  return isEffortLevel(text) ? text : null
}

function readAgent(): ChosenAgent | null {
  const text = readPref('agent-choice')
  const agent = ChosenAgent.safeParse(parseJson(text)).data ?? null
  if (text !== null && !agent) writePref('agent-choice', null)
  return agent
}

// For the whole page -----------------------------------------------------------------------------------------------------

export const modelChoice = createModelChoice()

/** What `select` reads off the choices; the component draws again when that is another. */
export const useModelChoice = <Value>(select: (choice: ModelChoice) => Value): Value =>
  useStore(modelChoice.store, () => select(modelChoice))

/** False without a conversation to remember it for. */
export function rememberEffort(person: string | null, thread: string | null, effort: string | null): boolean {
  if (thread !== null) modelChoice.setEffort(person, thread, effort)
  return thread !== null
}

export const effortFor = (person: string | null, thread: string): string | null => modelChoice.effort(person, thread)

export const effortLabel = (effort: string | null): string => translate(`model.effort.${effort || 'auto'}` as TextKey)

/** What makes the next conversation the chosen agent's; null for the Engine's own. */
export function agentExecutorBody(choice = modelChoice) {
  const agent = choice.agent()
  if (!agent) return null
  const { id, model, thoughtLevel } = agent
  return {
    executor: {
      kind: 'acp',
      agent_id: id,
      ...(thoughtLevel && isLevelOffered(id, model, thoughtLevel) && { thought_level: thoughtLevel }),
      ...(model && { config: { model } }),
    },
  }
}

/** How hard a conversation that begins now is to think. A model that was chosen without an effort can't be told any. */
export const beginningEffort = (choice: ModelChoice, pending = choice.pending()): string | null =>
  pending ? pending.effort : choice.defaultEffort()

/** The chosen model for a conversation that begins now. Once it has begun, `clearPending`. */
export function pendingModelBody(choice = modelChoice) {
  const pending = choice.pending()
  const effort = beginningEffort(choice)
  return { ...(pending && modelFields(pending)), ...(effort && { reasoning_effort: effort }) }
}

export const modelFields = ({ model, kind, routeId }: PendingModelSelection) => ({
  model,
  model_provider: kind,
  ...(routeId && { model_provider_id: routeId }),
})
