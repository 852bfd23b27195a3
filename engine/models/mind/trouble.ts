/** What went wrong with a request, and what that means for the turn. */
import { redactSecrets } from '#core/secrets/redact.ts'
import { Endless } from '#engine/models/bounded.ts'
import { NoAnswer } from './fetch.ts'

export type TroubleKind =
  /** The key isn't taken, or something that only the account's owner can change. */
  | 'key'
  | 'access'
  /** These pass. */
  | 'limited'
  | 'busy'
  | 'broken'
  | 'away'
  /** More than the model takes at once. */
  | 'long'
  /** The answer was stopped for what it says, or the question was. */
  | 'filter'
  /** It writes and writes. */
  | 'endless'
  /** Asking again would change nothing. */
  | 'refused'

export class Trouble extends Error {
  readonly kind: TroubleKind
  readonly status: number | undefined
  /** How long the service wants to be left alone. */
  readonly waitMs: number | undefined
  /** `words` are the service's own. Nobody keeps the error that this was made of: it holds the whole request. */
  constructor(kind: TroubleKind, words: string, { status, waitMs }: { status?: number; waitMs?: number } = {}) {
    super(words)
    this.name = 'Trouble'
    this.kind = kind
    this.status = status
    this.waitMs = waitMs
  }
}

interface Failure {
  name?: string
  message?: string
  code?: unknown
  type?: unknown
  status?: unknown
  statusCode?: number
  responseHeaders?: Record<string, string>
  responseBody?: string
  /** What came in the middle of an answer, and isn't in the service's format. */
  value?: unknown
  cause?: unknown
}

/** `key` is taken out of whatever the service says. `now` is for services that name a time. */
export function troubleOf(error: unknown, key: string | null, now: number): Trouble {
  if (error instanceof Trouble) return error
  const causes = causesOf(error)
  const failure = causes[0] ?? {}
  const clean = (text: string) => redactSecrets(key ? text.replaceAll(key, '…') : text).slice(0, 1000)
  const words = clean(saidIn(failure.value) || failure.message?.trim() || saidIn(failure.responseBody) || noReason)
  // The system's own patience ends at about the same time as ours.
  const isAway = causes.some((cause) => cause instanceof NoAnswer || /TIMEOUT/.test(String(cause.code)))
  if (isAway) return new Trouble('away', words)
  const endless = causes.find((cause) => cause instanceof Endless)
  if (endless) return new Trouble('endless', endless.message)
  // The question can't even be put into this format.
  if (/^AI_(Unsupported|InvalidPrompt|InvalidArgument)/.test(failure.name ?? '')) return new Trouble('refused', words)

  // Servers of one's own often give no more than words.
  const status = failure.statusCode ?? statusNamed(failure) ?? (tooLong.test(words) ? 413 : undefined)
  const waitMs = waitIn(failure.responseHeaders, now)
  // A line that drops in the middle comes as an error of an answer that had begun well.
  if (status === undefined || status < 400) {
    const isElsewhere = causes.some(({ message = '' }) => /unexpected redirect/i.test(message))
    if (isElsewhere) return new Trouble('refused', 'The service wants to be asked at another address.')
    const code = causes.map((cause) => cause.code).find((code) => typeof code === 'string')
    // One that was open from before may have been closed meanwhile: that says nothing about the service.
    const isLine = status !== undefined || !code || /SOCKET|RESET|PIPE/.test(code)
    return isLine ? new Trouble('broken', words) : new Trouble('away', clean(causes.at(-1)!.message || words))
  }
  const kind = kindOf(status, `${words}\n${failure.responseBody ?? ''}`)
  return new Trouble(kind, words, { status, ...(waitMs !== undefined && { waitMs }) })
}

function causesOf(error: unknown): Failure[] {
  const causes: Failure[] = []
  for (let cause = error; typeof cause === 'object' && cause && causes.length < 8; cause = (cause as Failure).cause) {
    causes.push(cause)
  }
  return causes.length ? causes : [{ message: String(error) }]
}

const noReason = 'No reason was given.'

/** The service's own words, wherever it has put them. What isn't JSON is mostly a page of whoever stands between. */
function saidIn(answer: unknown): string {
  if (typeof answer === 'string') {
    try {
      return saidIn(JSON.parse(answer))
    } catch {
      const page = /<title>([^<]*)/i.exec(answer)?.[1] ?? answer.replace(/<[^>]*>/g, ' ')
      return page.replace(/\s+/g, ' ').trim()
    }
  }
  if (typeof answer !== 'object' || !answer) return ''
  const { error, message, detail, msg } = answer as Record<string, unknown>
  const inner = Array.isArray(answer) ? answer : [error, message, detail, msg]
  return inner.map(saidIn).find(Boolean) ?? ''
}

/** In the middle of an answer a failure has a name only, or a number. */
function statusNamed({ type, code, status }: Failure): number | undefined {
  if (typeof code === 'number' && code >= 400) return code
  const name = [type, code, status].filter((one) => typeof one === 'string').join(' ')
  if (/rate_limit|RESOURCE_EXHAUSTED/i.test(name)) return 429
  if (/overloaded|UNAVAILABLE/i.test(name)) return 529
  if (/server_error|api_error|internal/i.test(name)) return 500
  return undefined
}

const unpaid = /insufficient_quota|exceeded your current quota|credit balance|billing|payment required/i
const tooLong =
  /context.?(length|window|size|limit)|maximum context|(prompt|input|request|message)s? (is|are) too (long|large)|too many (input )?tokens|input token count|reduce the length/i

function kindOf(status: number, said: string): TroubleKind {
  if (status === 401) return 'key'
  if (status === 402 || status === 403 || unpaid.test(said)) return 'access'
  if (status === 400 && /api.?key (not valid|expired|invalid)|invalid.?api.?key/i.test(said)) return 'key'
  if (status === 404 && /model/i.test(said)) return 'access'
  if (status === 413 || ((status === 400 || status === 422) && tooLong.test(said))) return 'long'
  if (status === 429) return 'limited'
  if (status === 408 || status === 409 || status >= 500) return 'busy'
  return 'refused'
}

function waitIn(headers: Record<string, string> = {}, now: number): number | undefined {
  const ms = Number(headers['retry-after-ms'] || Number.NaN)
  if (ms >= 0) return ms
  const after = headers['retry-after']
  if (!after) return undefined
  const seconds = Number(after)
  const wait = Number.isNaN(seconds) ? Date.parse(after) - now : seconds * 1000
  return wait >= 0 ? wait : undefined
}

/** As pages know it: the beginning tells them what to offer the person. */
export function wordsFor({ kind, message, status }: Trouble, address: string): string {
  switch (kind) {
    case 'key':
      return `Authentication failed: ${message}`
    case 'access':
      return `Authorization failed: ${message}`
    case 'limited':
      return `Rate limited: ${message}`
    case 'busy':
      return `Server error (${status && status >= 500 ? status : 503}): ${message}`
    case 'broken':
      return `The stream closed before the end: ${message}`
    case 'away':
      return `Server error (503): ${address} doesn’t answer (${message}).`
    case 'long':
      return `The conversation is longer than the model can take: ${message}`
    case 'filter':
      return `The answer was stopped (provider stop reason \`content_filter\`). ${message}`.trim()
    case 'endless':
      return `The answer was stopped: ${message}`
    case 'refused':
      return `The model’s provider refused the request: ${message}`
  }
}
