/** How the rest of the host sees and reaches an Engine. */
import type { EngineView } from '#core/records/hostState.ts'

export type { EngineView }

/** Where an Engine is reached. There is none while it isn't ready. */
export interface EngineConnection {
  endpoint: URL
  token: string
}

export type EngineMode =
  /** The folder's own Engine: taken over from an earlier run, or started. */
  | { kind: 'launch'; workspace: string }
  /** Somebody else's, named by a developer. */
  | ({ kind: 'attach' } & EngineConnection)
  /** One that plays back what was recorded. */
  | ({ kind: 'replay' } & EngineConnection)
