/** Asks a running Engine once a second whether it still answers. */
import { type Clock, onTheBeat } from '#core/clock.ts'
import { describeFailure, type EngineIdentity, type EngineProbes } from './handshake.ts'
import type { Rest } from './rest.ts'
import type { EngineConnection } from './view.ts'

export interface HealthWatch {
  clock: Clock
  probes: EngineProbes
  rest: Rest
  stopped(): boolean
  /** The second miss in a row, and the first answer after misses. */
  silent(): void
  answers(): void
  /** Each answer tells what has changed. */
  hear(answer: EngineIdentity): void
}

export const hungAfterMs = 10_000

/** Silence is forgiven until it has lasted this long, and for as many questions. */
export const isHung = (misses: number, silenceMs: number) => misses >= 4 && silenceMs >= hungAfterMs

/**
 * Ends when the supervisor was stopped, the process has gone, or it has been silent for 10 s and 4 questions. With
 * `note` it also finds out whether anything still listens there, and says so.
 */
export async function watchHealth(
  { endpoint, token }: EngineConnection,
  { clock, probes, rest, stopped, silent, answers, hear }: HealthWatch,
  gone: () => boolean,
  note?: (text: string) => void,
): Promise<'stopped' | 'gone' | 'hung'> {
  const over = () => (stopped() ? 'stopped' : gone() ? 'gone' : null)
  let misses = 0
  let firstMiss = 0
  let listener = 'unavailable'
  for (;;) {
    if (rest.paused) await rest.waitWhilePaused(() => over() !== null)
    else await rest.sleep(onTheBeat(clock, 1000, 1000))
    const before = over()
    if (before) return before
    if (rest.paused) continue
    const failure = await probes.checkEngineHandshake(endpoint, token, { limitMs: 2000 }).then((answer) => {
      if (!over()) hear(answer)
      return null
    }, describeFailure)
    const after = over()
    if (after) return after
    if (failure === null) {
      if (misses > 0) answers()
      misses = 0
      continue
    }
    misses++
    if (misses === 1) {
      firstMiss = clock.elapsed()
      if (note) {
        listener = 'pending'
        const asked = firstMiss
        void probes.probeEngineHealth(endpoint, 2000).then((result) => {
          if (asked === firstMiss) listener = `${result} in ${clock.elapsed() - asked} ms`
        })
      }
    }
    if (misses === 2) silent()
    const silence = clock.elapsed() - firstMiss
    if (isHung(misses, silence)) {
      note?.(
        `Runtime info ${failure} after ${silence} ms; first-miss listener probe ${listener}; ${misses} missed probes`,
      )
      return 'hung'
    }
  }
}

/** The same for an Engine that another run looks after: when it misses twice, we need one of our own. */
export async function untilSilent(
  { endpoint, token }: EngineConnection,
  { clock, probes, rest, stopped, hear }: HealthWatch,
): Promise<'stopped' | 'lost'> {
  for (let misses = 0; misses < 2; ) {
    if (rest.paused) await rest.waitWhilePaused(stopped)
    else await rest.sleep(onTheBeat(clock, 1000, 1000))
    if (stopped()) return 'stopped'
    if (rest.paused) continue
    misses = await probes.checkEngineHandshake(endpoint, token).then(
      (answer) => {
        hear(answer)
        return 0
      },
      () => misses + 1,
    )
  }
  return stopped() ? 'stopped' : 'lost'
}
