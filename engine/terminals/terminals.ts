/** The terminals in which the agent's commands run: one for a conversation, another only while the first is busy. */
import { randomUUID } from 'node:crypto'
import type { Run } from '#engine/run/run.ts'
import { type CommandInTerminal, createTerminal, type Terminal } from './terminal.ts'

export type Terminals = ReturnType<typeof createTerminals>

/** So many conversations keep theirs. */
const mostThreads = 50

export function createTerminals({ run }: { run: Pick<Run, 'begin' | 'shell' | 'endSharing'> }) {
  /** The one that was used last stands last. */
  const threads = new Map<string, Terminal[]>()

  function findFree(thread: string): { terminal: Terminal; isNew: boolean } {
    const all = (threads.get(thread) ?? []).filter(({ isOver }) => !isOver)
    const free = all.find(({ isBusy }) => !isBusy)
    const terminal = free ?? createTerminal({ id: randomUUID(), name: nameBeside(all), run, thread })
    threads.delete(thread)
    threads.set(thread, free ? all : [...all, terminal])
    return { terminal, isNew: !free }
  }

  function forgetOldest() {
    for (const [thread, all] of threads) {
      if (threads.size <= mostThreads) return
      if (!all.some(({ isBusy, isOver }) => isBusy && !isOver)) forget(thread)
    }
  }

  function forget(thread: string) {
    for (const one of threads.get(thread) ?? []) one.end()
    threads.delete(thread)
    run.endSharing(thread)
  }

  return {
    /** Another one with each Engine: none of them outlives it. */
    instance: randomUUID(),

    /** Begins a command in a free terminal. Where there are no terminals it runs without. */
    async begin(thread: string, line: string, given: CommandInTerminal) {
      const { terminal, isNew } = findFree(thread)
      forgetOldest()
      const command = await terminal.command(line, given)
      if (!command.isShown) threads.delete(thread)
      return { command, isNew: isNew && command.isShown }
    },

    of: (thread: string): readonly Terminal[] => threads.get(thread) ?? [],

    running: () => [...threads.values()].flat().filter(({ isBusy, isOver }) => isBusy && !isOver),

    /** With a conversation ends what still runs in its terminals: nobody could reach it any more. */
    forget,
  }
}

function nameBeside(others: readonly Terminal[]): string {
  const names = new Set(others.map(({ name }) => name))
  for (let n = 1; ; n++) {
    const name = n === 1 ? 'Agent' : `Agent ${n}`
    if (!names.has(name)) return name
  }
}
