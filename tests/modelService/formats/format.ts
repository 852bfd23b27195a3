/** What the formats have in common: a request as a model reads it, and a voice that answers in the caller's format. */

/** What callers send can be anything. */
// biome-ignore lint/suspicious/noExplicitAny: each format reads the members that it knows, and a wrong one is a 400
export type Json = Record<string, any>

export interface Said {
  who: 'system' | 'person' | 'model' | 'tool'
  text: string
  /** Ids of the tool calls that the model made here. */
  calls: string[]
  images: number
}

export interface Heard {
  model: string
  said: Said[]
  /** The pieces by which a cache compares: tools first, then all that was said. */
  blocks: string[]
  /** Up to which blocks the caller wants it kept; null where the service decides. */
  marks: number[] | null
}

/** Answered with 400, in the service's own words. */
export class Refused extends Error {}

/** Of an answer. What was read from the cache and what was written there are parts of the input. */
export interface Count {
  input: number
  cached: number
  written: number
}

export interface Voice {
  begin(): void
  think(piece: string): void
  say(piece: string): void
  /** Without an end it was cut off, as when the answer has reached its length. */
  call(id: string, name: string, pieces: string[], ended: boolean): void
  /** Something went wrong on the side of the service. */
  fail(): void
  end(why: 'done' | 'calls' | 'length' | 'filter', tokens: { output: number; thought: number }): void
}

export interface Format {
  /** Throws what the real service refuses. */
  read(body: Json, path: string): Heard
  /** `write` sends the text of one event. */
  speak(write: (event: string) => void, model: string, count: Count, body: Json): Voice
}

export const event = (data: object | string, name?: string) =>
  `${name ? `event: ${name}\n` : ''}data: ${typeof data === 'string' ? data : JSON.stringify(data)}\n\n`

export const textOf = (content: unknown): string => {
  if (typeof content === 'string') return content
  if (!Array.isArray(content)) return ''
  return content.map((part: Json) => part.text ?? textOf(part.content)).join('\n')
}

const isImage = ({ type }: Json) => ['image', 'image_url', 'input_image'].includes(type)
export const imagesIn = (content: unknown): number =>
  Array.isArray(content)
    ? content.reduce((sum, part: Json) => sum + (isImage(part) ? 1 : imagesIn(part.content)), 0)
    : 0

/** Any change of the thought makes it another one. */
export const seal = (thought: string) =>
  Buffer.from([...thought].reverse().join(''))
    .toString('base64')
    .slice(0, 24)

/** Of a tool that is offered, and of one that was called. */
export function checkName(name?: string) {
  if (!/^[a-zA-Z0-9_-]{1,64}$/.test(name ?? '')) throw new Refused(`Invalid tool name: '${name}'.`)
}

export function checkTools(names: string[]) {
  for (const name of names) checkName(name)
  if (new Set(names).size < names.length) throw new Refused('Tool names must be unique.')
}
