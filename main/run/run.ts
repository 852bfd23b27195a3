/**
 * Starts programs. Nothing else in the host does, so that each gets exactly the environment that was meant for it and
 * nothing is found through the folder it runs in: a path here is always whole.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { isAbsolute } from 'node:path'
import { type Clock, systemClock } from '#core/clock.ts'
import { createSignal, type Listen } from '#core/signal.ts'
import { withoutTerminals } from '#desktop/system/handedDown.ts'

export type Environment = Record<string, string | undefined>

export interface Exit {
  code: number | null
  signal: string | null
}

/** A running program, or one that has ended. */
export interface Program {
  /** Null when the system couldn't start it; `failure` then says why. */
  readonly pid: number | null
  readonly failure: Error | null
  /** Null while it runs. */
  readonly exit: Exit | null
  /** Output is read all the time, heard or not: a program never waits for us. */
  readonly onOutput: Listen<[chunk: Uint8Array]>
  readonly onErrorOutput: Listen<[chunk: Uint8Array]>
  readonly onExit: Listen<[exit: Exit]>
  /** Completes when it has ended (or never ran) and the last of its output was heard. */
  readonly closed: Promise<void>
  readonly onFailed: Listen<[error: Error]>
  /** Ends the program alone, at once. */
  kill(): void
}

export interface StartOptions {
  folder?: string
  environment: Environment
  /** In a process group of its own, so that a signal to the group reaches whatever it starts (not on Windows). */
  group?: boolean
  /** All that it gets to read. */
  input?: string
}

export function startProgram(path: string, args: readonly string[], options: StartOptions): Program {
  if (!isAbsolute(path)) throw new Error(`Not a whole path: ${path}`)
  const output = createSignal<[Uint8Array]>()
  const errorOutput = createSignal<[Uint8Array]>()
  const exited = createSignal<[Exit]>()
  const failed = createSignal<[Error]>()
  let exit: Exit | null = null
  let failure: Error | null = null
  let child: ChildProcess | null = null
  try {
    child = spawn(path, args, {
      cwd: options.folder,
      env: options.environment,
      stdio: withoutTerminals([options.input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe']),
      detached: options.group === true && process.platform !== 'win32',
      windowsHide: true,
    })
  } catch (error) {
    // Most refusals of the system are told by an event, a few at once.
    failure = error as Error
  }
  // A program that can't be started for want of free files has no output at all.
  child?.stdout?.on('data', output.tell)
  child?.stderr?.on('data', errorOutput.tell)
  // Who doesn't read it says by its end what that means.
  child?.stdin?.on('error', () => {}).end(options.input)
  child?.on('exit', (code, signal) => {
    exit = { code, signal }
    exited.tell(exit)
  })
  const closed = new Promise<void>((done) => (child ? child.on('close', () => done()) : done()))
  child?.on('error', (error) => {
    if (child?.pid !== undefined) return
    failure = error
    failed.tell(error)
  })
  return {
    pid: child?.pid ?? null,
    get failure() {
      return failure
    },
    get exit() {
      return exit
    },
    onOutput: output.on,
    onErrorOutput: errorOutput.on,
    onExit: exited.on,
    closed,
    onFailed: failed.on,
    kill: () => void child?.kill('SIGKILL'),
  }
}

export interface Result {
  /** Null when it couldn't be started, was ended by a signal or took too long. */
  code: number | null
  output: string
}

/** Runs a program to its end and answers what it wrote, at most 1 MB. */
export function runToEnd(
  path: string,
  args: readonly string[],
  { limitMs, clock = systemClock, ...options }: StartOptions & { limitMs: number; clock?: Clock },
): Promise<Result> {
  return new Promise((done) => {
    const program = startProgram(path, args, options)
    const chunks: Uint8Array[] = []
    let size = 0
    const finish = (code: number | null) => {
      cancel()
      done({ code, output: Buffer.concat(chunks).toString() })
    }
    const cancel = clock.after(limitMs, () => {
      program.kill()
      finish(null)
    })
    program.onOutput((chunk) => {
      size += chunk.length
      if (size <= 1024 * 1024) chunks.push(chunk)
    })
    program.onFailed(() => finish(null))
    void program.closed.then(() => finish(program.exit?.code ?? null))
  })
}
