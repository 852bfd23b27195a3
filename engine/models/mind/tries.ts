/** Waits for what passes, and says so in lines that pages make a countdown of. */
import { type Clock, pause } from '#core/clock.ts'
import type { Turn } from '#engine/agent/provider.ts'
import type { Trouble, TroubleKind } from './trouble.ts'

export interface TryNeeds {
  turn: Pick<Turn, 'signal' | 'status'>
  clock: Clock
  /** A server of the person's own. */
  own: boolean
  /** Each wait is twice the last one. */
  firstWaitMs: number
}

const mostTries = 6
const longestWait = 60_000
/** Whoever has to wait longer does better with another model. */
const mostPatience = 300_000

const reasons: Partial<Record<TroubleKind, (trouble: Trouble) => string>> = {
  limited: () => 'HTTP rate limited',
  busy: ({ status = 503 }) => `HTTP upstream ${Math.max(status, 500)}`,
  broken: () => 'stream broke off',
  away: () => 'transport no connection',
}

export function createTries({ turn, clock, own, firstWaitMs }: TryNeeds) {
  let tries = 0
  let hasWaited = false

  async function wait(ms: number) {
    let stop = () => {}
    const stopped = new Promise<void>((done) => {
      stop = done
    })
    turn.signal.addEventListener('abort', stop, { once: true })
    await Promise.race([pause(clock, ms), stopped])
    turn.signal.removeEventListener('abort', stop)
    turn.signal.throwIfAborted()
  }

  return {
    /** Completes when it is time for another try. False: there is none. */
    async again(trouble: Trouble): Promise<boolean> {
      const reason = reasons[trouble.kind]
      const ms = trouble.waitMs ?? Math.min(longestWait, firstWaitMs * 2 ** tries)
      // A server of one's own is off, or would begin anew with all that it has thought so far.
      const isHopeless = !reason || (own && trouble.kind === 'away') || ms > mostPatience
      if (isHopeless || ++tries > mostTries) return false
      await turn.status(`Retry attempt: ${reason(trouble)}, waiting ${Math.ceil(ms / 100) / 10}s`, trouble.message)
      hasWaited = true
      await wait(ms)
      return true
    },
    /** The service works again. */
    async answered() {
      if (hasWaited) await turn.status('Retry recovery: HTTP')
      hasWaited = false
    },
  }
}
