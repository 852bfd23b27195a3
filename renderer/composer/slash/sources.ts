/** Where commands come from beside the window's own actions. What was read is good for half a minute. */
import { z } from '#core/schema.ts'
import { type EngineHost, getEngine, readAnswer } from '#renderer/foundation/engine/requests.ts'
import { orAbsent, orNull, record, someWords, words } from '#renderer/foundation/wire/fields.ts'
import { listPlugins, listSkills, type PluginRow, type SkillRow } from './slots.ts'

const FRESH_MS = 30_000

const flag = z.boolean().catch(false)

export const EngineCommand = record(() => ({
  name: someWords,
  aliases: z.array(words).catch([]),
  summary: orAbsent(words),
  /** 'builtin', 'extension' or 'user'. */
  kind: words.catch('builtin'),
  /** Of a user's command: 'prompt' when it stands for a text. */
  binding: words.catch('host'),
  hidden: flag,
  /** A built-in one is listed before a letter is typed unless this is something else than 'primary'. */
  discovery: orAbsent(words),
  show_in_empty_discovery: flag,
  takes_arguments: flag,
  composer_wants_trailing_space: flag,
  registration_id: orAbsent(words),
  shadowed_by: orAbsent(words),
  plugin_id: orNull(words),
  workspace_sourced: flag,
  /** The Engine puts the text in its place when the message arrives. */
  runtime_expands: flag,
}))
export type EngineCommand = z.infer<typeof EngineCommand>

const CommandList = record(() => ({ commands: z.array(EngineCommand) }))

export interface SkillsAndPlugins {
  skills: readonly SkillRow[]
  plugins: readonly PluginRow[]
}

export const noSkillsOrPlugins: SkillsAndPlugins = { skills: [], plugins: [] }

/** Shares one answer for each key. Null is a failure, and the next one asks again. */
function createCache<Value>() {
  const hosts = new WeakMap<EngineHost, Map<string, { until: number; answer: Promise<Value> }>>()
  return (api: EngineHost, key: string, ask: () => Promise<Value>): Promise<Value> => {
    const known = hosts.get(api) ?? new Map<string, { until: number; answer: Promise<Value> }>()
    hosts.set(api, known)
    for (const [old, { until }] of known) if (until <= Date.now()) known.delete(old)
    const fresh = known.get(key)
    if (fresh) return fresh.answer
    const answer = ask().then((value) => {
      if (value === null && known.get(key)?.answer === answer) known.delete(key)
      return value
    })
    known.set(key, { until: Date.now() + FRESH_MS, answer })
    return answer
  }
}

const commandLists = createCache<EngineCommand[] | null>()
const toolLists = createCache<SkillsAndPlugins>()

/** Null when the Engine gives none. Another folder has another Engine, and commands of its own. */
export function loadEngineCommands(api: EngineHost, threadId: string | null, folder: string | null) {
  const query = threadId ? `?thread_id=${encodeURIComponent(threadId)}` : ''
  return commandLists(api, JSON.stringify([folder, threadId]), async () => {
    return readAnswer(CommandList, await getEngine(api, `/v1/commands${query}`))?.commands ?? null
  })
}

export const loadSkillsAndPlugins = (api: EngineHost, folder: string | null): Promise<SkillsAndPlugins> =>
  toolLists(api, folder ?? '', async () => {
    const [skills, plugins] = await Promise.all([
      listSkills(api, folder).catch(() => null),
      listPlugins(api).catch(() => null),
    ])
    return { skills: skills?.rows ?? [], plugins: plugins ?? [] }
  })
