/**
 * The one place of the Engine that starts programs. Each gets an environment without keys, a limit for its time and for
 * what it writes, and ends whole, with everything it has started: when it is done, when it is stopped, and when the
 * Engine dies.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { constants } from 'node:os'
import { join } from 'node:path'
import type { Duplex, Readable, Writable } from 'node:stream'
import { type Clock, systemClock } from '#core/clock.ts'
import { homeFolder } from '#engine/workspace/own.ts'
import { absoluteEntries, cleanEnvironment } from './environment.ts'
import { createOutput, type Output, outputText, plainText } from './output.ts'
import { findProgram } from './programs.ts'
import {
  alwaysHidden,
  hasOpenDisplay,
  isOfSession,
  programsOfSession,
  type Reach,
  sandboxArguments,
  sandboxEnvironment,
  shortestFirst,
  shutDisplays,
  strictlyHidden,
} from './sandbox.ts'
import { keepWhole, outputFolders, outputsNamedIn } from './whole.ts'

export interface RunNeeds {
  /** The Engine's own environment, after `takeKeys`. */
  environment: Record<string, string | undefined>
  /** What `takeKeys` took: no variable that holds one reaches a child. */
  keys: Iterable<string>
  /** Folders that no command may see: the person's data of this application, and the store. */
  hidden: readonly string[]
  clock?: Clock
}

export interface Limits {
  /** Stops it from outside. */
  signal?: AbortSignal
  timeLimit?: number
  /** Bytes of output that are kept. */
  outputLimit?: number
}

export interface ProgramStart extends Limits {
  /** An absolute path; see `find`. */
  file: string
  args: readonly string[]
  folder: string
  environment?: Record<string, string>
  /** Inside the sandbox where there is one: for whatever may run something that lies in the folder. */
  sandboxed?: boolean
}

interface Ended {
  how: 'exit' | 'time' | 'stopped' | 'limit' | 'not_started'
  /** 128 and more: ended by a signal. Null when it never ran. */
  exitCode: number | null
  /** Some of the output was left out. */
  truncated: boolean
  durationMs: number
}

export interface ProgramEnded extends Ended {
  /** From its beginning. A program that reaches the limit has said enough, and is ended. */
  output: Buffer
  errors: string
}

export interface CommandStart extends Limits {
  folder: string
  reach?: Reach
  /** Of the screen that it writes for. */
  size?: { columns: number; rows: number }
  /** Somebody may type into it. Else it finds that nobody does, and doesn't wait. */
  takesInput?: boolean
}

export interface CommandEnded extends Ended {
  /**
   * What it wrote, both streams in their order, without the signs that colour a terminal. Of very much, the beginning
   * and the end.
   */
  text: string
}

export interface TalkStart {
  /** An absolute path; see `find`. */
  file: string
  args: readonly string[]
  folder: string
  reach: Reach
  /** Hears what it writes, as it comes. What it complains of isn't kept. */
  hear(chunk: Uint8Array): void
}

/** A program that the Engine talks with. */
export interface Talk {
  say(bytes: Uint8Array): void
  /** Never rejects. */
  readonly ended: Promise<Pick<Ended, 'how' | 'exitCode'>>
  /** Ends it with everything that it has started. */
  stop(): void
}

/** A command that was begun: whoever has it can look at it, type into it, wait for it and stop it. */
export interface RunningCommand {
  readonly line: string
  /** What it has written so far, as `text` above. */
  output(): string
  /** How many bytes that were. */
  readonly written: number
  /** Where all of it can be read; null while it is short. */
  readonly whole: string | null
  input(text: string): void
  /** Never rejects. */
  readonly ended: Promise<CommandEnded>
  /** Ends it with everything that it has started. */
  stop(): void
}

export type SandboxKind = 'linux-bwrap' | 'none'

export type Run = ReturnType<typeof createRun>

interface Box {
  /** The program that makes the sandbox. */
  file: string
  /** What shuts displays off in there; empty where the system can't. */
  shut: readonly string[]
}

const grace = 2000

/**
 * Runs a program and holds on to fd 3. When whoever holds the other end lets go, or dies, everything that was started
 * here is asked to end, and made to after the grace.
 */
const keeper = (streams: string) =>
  `{ read -r _ <&3; trap '' TERM; kill -TERM 0; sleep ${grace / 1000}; kill -KILL 0; } >/dev/null 2>&1 & exec 3<&-; exec "$@"${streams}`

const windows = process.platform === 'win32'

export function createRun({ environment, keys, hidden, clock = systemClock }: RunNeeds) {
  const base = cleanEnvironment(environment, keys)
  const path = Object.entries(base).find(([name]) => /^path$/i.test(name))?.[1] ?? ''
  const found = new Map<string, Promise<string | null>>()
  const [home = homeFolder(environment)] = shortestFirst([homeFolder(environment)])
  let box: Promise<Box | null> | undefined

  /** The absolute path of a program, looked for once; null when it isn't installed. */
  function find(name: string): Promise<string | null> {
    let file = found.get(name)
    if (!file) {
      file = findProgram(name, path)
      found.set(name, file)
      // What is missing may be installed while the Engine runs.
      void file.then((there) => there ?? found.delete(name))
    }
    return file
  }

  /** The program that makes the sandbox, once it has shown that it works here. */
  async function findBox(): Promise<Box | null> {
    if (process.platform !== 'linux') return null
    const file = await find('bwrap')
    if (!file) return null
    // The system's own first: others are scripts that look for one, each time.
    const perl = await findProgram('perl', `/usr/bin:${path}`)
    for (const shut of perl ? [[perl, '-e', shutDisplays], []] : [[]]) {
      const trial = await start({
        ...fence({ file, shut }, '/usr', base),
        command: ['/bin/sh', '-c', ':'],
        folder: '/',
        timeLimit: 15_000,
        output: createOutput(0),
        errors: createOutput(0),
      }).ended
      // A computer that is only slow must not lose its sandbox for the rest of the day.
      if (trial.exitCode === 0 || trial.how === 'time') return { file, shut }
    }
    return null
  }

  const findBoxOnce = () => (box ??= findBox())

  /** What commands are kept in. "none" also where it leaves them a display, and so everything that a person can do. */
  async function sandbox(): Promise<SandboxKind> {
    const box = await findBoxOnce()
    return box && (box.shut.length || !hasOpenDisplay()) ? 'linux-bwrap' : 'none'
  }

  /** What no command may see that works in a folder, and no tool that looks into files. */
  const hiddenFrom = (folder: string, isFree = false) =>
    shortestFirst([...hidden, ...outputFolders(), ...(isFree ? [] : alwaysHidden(folder, environment))])

  function fence({ file, shut }: Box, folder: string, own: Record<string, string>, reach: Reach = {}) {
    const isFree = reach.profile === 'off'
    const isStrict = reach.profile === 'strict'
    const places = [...hiddenFrom(folder, isFree), ...(isStrict ? strictlyHidden(environment) : [])]
    const session = isFree ? { shown: [], links: [] } : programsOfSession(absoluteEntries(path), environment)
    const shown = [...(isStrict ? programFolders() : []), ...(reach.shown ?? []), ...session.shown]
    const inside = [file, ...sandboxArguments(folder, places, { ...reach, shown, links: session.links })]
    return isFree
      ? { inside, environment: own }
      : { inside: [...inside, ...shut], environment: sandboxEnvironment(own) }
  }

  /** Where the person has installed programs for themselves, with what those need beside them. */
  const programFolders = () =>
    absoluteEntries(path)
      .flatMap((entry) => [entry, join(entry, '..', 'lib')])
      .filter((place) => !isOfSession(place, environment))

  /** Runs a program for the Engine itself. */
  async function program({ file, args, sandboxed, ...given }: ProgramStart): Promise<ProgramEnded> {
    const own = { ...base, ...given.environment }
    const output = createOutput(given.outputLimit ?? 1024 * 1024, 0)
    const errors = createOutput(64 * 1024)
    const { failure, ...ended } = await start({
      ...given,
      ...(sandboxed ? await boxed(given.folder, own) : { inside: [], environment: own }),
      command: kept([file, ...args], ''),
      output,
      errors,
      endAtLimit: true,
    }).ended
    return { ...ended, output: output.read().head, errors: outputText(errors.read()) + failure }
  }

  /** Begins a program that stays, to talk with. */
  async function talk({ file, args, folder, reach, hear }: TalkStart): Promise<Talk> {
    const { ended, input, stop } = start({
      ...(await boxed(folder, base, reach)),
      folder,
      command: kept([file, ...args], ''),
      output: { write: hear, left: 0 },
      errors: { write() {} },
      takesInput: true,
    })
    return { say: input, ended, stop }
  }

  /** Begins a command line in a shell, in the folder. */
  async function begin(line: string, { reach, size, ...given }: CommandStart): Promise<RunningCommand> {
    const own: Record<string, string> = { ...base, TERM: 'dumb' }
    delete own.COLORTERM
    if (size) Object.assign(own, { COLUMNS: String(size.columns), LINES: String(size.rows) })
    const output = createOutput(given.outputLimit ?? 128 * 1024)
    const whole = keepWhole()
    let written = 0
    const both = {
      write(chunk: Buffer) {
        written += chunk.length
        output.write(chunk)
        whole.write(chunk)
      },
      get left() {
        return output.left
      },
    }
    const text = () => plainText(outputText(output.read()))
    const { ended, input, stop } = start({
      ...given,
      ...(await boxed(given.folder, own, { ...reach, shown: outputsNamedIn(line) })),
      command: kept(await shellFor(line), ' 2>&1'),
      output: both,
      errors: both,
    })
    return {
      line,
      output: text,
      get written() {
        return written
      },
      get whole() {
        return whole.file
      },
      input,
      ended: ended.then(async ({ failure, ...how }) => {
        await whole.end()
        return { ...how, text: text() + failure }
      }),
      stop,
    }
  }

  /** Runs a command line to its end. */
  const command = async (line: string, given: CommandStart): Promise<CommandEnded> => (await begin(line, given)).ended

  async function shellFor(line: string): Promise<string[]> {
    if (windows)
      return [
        environment.ComSpec ?? join(environment.SystemRoot ?? 'C:\\Windows', 'System32', 'cmd.exe'),
        '/d',
        '/s',
        '/c',
        line,
      ]
    return [(await find('bash')) ?? '/bin/sh', '-c', line]
  }

  /** The sandbox around a program, where there is one, and an environment that fits. */
  async function boxed(folder: string, own: Record<string, string>, reach?: Reach) {
    const box = await findBoxOnce()
    return box ? fence(box, folder, own, reach) : { inside: [], environment: own }
  }

  const kept = (command: readonly string[], streams: string) =>
    windows ? command : ['/bin/sh', '-c', keeper(streams), 'sh', ...command]

  interface Start extends Limits {
    /** The sandbox around it, or nothing. */
    inside: readonly string[]
    command: readonly string[]
    folder: string
    environment: Record<string, string>
    output: Pick<Output, 'write' | 'left'>
    errors: Pick<Output, 'write'>
    endAtLimit?: boolean
    takesInput?: boolean
  }

  function start({ inside, command, folder, environment, signal, timeLimit, output, errors, ...given }: Start) {
    const began = performance.now()
    const [file, ...args] = [...inside, ...command]
    let how: Ended['how'] = 'exit'
    let exitCode: number | null = null
    let cancelKill = () => {}
    const endedAs = (failure = ''): Ended & { failure: string } => {
      const durationMs = Math.round(performance.now() - began)
      return { how, exitCode, truncated: output.left > 0, durationMs, failure }
    }
    if (signal?.aborted) {
      how = 'stopped'
      return { ended: Promise.resolve(endedAs()), input() {}, stop() {} }
    }

    const child = spawn(file!, args, {
      cwd: folder,
      env: environment,
      detached: !windows,
      windowsHide: true,
      stdio: [given.takesInput ? 'pipe' : 'ignore', 'pipe', 'pipe', 'pipe'],
    })
    const typed = child.stdin as Writable | null
    const hand = child.stdio[3] as Duplex
    // It may be gone before we let go, or before it has read what was typed.
    for (const stream of [typed, hand]) stream?.on('error', () => {})

    function end(why: Ended['how']) {
      if (how !== 'exit' || exitCode !== null) return
      how = why
      hand.destroy()
      cancelKill = clock.after(windows ? 0 : grace + 500, () => killWhole(child))
    }
    const stop = () => end('stopped')
    signal?.addEventListener('abort', stop, { once: true })
    const cancelTime = timeLimit === undefined ? () => {} : clock.after(timeLimit, () => end('time'))

    ;(child.stdout as Readable).on('data', (chunk: Buffer) => {
      output.write(chunk)
      if (given.endAtLimit && output.left) end('limit')
    })
    ;(child.stderr as Readable).on('data', errors.write)
    child.on('exit', (code, name) => {
      exitCode = code ?? 128 + (name ? constants.signals[name] : 0)
      // Whatever it left running ends with it. A sandbox does that by itself; elsewhere the keeper is still there.
      if (!inside.length) killWhole(child)
      hand.destroy()
    })

    const ended = new Promise<ReturnType<typeof endedAs>>((done) => {
      const finish = (failure?: string) => {
        cancelTime()
        cancelKill()
        signal?.removeEventListener('abort', stop)
        done(endedAs(failure))
      }
      child.on('error', (error) => {
        // Other errors come from signals to a program that is gone already.
        if (child.pid !== undefined) return
        how = 'not_started'
        finish(error.message)
      })
      child.on('close', () => finish())
    })
    return { ended, input: (text: string | Uint8Array) => void typed?.write(text), stop }
  }

  function killWhole(child: ChildProcess) {
    if (child.pid === undefined) return
    try {
      if (!windows) process.kill(-child.pid, 'SIGKILL')
      else if (child.exitCode === null) {
        const killer = join(environment.SystemRoot ?? 'C:\\Windows', 'System32', 'taskkill.exe')
        spawn(killer, ['/pid', String(child.pid), '/t', '/f'], { stdio: 'ignore' }).on('error', () => {})
      }
    } catch {
      // Nobody of the group is left.
    }
  }

  return { find, sandbox, program, talk, begin, command, hiddenFrom, home }
}
