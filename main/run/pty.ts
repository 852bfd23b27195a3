/** Starts programs that see a terminal of their own. What makes these has native code, and is loaded when first needed. */
import type { EventEmitter } from 'node:events'
import { basename } from 'node:path'
import { systemClock } from '#core/clock.ts'
import type { StartInPty } from './ptyProgram.ts'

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
      busyWith: basename(path),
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
