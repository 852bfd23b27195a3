/**
 * One terminal of a conversation. The agent's commands run in it one after the other, each on a screen of its own that
 * ends with it; what they show makes one long text, as if one shell had run them all. Between them it is the person's:
 * the first key that they press starts a shell, behind the fence that holds for the agent.
 */
import type { CommandStart, Run, RunningCommand, Shell } from '#engine/run/run.ts'
import { longestPromptSign, promptSign } from '#engine/run/commands.ts'
import type { Reach } from '#engine/run/sandbox.ts'
import type { Size } from '#engine/run/screen.ts'
import { createLog } from './log.ts'

/** What holds for the conversation just now. */
export interface Allowed {
  folder: string
  isFree: boolean
  reach(): Promise<Reach>
}

export interface CommandInTerminal extends Omit<CommandStart, 'size' | 'show'> {
  /** It reaches whatever the person does. */
  isFree: boolean
}

/** Who has the keyboard. */
interface Front {
  readonly isAgents: boolean
  readonly isFree: boolean
  readonly folder: string
  /** Null while it is being started. */
  program: Pick<Shell, 'input' | 'folders' | 'stop'> | null
  /** What is typed before it reads. Null once it does. */
  early: string | null
}

export type Terminal = ReturnType<typeof createTerminal>

const prompt = '$ '
const interrupt = '\x03'
/** Escape, moves in the line, and that the window has the focus: by none of these is anything begun. */
const beginsNothing = /^(\x1b(\[[CDFHIO]|O[CDFH])?)+$/
/** No agent's output is cut shorter than that, however narrow the panel of a person who watches. */
const leastColumns = 120
/** What a program may have left behind: colours, a hidden cursor, another page, reports of the mouse. */
const afresh = '\x1b[!p\x1b[0m\x1b[?1047l\x1b[?1000l\x1b[?1002l\x1b[?1003l\x1b[?1006l\x1b[?2004l'

export interface TerminalNeeds {
  id: string
  name: string
  run: Pick<Run, 'begin' | 'shell'>
  /** Whose it is. */
  thread: string
}

export function createTerminal({ id, name, run, thread }: TerminalNeeds) {
  const log = createLog()
  let size: Size = { columns: leastColumns, rows: 30 }
  let front: Front | null = null
  let resizeShell = (_size: Size) => {}
  let isOver = false
  /** The person's shell waits for a command, nothing is typed yet, and nothing runs in its background. */
  let isAtPrompt = false
  let hasHalfLine = false

  const say = (text: string) => log.write(Buffer.from(text))

  function sit(who: Pick<Front, 'isAgents' | 'isFree' | 'folder'>): Front {
    front?.program?.stop()
    resizeShell = () => {}
    front = { ...who, program: null, early: '' }
    return front
  }

  function settle(one: Front, program: NonNullable<Front['program']>) {
    one.program = program
    if (front !== one || isOver) program.stop()
  }

  function listen(one: Front) {
    if (one.early) one.program?.input(one.early)
    one.early = null
  }

  /** To the next, unless somebody else sits there already. */
  function leave(one: Front) {
    if (front !== one) return
    front = null
    if (!isOver) say(`${afresh}${log.endsLine ? '' : '\r\n'}${prompt}`)
  }

  async function command(line: string, { isFree, ...given }: CommandInTerminal): Promise<RunningCommand> {
    const one = sit({ isAgents: true, isFree, folder: given.folder })
    // Else it stands behind a prompt already, ours or that of the person's shell.
    say(`${log.endsLine ? prompt : ''}${asTyped(line)}\r\n`)
    const show = (chunk: Buffer) => {
      if (front === one) log.write(chunk)
    }
    try {
      const wide = { ...size, columns: Math.max(size.columns, leastColumns) }
      const reach = { ...given.reach, shares: thread }
      const begun = await run.begin(line, { ...given, reach, size: wide, show })
      settle(one, begun)
      listen(one)
      void begun.ended.then(() => leave(one))
      return begun
    } catch (error) {
      leave(one)
      throw error
    }
  }

  async function openShell({ folder, isFree, reach }: Allowed) {
    const one = sit({ isAgents: false, isFree, folder })
    let last = ''
    isAtPrompt = hasHalfLine = false
    const show = (chunk: Buffer) => {
      if (front !== one) return
      log.write(chunk)
      last += chunk.toString('latin1')
      for (let sign = promptSign.exec(last); sign; sign = promptSign.exec(last)) {
        const hasJobs = Number(sign[1]) > 0
        isAtPrompt = !hasHalfLine && !hasJobs && !one.early
        // Earlier it would show twice: by the terminal, and by the shell.
        listen(one)
        last = last.slice(sign.index + sign[0].length)
      }
      last = last.slice(-longestPromptSign)
    }
    try {
      const shell = await run.shell({ folder, reach: { ...(await reach()), shares: thread }, size, show })
      if (!shell) return leave(one)
      // Its own prompt takes the place of ours.
      if (front === one) say('\r\x1b[K')
      resizeShell = shell.resize
      settle(one, shell)
      void shell.ended.then(() => leave(one))
    } catch (error) {
      leave(one)
      throw error
    }
  }

  return {
    id,
    name,
    /** Whoever begins to look asks for byte 0, and gets all that is kept at once. */
    read(cursor: number, most: number) {
      // It draws all anew when its terminal gets another size, and the page is about to tell the right one.
      if (cursor === 0 && log.isPatchy) resizeShell({ ...size, rows: Math.max(1, size.rows - 1) })
      return log.read(cursor, most)
    },
    clear: log.clear,
    command,
    get isOver() {
      return isOver
    },
    /** Then the agent takes another one. */
    get isBusy() {
      return isOver || (front !== null && (front.isAgents || !isAtPrompt))
    },
    /** Where that began which has the keyboard, and where its programs have gone since. */
    get folders() {
      return front ? [...new Set([front.folder, ...(front.program?.folders() ?? [])])] : []
    },

    /** What the person types. Nothing gets in that could do more than the conversation is allowed by now. */
    async type(text: string, allowed: Allowed): Promise<'typed' | 'over' | 'changed'> {
      if (isOver) return 'over'
      if (front?.isFree && !allowed.isFree && text !== interrupt) {
        if (!front.isAgents) front.program?.stop()
        return 'changed'
      }
      if (beginsNothing.test(text)) {
        if (front?.early === null) front.program?.input(text)
        return 'typed'
      }
      const opening = front ? null : openShell(allowed)
      isAtPrompt = false
      hasHalfLine = !/[\r\n\x03\x04]$/.test(text)
      if (front?.early === null) front.program?.input(text)
      else if (front) front.early += text
      await opening
      return 'typed'
    },

    /** The agent's command keeps its width to its end: by that it shortens what the agent reads. */
    resize(wanted: Size) {
      size = wanted
      resizeShell(wanted)
    },

    end() {
      isOver = true
      front?.program?.stop()
    },
  }
}

/** A command can hold anything, also signs that a terminal would obey. */
const asTyped = (line: string) =>
  line
    .replace(/\r?\n/g, '\n> ')
    .replace(/[^\P{Cc}\n\t]/gu, '')
    .replaceAll('\n', '\r\n')
