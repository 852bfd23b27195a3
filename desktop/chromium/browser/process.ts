/** The browser as a process: started in a group of its own, and ended with everything it started. */
import { type ChildProcess, spawn } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import type { Readable, Writable } from 'node:stream'
import { type Clock, pause } from '#core/clock.ts'
import { createSignal, type Listen } from '#core/signal.ts'
import { withoutTerminals } from '#desktop/system/handedDown.ts'
import { holding } from './hold.ts'

export interface Exit {
  code: number | null
  signal: string | null
}

export interface BrowserProcess {
  readonly to: Writable
  readonly from: Readable
  /** Rejects when there is no such program, or it may not be started. */
  readonly started: Promise<void>
  readonly exit: Promise<Exit>
  /** What it writes about itself, and the last lines of that, which say why it ended. */
  readonly onWords: Listen<[text: string]>
  lastWords(): string
  /** Waits until nothing of it is left, and after `patience` milliseconds sees to it. */
  gone(patience: number): Promise<void>
}

const wordsKept = 8_000

export function startProcess(
  browser: string,
  flags: string[],
  environment: Readonly<Record<string, string | undefined>>,
  clock: Clock,
): BrowserProcess {
  const child: ChildProcess = spawn(browser, flags, {
    stdio: withoutTerminals(['ignore', 'ignore', 'pipe', 'pipe', 'pipe']),
    env: environment,
    // A group of its own: Ctrl+C in the terminal reaches the host, which first lets the pages save.
    detached: process.platform !== 'win32',
    windowsHide: true,
  })
  const said = createSignal<[string]>()
  let words = ''
  let ended = false
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    words = (words + text).slice(-wordsKept)
    said.tell(text)
  })
  const exit = new Promise<Exit>((done) => {
    const end = (code: number | null, signal: string | null) => {
      ended = true
      done({ code, signal })
    }
    child.once('exit', end)
    child.once('error', () => end(null, null))
  })
  const alive = () => (process.platform === 'win32' ? !ended : !!child.pid && groupLives(child.pid))
  function kill() {
    try {
      if (child.pid) process.kill(process.platform === 'win32' ? child.pid : -child.pid, 'SIGKILL')
    } catch {
      // It was faster.
    }
  }
  return {
    to: child.stdio[3] as Writable,
    from: child.stdio[4] as Readable,
    started: new Promise((done, failed) => {
      child.once('spawn', done)
      child.once('error', failed)
    }),
    exit,
    onWords: said.on,
    lastWords: () => words,
    gone: (patience) =>
      holding(async () => {
        const end = clock.elapsed() + patience
        while (alive()) {
          if (clock.elapsed() >= end) kill()
          await pause(clock, 10)
        }
      }),
  }
}

/** Whether a process of the group still runs. One that ended but that nobody has buried yet doesn't count. */
function groupLives(group: number): boolean {
  try {
    process.kill(-group, 0)
  } catch {
    return false
  }
  if (process.platform !== 'linux') return true
  return readdirSync('/proc').some((name) => {
    if (!/^\d+$/.test(name)) return false
    try {
      const stat = readFileSync(`/proc/${name}/stat`, 'latin1')
      const [state, , itsGroup] = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
      return itsGroup === String(group) && state !== 'Z'
    } catch {
      return false
    }
  })
}
