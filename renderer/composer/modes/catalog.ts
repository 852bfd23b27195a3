/** The types of conversation that the Engine can begin. A conversation keeps its type from its first message on. */
import { z } from '#core/schema.ts'
import { type EngineHost, getEngine } from '#renderer/foundation/engine/requests.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { lenient, orNull, read, record, someWords, words } from '#renderer/foundation/wire/fields.ts'
import { MODE_STANDARD, modeDescription, modeName } from './texts.ts'

export interface ConversationMode {
  id: string
  /** These two are the Engine's words, and empty where it has none. */
  name: string
  description: string
  available: boolean
  /** Why it isn't available. */
  reason: string | null
}

export interface ModeCatalog {
  /** 'none': the Engine didn't say, and nothing is to be said to it. */
  source: 'engine' | 'none'
  /** The standard one is always among them. */
  modes: readonly ConversationMode[]
  default: string
}

const text = orNull(words)
const ModesAnswer = record(() => ({
  default: text,
  modes: lenient(
    record(() => ({ id: someWords, name: text, description: text, available: z.boolean().catch(true), reason: text })),
  ),
}))

export function fallbackModes(): ModeCatalog {
  const id = MODE_STANDARD
  const standard = { id, name: modeName(id), description: modeDescription(id), available: true, reason: null }
  return { source: 'none', modes: [standard], default: id }
}

export function parseModes(body: unknown): ModeCatalog | null {
  const answer = read(ModesAnswer, body)
  if (!answer?.modes.some(({ id }) => id === MODE_STANDARD)) return null
  const modes = answer.modes
    .filter(({ id }, at, all) => all.findIndex((other) => other.id === id) === at)
    .map(({ id, name, description, available, reason }) => ({
      id,
      name: name ?? '',
      description: description ?? '',
      available,
      reason: reason?.trim() || null,
    }))
  const usual = modes.find(({ id, available }) => id === answer.default && available)
  return { source: 'engine', modes, default: usual?.id ?? MODE_STANDARD }
}

export async function loadModes(api: EngineHost): Promise<ModeCatalog> {
  const answer = await getEngine(api, '/v1/modes')
  return (answer && isDone(answer) ? parseModes(answer.body) : null) ?? fallbackModes()
}
