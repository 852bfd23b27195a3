/** Makes room in a conversation that the model can't take whole any more: it goes on with a summary of its own. */
import type { Ask } from './ask.ts'
import { type Entry, type MemoryOfTurn, resultOf, textsIn, told } from './entries.ts'
import { shortened } from './shorten.ts'
import { Trouble } from './trouble.ts'
import { tokensIn } from './usage.ts'
import { noToolNow, summarise, summary } from './words.ts'

const mostTries = 8

/** `after` is what the model needs beside the summary. `reason` is what the person wants kept in mind. */
export async function makeRoom(memory: MemoryOfTurn, ask: Ask, reason: string, after: Entry[]) {
  const text = await summaryOf(memory.entries, ask, reason)
  await memory.renew([told(summary(text), { digest: text }), ...after], text)
}

/** Asked behind the conversation as it is, so that the service has nearly all of it in its cache. */
async function summaryOf(all: readonly Entry[], ask: Ask, reason: string): Promise<string> {
  const question = told(summarise(reason))
  let entries = [...all, question]
  let most = tokensIn(all)
  for (let tries = 1; ; tries++) {
    try {
      const { message, calls } = await ask(entries)
      const text = textsIn({ message }).join('\n\n').trim()
      if (text) return text
      if (tries === mostTries) throw new Trouble('refused', 'It gave no summary of the conversation.')
      const refusals = calls.map(({ id, name }) =>
        resultOf({ toolCallId: id, toolName: name }, { type: 'text', value: noToolNow }),
      )
      if (calls.length) entries = [...entries, { message }, ...refusals]
    } catch (error) {
      if (!(error instanceof Trouble && error.kind === 'long') || tries === mostTries) throw error
      most = Math.floor(most * 0.7)
      entries = [...shortened(all, most), question]
    }
  }
}
