import type { RunningCommand } from '#engine/run/run.ts'

export interface AgentCommand {
  turn: string
  /** Where it works. */
  folder: string
  began: number
  command: Pick<RunningCommand, 'line' | 'output' | 'ended' | 'stop'>
}

/** The agent's commands that run in this Engine, each by the row that shows it. */
export function createRunningCommands() {
  const running = new Map<string, AgentCommand>()
  return {
    add(call: string, one: AgentCommand) {
      running.set(call, one)
      void one.command.ended.then(() => running.delete(call))
    },
    ofTurn: (turn: string) => [...running].filter(([, one]) => one.turn === turn),
    /** For the person, who lets the agent go on. Answers false when none of that name runs here. */
    stop(call: string): boolean {
      const one = running.get(call)
      one?.command.stop()
      return one !== undefined
    },
  }
}

export type RunningCommands = ReturnType<typeof createRunningCommands>
