/**
 * Sends a request until somebody answers it, but never for longer than a person waits. All tries carry what the first
 * one did, so whoever takes it twice does it once.
 */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Clock, pause } from '#core/clock.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { type Answer, isTemporary, isUntouched } from './failure.ts'

export interface Road {
  host: Pick<HostApi, 'request' | 'state' | 'onState'>
  clock: Clock
}

export interface Tries {
  attempts?: number
  /** An answer that no other try would change, though it looks as if. */
  isFinal?(answer: RequestResult): boolean
}

export type Settled =
  | { answer: RequestResult; tries: number }
  /** `untouched`: nothing has happened, for sure. No tries: the request broke its own rules, and would again. */
  | { answer: null; tries: number; untouched: boolean }

const limitMs = 60_000
const firstPauseMs = 400

/** `build` is asked before each try, because what the request says may have changed. */
export async function requestWithRetry(
  { host, clock }: Road,
  build: () => RequestEnvelope,
  { attempts = 4, isFinal = () => false }: Tries = {},
): Promise<Settled> {
  const endsAt = clock.elapsed() + limitMs
  let untouched = true
  let tries = 0
  for (let envelope: RequestEnvelope | undefined; tries < attempts && clock.elapsed() < endsAt; tries++) {
    if (envelope) {
      await pause(clock, firstPauseMs * 2 ** (tries - 1))
      const isThere = envelope.target === 'platform' || (await isEngineReady({ host, clock }, endsAt))
      if (!isThere || clock.elapsed() >= endsAt) break
    }
    try {
      envelope = build()
    } catch {
      break
    }
    const answer = await within(clock, endsAt - clock.elapsed(), host.request(envelope))
    if (answer && (!isTemporary(answer) || isFinal(answer))) return { answer, tries: tries + 1 }
    untouched &&= isUntouched(answer)
  }
  return { answer: null, tries, untouched }
}

/** Waits while the Engine starts. False when it won't come back by itself, or not in time. */
function isEngineReady({ host, clock }: Road, endsAt: number) {
  return new Promise<boolean>((done) => {
    const end = (ready: boolean) => {
      cancel()
      off()
      done(ready)
    }
    const look = ({ engine: { state } }: HostState) => {
      if (state === 'ready') end(true)
      else if (state === 'unavailable' || state === 'stopped') end(false)
    }
    const cancel = clock.after(endsAt - clock.elapsed(), () => end(false))
    const off = host.onState(look)
    host.state().then(look, () => end(true))
  })
}

/** Neither a refusal of the host nor silence is an answer. */
function within(clock: Clock, ms: number, answer: Promise<RequestResult>) {
  return new Promise<Answer>((done) => {
    const end = (answer: Answer) => {
      cancel()
      done(answer)
    }
    const cancel = clock.after(ms, () => end(null))
    answer.then(end, () => end(null))
  })
}
