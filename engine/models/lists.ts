/** Asks a provider which models it has. That is also how a key is tried out: it costs nothing. */
import type { Clock } from '#core/clock.ts'
import { isRecord } from '#core/records/open.ts'
import { bounded } from './bounded.ts'
import type { Format, Rates } from './route.ts'

/** What a provider tells of a model. Most tell little more than its name. */
export interface ListedModel {
  id: string
  name?: string
  /** When it came out, as YYYY-MM-DD. */
  date?: string
  contextTokens?: number
  outputTokens?: number
  readsImages?: boolean
  callsTools?: boolean
  efforts?: readonly string[]
  price?: Rates
}

export type ListAnswer =
  | { kind: 'read'; models: ListedModel[] }
  /** It refuses the key, or doesn't let it in. */
  | { kind: 'refused' | 'forbidden' }
  /** Nobody is there, or nobody who can answer now. */
  | { kind: 'away' }
  /** It answers, but has no list for this key. */
  | { kind: 'none' }

export interface Listing {
  format: Format
  address: string
  /** Where only a valid key gets an answer, if the list is open to everybody. */
  keyCheck?: string
}

const patience = 15_000

export async function askForModels(
  { format, address, keyCheck }: Listing,
  key: string | null,
  { clock, patienceMs = patience }: { clock: Clock; patienceMs?: number },
): Promise<ListAnswer> {
  const late = new AbortController()
  const inTime = clock.after(patienceMs, () => late.abort())
  const get = (path: string) =>
    // A redirect would take the key along to somebody else.
    fetch(`${address}/${path}`, { headers: headersFor(format, key), redirect: 'error', signal: late.signal })
  try {
    if (keyCheck && key) {
      const { status, body } = await get(keyCheck)
      await body?.cancel()
      if (status === 401) return { kind: 'refused' }
    }
    const answer = await get(paths[format])
    const text = await new Response(bounded(answer)).text()
    if (!answer.ok) return { kind: refusalIn(answer.status, text) }
    const models = readList(format, text)
    return models ? { kind: 'read', models } : { kind: 'none' }
  } catch {
    return { kind: 'away' }
  } finally {
    inTime()
  }
}

const paths: Record<Format, string> = {
  responses: 'models',
  chat: 'models',
  messages: 'models?limit=1000',
  google: 'models?pageSize=1000',
}

function headersFor(format: Format, key: string | null): Record<string, string> {
  const accept = { accept: 'application/json' }
  if (format === 'messages') return { ...accept, 'anthropic-version': '2023-06-01', ...(key && { 'x-api-key': key }) }
  if (!key) return accept
  return { ...accept, ...(format === 'google' ? { 'x-goog-api-key': key } : { authorization: `Bearer ${key}` }) }
}

function refusalIn(status: number, text: string): Exclude<ListAnswer['kind'], 'read'> {
  if (status === 401) return 'refused'
  // Some say so in words alone.
  if (status === 400 && /api.?key/i.test(text)) return 'refused'
  // A key can be good for talking and nothing else.
  if (status === 403) return /\bscopes?\b/i.test(text) ? 'none' : 'forbidden'
  return status === 408 || status === 429 || status >= 500 ? 'away' : 'none'
}

/** What draws, speaks, listens or sorts can't hold a conversation. */
const otherTrades =
  /embed|whisper|tts|dall-e|image|imagen|veo|sora|moderation|transcribe|realtime|audio|speech|babbage|davinci|turbo-instruct|deep-research|rerank|guard|aqa|lyria/i

/** Whether one of that name can hold a conversation, as far as names tell. */
export const isTalker = (id: string) => !otherTrades.test(id)

/** Null when it is no list. */
export function readList(format: Format, text: string): ListedModel[] | null {
  let body: unknown
  try {
    body = JSON.parse(text)
  } catch {
    return null
  }
  const rows = Array.isArray(body) ? body : isRecord(body) ? (body.data ?? body.models) : null
  if (!Array.isArray(rows)) return null
  const seen = new Set<string>()
  return rows.filter(isRecord).flatMap((row) => {
    const model = readModel(format, row)
    if (!model || seen.has(model.id) || !isTalker(model.id)) return []
    seen.add(model.id)
    return model
  })
}

type Row = Record<string, unknown>

function readModel(format: Format, row: Row): ListedModel | null {
  const known = format === 'google' ? readGoogle(row) : format === 'messages' ? readMessages(row) : readChat(row)
  if (!known?.id) return null
  return Object.fromEntries(Object.entries(known).filter(([, value]) => value !== undefined)) as unknown as ListedModel
}

type Read = { [Field in keyof ListedModel]?: ListedModel[Field] | undefined }

const words = (value: unknown) => (typeof value === 'string' && value.trim() ? value.trim() : undefined)
const count = (...values: unknown[]) => values.find((value): value is number => typeof value === 'number' && value > 0)
const part = (row: Row, name: string): Row => (isRecord(row[name]) ? (row[name] as Row) : {})
const list = (value: unknown) => (Array.isArray(value) ? value : undefined)
const supported = (row: Row, name: string) => {
  const { supported: is } = part(row, name)
  return typeof is === 'boolean' ? is : undefined
}

function dateOf(value: unknown): string | undefined {
  // Some count in seconds; those who tell nothing say 0 or 1.
  const time = typeof value === 'number' ? (value > 1e9 ? value * 1000 : Number.NaN) : Date.parse(String(value))
  return Number.isNaN(time) || time > 8e15 ? undefined : new Date(time).toISOString().slice(0, 10)
}

function readGoogle(row: Row): Read | null {
  const can = list(row.supportedGenerationMethods)
  if (can && !can.includes('generateContent')) return null
  return {
    id: words(row.name)?.replace(/^models\//, ''),
    name: words(row.displayName),
    contextTokens: count(row.inputTokenLimit),
    outputTokens: count(row.outputTokenLimit),
  }
}

function readMessages(row: Row): Read {
  const can = part(row, 'capabilities')
  const effort = part(can, 'effort')
  const levels = ['low', 'medium', 'high', 'xhigh', 'max'].filter((level) => supported(effort, level))
  return {
    id: words(row.id),
    name: words(row.display_name),
    date: dateOf(row.created_at),
    contextTokens: count(row.max_input_tokens),
    outputTokens: count(row.max_tokens),
    readsImages: supported(can, 'image_input'),
    efforts: typeof effort.supported === 'boolean' ? levels : undefined,
  }
}

/** The one format that everybody speaks a little differently. */
function readChat(row: Row): Read {
  const [top, architecture, pricing] = [part(row, 'top_provider'), part(row, 'architecture'), part(row, 'pricing')]
  const takes = list(row.supported_parameters)
  const reads = list(architecture.input_modalities)
  const writes = list(architecture.output_modalities)
  const perMillion = (name: string) => {
    const price = Number.parseFloat(String(pricing[name]))
    // What costs this or that, by what is taken, is marked with a number below zero.
    return price >= 0 ? Math.round(price * 1e12) / 1e6 : undefined
  }
  const [input, output] = [perMillion('prompt'), perMillion('completion')]
  const [cacheRead, cacheWrite] = [perMillion('input_cache_read'), perMillion('input_cache_write')]
  return {
    id: !writes || writes.includes('text') ? words(row.id) : undefined,
    name: words(row.name) ?? words(row.display_name),
    date: dateOf(row.created),
    contextTokens: count(row.context_length, row.context_window, row.max_context_length, row.max_model_len),
    outputTokens: count(top.max_completion_tokens, row.max_completion_tokens),
    readsImages: reads?.includes('image'),
    callsTools: takes?.includes('tools'),
    efforts: takes && (takes.includes('reasoning_effort') ? ['low', 'medium', 'high'] : []),
    price:
      input === undefined || output === undefined
        ? undefined
        : {
            input,
            output,
            ...(cacheRead !== undefined && { cacheRead }),
            ...(cacheWrite !== undefined && { cacheWrite }),
          },
  }
}
