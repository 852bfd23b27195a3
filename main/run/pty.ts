/** Starts programs that see a terminal of their own. What makes these has native code, and is loaded when first needed. */
import type { EventEmitter } from 'node:events'
import { systemClock } from '#core/clock.ts'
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
  /** Another program runs in its terminal: in front of the one that was started, or behind it. */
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

export async function loadPty(system: NodeJS.Platform = process.platform, clock = systemClock): Promise<StartInPty> {
  if (system !== 'win32') return (await import('./unixPty.ts')).loadUnixPty(clock)
  const { spawn } = await import('@lydell/node-pty')

  return (path, args, { folder, environment, size }) => {
    const pty = spawn(path, args, { name: 'xterm-256color', cwd: folder, env: environment, encoding: 'utf8', ...size })
    // Typing into a program that ends just then is no failure of ours. Without a listener of its own it would end the host.
    ;(pty as unknown as EventEmitter).on('error', () => {})
    return {
      pid: pty.pid,
      // Windows doesn't tell, so it could be.
      isBusy: true,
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
      hangUp: () => pty.kill(),
      kill: () => pty.kill(),
    }
  }
}
