/**
 * Has a model name a conversation in a few words. A service is asked in one short request, by its cheapest model that is
 * good enough. A server of the person's own reads the whole conversation once more instead: it keeps only what it has read
 * last, and would need long for the next message after something else.
 */
import type { LanguageModelV3FunctionTool } from '@ai-sdk/provider'
import type { Clock } from '#core/clock.ts'
import type { Name, Turn } from '#engine/agent/provider.ts'
import type { Catalog, ModelRoute } from '#engine/models/route.ts'
import { cut } from '#engine/threads/cut.ts'
import { instructionsFor } from '#engine/tools/instructions.ts'
import { connect, optionsFor } from './connect.ts'
import { openMemory, textsIn, told } from './entries.ts'
import type { Fetch } from './fetch.ts'
import { promptFor, speakerOf } from './prompt.ts'
import { request } from './request.ts'
import { noRows } from './rows.ts'
import type { Unwanted } from './unwanted.ts'
import { usageOf } from './usage.ts'
import { nameIt } from './words.ts'

export interface NamingNeeds {
  catalog: Pick<Catalog, 'smallOf'>
  toolsFor(turn: Turn, route: ModelRoute): Promise<LanguageModelV3FunctionTool[]>
  fetchFor(route: ModelRoute): Fetch
  unwanted: Unwanted
  clock: Clock
}

/** Of the message and of the answer. */
const [mostAsked, mostAnswered] = [2000, 1000]

export function createNaming({ catalog, toolsFor, fetchFor, unwanted, clock }: NamingNeeds) {
  async function ask(turn: Turn, route: ModelRoute, { besides, signal }: Wanted): Promise<Name | null> {
    const { entries } = openMemory(turn)
    const left = unwanted.leftFor(speakerOf(route), turn.threadId)
    const answer = entries.flatMap(textsIn).at(-1) ?? ''
    const short = `The person:\n${cut(turn.prompt, mostAsked)}\n\nThe agent:\n${cut(answer, mostAnswered)}`
    const prompt = route.own
      ? promptFor(instructionsFor(turn), [...entries, told(nameIt(besides))], route, left)
      : promptFor(nameIt(besides), [told(short)], route, left)
    const asked = { effort: route.facts.efforts[0] ?? null, thread: turn.threadId, room: 0 }
    const step = await request(
      await connect(route, await route.key(), fetchFor(route)),
      {
        ...{ prompt, tools: route.own ? await toolsFor(turn, route) : [], abortSignal: signal },
        ...optionsFor(route, asked, left),
      },
      { rows: noRows, clock, answers: async () => {} },
    )
    const title = titleIn(textsIn(step).join('\n'))
    return title === null ? null : { title, usage: usageOf(step, route) }
  }

  return async (turn: Turn, route: ModelRoute, wanted: Wanted): Promise<Name | null> => {
    const small = catalog.smallOf(route)
    // A key may not be good for every model.
    return ask(turn, small, wanted).catch((error) => {
      if (small === route || wanted.signal.aborted) throw error
      return ask(turn, route, wanted)
    })
  }
}

interface Wanted {
  /** The name of the conversation that this one was made from. */
  besides: string | null
  signal: AbortSignal
}

const longest = 80

/** Some explain themselves, and some put it into quotes. What is too long for a name is none. */
export function titleIn(text: string): string | null {
  const line = text.split('\n').find((line) => /\p{L}|\p{N}/u.test(line)) ?? ''
  const title = line
    .replace(/^[\s#>*_`"'“”„«»‘’「『]+|[\s*_`"'“”«»‘’」』]+$/gu, '')
    .replace(/\s+/g, ' ')
    .replace(/(?<!\.)[.。]$/, '')
  return title && [...title].length <= longest ? title : null
}
