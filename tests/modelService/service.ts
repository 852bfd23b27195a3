/**
 * Model services on this computer that think as told (script.ts): chat completions, responses, messages and Google's
 * format under one address. They hold callers to the rules of the real ones, count tokens, keep a cache, and remember
 * every request. `node tests/modelService/serve.mjs` starts one by hand.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import { createCache, tokensOf } from './cache.ts'
import { chat } from './formats/chat.ts'
import { type Count, type Format, type Heard, type Json, Refused, type Voice } from './formats/format.ts'
import { google } from './formats/google.ts'
import { messages } from './formats/messages.ts'
import { responses } from './formats/responses.ts'
import { type Act, piecesOf, readScript } from './script.ts'

export interface ModelRequest {
  method: string
  path: string
  headers: IncomingMessage['headers']
  body: Json
  heard?: Heard
  /** Nothing but a name for the conversation is wanted. */
  forName?: boolean
  status: number
  usage: Count & { output: number }
  /** The caller hung up before the end. */
  left: boolean
}

export interface ModelServiceNeeds {
  port?: number
  /** The one key that it takes; without one it takes everybody, like a server of one's own. */
  key?: string
  models?: string[]
  /** More input than this is refused. */
  window?: number
  /** Lists say how much that is; many services don't. */
  tellsWindow?: boolean
  /** It takes neither pictures nor its own thoughts back, like some servers of one's own. */
  plain?: boolean
  /** Scripts for messages that aren't scripts themselves: whoever says these words gets what is written here. */
  plays?: Record<string, string>
  /** What it calls every conversation. Without it, it has no names for them. */
  title?: string
}

export type ModelService = Awaited<ReturnType<typeof startModelService>>

const formats: [RegExp, Format][] = [
  [/^\/v1\/chat\/completions$/, chat],
  [/^\/v1\/responses$/, responses],
  [/^\/v1\/messages$/, messages],
  [/^\/v1beta\/models\/.+:streamGenerateContent$/, google],
]

/** For each format, where its paths begin. */
const roots = { chat: '/v1', responses: '/v1', messages: '/v1', google: '/v1beta' }

export async function startModelService({
  port = 0,
  key,
  models = ['stand-in'],
  window = Infinity,
  tellsWindow = false,
  plain = false,
  plays = {},
  title = '',
}: ModelServiceNeeds = {}) {
  const requests: ModelRequest[] = []
  const failures = new Map<string, number>()
  const count = createCache()
  let calls = 0

  function refuse(response: ServerResponse, status: number, type: string, message: string, headers = {}) {
    response.writeHead(status, { 'content-type': 'application/json', ...headers })
    response.end(JSON.stringify({ type: 'error', error: { type, code: type, status: type, message, param: null } }))
  }

  const server = createServer(async (request, response) => {
    const path = decodeURIComponent(new URL(request.url ?? '/', 'http://here').pathname)
    let text = ''
    for await (const piece of request.setEncoding('utf8')) text += piece
    const usage = { input: 0, cached: 0, written: 0, output: 0 }
    const known: ModelRequest = {
      ...{ method: request.method!, path, headers: request.headers, body: text ? JSON.parse(text) : {} },
      ...{ status: 200, usage, left: false },
    }
    response.on('close', () => {
      known.status = response.statusCode
      known.left = !response.writableEnded
    })
    requests.push(known)
    const shown = keyIn(request.headers)
    if (key && shown !== key) return refuse(response, 401, 'invalid_api_key', `Incorrect API key provided: ${shown}.`)
    if (path === '/v1/models' || path === '/v1beta/models') {
      response.writeHead(200, { 'content-type': 'application/json' })
      return response.end(JSON.stringify(path === '/v1/models' ? list() : googleList()))
    }
    const format = formats.find(([pattern]) => pattern.test(path))?.[1]
    if (!format) return refuse(response, 404, 'not_found_error', `Unknown request URL: ${request.method} ${path}`)
    try {
      JSON.parse(text, refuseHalves)
      const heard = (known.heard = format.read(known.body, path))
      known.forName = [heard.said[0], heard.said.at(-1)].some((one) => one?.text.startsWith('Name this conversation'))
      if (!models.includes(heard.model))
        return refuse(response, 404, 'model_not_found', `The model '${heard.model}' does not exist`)
      if (plain && heard.said.some(({ images }) => images)) throw new Refused('image input is not supported')
      if (plain && /"reasoning_content"/.test(text)) throw new Refused("property 'reasoning_content' is unsupported")
      const tokens = Object.assign(usage, count(heard))
      if (tokens.input > window) {
        const message = `prompt is too long: ${tokens.input} tokens > ${window} maximum`
        return refuse(response, 400, 'context_length_exceeded', message)
      }
      const wanted: Act[] = known.forName ? [{ do: 'say', text: title }] : actsFor(heard, plays)
      const acts = withoutPast(wanted, path + JSON.stringify(heard.said))
      const refusal = acts.find((act) => act.do === 'refuse')
      if (refusal?.do === 'refuse') {
        const usual = { 401: 'authentication_error', 429: 'rate_limit_error', 529: 'overloaded_error' }[refusal.status]
        const headers = refusal.after ? { 'retry-after': refusal.after } : {}
        return refuse(response, refusal.status, refusal.type || usual || 'api_error', 'Not now', headers)
      }
      if (acts.some((act) => act.do === 'silent')) return
      response.writeHead(200, { 'content-type': 'text/event-stream; charset=utf-8', 'cache-control': 'no-cache' })
      const voice = format.speak((event) => response.write(event), heard.model, tokens, known.body)
      await play(acts, voice, response, usage)
    } catch (error) {
      if (!(error instanceof Refused)) return refuse(response, 500, 'api_error', String(error))
      refuse(response, 400, 'invalid_request_error', error.message)
    }
  })

  const list = () => ({
    object: 'list',
    data: models.map((id) => ({
      ...{ id, object: 'model', type: 'model', display_name: id, created: 1, owned_by: 'here' },
      // Each format has its own word for it.
      ...(tellsWindow && { context_length: window, max_input_tokens: window }),
    })),
    has_more: false,
  })
  const googleList = () => ({
    models: models.map((id) => ({
      ...{ name: `models/${id}`, displayName: id, supportedGenerationMethods: ['generateContent'] },
      ...(tellsWindow && { inputTokenLimit: window }),
    })),
  })

  /** What has gone wrong as often as it was to, for this very request, goes well from now on. */
  function withoutPast(acts: Act[], request: string): Act[] {
    return acts.filter((act, at) => {
      if (!['refuse', 'fail', 'cut', 'close', 'silent'].includes(act.do)) return true
      const name = `${at} ${request}`
      const times = (failures.get(name) ?? 0) + 1
      failures.set(name, times)
      return times <= (act.do === 'refuse' ? act.times : 1)
    })
  }

  async function play(acts: Act[], voice: Voice, response: ServerResponse, usage: ModelRequest['usage']) {
    let pace = 0
    let due = performance.now()
    let thought = 0
    let called = false
    const speak = async (pieces: Iterable<string>, say: (piece: string) => void) => {
      for (const piece of pieces) {
        if (response.destroyed) return
        say(piece)
        usage.output += tokensOf(piece)
        // Paces below a millisecond, which no timer keeps, hold on the average.
        due = Math.max(due + pace, performance.now() - 50)
        if (due > performance.now() + 1) await pause(due - performance.now())
      }
    }
    voice.begin()
    for (const [at, act] of acts.entries()) {
      if (response.destroyed) return
      const before = usage.output
      if (act.do === 'pace') pace = act.ms
      else if (act.do === 'wait') await pause(act.ms)
      else if (act.do === 'keep') {
        for (let left = act.ms; left > 0 && !response.destroyed; left -= 100) {
          response.write(': still here\n\n')
          await pause(Math.min(left, 100))
        }
      } else if (act.do === 'think') {
        await speak(piecesOf(act.text), voice.think)
        thought += usage.output - before
      } else if (act.do === 'say') await speak(piecesOf(act.text), voice.say)
      else if (act.do === 'clock') await speak(times(act.count), voice.say)
      else if (act.do === 'call') {
        called = true
        usage.output += tokensOf(act.input)
        const isWhole = acts[at + 1]?.do !== 'full'
        const pieces = act.input.match(/[\s\S]{1,12}/g) ?? []
        voice.call(`call_${++calls}`, act.name, isWhole ? pieces : pieces.slice(0, -1), isWhole)
      } else if (act.do === 'cut') {
        await pause(20)
        return response.destroy()
      } else if (act.do === 'close') return response.end()
      else if (act.do === 'fail') {
        voice.fail()
        return response.end()
      } else if (act.do === 'full' || act.do === 'filter') {
        voice.end(act.do === 'full' ? 'length' : 'filter', { output: usage.output, thought })
        return response.end()
      }
    }
    voice.end(called ? 'calls' : 'done', { output: usage.output, thought })
    response.end()
  }

  await new Promise<void>((done) => server.listen(port, '127.0.0.1', done))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return {
    url,
    models,
    /** What stands as the address in settings, for each format. */
    address: (format: keyof typeof roots) => url + roots[format],
    requests,
    /** Those that wanted an answer of a model. */
    asked: () => requests.filter(({ heard, forName }) => heard && !forName),
    named: () => requests.filter(({ forName }) => forName),
    /** From now on it takes another key only, and repeats the one that it refuses, as some do. */
    revoke: (next = 'another') => {
      key = next
    },
    async end() {
      server.closeAllConnections()
      await new Promise((done) => server.close(done))
    },
  }
}

/** Node takes half a character; the readers of real services don't. */
function refuseHalves(_: string, value: unknown) {
  if (typeof value === 'string' && /\p{Cs}/u.test(value)) {
    throw new Refused('The request body is not valid JSON: no low surrogate in string')
  }
  return value
}

const keyIn = ({ authorization, ...headers }: IncomingMessage['headers']) =>
  headers['x-api-key'] ?? headers['x-goog-api-key'] ?? authorization?.replace(/^Bearer /, '')

function* times(count: number) {
  for (let n = 0; n < count; n++) yield `${Date.now()} `
}

/** What the script of the newest message that has one says for this request; without any, a short answer. */
function actsFor({ said }: Heard, plays: Record<string, string>): Act[] {
  const scriptIn = (text: string) => {
    const words = Object.keys(plays).find((words) => text.includes(words))
    return readScript(text) ?? (words === undefined ? null : readScript(`play\n${plays[words]}`))
  }
  const at = said.findLastIndex(({ who, text }) => who === 'person' && scriptIn(text))
  const last = said.at(-1)?.text ?? ''
  const unheard: Act[] = [{ do: 'say', text: `I heard ${tokensOf(last)} tokens: ${last.slice(0, 60)}` }]
  if (at < 0) return unheard
  // Each part is played once: what the tools brought back, or the person, comes between two of them.
  const before = said
    .slice(0, at + 1)
    .map(({ text }) => text)
    .join('\n')
  let part = Number([...before.matchAll(/I have played (\d+) parts/g)].at(-1)?.[1] ?? 0)
  for (let next = at + 1; next < said.length; next++) {
    if (said[next]!.who !== 'model' && said[next - 1]!.who === 'model') part++
  }
  // Whoever goes on from a summary gets the next part.
  const isSummary = at < said.length - 1 && said.at(-1)!.who === 'person' && /summar/i.test(last)
  if (isSummary) return [{ do: 'say', text: `I have played ${part} parts.` }]
  return scriptIn(said[at]!.text)?.[part] ?? unheard
}
