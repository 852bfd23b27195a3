import type { RunningCommand } from '#engine/run/run.ts'

/** The agent's commands that run in this Engine, so that the person can end one and let the agent go on. */
export function createCommandStops() {
  const running = new Map<string, () => void>()
  return {
    /** `call`: the row that shows it. */
    add(call: string, { stop, ended }: Pick<RunningCommand, 'stop' | 'ended'>) {
      running.set(call, stop)
      void ended.then(() => running.delete(call))
    },
    /** Answers false when none of that name runs here. */
    stop(call: string): boolean {
      const stop = running.get(call)
      stop?.()
      return stop !== undefined
    },
  }
}
