/** How missions, workers and receipts are called, and by which mark one knows them. */
import type { FleetReceipt } from '#core/engine/fleet.ts'
import { translateWithFallback } from '#renderer/foundation/texts/ownWords.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/** "resting" is a quiet ring: nothing happens there. */
export type BoardMark = 'running' | 'ready' | 'needs-you' | 'blocked' | 'resting'

const marks =
  (table: Readonly<Record<string, BoardMark>>) =>
  (status: string): BoardMark =>
    Object.hasOwn(table, status) ? table[status]! : 'resting'

export const runStateMark = marks({
  ...{ running: 'running', completed: 'ready', ready: 'ready', failed: 'blocked', paused: 'needs-you' },
})

export const workerStateMark = marks({
  ...{ busy: 'running', running: 'running', online: 'ready', completed: 'ready' },
  ...{ unhealthy: 'blocked', failed: 'blocked', draining: 'needs-you' },
})

export const receiptStateMark = marks({
  ...{ pass: 'ready', partial: 'needs-you', fail: 'blocked', timeout: 'blocked' },
})

export const runWord = (status: string): string => translateWithFallback(`fleet.run.${status}`, status)
export const workerWord = (status: string): string =>
  translateWithFallback(`fleet.worker.${status}`, translateWithFallback(`fleet.run.${status}`, status))

/** "skip" is the result of an attempt that nothing has checked, whether its task is done or not. */
export function resultWord({
  result,
  retry_eligible: isOpen,
}: Pick<FleetReceipt, 'result' | 'retry_eligible'>): string {
  if (result === 'skip') return translate(isOpen ? 'fleet.run.cancelled' : 'recovery.unchecked')
  return result === 'fail' ? translate('fleet.run.failed') : translateWithFallback(`fleet.result.${result}`, result)
}

/** The parts that there are, in one line. */
export const inLine = (...parts: (string | number | null | undefined | false)[]): string =>
  parts.filter((part) => part || part === 0).join(' · ')
