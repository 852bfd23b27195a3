/** Where commands come from beside the window's own actions. What was read is good for half a minute, or until it changes. */
import { systemClock } from '#core/clock.ts'
import type { EngineCommand } from '#core/engine/commands.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { listPlugins, listSkills, type PluginRow, type SkillRow } from './slots.ts'

const FRESH_MS = 30_000

export interface SkillsAndPlugins {
  skills: readonly SkillRow[]
  plugins: readonly PluginRow[]
}

export const noSkillsOrPlugins: SkillsAndPlugins = { skills: [], plugins: [] }

/** Shares one answer for each key. Null is a failure, and the next one asks again. */
function createCache<Value>() {
  type Known = Map<string, { until: number; answer: Promise<Value | null> }>
  let hosts = new WeakMap<EngineHost, Known>()
  return {
    forget: () => void (hosts = new WeakMap()),
    read(api: EngineHost, key: string, ask: () => Promise<Value | null>): Promise<Value | null> {
      const known: Known = hosts.get(api) ?? new Map()
      hosts.set(api, known)
      for (const [old, { until }] of known) if (until <= systemClock.elapsed()) known.delete(old)
      const fresh = known.get(key)
      if (fresh) return fresh.answer
      const answer = ask()
        .catch(() => null)
        .then((value) => {
          if (value === null && known.get(key)?.answer === answer) known.delete(key)
          return value
        })
      known.set(key, { until: systemClock.elapsed() + FRESH_MS, answer })
      return answer
    },
  }
}

const commandLists = createCache<EngineCommand[]>()
const skillLists = createCache<{ rows: readonly SkillRow[] }>()
const pluginLists = createCache<readonly PluginRow[]>()

/** What skills and plugins bring is another now. */
export function forgetSlashSources(): void {
  for (const lists of [commandLists, skillLists, pluginLists]) lists.forget()
}

/** Null when the Engine gives none. Another folder has another Engine, and commands of its own. */
export const loadEngineCommands = (api: EngineHost, threadId: string | null, folder: string | null) =>
  commandLists.read(api, JSON.stringify([folder, threadId]), async () => {
    return (await look(api, 'GET /v1/commands', { query: { thread_id: threadId } }))?.commands ?? null
  })

export async function loadSkillsAndPlugins(api: EngineHost, folder: string | null): Promise<SkillsAndPlugins> {
  const [skills, plugins] = await Promise.all([
    skillLists.read(api, folder ?? '', () => listSkills(api, folder)),
    pluginLists.read(api, folder ?? '', () => listPlugins(api)),
  ])
  return { skills: skills?.rows ?? [], plugins: plugins ?? [] }
}
