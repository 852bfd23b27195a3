/*
 * Plays the bridge between pages and host within one process. The host registers one answer a
 * channel, or many listeners; invoke and send speak to them in the name of a caller, and both
 * sides meet in two maps keyed by channel.
 */
import { createSignal, type Signal } from '#core/signal.ts'
import type { Bridge, Caller } from '#desktop/shell.ts'

/** Values cross the bridge as JSON: what that can't hold is lost here too, and nobody shares an object. */
export const copied = <Value>(value: Value): Value =>
  value === undefined ? value : (JSON.parse(JSON.stringify(value) ?? 'null') as Value)

type Answer = (caller: Caller, ...values: unknown[]) => unknown

export interface FakeBridge {
  readonly host: Bridge
  invoke(caller: Caller, channel: string, values: unknown[]): Promise<unknown>
  send(caller: Caller, channel: string, values: unknown[]): void
}

export function createFakeBridge(): FakeBridge {
  const answers = new Map<string, Answer>()
  const listeners = new Map<string, Signal<[caller: Caller, ...values: unknown[]]>>()
  return {
    host: {
      handle(channel, answer) {
        if (answers.has(channel)) throw new Error(`"${channel}" is answered already.`)
        answers.set(channel, answer)
        return () => {
          // Another answer may have taken the channel after this one was removed; calling the
          // remover again must leave that one alone.
          if (answers.get(channel) === answer) answers.delete(channel)
        }
      },
      listen(channel, hear) {
        let signal = listeners.get(channel)
        if (!signal) listeners.set(channel, (signal = createSignal<[Caller, ...unknown[]]>()))
        return signal.on(hear)
      },
    },
    async invoke(caller, channel, values) {
      const answer = answers.get(channel)
      if (!answer) throw new Error(`Nobody answers "${channel}".`)
      try {
        // Awaited inside the try, so a rejected promise is treated as a thrown error is.
        return copied(await answer(caller, ...values))
      } catch (error) {
        // The page gets the message and nothing else of the error.
        throw new Error(error instanceof Error ? error.message : String(error))
      }
    },
    // Without a listener so far the message is lost; one that is added later doesn't hear it.
    send: (caller, channel, values) => listeners.get(channel)?.tell(caller, ...values),
  }
}
