/**
 * Runs turns with a language model: it asks, does what the model calls for, tells it what came of that and what the person
 * has said meanwhile, and asks again until there is nothing more to do.
 */
import type { LanguageModelV3FunctionTool } from '@ai-sdk/provider'
import type { Clock } from '#core/clock.ts'
import type { Turn } from '#engine/agent/provider.ts'
import { saidBy } from '#engine/agent/said.ts'
import type { Catalog, ModelRoute } from '#engine/models/route.ts'
import type { Thinker } from '#engine/models/thinker.ts'
import type { Tool, Toolbox } from '#engine/tools/tool.ts'
import { createAsk } from './ask.ts'
import { answerCalls } from './calls.ts'
import { createConversation } from './conversation.ts'
import { openMemory, textsIn, told } from './entries.ts'
import { createFetch } from './fetch.ts'
import { type Limits, usualLimits } from './limits.ts'
import { createNaming } from './naming.ts'
import { speakerOf } from './prompt.ts'
import { createRows } from './rows.ts'
import { Trouble, wordsFor } from './trouble.ts'
import { createUnwanted } from './unwanted.ts'
import { emptyAnswer, goOn, openTasks, unsaid } from './words.ts'

export interface MindNeeds {
  catalog: Pick<Catalog, 'routeTo' | 'smallOf' | 'noteCheck'>
  toolbox: Toolbox
  clock: Clock
  /** Up to which part of the model's window a conversation may grow; null when only the person makes room. */
  roomLimit?: () => number | null
  limits?: Limits
}

/** An answer that reaches its length again and again leads nowhere. */
const mostFull = 10

export function createMind(needs: MindNeeds): Thinker {
  const { catalog, toolbox, clock, roomLimit = () => 0.8, limits = usualLimits } = needs
  const unwanted = createUnwanted()
  const fetches = {
    own: createFetch({ clock, silenceMs: limits.ownSilenceMs }),
    other: createFetch({ clock, silenceMs: limits.silenceMs }),
  }

  const fetchFor = ({ own }: ModelRoute) => (own ? fetches.own : fetches.other)
  const toolsFor = async (turn: Turn, { facts }: ModelRoute) =>
    facts.callsTools === false ? [] : await toolbox.toolsFor(turn)
  const name = createNaming({
    ...{ catalog, fetchFor, unwanted, clock },
    toolsFor: async (turn, route) => (await toolsFor(turn, route)).map(declared),
  })
  /** A server of the person's own does one thing at a time: names wait for nobody there, and nobody for them. */
  let naming = new AbortController()

  async function routeFor({ provider: { kind: provider, routeId }, model }: Turn) {
    const route = await catalog.routeTo({ provider, routeId, model })
    if ('refusal' in route) throw new Error(route.refusal)
    return route
  }

  async function work(turn: Turn, route: ModelRoute) {
    const tools = await toolsFor(turn, route)
    const memory = openMemory(turn)
    const rows = createRows(turn, clock)
    const ask = createAsk({
      ...{ turn, route, memory, rows, clock, unwanted },
      fetch: fetchFor(route),
      tools: tools.map(declared),
      firstWaitMs: limits.firstWaitMs,
      noteCheck: catalog.noteCheck,
      hear: hearSteers,
    })
    const conversation = createConversation({ turn, route, toolbox, memory, ask, roomLimit })

    /** Answers whether the person has said anything meanwhile. */
    async function hearSteers() {
      const steers = turn.takeSteers()
      if (!steers.length) return false
      await rows.end()
      await conversation.hear(steers)
      return true
    }

    await conversation.begin()
    if (turn.makeRoom !== null) return conversation.condense(turn.makeRoom)
    await conversation.hear([saidBy(turn.prompt, turn.author)], turn.images)
    let hasSpoken = false
    let hasAnswered = false
    const reminded = new Set<string>()

    /** What it has forgotten when it ends. It hears each once. */
    function forgotten(): string {
      // Some end without a word once the tools have answered.
      const tasks = toolbox.openTasks?.(turn) ?? []
      const reminders = hasAnswered
        ? { tasks: tasks.length ? openTasks(tasks) : '', owed: toolbox.owed?.(turn) ?? '' }
        : { words: unsaid }
      const next = Object.entries(reminders).find(([what, text]) => text && !reminded.has(what))
      if (next) reminded.add(next[0])
      return next?.[1] ?? ''
    }

    for (let full = 0; ; ) {
      const { message, calls, full: end, isCut, contextTokens: tokens } = await conversation.next()
      const isSilent = !calls.length && !textsIn({ message }).length
      const goesOn = end !== null && !calls.length && !end.unmade
      if (!isSilent) await memory.add({ message, by: speakerOf(route), tokens, ...(goesOn && { cut: true }) })
      hasSpoken ||= !isSilent

      if (goesOn) await rows.breakOff()
      else await rows.end()
      await answerCalls(calls, { turn, tools, memory })
      if (end && ++full > mostFull) throw new Error(tooLong)
      if (end) await memory.add(told(end.unmade ? goOn.unmade(end.unmade) : goOn.full))
      if (isCut) await memory.add(told(goOn.called))

      const isSteered = await hearSteers()
      if (isSteered) hasAnswered = false
      if (calls.length || isSteered || end || isCut) continue
      hasAnswered ||= !isSilent
      const reminder = forgotten()
      if (!reminder) break
      await memory.add(told(reminder))
    }
    if (!hasSpoken) throw new Error(emptyAnswer)
  }

  return {
    makesRoom: async () => true,
    async run(turn) {
      const route = await routeFor(turn)
      if (route.own) {
        naming.abort()
        naming = new AbortController()
      }
      try {
        await work(turn, route)
      } catch (error) {
        throw error instanceof Trouble ? new Error(wordsFor(error, route.address)) : error
      }
    },
    async nameFor(turn, { besides, signal }) {
      const undisturbed = AbortSignal.any([signal, naming.signal])
      const route = await routeFor(turn)
      return name(turn, route, { besides, signal: route.own ? undisturbed : signal })
    },
  }
}

const tooLong = 'The answer is longer than the model can give. Ask for less at a time.'

const declared = ({ name, description, input }: Tool): LanguageModelV3FunctionTool => ({
  type: 'function',
  name,
  description,
  inputSchema: input,
})
