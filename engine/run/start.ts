/** One program, from its start until it has ended with everything that it has started. */
import { type ChildProcess, spawn } from 'node:child_process'
import { constants } from 'node:os'
import { join } from 'node:path'
import type { Duplex, Readable, Writable } from 'node:stream'
import type { Clock } from '#core/clock.ts'
import type { Held } from './held.ts'
import { endMarked, endMarkedInShell, type Mark, newMark } from './leftovers.ts'
import type { Output } from './output.ts'
import { type Screen, type Size, withoutScreens } from './screen.ts'
import { foldersOf } from './whereabouts.ts'

export interface Limits {
  /** Stops it from outside. */
  signal?: AbortSignal
  timeLimit?: number
  /** Bytes of output that are kept. */
  outputLimit?: number
}

export interface Ended {
  how: 'exit' | 'time' | 'stopped' | 'limit' | 'not_started'
  /** 128 and more: ended by a signal. Null when it never ran. */
  exitCode: number | null
  /** Some of the output was left out. */
  truncated: boolean
  durationMs: number
}

export interface Start extends Omit<Limits, 'outputLimit'> {
  /** The sandbox around it, or nothing. */
  inside: readonly string[]
  /** What the sandbox shows. */
  held?: Pick<Held, 'files' | 'release'> | null | undefined
  command: readonly string[]
  /** Where it writes, as a shell has it. */
  streams?: string
  /** How it is asked to end. Shells only heed the news that their terminal is gone. */
  asks?: 'TERM' | 'HUP'
  folder: string
  environment: Record<string, string>
  output: Pick<Output, 'write' | 'left'>
  errors: Pick<Output, 'write'>
  endAtLimit?: boolean
  takesInput?: boolean
  /** All that it finds on its input. */
  told?: string | Uint8Array
  /** What it writes on and is typed into, in place of pipes. */
  screen?: Screen | null
  /** Called once it has ended, or hasn't begun. */
  after?: () => void
  /** Where there is no sandbox, those of its programs end too that have left its group. */
  endsAll?: boolean
}

export interface Started {
  /** Never rejects. `failure` says why it never ran. */
  readonly ended: Promise<Ended & { failure: string }>
  input(text: string | Uint8Array): void
  /** Where its programs work by now, as far as anybody can tell. */
  folders(): string[]
  resize(size: Size): void
  stop(): void
}

const windows = process.platform === 'win32'
const grace = 2000

/**
 * Runs a program and holds on to fd 3. When whoever holds the other end lets go, or dies, everything that was started
 * here is asked to end, and made to after the grace.
 */
function kept({ command, streams = '', asks = 'TERM', screen }: Start, mark: Mark | null) {
  if (windows) return command
  const end = `${mark ? endMarkedInShell(mark) : ''}kill -KILL 0`
  // Whoever has given it an environment may have thought of the program alone.
  const keeper = `{ PATH="$PATH:/usr/bin:/bin"; read -r _ <&3; trap '' ${asks}; kill -${asks} 0; sleep ${grace / 1000}; ${end}; } >/dev/null 2>&1 &`
  return ['/bin/sh', '-c', `${screen?.take ?? ''}${keeper} exec 3<&-; exec "$@"${streams}`, 'sh', ...command]
}

export function createStart({ clock, systemRoot = 'C:\\Windows' }: { clock: Clock; systemRoot?: string }) {
  function start(what: Start): Started {
    const { inside, folder, signal, timeLimit, output, errors, screen, ...given } = what
    const began = performance.now()
    let how: Ended['how'] = 'exit'
    let exitCode: number | null = null
    let cancelKill = () => {}
    const endedAs = (failure = ''): Ended & { failure: string } => {
      const durationMs = Math.round(performance.now() - began)
      return { how, exitCode, truncated: output.left > 0, durationMs, failure }
    }
    if (signal?.aborted) {
      how = 'stopped'
      screen?.end()
      given.after?.()
      return { ended: Promise.resolve(endedAs()), input() {}, folders: () => [], resize() {}, stop() {} }
    }

    const mark = given.endsAll && !inside.length ? newMark() : null
    const [file, ...args] = [...inside, ...kept(what, mark)]
    const out = screen?.theirs ?? 'pipe'
    const child = spawn(file!, args, {
      cwd: folder,
      env: { ...given.environment, ...mark },
      detached: !windows,
      windowsHide: true,
      stdio: withoutScreens([
        given.takesInput || given.told !== undefined ? out : 'ignore',
        out,
        out,
        'pipe',
        ...(given.held?.files ?? []),
      ]),
    })
    given.held?.release()
    const typed = child.stdin as Writable | null
    const hand = child.stdio[3] as Duplex
    // It may be gone before we let go, or before it has read what was typed.
    for (const stream of [typed, hand]) stream?.on('error', () => {})
    if (given.told !== undefined) typed?.end(given.told)

    function end(why: Ended['how']) {
      if (how !== 'exit' || exitCode !== null) return
      how = why
      hand.destroy()
      cancelKill = clock.after(windows ? 0 : grace + 500, () => killWhole(child))
    }
    const stop = () => end('stopped')
    signal?.addEventListener('abort', stop, { once: true })
    const cancelTime = timeLimit === undefined ? () => {} : clock.after(timeLimit, () => end('time'))

    function hear(chunk: Buffer) {
      output.write(chunk)
      if (given.endAtLimit && output.left) end('limit')
    }
    ;(child.stdout as Readable | null)?.on('data', hear)
    ;(child.stderr as Readable | null)?.on('data', errors.write)
    const read = screen?.read(hear)
    child.on('exit', async (code, name) => {
      exitCode = code ?? 128 + (name ? constants.signals[name] : 0)
      // Whatever it left running ends with it. A sandbox does that by itself; elsewhere the keeper is still there, and
      // goes on with it if the Engine ends before all are found.
      if (mark) await endMarked(mark)
      if (!inside.length) killWhole(child)
      hand.destroy()
      screen?.end()
    })

    const ended = new Promise<ReturnType<typeof endedAs>>((done) => {
      const finish = (failure?: string) => {
        cancelTime()
        cancelKill()
        signal?.removeEventListener('abort', stop)
        given.after?.()
        done(endedAs(failure))
      }
      child.on('error', (error) => {
        // Other errors come from signals to a program that is gone already.
        if (child.pid !== undefined) return
        how = 'not_started'
        screen?.end()
        finish(error.message)
      })
      child.on('close', async () => {
        await read
        finish()
      })
    })
    return {
      ended,
      input: (text) => void (screen ? screen.type(text) : typed?.write(text)),
      folders: () => (child.pid === undefined ? [] : foldersOf(child.pid)),
      resize: (size) => screen?.resize(size),
      stop,
    }
  }

  function killWhole(child: ChildProcess) {
    if (child.pid === undefined) return
    try {
      if (!windows) process.kill(-child.pid, 'SIGKILL')
      else if (child.exitCode === null) {
        const killer = join(systemRoot, 'System32', 'taskkill.exe')
        spawn(killer, ['/pid', String(child.pid), '/t', '/f'], { stdio: 'ignore' }).on('error', () => {})
      }
    } catch {
      // Nobody of the group is left.
    }
  }

  return start
}
