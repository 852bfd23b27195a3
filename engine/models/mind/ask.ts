/** Asks a model until there is an answer: what passes is waited for, and an answer that broke off goes on where it was. */
import type { LanguageModelV3FunctionTool } from '@ai-sdk/provider'
import type { Clock } from '#core/clock.ts'
import type { Turn } from '#engine/agent/provider.ts'
import type { Catalog, ModelRoute } from '#engine/models/route.ts'
import { instructionsFor } from '#engine/tools/instructions.ts'
import { connect, optionsFor } from './connect.ts'
import { type Entry, type MemoryOfTurn, told } from './entries.ts'
import type { Fetch } from './fetch.ts'
import { promptFor, speakerOf } from './prompt.ts'
import { BrokenOff, request, type Step } from './request.ts'
import { noRows, type Rows } from './rows.ts'
import { createTries } from './tries.ts'
import { Trouble, troubleOf } from './trouble.ts'
import type { Unwanted } from './unwanted.ts'
import { contextOf, guessUsage, usageOf } from './usage.ts'
import { goOn } from './words.ts'

export interface AskNeeds {
  turn: Turn
  route: ModelRoute
  tools: LanguageModelV3FunctionTool[]
  memory: MemoryOfTurn
  rows: Rows
  clock: Clock
  fetch: Fetch
  firstWaitMs: number
  noteCheck: Catalog['noteCheck']
  unwanted: Unwanted
  /** Adds to memory what the person has said meanwhile. */
  hear(): Promise<unknown>
}

export interface Answer extends Step {
  /** All up to its end. */
  contextTokens: number
}

export type Ask = ReturnType<typeof createAsk>

const categories = { key: 'authentication', access: 'authorization', away: 'unreachable' }

/** What it throws is a `Trouble` that asking again wouldn't mend, or no fault of the model's. */
export function createAsk({ turn, route, tools, memory, rows, clock, ...needs }: AskNeeds) {
  const speaker = speakerOf(route)
  const { unwanted, noteCheck } = needs
  let isKnownToWork = false

  async function once(entries: readonly Entry[], shown: Rows, answers: () => Promise<void>): Promise<Answer> {
    const key = await route.key()
    if (key === null && !route.own) throw new Trouble('key', 'there is no key for this provider.')
    const left = unwanted.leftFor(speaker, turn.threadId)
    const model = await connect(route, key, needs.fetch)
    const window = route.facts.contextTokens
    // A guess of how long the question is may be short by a tenth.
    const room = window && Math.floor(window - contextOf(entries) * 1.1)
    const options = optionsFor(route, { effort: turn.effort, thread: turn.threadId, room }, left)
    const instructions = instructionsFor(turn)
    const prompt = promptFor(instructions, entries, route, left)
    const asked = { prompt, tools, ...options, abortSignal: turn.signal }
    const note = (step: Parameters<typeof usageOf>[0], contextTokens: number) =>
      turn.usage(usageOf(step, route), { provider: route.routeId, model: route.model, contextTokens })
    const step = await request(model, asked, {
      ...{ rows: shown, clock, answers },
      isCalled: () => shown !== noRows && turn.hasSteers(),
      left({ content, ...times }) {
        const answer = { message: { role: 'assistant' as const, content: [...content] } }
        const usage = guessUsage(entries, [instructions, tools], answer)
        return note({ usage, ...times }, usage.inputTokens.total! + usage.outputTokens.total!)
      },
    }).catch((error: unknown) => {
      turn.signal.throwIfAborted()
      shown.throwIfUnwritten()
      const trouble = (why: unknown) => troubleOf(why, key, clock.now())
      throw error instanceof BrokenOff ? new BrokenOff(error.text, trouble(error.why)) : trouble(error)
    })
    const { inputTokens: input, outputTokens: output } = step.usage
    const contextTokens = input.total ? input.total + (output.total ?? 0) : contextOf([...entries, step])
    if (!step.isCut) await note(step, contextTokens)
    return { ...step, contextTokens }
  }

  /** What the person has read stays, and the model goes on from there. */
  async function keepBeginning(text: string) {
    const message = { role: 'assistant' as const, content: [{ type: 'text' as const, text }] }
    await memory.add({ by: speaker, cut: true, message }, told(goOn.broken))
  }

  function note(trouble: Trouble | null) {
    const category = trouble && categories[trouble.kind as keyof typeof categories]
    if (!trouble) noteCheck(route, null)
    else if (category) noteCheck(route, { category, message: trouble.message })
  }

  /** Answers what stands in memory; or other entries, and then the person isn't shown what it says. */
  return async function ask(others?: readonly Entry[]): Promise<Answer> {
    // What it goes on with then is something else.
    if (others) await rows.end()
    const tries = createTries({ turn, clock, own: route.own, firstWaitMs: needs.firstWaitMs })
    let hasBegun = false
    for (;;) {
      try {
        const answer = await once(others ?? memory.entries, others ? noRows : rows, tries.answered)
        if (!isKnownToWork) note(null)
        isKnownToWork = true
        return answer
      } catch (error) {
        const trouble = error instanceof BrokenOff ? error.why : error
        if (!(trouble instanceof Trouble)) throw trouble
        if (!others) await rows.breakOff()
        if (!others && error instanceof BrokenOff) {
          hasBegun = true
          await keepBeginning(error.text)
        }
        if (!unwanted.learn(speaker, turn.threadId, trouble) && !(await tries.again(trouble))) {
          note(trouble)
          throw trouble
        }
        // An answer that has begun comes to its end first.
        if (!others && !hasBegun) await needs.hear()
      }
    }
  }
}
