/** The types of conversation that the Engine can begin. A conversation keeps its type from its first message on. */
import type { ConversationMode, Modes } from '#core/engine/modes.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { MODE_STANDARD, modeDescription, modeName } from './texts.ts'

export interface ModeCatalog {
  /** 'none': the Engine didn't say, and nothing is to be said to it. */
  source: 'engine' | 'none'
  /** The standard one is always among them. */
  modes: readonly ConversationMode[]
  default: string
}

export function fallbackModes(): ModeCatalog {
  const id = MODE_STANDARD
  const standard = { id, name: modeName(id), description: modeDescription(id), available: true }
  return { source: 'none', modes: [standard], default: id }
}

/** Null when there is no standard one among them. */
export function catalogOf({ modes: all, default: wanted }: Modes): ModeCatalog | null {
  const modes = all.filter(({ id }, at) => all.findIndex((other) => other.id === id) === at)
  if (!modes.some(({ id }) => id === MODE_STANDARD)) return null
  const usual = modes.find(({ id, available }) => id === wanted && available)
  return { source: 'engine', modes, default: usual?.id ?? MODE_STANDARD }
}

export async function loadModes(api: EngineHost): Promise<ModeCatalog> {
  const found = await look(api, 'GET /v1/modes')
  return (found && catalogOf(found)) ?? fallbackModes()
}
