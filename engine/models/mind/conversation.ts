/** What the model is told, beside what it says itself and what its tools bring. */
import type { Turn } from '#engine/agent/provider.ts'
import type { Said } from '#engine/agent/said.ts'
import type { ModelRoute } from '#engine/models/route.ts'
import type { Toolbox } from '#engine/tools/tool.ts'
import type { Answer, Ask } from './ask.ts'
import { type Entry, type MemoryOfTurn, personSaid, told } from './entries.ts'
import { mend } from './mend.ts'
import { makeRoom } from './room.ts'
import { Trouble } from './trouble.ts'
import { contextOf } from './usage.ts'
import { endedSince, goOnAfterSummary, plan } from './words.ts'

export interface ConversationNeeds {
  turn: Turn
  route: ModelRoute
  toolbox: Pick<Toolbox, 'surroundings' | 'before' | 'condenses'>
  memory: MemoryOfTurn
  ask: Ask
  /** Up to which part of the model's window it may grow; null when only the person makes room. */
  roomLimit(): number | null
}

export function createConversation({ turn, route, toolbox, memory, ask, roomLimit }: ConversationNeeds) {
  /** What the person has said in this turn. It outlives a summary. */
  const said: Entry[] = []
  /** After a summary, so much is always there. */
  let least = 0

  const surroundings = async () => told((await toolbox.surroundings(turn)).text)
  const begins = told(plan.begins, { planning: true })

  /** The person can ask for a plan, or let the work begin, between any two steps. */
  function planChange(): Entry[] {
    const wasPlanning = memory.entries.findLast(({ planning }) => planning !== undefined)?.planning ?? false
    if (turn.isPlanning() === wasPlanning) return []
    return [wasPlanning ? told(plan.ends, { planning: false }) : begins]
  }

  async function condense(reason: string, after: Entry[] = []) {
    toolbox.condenses?.(turn)
    const place = [await surroundings(), ...(turn.isPlanning() ? [begins] : [])]
    await makeRoom(memory, ask, reason, [...place, ...after])
    least = contextOf(memory.entries)
  }

  const goOn = () => condense('', [...said, told(goOnAfterSummary)])

  /** With nothing but the person's own words there, a summary wouldn't be shorter. */
  const canShrink = () => roomLimit() !== null && memory.entries.some(({ message }) => message.role === 'assistant')

  function isCrowded() {
    const context = contextOf(memory.entries)
    const most = (route.facts.contextTokens ?? Infinity) * (roomLimit() ?? Infinity)
    return context > most && context > least * 1.5
  }

  return {
    /** Tells it where it is, if it is new here, and what it has missed. */
    async begin() {
      const { kept } = memory
      // What lies before the last turn that it remembers was mended then.
      const { anew, entries } = mend(kept, turn.history(kept.at(-1)?.turn))
      const ended = turn.endedSince()
      if (ended.length) entries.push(told(endedSince(ended)))
      // A digest stays the first of all.
      if (anew || !kept.length) entries.splice(Number(anew), 0, await surroundings())
      if (anew) await memory.renew(entries)
      else await memory.add(...entries)
    },

    async hear(words: readonly Said[], pictures: Turn['images'] = []) {
      const added = await toolbox.before?.(
        turn,
        words.map(({ text }) => text),
      )
      const entry = personSaid([...(turn.takeAsides?.() ?? []), ...words], pictures, added)
      said.push(entry)
      await memory.add(...planChange(), entry)
    },

    condense,

    /** The model's next answer. There is room for it, or it is made. */
    async next(): Promise<Answer> {
      if (isCrowded() && canShrink()) await goOn()
      try {
        return await ask()
      } catch (error) {
        if (!(error instanceof Trouble && error.kind === 'long') || !canShrink()) throw error
        await goOn()
        return ask()
      }
    },
  }
}
