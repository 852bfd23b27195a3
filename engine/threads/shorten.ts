import type { ItemMetadata, ItemRecord } from '#engine/records.ts'
import { readKept } from '#engine/store/kept.ts'
import { cut } from './cut.ts'

/** What an item takes in an answer, in bytes. Words and pictures go out whole or not at all; what tools said can be cut. */
export interface Size {
  /** Its place in the conversation. */
  n: number
  words: number
  pictures: number
  tool: number
  /** The characters of a tool's item, by which it is cut. */
  length: number
}

/** How much of each item goes out when a conversation is too long to be read whole. */
export interface Plan {
  /** Messages before this place are left out. */
  words: number
  /** Calls of tools before this place are left out. */
  tools: number
  /** Messages before this place come without their pictures. */
  pictures: number
  /** What tools said from this place on is never cut. */
  recent: number
  /** The characters that remain of what tools said before the place `oldUntil`, and of the others. */
  old: number
  oldUntil: number
  newer: number
}

const whole = 1_000_000_000
export const everything: Plan = { words: 0, tools: 0, pictures: 0, recent: 0, old: whole, oldUntil: 0, newer: whole }

const steps = [100_000, 20_000, 4_000, 1_000, 400]
/** Names, times and punctuation of one item. */
const frame = 300

/** Whether so many items of that size together need no cut. */
export const fits = (size: number, count: number, room: number) => size + count * frame <= room

/**
 * What tools said gives way first, the oldest before the others: nobody reads the output of last week's build again. It
 * is cut until all is as small as `usual`, and all pictures find room below `most`. What then is still too much is left
 * out, from the beginning.
 */
export function planFor(items: Size[], usual: number, most: number): Plan {
  // Quotes and ends of lines take two bytes in an answer, and nothing can be cut from words to make up for that.
  const words = latest(items, ({ words }) => words * 2, most)
  const pictures = items.reduce((sum, item) => sum + item.pictures, 0)
  const recent = latest(items, ({ tool }) => tool, usual / 10).from
  const cuts = cutTools(items, recent, Math.min(usual - words.size / 2, most - pictures - words.size))
  const tools = latest(items, (item) => toolSize(item, limitFor({ recent, ...cuts }, item.n)), most - words.size)
  const shown = latest(items, (item) => item.pictures, most - words.size - tools.size)
  return { words: words.from, tools: tools.from, pictures: shown.from, recent, ...cuts }
}

/** From which place on the items find room together, and how much they take. */
function latest(items: Size[], sizeOf: (item: Size) => number, room: number) {
  let size = 0
  for (let at = items.length - 1; at >= 0; at--) {
    const more = sizeOf(items[at]!)
    if (more && size + more > room) return { from: items[at]!.n + 1, size }
    size += more
  }
  return { from: 0, size }
}

function cutTools(items: Size[], recent: number, room: number): Pick<Plan, 'old' | 'oldUntil' | 'newer'> {
  const tools = items.filter(({ tool }) => tool)
  let size = tools.reduce((sum, { tool }) => sum + tool, 0)
  let newer = whole
  for (const old of steps) {
    for (const item of tools) {
      if (size <= room) return { old, oldUntil: item.n, newer }
      if (item.n >= recent) break
      size -= toolSize(item, newer) - toolSize(item, old)
    }
    newer = old
  }
  return { old: newer, oldUntil: 0, newer }
}

const toolSize = ({ tool, length }: Size, limit: number) => (length > limit ? frame + (tool * limit) / length : tool)

/** The characters that remain of a tool's item at that place. */
export const limitFor = ({ recent, old, oldUntil, newer }: Omit<Plan, 'words' | 'tools' | 'pictures'>, n: number) =>
  n >= recent ? whole : n < oldUntil ? old : newer

/** A reader takes no event above 8,388,608 characters, and would ask for it again for ever. */
export const fitEvent = (item: ItemRecord) =>
  JSON.stringify(item).length > 4_000_000 ? shorten(item, 1_000_000) : item

/** Half for the text, half for what else is known. What tells which call it was stays, and the input stays readable. */
export function shorten(item: ItemRecord, limit: number): ItemRecord {
  const { detail, metadata = {} } = item
  return {
    ...item,
    ...(detail === undefined ? {} : { detail: cut(detail, limit / 2) }),
    metadata: { ...shortenMetadata(metadata, limit / 4), truncated: true },
  }
}

const shortenMetadata = (metadata: ItemMetadata, limit: number): ItemMetadata =>
  Object.fromEntries(
    Object.entries(metadata).flatMap(([name, value]) => {
      if (name === 'tool_input' && typeof value === 'string') return [[name, shortenInput(value, limit)]]
      if (typeof value === 'string') return [[name, cut(value, limit)]]
      return JSON.stringify(value).length > limit ? [] : [[name, value]]
    }),
  )

function shortenInput(json: string, limit: number) {
  if (json.length <= limit) return json
  const short = Object.entries(readKept<Record<string, unknown>>(json) ?? {}).flatMap(([name, value]) => {
    if (typeof value === 'string') return [[name, cut(value, limit / 2)]]
    return JSON.stringify(value).length > limit / 4 ? [] : [[name, value]]
  })
  return JSON.stringify(Object.fromEntries(short))
}
