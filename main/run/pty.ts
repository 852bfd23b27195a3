/** Starts programs that see a terminal of their own. What makes these has native code, and is loaded when first needed. */
import type { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { basename, isAbsolute } from 'node:path'
import type { Environment } from './run.ts'

export interface PtySize {
  cols: number
  rows: number
}

export interface PtyStart {
  folder: string
  environment: Environment
  size: PtySize
}

/** A program in a terminal. `kill` reaches all of its process group. */
export interface PtyProgram {
  readonly pid: number
  /** Another program runs in front of the one that was started. */
  readonly isBusy: boolean
  onOutput(hear: (text: string) => void): void
  onExit(hear: (code: number) => void): void
  write(text: string): void
  resize(size: PtySize): void
  pause(): void
  resume(): void
  /** What a program hears when its terminal is closed. It may tidy up. */
  hangUp(): void
  kill(): void
}

export type StartInPty = (path: string, args: string[], start: PtyStart) => PtyProgram

export async function loadPty(system: NodeJS.Platform = process.platform): Promise<StartInPty> {
  const { spawn } = await import('@lydell/node-pty')
  const windows = system === 'win32'

  return (path, args, { folder, environment, size }) => {
    if (!isAbsolute(path) && !windows) throw new Error(`Not a whole path: ${path}`)
    const pty = spawn(path, args, { name: 'xterm-256color', cwd: folder, env: environment, encoding: 'utf8', ...size })
    // Typing into a program that ends just then is no failure of ours. Without a listener of its own it would end the host.
    ;(pty as unknown as EventEmitter).on('error', () => {})
    const signal = (pid: number, name: NodeJS.Signals) => {
      try {
        process.kill(pid, name)
      } catch {
        // It has ended by itself.
      }
    }
    return {
      pid: pty.pid,
      get isBusy() {
        if (system === 'linux') return groupInFront(pty.pid) !== pty.pid
        // Windows doesn't tell, so it could be.
        return windows || basename(pty.process).replace(/^-/, '') !== basename(path)
      },
      onOutput: (hear) => void pty.onData(hear),
      onExit: (hear) => void pty.onExit(({ exitCode }) => hear(exitCode)),
      write: (text) => pty.write(text),
      resize({ cols, rows }) {
        try {
          pty.resize(cols, rows)
        } catch {
          // It has just ended.
        }
      },
      pause: () => pty.pause(),
      resume: () => pty.resume(),
      hangUp: () => (windows ? pty.kill() : signal(pty.pid, 'SIGHUP')),
      kill() {
        if (windows) return pty.kill()
        signal(-pty.pid, 'SIGKILL')
        signal(pty.pid, 'SIGKILL')
      },
    }
  }
}

/** The process group that the keys of a program's terminal reach; the program's own when it is gone. */
function groupInFront(pid: number): number {
  try {
    const text = readFileSync(`/proc/${pid}/stat`, 'utf8')
    // The second field is a name that may hold anything; its last ")" ends it.
    return Number(text.slice(text.lastIndexOf(')') + 2).split(' ')[5])
  } catch {
    return pid
  }
}
