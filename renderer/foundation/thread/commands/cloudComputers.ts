import type { HostApi } from '#core/bridge/hostApi.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

export type ComputerWaitReason = 'pacing' | 'limit' | 'capacity' | 'preserving' | 'setup'
type Host = Pick<HostApi, 'request'>

/** What the code for cloud computers offers to conversations. */
export interface CloudComputers {
  /** The computer behind a shared conversation. */
  cloudThreadComputer(host: Host, conversationId: string, accountId?: string | null): Promise<string | null>
  waitForComputer(
    host: Host,
    computerId: string,
    options: {
      operationKey: OperationKey
      accountId?: string
      signal: AbortSignal
      sleep(ms: number): Promise<void>
      onWaiting(waiting: { reason: ComputerWaitReason }): void
    },
  ): Promise<ComputerWait>
  /** What the person must know after the start, if work was lost. */
  workLossNotice(
    host: Host,
    computerId: string,
    started: { kind: 'started'; workLost: boolean },
    accountId?: string | null,
  ): Promise<string | null>
  startWaitText(reason: ComputerWaitReason, phase?: 'waiting' | 'gave_up'): TextKey
}

export type ComputerWait =
  | { kind: 'started'; workLost: boolean }
  | { kind: 'gave_up'; reason: ComputerWaitReason }
  | { kind: 'failed' }
  | { kind: 'cancelled' }
