/**
 * What the host knows about running processes, and how it ends them: gently, firmly, or at once. A process number is
 * only ever touched when it can't be the host's own or one of the system's first.
 */
import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { type Clock, pause } from '#core/clock.ts'
import { type Program, type Result, runToEnd } from './run.ts'

/** What a process was started with. `exe` is the real path of its program where the system tells. */
export interface ProcessCommandLine {
  exe: string | null
  argv: string[]
}

export interface ProcessesNeeds {
  clock: Clock
  system?: NodeJS.Platform
  /** Sends a signal to a process, or with a negative number to a process group; throws when it can't. */
  send?(pid: number, signal: NodeJS.Signals | 0): void
  /** Runs one of the system's own programs. */
  ask?(path: string, args: string[], limitMs: number): Promise<Result>
}

export type Processes = ReturnType<typeof createProcesses>

export function createProcesses({
  clock,
  system = process.platform,
  send = process.kill,
  ask = (path, args, limitMs) => runToEnd(path, args, { limitMs, clock, environment: process.env }),
}: ProcessesNeeds) {
  const windows = system === 'win32'
  const mayTouch = (pid: number | null): pid is number => Number.isInteger(pid) && pid! > 1 && pid !== process.pid

  /** A process that ended but that nobody has taken note of still has its number; it counts as gone. */
  function isProcessAlive(pid: number) {
    return answers(pid) && !(system === 'linux' && stateOf(pid)?.ended)
  }

  function answers(pid: number) {
    try {
      send(pid, 0)
      return true
    } catch (error) {
      return (error as NodeJS.ErrnoException).code !== 'ESRCH'
    }
  }

  function isGroupAlive(pid: number) {
    if (!answers(-pid)) return false
    if (system !== 'linux' || stateOf(pid)?.ended === false) return true
    // The leader is gone. What is left of the group may only be waiting to be taken note of.
    return readdirSync('/proc').some((name) => {
      const member = /^\d+$/.test(name) && stateOf(Number(name))
      return member && member.group === pid && !member.ended
    })
  }

  function signal(pid: number, name: NodeJS.Signals) {
    try {
      send(pid, name)
    } catch {
      // It ended by itself, or belongs to somebody else.
    }
  }

  /** Looks every 50 ms, for at most `ms`, whether the wait is over. */
  async function until(over: () => boolean, ms: number) {
    // A stop that has begun is ended, even when nothing else keeps the host alive.
    const hold = setInterval(() => {}, 60_000)
    try {
      for (let waited = 0; !over(); waited += 50) {
        if (waited >= ms) return false
        await pause(clock, 50)
      }
      return true
    } finally {
      clearInterval(hold)
    }
  }

  async function stopProcessGroup(pid: number | null, grace = 2000) {
    if (windows || !mayTouch(pid)) return
    const gone = () => !isGroupAlive(pid)
    signal(-pid, 'SIGTERM')
    if (await until(gone, grace)) return
    signal(-pid, 'SIGKILL')
    await until(gone, grace)
  }

  async function stopProcessTree(pid: number | null, grace = 2000) {
    if (!windows) return stopProcessGroup(pid, grace)
    if (!mayTouch(pid) || !isProcessAlive(pid)) return
    const killer = `${process.env.SystemRoot ?? 'C:\\Windows'}\\System32\\taskkill.exe`
    await ask(killer, ['/pid', String(pid), '/t', '/f'], 2000)
    await until(() => !isProcessAlive(pid), grace)
  }

  /** Stops a process that this run didn't start, with what it started. */
  async function stopProcess(pid: number | null, grace = 2000) {
    if (!windows) return stopProcessGroup(pid, grace)
    if (!mayTouch(pid)) return
    signal(pid, 'SIGKILL')
    if (!(await until(() => !isProcessAlive(pid), grace))) await stopProcessTree(pid, grace)
  }

  /** Ends a whole process group without waiting. */
  function killProcessGroupNow(pid: number | null) {
    if (!windows && mayTouch(pid)) signal(-pid, 'SIGKILL')
  }

  /** Ends a process with what it started, without waiting: for the last moment of the host. */
  function killNow(pid: number | null) {
    if (windows) void stopProcess(pid)
    else killProcessGroupNow(pid)
  }

  /** Stops an Engine (or another program) that this run started, with what that started. */
  async function killEngineChild(program: Program) {
    if (program.pid === null) return
    const ended = () => program.exit !== null
    if (!windows) {
      await stopProcessGroup(program.pid)
      // The system knows of its end before we are told.
      await until(ended, 2000)
      return
    }
    if (ended()) return
    program.kill()
    if (!(await until(ended, 2000))) await stopProcessTree(program.pid, 2000)
  }

  /** Null when it can't be read; 'unknown' on systems that don't tell. */
  async function readProcessCommandLine(
    pid: number,
    executable: string,
  ): Promise<ProcessCommandLine | null | 'unknown'> {
    if (system === 'darwin') {
      const { code, output } = await ask('/bin/ps', ['-ww', '-o', 'command=', '-p', String(pid)], 2000)
      const text = output.trim()
      if (code !== 0 || !text) return null
      // The text doesn't say where an argument ends; a path with blanks is known only when it is ours.
      const at = executable ? text.indexOf(`${executable} `) : -1
      const words = (part: string) => part.split(' ').filter(Boolean)
      if (at < 0) return { exe: null, argv: words(text) }
      return {
        exe: null,
        argv: [...words(text.slice(0, at)), executable, ...words(text.slice(at + executable.length))],
      }
    }
    if (system !== 'linux') return 'unknown'
    try {
      const argv = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0').filter(Boolean)
      return { exe: linkTarget(`/proc/${pid}/exe`), argv }
    } catch {
      return null
    }
  }

  return {
    isProcessAlive,
    readProcessCommandLine,
    stopProcessGroup,
    stopProcessTree,
    stopProcess,
    killEngineChild,
    killProcessGroupNow,
    killNow,
  }
}

/** From `/proc/PID/stat`, whose second field is a name that may hold anything: its last ")" ends it. */
function stateOf(pid: number) {
  try {
    const text = readFileSync(`/proc/${pid}/stat`, 'utf8')
    const [state, , group] = text.slice(text.lastIndexOf(')') + 2).split(' ')
    return { ended: state === 'Z' || state === 'X', group: Number(group) }
  } catch {
    return null
  }
}

function linkTarget(path: string) {
  try {
    return readlinkSync(path)
  } catch {
    return null
  }
}
