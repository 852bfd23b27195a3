/**
 * Commands that run by themselves when something happens. Most are only told of it. Those before a call and before a
 * message can refuse it, and what those after a call print, the model reads.
 */
import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import type { EngineHooks } from '#core/engine/hooks.ts'
import type { Turn } from '#engine/agent/provider.ts'
import type { ActivePlugins } from '#engine/plugins/active.ts'
import { createPerThread } from '#engine/tools/model/perThread.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { createAskForHook } from './askForHook.ts'
import { createFailures } from './failures.ts'
import { type Happening, type HookEvent, hookEvents, isFor, isHookEvent, isLost } from './events.ts'
import { createKnownHooks } from './known.ts'
import { readHooks } from './readHooks.ts'
import { createRunHook, nameOf, objectionOf, type Ran, type Told, usualSeconds } from './runHook.ts'
import { createSources, type FoundHook, hooksPath } from './sources.ts'

export interface HooksNeeds {
  /** A folder that all Engines share, and nothing else uses. */
  folder: string
  /** The person's own file. */
  settingsFile: string
  plugins: ActivePlugins
  workspaces: Workspaces
  /** Whether the person lets any run. */
  isEnabled(): boolean
  clock: Clock
  log(line: string): void
}

interface Conversation {
  thread: string
  folder: string | null
  mode: string | undefined
}

/** What conversations tell of themselves. */
export interface Listening {
  /** Why a message isn't taken, in words for the person; null when it is. */
  admit(message: Conversation & { prompt: string }): Promise<string | null>
  /** Never throws, and nobody waits for what comes of it. Null: it hasn't happened after all. */
  tell(event: HookEvent, about: () => (Conversation & { more?: object }) | null): void
}

export type Hooks = ReturnType<typeof createHooks>

const real = (folder: string | null) => (folder === null ? null : realpath(folder).catch(() => null))
const modeOf = (mode: string | undefined): Happening['mode'] => (mode === 'plan' ? 'plan' : 'agent')

/** In seconds. Whoever has sent it waits not much longer for an answer. */
const patienceWithMessages = 50

export function createHooks({ folder: place, plugins, workspaces, isEnabled, clock, log, settingsFile }: HooksNeeds) {
  const known = createKnownHooks(place)
  const sources = createSources({ settingsFile, workspaces })
  const begin = createRunHook({ workspaces, clock })
  const failures = createFailures({ folder: place, clock })
  const isLetRun = createAskForHook(known)
  const pluginsIn = createPerThread(() => plugins())

  async function runHook(hook: FoundHook, told: Told, signal?: AbortSignal): Promise<Ran> {
    const ran = await begin(hook, told, signal)
    failures.note(hook, told.folder, ran)
    return ran
  }

  async function find(happening: Happening, folder: string | null, turn?: Turn): Promise<FoundHook[]> {
    if (!isEnabled()) return []
    const { hooks } = await sources(folder, await (turn ? pluginsIn(turn.turnId) : plugins()))
    // A fence needs a folder.
    return hooks.filter((hook) => isFor(hook, happening) && (folder !== null || hook.source === 'global'))
  }

  /** Those in the background are begun, and all others answer in turn. Ends with the first answer that `isEnough`. */
  async function runAll(
    hooks: readonly FoundHook[],
    told: Told,
    isEnough: (hook: FoundHook, ran: Ran) => boolean,
    signal?: AbortSignal,
  ) {
    for (const hook of hooks) {
      // What runs in the background may go on after the turn.
      const running = runHook(hook, told, hook.background ? undefined : signal)
      if (hook.background) continue
      const ran = await running
      signal?.throwIfAborted()
      if (isEnough(hook, ran)) return
    }
  }

  const knownOnes = async (hooks: readonly FoundHook[], folder: string | null) => {
    const words = await Promise.all(
      hooks.map((hook) => (hook.source === 'project' ? known.word(folder!, hook) : 'allowed')),
    )
    return hooks.filter((_, at) => words[at] === 'allowed')
  }

  const listening: Listening = {
    async admit({ thread, folder: given, mode, prompt }) {
      const folder = await real(given)
      const hooks = await knownOnes(await find({ event: 'message_submit', mode: modeOf(mode) }, folder), folder)
      const told = { event: 'message_submit', conversation: thread, folder, message: prompt }
      const answers = hooks.map(async (given) => {
        const hook = { ...given, seconds: Math.min(given.seconds ?? usualSeconds, patienceWithMessages) }
        const ran = runHook(hook, told)
        return hook.background ? null : objectionOf(hook, await ran)
      })
      return (await Promise.all(answers)).find((objection) => objection !== null) ?? null
    },
    tell(event, about) {
      async function run() {
        const happened = about()
        if (!happened) return
        const { thread, mode, more } = happened
        const folder = await real(happened.folder)
        const hooks = await knownOnes(await find({ event, mode: modeOf(mode) }, folder), folder)
        await Promise.all(hooks.map((hook) => runHook(hook, { event, conversation: thread, folder, ...more })))
      }
      run().catch((error) => log(`Hooks for ${event} didn’t run: ${String(error)}`))
    },
  }

  return {
    listening,

    /** Those for a call in a turn. The person is asked for those that they don't know. */
    async forCall(turn: Turn, event: HookEvent, tool: NonNullable<Happening['tool']>): Promise<FoundHook[]> {
      const mode = turn.isPlanning() ? 'plan' : 'agent'
      const hooks = await find({ event, mode, tool }, turn.workspace, turn)
      const letRun: FoundHook[] = []
      for (const hook of hooks) if (await isLetRun(turn, hook)) letRun.push(hook)
      return letRun
    },

    /** Asks for those that would run where nobody can be asked. */
    async settle(turn: Turn) {
      if (!isEnabled() || turn.workspace === null) return
      const { hooks } = await sources(turn.workspace, [])
      const isOfCall = ({ event }: FoundHook) => event === 'tool_call_before' || event === 'tool_call_after'
      for (const hook of hooks) if (isHookEvent(hook.event) && !isOfCall(hook)) await isLetRun(turn, hook)
    },

    run: runAll,

    /** The person writes into the folder's file. What they change there themselves needs no other word. */
    async personWrites(root: string): Promise<() => Promise<void>> {
      const read = async () => (await readHooks(join(root, hooksPath))).hooks
      const print = (hook: object) => JSON.stringify({ ...hook, name: null })
      const before = new Set((await read()).map(print))
      return async () => {
        for (const hook of await read()) if (!before.has(print(hook))) await known.keep(root, hook, 'allowed')
      }
    },

    async list(given: string): Promise<EngineHooks> {
      const folder = await real(given)
      const { hooks, problems } = await sources(folder, await plugins())
      const isWaiting = folder !== null && !(await workspaces.isTrusted(folder))
      const inFolder = isWaiting ? (await readHooks(join(folder, hooksPath))).hooks.length : 0
      const notes = hooks.map(async (hook) => {
        if (!isHookEvent(hook.event)) {
          return `The hook ${nameOf(hook)} never runs: this version knows no “${hook.event}”, only ${hookEvents.join(', ')}.`
        }
        if (isLost(hook)) return `The hook ${nameOf(hook)} never runs: this version doesn’t know its condition.`
        const word = hook.source === 'project' ? await known.word(folder!, hook) : 'allowed'
        if (word === 'refused')
          return `The hook ${nameOf(hook)} doesn’t run, as you have refused it. Change it to let it run.`
        if (!word)
          return `The hook ${nameOf(hook)} wasn’t written here. You are asked before it runs for the first time.`
        return failures.of(hook, folder) ?? []
      })
      return {
        enabled: isEnabled(),
        hooks: hooks.map(({ name, event, matcher, condition, command, background, seconds, source }) => ({
          ...{ name, event, matcher, command, background, source },
          ...(condition && { condition }),
          timeout_secs: seconds ?? usualSeconds,
        })),
        problems: [
          ...problems,
          ...(inFolder ? ['The hooks of this folder run once you trust it.'] : []),
          ...(await Promise.all(notes)).flat(),
        ],
      }
    },
  }
}
