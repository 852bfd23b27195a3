/**
 * What the host and the bridge to the person's screen know of each other. The bridge alone touches the screen, and asks the
 * person; it is loaded once Computer Use is on.
 */
import type { ComputerUseState } from '#core/records/computerUse.ts'
import type { HostTexts } from '#main/texts/texts.ts'

export interface ComputerUseBridgeStatus {
  running: boolean
  mode: 'ready' | 'paused' | 'stopped'
  /** Something is still held or shown there that goes in a moment. */
  cleanupPending: boolean
  /** The conversations that use the screen in their turn, each with the programs that it may use there. */
  sessions: ComputerUseState['sessions']
  pendingConsent: ComputerUseState['pendingConsent']
}

export interface ComputerUseBridge {
  readonly socketPath: string
  start(): Promise<ComputerUseBridgeStatus>
  stop(): Promise<ComputerUseBridgeStatus>
  pause(): Promise<ComputerUseBridgeStatus>
  resume(): Promise<ComputerUseBridgeStatus>
  /** Ends the use for the turns that run now. */
  stopControl(): Promise<ComputerUseBridgeStatus>
  /** The same, and what was allowed is forgotten. */
  revokeAll(): Promise<ComputerUseBridgeStatus>
  respondConsent(id: string, allow: boolean): { state: ComputerUseBridgeStatus }
  status(): ComputerUseBridgeStatus
}

export interface BridgeNeeds {
  socketPath: string
  /** Engines show the key that they were started with. */
  mayEnter(key: string): boolean
  onStateChange(status: ComputerUseBridgeStatus): void
  environment: Record<string, string | undefined>
  hostTranslate: HostTexts['hostTranslate']
  logError(context: string, error: unknown): void
}

export type CreateBridgeServer = (needs: BridgeNeeds) => ComputerUseBridge | Promise<ComputerUseBridge>
