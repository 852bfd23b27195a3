/** One request to a model, from the question to the end of its answer. */
import type { LanguageModelV3, LanguageModelV3CallOptions, LanguageModelV3Usage } from '@ai-sdk/provider'
import type { Clock } from '#core/clock.ts'
import type { ModelMessage } from './entries.ts'
import type { Rows } from './rows.ts'
import { Trouble } from './trouble.ts'

export interface Call {
  id: string
  name: string
  /** Undefined when it isn't JSON. */
  input: unknown
}

export interface Step {
  message: ModelMessage
  calls: Call[]
  /** It reached the length that an answer can have. `unmade` is the tool that it was about to call. */
  full: { unmade?: string } | null
  /** It was broken off at the end of a paragraph, because the person has said something. */
  isCut?: true
  usage: LanguageModelV3Usage
  firstTokenMs: number | null
  requestMs: number
}

/** The line broke, but some of the answer is there. */
export class BrokenOff extends Error {
  readonly text: string
  readonly why: unknown
  constructor(text: string, why: unknown) {
    super('The answer broke off.')
    this.text = text
    this.why = why
  }
}

const begins = /-delta$|^tool-/

type Part = ModelMessage['content'][number]
type Written = Extract<Part, { type: 'text' | 'reasoning' }>

export interface Left extends Pick<Step, 'firstTokenMs' | 'requestMs'> {
  /** All that had come of it. */
  content: readonly Part[]
}

interface RequestNeeds {
  rows: Rows
  clock: Clock
  /** Called once, before the first word is shown. */
  answers(): Promise<void>
  /** Whether the person has said something: they needn't wait for the end of a long answer. */
  isCalled?(): boolean
  /** An answer had begun and didn't come to its end, at which services tell what it has used. */
  left?(answer: Left): Promise<void>
}

export async function request(
  model: LanguageModelV3,
  options: LanguageModelV3CallOptions,
  { rows, clock, answers, isCalled = () => false, left }: RequestNeeds,
): Promise<Step> {
  const began = clock.elapsed()
  const sinceThen = () => clock.elapsed() - began
  let firstTokenMs: number | null = null
  const content: Part[] = []
  const calls: Call[] = []
  const open = new Map<string, Written>()
  /** The open texts that hold a word. Looking for one in the text itself would take longer with each piece. */
  const worded = new Set<string>()
  /** What stands at the end of an open text, if a line ends there. */
  const lineEnds = new Map<string, string>()
  const begunCalls = new Map<string, string>()
  let end: Step | null = null

  /** `providerMetadata` is what the service wants back with it. */
  function write(type: Written['type'], id: string, delta: string, providerOptions?: Part['providerOptions']) {
    const part: Written = open.get(type + id) ?? { type, text: '' }
    if (!open.has(type + id)) {
      open.set(type + id, part)
      content.push(part)
    }
    part.text += delta
    if (providerOptions) part.providerOptions = mixed(part.providerOptions, providerOptions)
  }

  async function take(stream: Awaited<ReturnType<LanguageModelV3['doStream']>>['stream']) {
    for await (const part of stream) {
      if (firstTokenMs === null && begins.test(part.type)) {
        firstTokenMs = sinceThen()
        await answers()
      }
      switch (part.type) {
        case 'reasoning-start': {
          const isNext = content.some(({ type }) => type === 'reasoning')
          write('reasoning', part.id, '', part.providerMetadata)
          if (isNext) rows.think('\n\n')
          break
        }
        case 'reasoning-delta':
          write('reasoning', part.id, part.delta, part.providerMetadata)
          rows.think(part.delta)
          break
        case 'text-start':
          write('text', part.id, '', part.providerMetadata)
          break
        case 'text-delta': {
          const isNew = !worded.has(part.id)
          const before = lineEnds.get(part.id) ?? ''
          const end = isNew ? -1 : paragraphEnd(before, part.delta)
          lineEnds.set(part.id, /\n\s*$/.exec(before + part.delta)?.[0] ?? '')
          const isCut = end >= 0 && !calls.length && !begunCalls.size && isCalled()
          const delta = isCut ? part.delta.slice(0, end) : part.delta
          if (delta.trim()) worded.add(part.id)
          write('text', part.id, delta, part.providerMetadata)
          await rows.say(delta, isNew)
          if (isCut) return cut()
          break
        }
        case 'reasoning-end':
        case 'text-end': {
          const type = part.type === 'text-end' ? 'text' : 'reasoning'
          write(type, part.id, '', part.providerMetadata)
          // Some services use the same name for the next one.
          open.delete(type + part.id)
          if (type === 'text') for (const known of [worded, lineEnds]) known.delete(part.id)
          break
        }
        case 'tool-input-start':
          begunCalls.set(part.id, part.toolName)
          break
        case 'tool-call': {
          const { toolName, providerMetadata } = part
          // Some services count anew with each call. What comes of it has to find back to the right one.
          const isTaken = calls.some(({ id }) => id === part.toolCallId)
          const toolCallId = isTaken ? `${part.toolCallId}_${calls.length + 1}` : part.toolCallId
          const input = inputOf(part.input)
          content.push({
            ...{ type: 'tool-call', toolCallId, toolName, input: input ?? {} },
            ...(providerMetadata && { providerOptions: providerMetadata }),
          })
          calls.push({ id: toolCallId, name: toolName, input })
          begunCalls.delete(part.toolCallId)
          break
        }
        case 'error':
          throw part.error
        case 'finish':
          end = ended(part.finishReason, part.usage)
          break
      }
    }
  }

  async function leave() {
    if (firstTokenMs !== null) await left?.({ content, firstTokenMs, requestMs: sinceThen() })
  }

  async function cut() {
    await leave()
    const usage = { inputTokens: {}, outputTokens: {} } as LanguageModelV3Usage
    const message = messageOf([{ type: 'text', text: textOf(content) }])
    end = { usage, firstTokenMs, requestMs: sinceThen(), message, calls, full: null, isCut: true }
  }

  function ended(
    { unified, raw }: { unified: string; raw: string | undefined },
    usage: LanguageModelV3Usage,
  ): Step | null {
    if (unified === 'content-filter') throw new Trouble('filter', textOf(content) ? '' : 'Nothing was said.')
    // Whoever ends well says why.
    if (unified === 'error' || (unified === 'other' && raw === undefined)) return null
    const step = { usage, firstTokenMs, requestMs: sinceThen() }
    if (unified !== 'length') return { ...step, message: messageOf(content), calls, full: null }
    // What was written last may lack its end.
    const whole = calls.filter(({ input }) => input !== undefined)
    const unmade = [...begunCalls.values(), ...calls.filter((call) => !whole.includes(call)).map(({ name }) => name)][0]
    // With no call after it, a thought may be half of one.
    const kept = whole.length
      ? content.filter((part) => part.type !== 'tool-call' || whole.some(({ id }) => id === part.toolCallId))
      : [{ type: 'text' as const, text: textOf(content) }]
    return { ...step, message: messageOf(kept), calls: whole, full: unmade ? { unmade } : {} }
  }

  try {
    const { stream } = await model.doStream(options)
    await take(stream)
    if (!end) throw new Trouble('broken', 'The line was closed.')
    return end
  } catch (error) {
    if (!end) await leave().catch(() => {})
    // The person ended it, or the store takes nothing more of this turn.
    options.abortSignal?.throwIfAborted()
    const text = textOf(content)
    throw text.trim() && !(error instanceof Trouble && error.kind === 'filter') ? new BrokenOff(text, error) : error
  }
}

/** Where in `more` a paragraph ends, after what stands at the end of the text before; -1 if none does. */
function paragraphEnd(before: string, more: string): number {
  const blank = /\n[^\S\n]*\n/.exec(before + more)
  return blank ? Math.max(0, blank.index + blank[0].length - before.length) : -1
}

const mixed = (one: Part['providerOptions'], other: NonNullable<Part['providerOptions']>) => {
  const all = { ...one }
  for (const [name, values] of Object.entries(other)) all[name] = { ...all[name], ...values }
  return all
}

/** Services refuse empty texts, and a thought that leads to nothing. One without any text may still be there, sealed. */
function messageOf(content: Part[]): ModelMessage {
  const written = content.filter((part) => part.type !== 'text' || part.text.trim())
  const last = written.findLastIndex(({ type }) => type !== 'reasoning')
  return { role: 'assistant', content: written.slice(0, last + 1) }
}

const textOf = (content: Part[]) => content.map((part) => (part.type === 'text' ? part.text : '')).join('')

function inputOf(json: string): unknown {
  // A tool that wants nothing is often called with nothing.
  if (!json.trim()) return {}
  try {
    const input: unknown = JSON.parse(json)
    return typeof input === 'object' && input && !Array.isArray(input) ? input : undefined
  } catch {
    return undefined
  }
}
