/**
 * Brings back the cloud computer of a shared conversation when a message finds it away. That can take minutes: a notice
 * tells the person what it waits for, and lets them give up.
 */
import { pause } from '#core/clock.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import type { ComputerWait } from './cloudComputers.ts'
import type { Frame } from './frame.ts'

/**
 * A started computer is reported as `running`; the other endings of the wait pass through
 * unchanged.
 */
export type Restored = { kind: 'running' } | Exclude<ComputerWait, { kind: 'started' }>

export function createRestore({ host, clock, store, accountId, computers, notify = () => {} }: Frame) {
  // Holds one controller for each restore under way, so that giving up reaches them all.
  const running = new Set<AbortController>()

  async function restoreComputer(conversationId: string, key: OperationKey): Promise<Restored> {
    if (!computers) return { kind: 'failed' }
    const stopped = new AbortController()
    const { signal } = stopped
    const cancel = () => stopped.abort()
    // The lookup below takes no signal. Racing it against this promise lets the person stop
    // waiting at once, though the lookup itself runs on.
    const cancelled = new Promise<'cancelled'>((done) => signal.addEventListener('abort', () => done('cancelled')))
    running.add(stopped)
    try {
      notify(translate('environment.restoring_computer'), cancel)
      const computerId = await Promise.race([computers.cloudThreadComputer(host, conversationId, accountId), cancelled])
      // Asks the signal and not the raced value, which also covers an abort just after the lookup
      // won. It must come before `computerId` is used, as that may be the word `cancelled`.
      if (signal.aborted) return { kind: 'cancelled' }
      if (!computerId) return { kind: 'failed' }
      // The start has a key derived from the message's, `vl-1` giving `vl-1-start`, so a repeat
      // with the same key asks for the same start. Each reason for waiting replaces the notice and
      // keeps the way to cancel.
      const result = await computers.waitForComputer(host, computerId, {
        operationKey: `${key}-start`,
        ...(accountId && { accountId }),
        signal,
        sleep: (ms) => pause(clock, ms),
        onWaiting: ({ reason }) => notify(translate(computers.startWaitText(reason)), cancel),
      })
      if (result.kind !== 'started') return result
      // The waiting is over, so its notice goes before a possible one about lost work.
      notify(null)
      const loss = await computers.workLossNotice(host, computerId, result, accountId)
      if (loss) notify(loss)
      return { kind: 'running' }
    } catch {
      return { kind: 'failed' }
    } finally {
      running.delete(stopped)
      notify(null)
    }
  }

  return {
    /** For the conversation of these commands. */
    restoreComputer: (key: OperationKey) => restoreComputer(store.getState().conversationId ?? '', key),
    cancelRestore() {
      for (const restore of running) restore.abort()
    },
  }
}
