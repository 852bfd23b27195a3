/** One tool server that runs, and what it offers. The protocol's own client is large: it is loaded with the first server. */
import type {
  CallToolResult,
  Client,
  Prompt,
  Resource,
  Tool as ServedTool,
  Transport,
} from '@modelcontextprotocol/client'
import { version } from '#core/version.ts'

/**
 * What a server can't do, in words for the person. 'sign_in': it wants them to sign in first. 'forgotten': it doesn't know us
 * any more, and so has done nothing. 'lost': nobody can say what has become of the line to it.
 */
export class ServerTrouble extends Error {
  readonly kind: 'sign_in' | 'forgotten' | 'lost' | 'other'
  constructor(message: string, kind: ServerTrouble['kind'] = 'other') {
    super(message)
    this.kind = kind
  }
  get wantsSignIn() {
    return this.kind === 'sign_in'
  }
}

export interface ConnectionNeeds {
  open(): Promise<Transport>
  /** What it has complained of, if that can be known. */
  complaint?(): string
  /** How long it may take to begin. */
  patienceMs: number
  /** Nobody wants it any more. */
  signal?: AbortSignal
  /** Its list is another one now. */
  toolsChanged(): void
  ended(): void
}

export interface CallOptions {
  signal: AbortSignal
  /** What we say about the call, for whoever knows it. */
  about?: Record<string, unknown>
  /** Hears how far it is. */
  progress?(words: string): void
  /** So long it may be silent. */
  patienceMs: number
}

export type Connection = Awaited<ReturnType<typeof connect>>

const listPatience = 20_000
const longestWords = 2000
/** More than anybody could use. */
const mostPages = 20

export async function connect({ open, complaint = () => '', patienceMs, signal, ...hears }: ConnectionNeeds) {
  const {
    Client,
    ProtocolError,
    SdkError,
    SdkErrorCode,
    SdkHttpError,
    UnauthorizedError,
    UnsupportedProtocolVersionError,
  } = await import('@modelcontextprotocol/client')
  let isOver = false

  function troubleFrom(error: unknown): Error {
    if (error instanceof ServerTrouble) return error
    const { message, cause } = error instanceof Error ? error : new Error(String(error))
    const status = error instanceof SdkHttpError ? error.status : null
    if (error instanceof UnauthorizedError || status === 401) {
      return new ServerTrouble('It wants you to sign in.', 'sign_in')
    }
    if (status === 404 || (status === 400 && /session/i.test(message))) {
      return new ServerTrouble(`It doesn’t answer at this address (${status}).`, 'forgotten')
    }
    if (error instanceof SdkError && error.code === SdkErrorCode.RequestTimeout) {
      return new ServerTrouble('The request timed out: it doesn’t answer.')
    }
    // It has answered.
    if (error instanceof ProtocolError || (error instanceof SdkError && error.code === SdkErrorCode.InvalidResult)) {
      return new ServerTrouble(message.slice(0, longestWords))
    }
    const why = cause instanceof Error && cause.message ? ` (${cause.message})` : ''
    return new ServerTrouble(complaint() || `${message}${why}`.slice(0, longestWords), 'lost')
  }

  async function begin(mode: 'legacy' | 'auto'): Promise<Client> {
    const client = new Client(
      { name: 'ridavuz', title: 'Ridavuz', version },
      {
        logger: {},
        listMaxPages: mostPages,
        versionNegotiation: { mode },
        listChanged: { tools: { autoRefresh: false, onChanged: () => hears.toolsChanged() } },
      },
    )
    client.onclose = () => {
      isOver = true
      hears.ended()
    }
    const line = await open()
    try {
      signal?.throwIfAborted()
      await client.connect(line, { timeout: patienceMs, ...(signal && { signal }) })
      return client
    } catch (error) {
      await line.close().catch(() => {})
      throw error
    }
  }

  /** Asks it something. Rejects with words for the person. */
  const ask = async <T>(question: () => Promise<T>): Promise<T> => {
    try {
      return await question()
    } catch (error) {
      throw troubleFrom(error)
    }
  }

  const client = await ask(async () => {
    try {
      return await begin('legacy')
    } catch (error) {
      // Some newer ones no longer know how older clients begin.
      if (!(error instanceof UnsupportedProtocolVersionError)) throw error
      return begin('auto')
    }
  })
  isOver = false

  return {
    get isOver() {
      return isOver
    },
    offers: (what: 'tools' | 'resources' | 'prompts') => client.getServerCapabilities()?.[what] !== undefined,
    tools: (): Promise<ServedTool[]> =>
      ask(async () => (await client.listTools(undefined, { ...inTime(), cacheMode: 'refresh' })).tools),
    resources: (abort: AbortSignal): Promise<Resource[]> =>
      ask(async () => (await client.listResources(undefined, inTime(abort))).resources),
    prompts: (abort: AbortSignal): Promise<Prompt[]> =>
      ask(async () => (await client.listPrompts(undefined, inTime(abort))).prompts),
    readResource: (uri: string, abort?: AbortSignal) =>
      ask(() => client.readResource({ uri }, { timeout: 60_000, ...(abort && { signal: abort }) })),
    prompt: (name: string, given: Record<string, string>, abort: AbortSignal) =>
      ask(() => client.getPrompt({ name, arguments: given }, { timeout: 60_000, signal: abort })),
    call: (
      name: string,
      input: Record<string, unknown>,
      { signal: abort, about, progress, patienceMs: silence }: CallOptions,
    ): Promise<CallToolResult> =>
      ask(async () => {
        const request = { name, arguments: input, ...(about && { _meta: about }) }
        try {
          return await client.callTool(request, {
            ...{ signal: abort, timeout: silence, resetTimeoutOnProgress: true },
            onprogress: ({ message, progress: done, total }) => progress?.(message ?? partOf(done, total)),
          })
        } catch (error) {
          abort.throwIfAborted()
          throw error
        }
      }),
    stop() {
      isOver = true
      client.close().catch(() => {})
    },
  }
}

/** For all parts of a list together. */
const inTime = (...abort: AbortSignal[]) => ({
  timeout: listPatience,
  signal: AbortSignal.any([AbortSignal.timeout(listPatience), ...abort]),
})

const partOf = (done: number, total: number | undefined) => (total ? `${Math.round((done / total) * 100)} %` : '')
