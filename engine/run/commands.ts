/** Command lines, and shells for a person. They run in a terminal where somebody may want to look at them. */
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import type { Boxes } from './boxes.ts'
import { hiddenValues, withoutValues } from './hidden.ts'
import { createOutput, type Output, outputText, plainText, withoutTerminal } from './output.ts'
import type { Reach } from './sandbox.ts'
import { hasScreens, openScreen, type Size } from './screen.ts'
import type { Ended, Limits, Start, Started } from './start.ts'
import { keepWhole, outputsNamedIn } from './whole.ts'

export interface CommandStart extends Limits {
  folder: string
  reach?: Reach
  /** Of the screen that it writes for. */
  size?: Size
  /** Then it runs in a terminal, if one can be had, and this hears what a person would see there. */
  show?(chunk: Buffer): void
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

export interface FreeStart extends Pick<Limits, 'timeLimit'> {
  folder: string
  environment: Record<string, string>
  /** By the same rules on every system, not by those of its own shell. */
  posix: boolean
  output: Output
  errors: Output
}

export interface FreeCommand {
  /** Never rejects. `failure` says why it never ran. */
  readonly ended: Promise<Ended & { failure: string }>
  /** Ends it with everything that it has started. */
  stop(): void
}

export interface HookStart extends Omit<Limits, 'outputLimit'> {
  folder: string
  /** Null: outside the sandbox, with all that the person can reach. */
  reach: Reach | null
  environment: Record<string, string>
  /** All that it finds on its input. */
  told: string
}

export interface HookEnded extends Ended {
  output: string
  errors: string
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
  folders: Started['folders']
  /** Whether it runs in a terminal. */
  readonly isShown: boolean
  /** Never rejects. */
  readonly ended: Promise<CommandEnded>
  /** Ends it with everything that it has started. */
  stop(): void
}

export interface ShellStart {
  folder: string
  reach: Reach
  size: Size
  show(chunk: Buffer): void
}

/** A shell in a terminal, for a person. */
export interface Shell extends Pick<Started, 'input' | 'folders' | 'resize' | 'stop'> {
  readonly ended: Promise<unknown>
}

export interface CommandsNeeds {
  environment: Record<string, string | undefined>
  /** What commands get of it. */
  base: Record<string, string>
  boxes: Boxes
  clock: Clock
  find(name: string): Promise<string | null>
  start(what: Start): Started
}

const windows = process.platform === 'win32'

const usualSize: Size = { columns: 120, rows: 30 }

/** Nobody is there to turn the pages. */
const withoutPagers = { PAGER: 'cat', GIT_PAGER: 'cat', MANPAGER: 'cat', SYSTEMD_PAGER: 'cat' }

/** On a terminal these would wait for a key as well. So they fail at once, and say what to do. */
const withoutQuestions = {
  GIT_EDITOR: 'false',
  GIT_TERMINAL_PROMPT: '0',
  SSH_ASKPASS: 'false',
  SSH_ASKPASS_REQUIRE: 'force',
}
const withoutKeys = ['less', 'more'].map((name) => `${name}() { command ${name} "$@" | cat; }; `).join('')

/** Before each prompt stands a sign that terminals know, and don't show. With it bash says how many jobs it has. */
export const promptSign = /\x1b\]133;A;?(\d*)\x07/
export const longestPromptSign = 20
const prompt = { bash: '\\[\x1b]133;A;\\j\x07\\]\\$ ', sh: '\x1b]133;A\x07$ ' }

export function createCommands({ environment, base, boxes, clock, find, start }: CommandsNeeds) {
  const hidden = hiddenValues(environment)

  /** Begins a command line in a shell, in the folder. */
  async function begin(line: string, { reach, size, show, ...given }: CommandStart): Promise<RunningCommand> {
    const onScreen = show !== undefined && (await canShow())
    const own: Record<string, string> = { ...base, TERM: onScreen && given.takesInput ? base.TERM! : 'dumb' }
    if (own.TERM === 'dumb') delete own.COLORTERM
    if (onScreen) Object.assign(own, withoutPagers, given.takesInput ? {} : withoutQuestions)
    else if (size) Object.assign(own, { COLUMNS: String(size.columns), LINES: String(size.rows) })
    const command = await shellFor(onScreen && !given.takesInput ? `${withoutKeys}${line}` : line)
    const around = await boxes.around(
      given.folder,
      own,
      {
        ...reach,
        shown: [...(reach?.shown ?? []), ...outputsNamedIn(line)],
      },
      onScreen,
    )
    const screen = onScreen ? openScreen(size ?? usualSize, clock) : null
    const output = createOutput(given.outputLimit ?? 128 * 1024)
    const whole = keepWhole()
    let written = 0
    const write = (chunk: Buffer) => {
      written += chunk.length
      output.write(chunk)
      whole.write(chunk)
    }
    const plain = withoutTerminal(write)
    const shown = withoutValues(hidden, (chunk) => {
      if (!screen) return write(chunk)
      show?.(chunk)
      plain(chunk)
    })
    const both = {
      write: shown.write,
      get left() {
        return output.left
      },
    }
    const text = () => plainText(outputText(output.read()))
    const { ended, input, folders, stop } = start({
      ...given,
      ...around,
      command,
      streams: ' 2>&1',
      output: both,
      errors: both,
      screen,
      endsAll: true,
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
      folders,
      isShown: screen !== null,
      ended: ended.then(async ({ failure, ...how }) => {
        shown.end()
        await whole.end()
        return { ...how, text: text() + failure }
      }),
      stop,
    }
  }

  /** A shell in a terminal, behind the same fence as commands; null where there are no terminals. */
  async function shell({ folder, reach, size, show }: ShellStart): Promise<Shell | null> {
    if (!(await canShow())) return null
    const bash = await find('bash')
    const own = { ...base, ...withoutPagers, HISTFILE: '', PS1: bash ? prompt.bash : prompt.sh }
    const around = await boxes.around(folder, own, reach, true)
    const screen = openScreen(size, clock)
    if (!screen) {
      around.after?.()
      return null
    }
    const output = { write: show, left: 0 }
    return start({
      ...around,
      folder,
      command: bash ? [bash, '--noprofile', '--norc', '-i'] : ['/bin/sh', '-i'],
      asks: 'HUP',
      output,
      errors: output,
      takesInput: true,
      screen,
    })
  }

  const canShow = async () => hasScreens() && (await boxes.takesTerminals())

  /**
   * Begins a command line that the person has asked for: outside the sandbox, with all that they can reach themselves.
   * Null where there is no shell for it.
   */
  async function beginFreely(line: string, { environment, posix, ...given }: FreeStart): Promise<FreeCommand | null> {
    const shell = posix ? await find('sh') : null
    if (posix && !shell) return null
    const own: Record<string, string> = { ...base, TERM: 'dumb', ...environment }
    delete own.COLORTERM
    const command = shell ? [shell, '-c', line] : await shellFor(line)
    return start({ ...given, inside: [], environment: own, command })
  }

  /** Runs a command line that is told something, and may answer. */
  async function hook(line: string, { reach, environment, ...given }: HookStart): Promise<HookEnded> {
    const own: Record<string, string> = { ...base, ...withoutPagers, TERM: 'dumb', ...environment }
    delete own.COLORTERM
    const [output, errors] = [createOutput(64 * 1024), createOutput(64 * 1024)]
    const { failure, ...ended } = await start({
      ...given,
      ...(reach ? await boxes.around(given.folder, own, reach) : { inside: [], environment: own }),
      command: await shellFor(line),
      output,
      errors,
      endsAll: true,
    }).ended
    const [said, complained] = [output, errors].map((one) => plainText(outputText(one.read())).trim())
    return { ...ended, output: said!, errors: complained! + failure }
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

  return { begin, shell, beginFreely, hook, command }
}
