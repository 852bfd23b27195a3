/** What the host knows of a main window, from before its page runs until it is closed. */
import type { ShellWindow } from '#desktop/shell.ts'
import type { EngineSupervisor } from '#main/engine/supervisor.ts'

export interface WindowContext {
  readonly window: ShellWindow
  /** The key under which its bounds are kept. */
  slot: string
  /** The folder that it shows, as a real path. */
  folder: string | null
  engine: EngineSupervisor | null
  /** Stops following the Engine's view. */
  unwatch(): void
  /** The Engine's commit when it was first ready for this page and folder; undefined until then. */
  startCommit: string | null | undefined
  /** A ready Engine said another commit since. */
  updated: boolean
  /** Open streams of its page, by their id. */
  readonly subscriptions: Map<string, AbortController>
}

/** The main windows by the id of their page, in the order in which they were opened. */
export type WindowContexts = Map<number, WindowContext>

export const liveContexts = (windowContexts: WindowContexts) =>
  [...windowContexts.values()].filter(({ window }) => !window.closed)
