/** For tests: a host that notes what a page asks, answers as a test says, and whose streams a test speaks on. */
import { createTestClock } from '#core/clock.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import type { StreamFrame, StreamSubscription } from '#core/records/streams.ts'

export type Answers = (request: RequestEnvelope, line: string) => RequestResult | Promise<RequestResult>
export type EngineWord = HostState['engine']['state']

export const ok = (body: unknown = {}, status = 200): RequestResult => ({ status, body })
export const refusal = (status: number, code?: string, message?: string): RequestResult => ({
  status,
  body: code || message ? { error: { code, message } } : null,
})
/** What the host answers when the answer is lost, and when nothing has left this computer. */
export const lost: RequestResult = { status: 503, body: null }
export const notConnected = refusal(503, 'not_connected')

export interface FakeLine {
  subscription: StreamSubscription
  /** The page has let go of it. */
  closed: boolean
  open(): void
  event(data: unknown, event?: string): void
  end(): void
  error(fields?: Partial<StreamFrame>): void
}

export function createFakeHost(answers: Answers = () => ok()) {
  const clock = createTestClock()
  const listeners = new Set<(state: HostState) => void>()
  const stateOf = (state: EngineWord) => ({ engine: { state } }) as HostState
  const fake = {
    clock,
    answers,
    /** Method and path, with the time since the start. */
    sent: [] as (RequestEnvelope & { at: number })[],
    lines: [] as FakeLine[],
    /** What the next subscriptions wait for. */
    opening: Promise.resolve() as Promise<void>,
    engine: 'ready' as EngineWord,
    setEngine(word: EngineWord) {
      fake.engine = word
      for (const listener of [...listeners]) listener(stateOf(word))
    },
    listening: () => listeners.size,
    line: () => fake.lines.at(-1)!,
    /** Moves time on and lets everything that is due happen. */
    wait: (ms = 0) => clock.advance(ms),
    asked: (text: string) => fake.sent.filter(({ method, path }) => `${method} ${path}`.includes(text)),
    host: {
      async request(request: RequestEnvelope) {
        fake.sent.push({ ...request, at: clock.now() - began })
        return fake.answers(request, `${request.method} ${request.path}`)
      },
      state: async () => stateOf(fake.engine),
      onState(listener: (state: HostState) => void) {
        listeners.add(listener)
        return () => void listeners.delete(listener)
      },
      async subscribe(subscription: StreamSubscription, hear: (frame: StreamFrame) => void) {
        const id = `s${fake.lines.length + 1}`
        const push = (frame: Partial<StreamFrame>) => hear({ subscription: id, kind: 'event', ...frame })
        const line: FakeLine = {
          subscription,
          closed: false,
          open: () => push({ kind: 'open' }),
          event: (data, event = 'message') => push({ frame: { event, data, id: null } }),
          end: () => push({ kind: 'end', retryable: true }),
          error: (fields) => push({ kind: 'error', ...fields }),
        }
        fake.lines.push(line)
        await fake.opening
        return () => {
          line.closed = true
        }
      },
    },
  }
  const began = clock.now()
  return fake
}

export type FakeHost = ReturnType<typeof createFakeHost>
