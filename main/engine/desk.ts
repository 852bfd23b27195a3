/** What a supervisor shares with the loops that start and watch its Engine. */
import type { Environment, Program } from '#main/run/run.ts'
import type { EngineProbes } from './handshake.ts'
import type { BrowserIdentity, EngineNeeds } from './needs.ts'
import type { Rest } from './rest.ts'
import type { EngineView } from './view.ts'

/** The process behind an Engine, for who must be sure to speak to that very program. */
export interface LaunchFacts {
  /** The real path of its program. */
  executable: string
  /** Whether that file is still the one that was started. */
  same(): boolean
  /** Its runtime folder. */
  dataDir: string
  pid: number
  env: Environment
}

/** Everything that a supervisor holds of its Engine. */
export interface Held {
  endpoint: URL | null
  token: string | null
  program: Program | null
  /** The process of an Engine taken over from an earlier run, which this one must stop. */
  ownedPid: number | null
  /** The record that this run wrote or took over. */
  record: { path: string; token: string } | null
  launch: LaunchFacts | null
  env: Environment
  browserIdentity: BrowserIdentity | null
  /** The Engine knows another owner of the browser tools than this run. */
  browserRecovery: boolean
}

export interface Desk {
  held: Held
  needs: EngineNeeds
  probes: EngineProbes
  rest: Rest
  stopping: AbortSignal
  /** Somebody needs an Engine here: without one that was left, it is started. */
  wanted(): boolean
  view(): EngineView
  /** Changes the view and tells everyone; does nothing once the supervisor was stopped. */
  set(patch: Partial<EngineView>): void
  /** What a ready Engine has to say, if anything. */
  readyMessage(): string | null
  browserNeedsRestart(): void
  forgetOwnRecord(): void
}
