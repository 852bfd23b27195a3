/** The programs on the person's screen: which process is which, how people call it, and how one begins. */
import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, isAbsolute, join } from 'node:path'
import type { Environment } from '#main/run/run.ts'
import { findOn, searchPath } from '#main/run/tool.ts'

/** What one has installed. */
interface Installed {
  name: string
  /** Its file without the ending, as others name it. */
  id: string
  words: readonly string[]
}

export interface Program {
  /** Two processes of one program have the same, another program never. */
  key: string
  name: string
  /** As it is called on a command line. */
  command: string
  /** Nobody may use it for the person, whatever they say. */
  refused: string | null
}

export interface Launch {
  name: string
  file: string
  args: readonly string[]
}

/** They run programs, so the program is what they were given. */
const interpreters =
  /^(python|perl|ruby|node|java|gjs|bash|sh|dash|mono|wine|electron|lua|tclsh|wish)[\d.]*(-preloader)?$/

/** The browser that shows our own windows. It writes its words anew once it runs, all as one. */
const isOurs = / --class=Ridavuz( |$)/

/** They ask for passwords, or keep others out. */
const guards =
  /^(pinentry|polkit|lxpolkit|gcr-prompter|gnome-keyring|kwallet|ksshaskpass|ssh-askpass|gnome-ssh-askpass|lxqt-openssh-askpass|i3lock|slock|xlock|xscreensaver|xsecurelock|light-locker|gnome-screensaver|kscreenlocker|mate-screensaver|cinnamon-screensaver|xfce4-screensaver)/

const read = (path: string) => {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return null
  }
}

export function commandOf(pid: number): { file: string; words: string[] } | null {
  try {
    const words = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0').filter(Boolean)
    // An update replaces the file of a program that runs.
    return { file: readlinkSync(`/proc/${pid}/exe`).replace(/ \(deleted\)$/, ''), words }
  } catch {
    return null
  }
}

const parentOf = (pid: number) => Number(/^PPid:\s*(\d+)/m.exec(read(`/proc/${pid}/status`) ?? '')?.[1] ?? 0)

export function descendsFrom(pid: number, ancestor: number): boolean {
  for (let at = pid; at > 1; at = parentOf(at)) if (at === ancestor) return true
  return false
}

/** As the desktop's menu has it: names and how each is started, without places for files. */
function installedPrograms(environment: Environment): Installed[] {
  const { XDG_DATA_HOME, XDG_DATA_DIRS, HOME = homedir() } = environment
  const places = [
    XDG_DATA_HOME || join(HOME, '.local/share'),
    ...(XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':'),
  ]
  const found = new Map<string, Installed>()
  for (const place of places.filter(isAbsolute).map((folder) => join(folder, 'applications'))) {
    let files: string[] = []
    try {
      files = readdirSync(place).filter((file) => file.endsWith('.desktop'))
    } catch {
      // Not every place has some.
    }
    for (const file of files) {
      const [entry = ''] = (read(join(place, file)) ?? '').split(/^\[(?!Desktop Entry\])/m)
      const value = (name: string) => new RegExp(`^${name}=(.*)$`, 'm').exec(entry)?.[1]?.trim() ?? ''
      const words = wordsOf(value('Exec'))
      const id = file.slice(0, -'.desktop'.length)
      if (value('Type') !== 'Application' || !value('Name') || !words.length || found.has(id)) continue
      if (value('Terminal') !== 'true') found.set(id, { id, name: value('Name'), words })
    }
  }
  return [...found.values()]
}

/** By the rules of desktop entries: words in double quotes, and places for files, of which we have none. */
export function wordsOf(line: string): string[] {
  const words = [...line.matchAll(/"((?:[^"\\]|\\.)*)"|(\S+)/g)].map(([, quoted, plain]) =>
    quoted === undefined ? plain! : quoted.replace(/\\(.)/g, '$1'),
  )
  return words.filter((word) => !/^%[a-zA-Z]$/.test(word)).map((word) => word.replaceAll('%%', '%'))
}

export function createPrograms(environment: Environment) {
  let installed: Installed[] | null = null
  /** By process. A later one can have its number. */
  const known = new Map<number, { line: string; program: Program }>()
  const all = () => (installed ??= installedPrograms(environment))

  const findFile = (name: string) => (isAbsolute(name) ? name : findOn(searchPath(environment, 'linux'), name))

  const nameOf = (command: string) =>
    all().find(({ words: [file = ''] }) => basename(file) === command)?.name ?? command

  function look(pid: number): Program | null {
    const found = commandOf(pid)
    if (!found) return null
    const { file, words } = found
    const line = `${file} ${words.join(' ')}`
    const last = known.get(pid)
    if (last?.line === line) return last.program
    const isInterpreter = interpreters.test(basename(file))
    const script = isInterpreter ? words.slice(1).find((word) => !word.startsWith('-')) : undefined
    const command = basename(script ?? file)
    const program: Program = {
      ...{ key: isInterpreter ? line : file, name: nameOf(command), command },
      refused: isOurs.test(line)
        ? 'Ridavuz itself is for the person alone.'
        : guards.test(command) || guards.test(basename(file))
          ? 'What asks for passwords or locks the screen is for the person alone.'
          : null,
    }
    known.set(pid, { line, program })
    return program
  }

  return {
    /** Null when it can't be known: then nobody may use it. */
    of: look,
    /** What is installed under a name. Never a command line: a name with anything else in it is none. */
    find(name: string): Launch | null {
      installed = null
      const wanted = name.trim().toLowerCase()
      const isCalled = ({ id, name: own, words: [file = ''] }: Installed) =>
        [id, own, basename(file)].some((one) => one.toLowerCase() === wanted)
      const entry = all().find(isCalled)
      const file = entry ? findFile(entry.words[0]!) : /^[\w.+-]+$/.test(name.trim()) ? findFile(name.trim()) : null
      return file ? { file, name: entry?.name ?? name.trim(), args: entry?.words.slice(1) ?? [] } : null
    },
  }
}

/** Whether somebody who says `wanted` means this program. */
export const isNamed = ({ name, command }: Program, wanted: string) =>
  [name, command].some((one) => one.toLowerCase() === wanted.trim().toLowerCase())
