/** Which models an agent from outside offers, and how hard they can think. Asking takes a while, so it is remembered. */
import { useSyncExternalStore } from 'react'
import { AgentChoice, type AgentControl } from '#core/engine/externalAgents.ts'
import { isRecord, parseJson, wordsOrNull } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import { createSignal } from '#core/signal.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { changePref, readPref } from '#renderer/foundation/kept/prefs.ts'

export interface AgentChoices {
  current: string | null
  choices: readonly AgentChoice[]
}

/**
 * `refused` has a code or a message from the other side. `unreachable` covers answers with
 * neither.
 */
export type ExternalAgentOptions =
  | { kind: 'offered'; model: AgentChoices | null; thoughtLevel?: AgentChoices }
  | { kind: 'refused'; code: string | null; message: string }
  | { kind: 'unreachable' }

// What was offered ------------------------------------------------------------------------------------------------------

/** Null: the agent was asked, and offers none. */
type Offers = Record<string, AgentChoices | null>

/**
 * A stored null passes, as it means something; an empty list of choices doesn't.
 */
const Offer = late(() => z.object({ current: wordsOrNull, choices: z.array(AgentChoice).min(1) }).nullable())

/**
 * Each entry is checked by itself, so a broken one is dropped and the others stay. Text that is
 * null or holds no object gives no offers.
 */
function parseOffers(text: string | null): Offers {
  const stored = parseJson(text)
  const offers: Offers = {}
  for (const [key, value] of Object.entries(isRecord(stored) ? stored : {})) {
    const offer = Offer.safeParse(value)
    // Null stays null, and a missing `current` becomes null.
    if (offer.success) offers[key] = offer.data && { ...offer.data, current: offer.data.current ?? null }
  }
  return offers
}

/**
 * Kept by agent; the thought levels are kept by `levelKey`, which may add the model.
 */
const modelsKey = 'agent-models' satisfies PrefKey
const levelsKey = 'agent-thought-levels' satisfies PrefKey

const changed = createSignal()
let version = 0

/**
 * Merged into what is stored at that moment, so other agents and models keep their entries, while
 * the same key is replaced, also by null.
 */
function remember(pref: typeof modelsKey | typeof levelsKey, offers: Offers) {
  changePref(pref, (text) => JSON.stringify({ ...parseOffers(text), ...offers }))
  // Must come before `tell`: React compares the number when it is told, and would skip the render
  // if it were still the old one.
  version += 1
  changed.tell()
}

/** Goes up with everything that an agent is found to offer. */
export const useAgentOptionsVersion = (): number => useSyncExternalStore(changed.on, () => version)

/** Lists ask for each of their rows. */
const lastRead = new Map<string, { text: string | null; offers: Offers }>()

/**
 * Three answers: undefined when nothing is known, null when the agent was asked and offers none,
 * otherwise the choices.
 */
function own(pref: typeof modelsKey | typeof levelsKey, key: string): AgentChoices | null | undefined {
  const text = readPref(pref)
  let last = lastRead.get(pref)
  // Parsed again only when the stored text differs from last time. Comparing the text also catches
  // changes that didn't go through `remember`.
  if (last?.text !== text) lastRead.set(pref, (last = { text, offers: parseOffers(text) }))
  return last && Object.hasOwn(last.offers, key) ? last.offers[key] : undefined
}

/** Levels can be another with each model. */
const levelKey = (agent: string, model?: string | null) => (model?.trim() ? `${agent}\0${model.trim()}` : agent)

/**
 * True also for a remembered null, so an agent that offers no models counts as known.
 */
export const hasCachedAgentModels = (agent: string): boolean => own(modelsKey, agent) !== undefined
export const cachedAgentModels = (agent: string): AgentChoices | null => own(modelsKey, agent) ?? null

export const hasCachedThoughtLevels = (agent: string, model?: string | null): boolean =>
  own(levelsKey, levelKey(agent, model)) !== undefined
/**
 * Folds "not known" and "offers none" into null; `hasCachedThoughtLevels` tells them apart.
 */
export const cachedThoughtLevels = (agent: string, model?: string | null): AgentChoices | null =>
  own(levelsKey, levelKey(agent, model)) ?? null

const nameOf = (offer: AgentChoices | null, value: string) => offer?.choices.find((one) => one.value === value)?.name

/**
 * A value without a known name is shown as it is.
 */
export const externalAgentModelName = (agent: string, value: string | null | undefined): string | null =>
  value ? (nameOf(cachedAgentModels(agent), value) ?? value) : null

export function thoughtLevelName(agent: string, value: string | null | undefined, model?: string | null) {
  if (!value) return null
  // The levels of this model go first, then those the agent gave when no model was named, then the
  // bare value.
  return nameOf(cachedThoughtLevels(agent, model), value) ?? nameOf(cachedThoughtLevels(agent), value) ?? value
}

// Asking ----------------------------------------------------------------------------------------------------------------

const asking = new WeakMap<EngineHost, Map<string, Promise<ExternalAgentOptions>>>()

/** Who asks the same while an answer is under way gets that one. */
export function loadExternalAgentOptions(
  host: EngineHost,
  agent: string,
  folder: string,
  model?: string | null,
): Promise<ExternalAgentOptions> {
  // Kept by host, so the same question to another host is asked separately.
  const questions = asking.get(host) ?? new Map<string, Promise<ExternalAgentOptions>>()
  asking.set(host, questions)
  // A blank model is the same question as none.
  const named = model?.trim() || undefined
  const key = [agent, folder, named ?? ''].join('\0')
  const known = questions.get(key)
  if (known) return known
  // Forgotten once settled, whether it succeeded or failed, so the next call asks anew. `finally`
  // runs its callback later, even for a settled promise, so the entry is set before it can be
  // deleted.
  const answer = fetchExternalAgentOptions(host, agent, folder, named).finally(() => questions.delete(key))
  questions.set(key, answer)
  return answer
}

async function fetchExternalAgentOptions(
  host: EngineHost,
  agent: string,
  folder: string,
  model: string | undefined,
): Promise<ExternalAgentOptions> {
  const query = { cwd: folder, model }
  const told = await ask(host, 'GET /v1/agents/external/{agent}/options', { params: { agent }, query })
  if (told.kind !== 'done') return refusal(told.answer?.body)
  if (!told.body) return { kind: 'unreachable' }
  const { controls } = told.body

  // A control that is unavailable or has no choices is passed over, and `models` is null if none
  // is left.
  const models = offerOf(
    controls.find((control) => control.id === 'model' && control.kind === 'model' && offers(control)),
  )
  const levels = offerOf(controls.find((control) => setsThoughtLevel(control) && offers(control)))
  // Models are remembered only from an answer to the question without a model, so choosing one
  // doesn't replace the agent's general offer.
  if (!model) remember(modelsKey, { [agent]: models })
  // Without a model, and with `m1` as the current one, the levels go under both `agent\0m1` and
  // `agent`. Asked for `m2`, they go under `agent\0m2` alone, and the agent's general entry stays.
  // Null is remembered too, as "offers none".
  remember(levelsKey, {
    [levelKey(agent, model ?? models?.current)]: levels,
    ...(!model && { [agent]: levels }),
  })
  // `thoughtLevel` is left out rather than null when there are no levels.
  return { kind: 'offered', model: models, ...(levels && { thoughtLevel: levels }) }
}

const offers = ({ unavailable, choices }: AgentControl) => !unavailable && choices.length > 0

/**
 * The setting is known by its category or by either of two ids, so a control without the category
 * is found as well.
 */
const setsThoughtLevel = ({ kind, category, id }: AgentControl) =>
  kind === 'config' &&
  (category === 'thought_level' || id === 'config:thought_level' || id === 'config:reasoning_effort')

const offerOf = (control: AgentControl | undefined): AgentChoices | null =>
  control ? { current: control.current ?? null, choices: control.choices } : null

/**
 * Takes any body. Without a code or message in `error`, nobody has really refused, and the answer
 * is `unreachable`.
 */
function refusal(body: unknown): ExternalAgentOptions {
  const error = isRecord(body) && isRecord(body.error) ? body.error : {}
  const code = typeof error.code === 'string' ? error.code : null
  const message = typeof error.message === 'string' ? error.message : null
  if (code === null && message === null) return { kind: 'unreachable' }
  // Line breaks and other control characters become spaces, so the message fits on one line:
  // `no\nkey` gives `no key`. With a code alone it is empty.
  const clean = (message ?? '').replace(/[\0-\x1f\x7f]/g, ' ').trim()
  return { kind: 'refused', code, message: clean.slice(0, 400) }
}
