/**
 * What goes out: the memory in the form that this model takes. The same entries always give the same messages, or the
 * provider's cache would be lost.
 */
import type { LanguageModelV3Message, LanguageModelV3Prompt, LanguageModelV3ToolResultPart } from '@ai-sdk/provider'
import type { ModelRoute } from '#engine/models/route.ts'
import type { Entry, Message, ModelMessage, PersonMessage } from './entries.ts'
import type { Left } from './unwanted.ts'

type ToolMessage = Extract<Message, { role: 'tool' }>

/** Names a model as the one who said something. */
export const speakerOf = ({ routeId, model }: Pick<ModelRoute, 'routeId' | 'model'>) => `${routeId} ${model}`

export function promptFor(
  instructions: string,
  entries: readonly Entry[],
  route: Pick<ModelRoute, 'routeId' | 'model' | 'format' | 'facts'>,
  left: Left = {},
): LanguageModelV3Prompt {
  const speaker = speakerOf(route)
  const rename = renaming()
  const messages = entries.flatMap(({ message, by }): Message[] => {
    if (message.role === 'assistant') {
      const own = by === speaker
      const said = own && !left.thoughts ? message : inPlainWords(message)
      return said.content.length ? [rename.calls(said, own)] : []
    }
    return [message.role === 'tool' ? rename.results(message) : message]
  })
  const blind = left.pictures || route.facts.readsImages === false
  const seen = blind ? messages.map(withoutPictures) : withFewScreens(messages)
  const joined = joinResults(seen)
  const prompt: LanguageModelV3Prompt = [
    { role: 'system', content: instructions },
    ...(route.format === 'chat' ? forChat(joined) : joined),
  ]
  return wellFormed(route.format === 'messages' ? withMarks(prompt) : prompt)
}

/** Without thoughts, nothing that is said under an id of its own is taken either. */
const inPlainWords = (message: ModelMessage): ModelMessage => ({
  role: 'assistant',
  content: message.content
    .filter((part) => part.type === 'text' || part.type === 'tool-call')
    .map(({ providerOptions: _, ...part }) => part),
})

/**
 * Each provider takes only its own form of id for a call, and each id once: letters and digits, nine of them, are taken by
 * all. So are names of letters, digits, "_" and "-"; models also call for tools that they have made up.
 */
function renaming() {
  const used = new Set<string>()
  /** What the newest calls go out as, by their ids in memory. */
  let names = new Map<string, string[]>()
  let count = 0
  return {
    calls: (message: ModelMessage, own: boolean): ModelMessage => {
      names = new Map()
      const content = message.content.map((part) => {
        if (part.type !== 'tool-call') return part
        count++
        const { toolCallId: id, providerOptions, ...call } = part
        const toolCallId = own && !used.has(id) ? id : `call${String(count).padStart(5, '0')}`
        used.add(toolCallId)
        names.set(id, [...(names.get(id) ?? []), toolCallId])
        const toolName = takenName(call.toolName)
        // What a service has sealed with a name doesn't fit another.
        const sealed = providerOptions && toolName === call.toolName ? { providerOptions } : {}
        return { ...call, toolCallId, toolName, ...sealed }
      })
      return { ...message, content }
    },
    results: (message: ToolMessage): ToolMessage =>
      mapResults(message, (part) => ({
        ...part,
        toolCallId: names.get(part.toolCallId)?.shift() ?? part.toolCallId,
        toolName: takenName(part.toolName),
      })),
  }
}

const takenName = (name: string) =>
  name
    .replace(/[^\w-]/g, '_')
    .replace(/^(?![a-z_])/i, '_')
    .slice(0, 64)

/** Half a character, wherever it was cut, makes a request invalid, and every later one with it. */
function wellFormed<Value>(value: Value): Value {
  if (typeof value === 'string') return value.replace(/\p{Cs}/gu, '\uFFFD') as Value
  if (Array.isArray(value)) return value.map(wellFormed) as Value
  if (typeof value !== 'object' || !value) return value
  return Object.fromEntries(Object.entries(value).map((entry) => entry.map(wellFormed))) as Value
}

const unseen = '[A picture that you can’t see]'

function withoutPictures(message: Message): Message {
  if (message.role === 'user') {
    return {
      ...message,
      content: message.content.map((part) => (part.type === 'file' ? { type: 'text', text: unseen } : part)),
    }
  }
  if (message.role !== 'tool') return message
  return mapResults(message, (part) =>
    part.output.type === 'content'
      ? {
          ...part,
          output: { type: 'text', value: wordsIn(part.output, unseen) },
        }
      : part,
  )
}

const mostScreens = 20
const keptScreens = 5
const screenTool = 'computer'
const pastScreen = '[A picture of the screen as it was then, left out]'

/**
 * Each request carries all pictures anew, and of a screen only the last ones count. Whenever there would be too many, all but
 * a few are left out at once: one by one, the provider's cache would be lost each time.
 */
function withFewScreens(messages: Message[]): Message[] {
  const isScreen = (part: ToolMessage['content'][number]) =>
    part.type === 'tool-result' &&
    part.toolName === screenTool &&
    part.output.type === 'content' &&
    part.output.value.some(({ type }) => type === 'image-data')
  const all = messages.reduce((sum, one) => sum + (one.role === 'tool' ? one.content.filter(isScreen).length : 0), 0)
  const atOnce = mostScreens - keptScreens
  let left = Math.max(0, Math.floor((all - keptScreens) / atOnce)) * atOnce
  if (left === 0) return messages
  return messages.map((message) => {
    if (message.role !== 'tool' || left === 0) return message
    return mapResults(message, (part) => {
      if (left === 0 || !isScreen(part)) return part
      left--
      return { ...part, output: { type: 'text', value: wordsIn(part.output, pastScreen) } }
    })
  })
}

/** What a result says, with some words in place of each picture. */
const wordsIn = (output: LanguageModelV3ToolResultPart['output'], picture: string) =>
  output.type === 'content' ? output.value.map((one) => (one.type === 'text' ? one.text : picture)).join('\n') : ''

const mapResults = (
  message: ToolMessage,
  change: (part: LanguageModelV3ToolResultPart) => LanguageModelV3ToolResultPart,
) => ({
  ...message,
  content: message.content.map((part) => (part.type === 'tool-result' ? change(part) : part)),
})

/** Each result was kept as it came; they go out together, as the calls came in. */
function joinResults(messages: Message[]): Message[] {
  const joined: Message[] = []
  for (const message of messages) {
    const last = joined.at(-1)
    if (message.role === 'tool' && last?.role === 'tool') {
      joined[joined.length - 1] = { ...last, content: [...last.content, ...message.content] }
    } else joined.push(message)
  }
  return joined
}

/**
 * Here a tool can only answer in words, so its pictures follow as if somebody had sent them; and some models of one's own
 * take no two messages in a row from the same side.
 */
function forChat(messages: Message[]): LanguageModelV3Message[] {
  const out: Message[] = []
  const say = (message: PersonMessage) => {
    const last = out.at(-1)
    if (last?.role === 'user')
      out[out.length - 1] = { ...last, content: joinTexts([...last.content, ...message.content]) }
    else out.push(message)
  }
  for (const message of messages) {
    if (message.role === 'user') say(message)
    else if (message.role === 'tool') {
      const pictures = picturesIn(message)
      out.push(pictures.length ? withWordsOnly(message) : message)
      if (pictures.length) say({ role: 'user', content: pictures })
    } else out.push(message)
  }
  return out
}

function joinTexts(parts: PersonMessage['content']): PersonMessage['content'] {
  const joined: PersonMessage['content'] = []
  for (const part of parts) {
    const last = joined.at(-1)
    if (part.type === 'text' && last?.type === 'text') {
      joined[joined.length - 1] = { type: 'text', text: `${last.text}\n\n${part.text}` }
    } else joined.push(part)
  }
  return joined
}

const picturesIn = ({ content }: ToolMessage): PersonMessage['content'] =>
  content.flatMap((part) => {
    if (part.type !== 'tool-result' || part.output.type !== 'content') return []
    const pictures = part.output.value.flatMap((one) =>
      one.type === 'image-data' ? [{ type: 'file' as const, mediaType: one.mediaType, data: one.data }] : [],
    )
    return pictures.length ? [{ type: 'text' as const, text: `What ${part.toolName} shows:` }, ...pictures] : []
  })

const withWordsOnly = (message: ToolMessage) =>
  mapResults(message, (part) => {
    if (part.output.type !== 'content') return part
    const words = part.output.value.flatMap((one) => (one.type === 'text' ? [one.text] : []))
    return { ...part, output: { type: 'text', value: words.join('\n') || 'The picture follows.' } }
  })

const kept = { anthropic: { cacheControl: { type: 'ephemeral' } } }

/**
 * Up to three places the provider shall remember what it has read: the instructions, where the last request ended, and the
 * end of this one. It looks back only a few blocks, and many calls at once are more.
 */
function withMarks(prompt: LanguageModelV3Prompt): LanguageModelV3Prompt {
  const before = prompt.findLastIndex(({ role }, at) => role !== 'assistant' && prompt[at + 1]?.role === 'assistant')
  const marked = new Set([0, before, prompt.length - 1])
  return prompt.map((message, at) => (marked.has(at) ? { ...message, providerOptions: kept } : message))
}
