/** What a model remembers of a conversation. The store keeps it as JSON; older rows are read as they were written. */
import type { LanguageModelV3Message, LanguageModelV3ToolResultPart } from '@ai-sdk/provider'
import type { Turn } from '#engine/agent/provider.ts'
import { type Said, spoken } from '#engine/agent/said.ts'

export type Message = Exclude<LanguageModelV3Message, { role: 'system' }>
export type PersonMessage = Extract<Message, { role: 'user' }>
export type ModelMessage = Extract<Message, { role: 'assistant' }>

/** A message as it went out or came in, with what the program itself has to know of it. */
export interface Entry {
  message: Message
  /** Which model said it. Thoughts, and the ids of what it said, mean something to this one alone. */
  by?: string
  /** The person's messages that are in it, as the transcript has them. */
  words?: string[]
  /** It broke off, in the middle of a word perhaps, and the next words of the model go on with it. */
  cut?: true
  /** From here on a plan was wanted, or no longer. */
  planning?: boolean
  /** It stands for all that came before, in these words. */
  digest?: string
  /** All up to its end, as the service has counted it. */
  tokens?: number
}

/** With the turn in which it was kept. */
export interface Kept {
  turn: string
  message: Entry
}

export interface MemoryOfTurn {
  /** What was there before the turn. */
  readonly kept: readonly Kept[]
  readonly entries: readonly Entry[]
  add(...entries: Entry[]): Promise<void>
  renew(entries: Entry[], digest?: string): Promise<void>
}

/** Read once: nobody else writes there while the turn runs. */
export function openMemory({ memory }: Pick<Turn, 'memory'>): MemoryOfTurn {
  // An agent program that worked there before keeps something else.
  const kept = (memory.read() as Kept[]).filter(({ message }) => message.message)
  const entries = kept.map(({ message }) => message)
  return {
    kept,
    entries,
    async add(...more) {
      if (!more.length) return
      await memory.add(more)
      entries.push(...more)
    },
    async renew(from, digest) {
      await memory.renew(from, digest)
      entries.splice(0, entries.length, ...from)
    },
  }
}

type Picture = Turn['images'][number]

export const pictureOf = ({ mime, dataBase64 }: Picture) =>
  ({ type: 'file', mediaType: mime, data: dataBase64 }) as const

export const told = (text: string, more: Omit<Entry, 'message'> = {}): Entry => ({
  ...more,
  message: { role: 'user', content: [{ type: 'text', text }] },
})

/** `before` is what the program has to say first. */
export function personSaid(said: readonly Said[], pictures: readonly Picture[] = [], before: string[] = []): Entry {
  const words = said.filter(({ text }) => text.trim()).map(spoken)
  const text = [...before, ...words].filter((one) => one.trim()).join('\n\n')
  return {
    words: said.map(({ text }) => text),
    message: {
      role: 'user',
      content: [...(text ? [{ type: 'text' as const, text }] : []), ...pictures.map(pictureOf)],
    },
  }
}

export const resultOf = (
  { toolCallId, toolName }: Pick<LanguageModelV3ToolResultPart, 'toolCallId' | 'toolName'>,
  output: LanguageModelV3ToolResultPart['output'],
): Entry => ({ message: { role: 'tool', content: [{ type: 'tool-result', toolCallId, toolName, output }] } })

export const callsIn = ({ message }: Entry) =>
  message.role === 'assistant' ? message.content.filter((part) => part.type === 'tool-call') : []

/** Those that nobody has answered: providers refuse a conversation with one. Only the newest message of the model can have any. */
export function openCalls(entries: readonly Entry[]) {
  const last = entries.findLastIndex(({ message }) => message.role === 'assistant')
  if (last < 0) return []
  const answered = new Set(
    entries
      .slice(last + 1)
      .flatMap(({ message }) => (message.role === 'tool' ? message.content : []))
      .map((part) => (part.type === 'tool-result' ? part.toolCallId : '')),
  )
  return callsIn(entries[last]!).filter(({ toolCallId }) => !answered.has(toolCallId))
}

export const textsIn = ({ message }: Pick<Entry, 'message'>) =>
  message.role === 'assistant' ? message.content.flatMap((part) => (part.type === 'text' ? [part.text] : [])) : []
