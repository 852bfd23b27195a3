/**
 * The one place of the Engine that starts programs. Each gets an environment without keys, a limit for its time and for
 * what it writes, and ends whole, with everything it has started: when it is done, when it is stopped, and when the
 * Engine dies.
 */
import { type Clock, systemClock } from '#core/clock.ts'
import { homeFolder } from '#engine/workspace/own.ts'
import { createBoxes } from './boxes.ts'
import { createCommands } from './commands.ts'
import { cleanEnvironment, sparseEnvironment } from './environment.ts'
import { openPage } from './open.ts'
import { createOutput, outputText } from './output.ts'
import { findProgram, isProgram } from './programs.ts'
import { type Reach, shortestFirst } from './sandbox.ts'
import { createStart, type Ended, type Limits } from './start.ts'

export type {
  CommandEnded,
  CommandStart,
  FreeCommand,
  FreeStart,
  HookEnded,
  RunningCommand,
  Shell,
} from './commands.ts'
export type { Ended, Limits }

export interface RunNeeds {
  /** The Engine's own environment, after `takeKeys`. */
  environment: Record<string, string | undefined>
  /** What `takeKeys` took: no variable that holds one reaches a child. */
  keys: Iterable<string>
  /** Folders that no command may see: the person's data of this application, and the store. */
  hidden: readonly string[]
  clock?: Clock
}

export interface ProgramStart extends Limits {
  /** An absolute path; see `find`. */
  file: string
  args: readonly string[]
  folder: string
  environment?: Record<string, string>
  /** All that it finds on its input. */
  told?: string | Uint8Array
  /** Inside the sandbox where there is one: for whatever may run something that lies in the folder. */
  sandboxed?: boolean
}

export interface ProgramEnded extends Ended {
  /** From its beginning. A program that reaches the limit has said enough, and is ended. */
  output: Buffer
  errors: string
}

export interface TalkStart {
  /** An absolute path; see `find`. */
  file: string
  args: readonly string[]
  folder: string
  /** Null: outside the sandbox, with all that the person can reach. */
  reach: Reach | null
  /** Its own variables. With them it finds no others but the few that every program needs. */
  environment?: Record<string, string>
  /** Hears what it writes, as it comes. */
  hear(chunk: Uint8Array): void
  /** Hears what it complains of. */
  complain?(chunk: Buffer): void
}

/** A program that the Engine talks with. */
export interface Talk {
  say(bytes: Uint8Array): void
  /** Never rejects. */
  readonly ended: Promise<Pick<Ended, 'how' | 'exitCode'>>
  /** Ends it with everything that it has started. */
  stop(): void
}

export type Run = ReturnType<typeof createRun>

export function createRun({ environment, keys, hidden, clock = systemClock }: RunNeeds) {
  const base = cleanEnvironment(environment, keys)
  const path = Object.entries(base).find(([name]) => /^path$/i.test(name))?.[1] ?? ''
  const found = new Map<string, string>()
  const start = createStart({ clock, ...(environment.SystemRoot && { systemRoot: environment.SystemRoot }) })
  const [home = homeFolder(environment)] = shortestFirst([homeFolder(environment)])
  const boxes = createBoxes({ clock, environment, base, path, home, hidden, find, start })
  const commands = createCommands({ environment, base, boxes, clock, find, start })

  /** The absolute path of a program; null when it isn't installed. It can come and go while the Engine runs. */
  async function find(name: string): Promise<string | null> {
    const before = found.get(name)
    if (before && (await isProgram(before))) return before
    const file = await findProgram(name, path)
    if (file) found.set(name, file)
    return file
  }

  /** Runs a program for the Engine itself. */
  async function program({ file, args, sandboxed, ...given }: ProgramStart): Promise<ProgramEnded> {
    const own = { ...base, ...given.environment }
    const output = createOutput(given.outputLimit ?? 1024 * 1024, 0)
    const errors = createOutput(64 * 1024)
    const { failure, ...ended } = await start({
      ...given,
      ...(sandboxed ? await boxes.around(given.folder, own) : { inside: [], environment: own }),
      command: [file, ...args],
      output,
      errors,
      endAtLimit: true,
    }).ended
    return { ...ended, output: output.read().head, errors: outputText(errors.read()) + failure }
  }

  /** Begins a program that stays, to talk with. */
  async function talk({ file, args, folder, reach, environment, hear, complain = () => {} }: TalkStart): Promise<Talk> {
    const own = environment ? { ...sparseEnvironment(base), ...environment } : base
    const { ended, input, stop } = start({
      ...(reach ? await boxes.around(folder, own, reach) : { inside: [], environment: own }),
      endsAll: true,
      folder,
      command: [file, ...args],
      output: { write: hear, left: 0 },
      errors: { write: complain },
      takesInput: true,
    })
    return { say: input, ended, stop }
  }

  /** Shows a page in the person's browser; only one that begins with https. Where there is none, nothing happens. */
  const open = (address: string) =>
    void openPage(address, { environment: base, systemRoot: environment.SystemRoot ?? 'C:\\Windows', find })

  const { sandbox, hiddenFrom, endSharing } = boxes
  return { find, sandbox, program, talk, open, ...commands, hiddenFrom, endSharing, home }
}
