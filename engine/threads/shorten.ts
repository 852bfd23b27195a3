import type { ItemMetadata, ItemRecord } from '#engine/records.ts'
import { cut } from './cut.ts'

export interface Size {
  n: number
  kind: string
  size: number
}

/** How much of each item goes out when a conversation is too long to be read whole. */
export interface Plan {
  /** Items before this one are left out. */
  first: number
  /** From this one on nothing is cut. */
  recent: number
  tools: number
  texts: number
}

const whole = 1_000_000_000
/** Tools give way first: nobody reads the output of last week's build again, but perhaps what was said about it. */
const steps: [tools: number, texts: number][] = [
  [100_000, whole],
  [20_000, whole],
  [4_000, whole],
  [1_000, whole],
  [400, whole],
  [400, 20_000],
  [400, 4_000],
  [400, 1_000],
]
/** Names, times and punctuation of one item. */
const frame = 300

export const everything: Plan = { first: 0, recent: 0, tools: whole, texts: whole }

/** Whether so many items of that size together need no cut. */
export const fits = (size: number, count: number, room: number) => size + count * frame <= room

const isText = (kind: string) => kind === 'user_message' || kind === 'agent_message' || kind === 'agent_reasoning'

export function planFor(items: Size[], room: number): Plan {
  // A tenth of the room is for the latest items, whole.
  let recent = whole
  for (let at = items.length - 1, sum = 0; at >= 0; at--) {
    sum += items[at]!.size + frame
    if (sum > room / 10) break
    recent = items[at]!.n
  }
  const sizeIn = (item: Size, tools: number, texts: number) =>
    frame + Math.min(item.size, item.n >= recent ? whole : isText(item.kind) ? texts : tools)
  for (const [tools, texts] of steps) {
    if (items.reduce((sum, item) => sum + sizeIn(item, tools, texts), 0) <= room)
      return { first: 0, recent, tools, texts }
  }
  const [tools, texts] = steps[steps.length - 1]!
  let first = whole
  for (let at = items.length - 1, sum = 0; at >= 0; at--) {
    sum += sizeIn(items[at]!, tools, texts)
    if (sum > room) break
    first = items[at]!.n
  }
  return { first, recent, tools, texts }
}

export const limitFor = (plan: Plan, { n, kind }: Size) =>
  n >= plan.recent ? whole : isText(kind) ? plan.texts : plan.tools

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
  const short = Object.entries(JSON.parse(json) as Record<string, unknown>).flatMap(([name, value]) => {
    if (typeof value === 'string') return [[name, cut(value, limit / 2)]]
    return JSON.stringify(value).length > limit / 4 ? [] : [[name, value]]
  })
  return JSON.stringify(Object.fromEntries(short))
}
