/**
 * What is on a cloud computer sees the system's programs and a home of its own, and nothing of whose computer this is.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Duplex } from 'node:stream'
import { CHECKOUTS_FOLDER } from '#core/records/environments.ts'

/** What the owner wants every command to find in its environment. */
export type Variables = Readonly<Record<string, string>>

/** Something that runs in a home while no Engine is there. */
export interface Task {
  /** From outside. */
  home: string
  words: readonly string[]
  variables: Variables
  /** Texts that it can read, by where it finds them. */
  texts?: Readonly<Record<string, string>>
  /** Hears what it writes into its channel 4. */
  onNote?(text: string): void
  onOutput(text: string, isError: boolean): void
  signal: AbortSignal
}

/** Answers the exit code; null when it was ended. */
export type RunTask = (task: Task) => Promise<number | null>

type Environment = Readonly<Record<string, string | undefined>>

export const machineHome = dirname(CHECKOUTS_FOLDER)
const isOfSystem = process.execPath.startsWith('/usr/')
export const machineNode = isOfSystem ? process.execPath : '/opt/node/bin/node'

/** Where there is none, nothing would keep a cloud computer from the rest of this one. */
export async function hasSandbox(): Promise<boolean> {
  if (process.platform !== 'linux') return false
  const trial = spawn('bwrap', ['--ro-bind', '/', '/', '--proc', '/proc', '--unshare-pid', '/bin/true'], {
    stdio: 'ignore',
  })
  return new Promise((done) => trial.once('error', () => done(false)).once('exit', (code) => done(code === 0)))
}

/** The start of its command line. More options may follow, then the program. Its channel 3 hears the variables. */
export const sandboxAround = (home: string): string[] => [
  ...['bwrap', '--die-with-parent', '--unshare-pid', '--unshare-ipc', '--unshare-uts', '--hostname', 'cloud'],
  ...['--ro-bind', '/usr', '/usr', '--ro-bind', '/etc', '/etc'],
  ...['bin', 'sbin', 'lib', 'lib64'].flatMap((name) =>
    existsSync(`/${name}`) ? ['--symlink', `usr/${name}`, `/${name}`] : [],
  ),
  ...['--ro-bind-try', '/run/systemd/resolve', '/run/systemd/resolve'],
  ...['--proc', '/proc', '--dev', '/dev', '--tmpfs', '/tmp'],
  ...(isOfSystem ? [] : ['--ro-bind', dirname(dirname(process.execPath)), '/opt/node']),
  ...['--bind', home, machineHome, '--chdir', machineHome, '--args', '3'],
]

/** So that it gets out of an office. */
const passed = /^((HTTPS?|ALL|NO)_PROXY|NODE_EXTRA_CA_CERTS|SSL_CERT_(FILE|DIR)|LANG|TZ)$/i

const systemFolders = ['/usr/local/bin', '/usr/bin', '/bin']

/** Whether it finds a program without any set-up. */
export const machineHas = (program: string): boolean =>
  [dirname(process.execPath), ...systemFolders].some((folder) => existsSync(join(folder, program)))

export const environmentIn = (environment: Environment) => ({
  ...Object.fromEntries(Object.entries(environment).filter(([name]) => passed.test(name))),
  PATH: [...new Set([dirname(machineNode), ...systemFolders])].join(':'),
  HOME: machineHome,
  USER: 'user',
})

function tell(child: ChildProcess, channel: number, text: string) {
  // It may have ended before it has read anything.
  ;(child.stdio[channel] as Duplex).on('error', () => {}).end(text)
}

/** As arguments they would show in the list of processes, and in its own environment some could steer the sandbox. */
export function tellVariables(child: ChildProcess, variables: Variables) {
  const words = Object.entries(variables).flatMap(([name, value]) => ['--setenv', name, value])
  tell(child, 3, words.map((word) => `${word}\0`).join(''))
}

export async function createRunTask(environment: Environment): Promise<RunTask | null> {
  return (await hasSandbox()) ? (task) => runTask(task, environment) : null
}

function runTask({ home, words, variables, texts = {}, onNote, onOutput, signal }: Task, environment: Environment) {
  mkdirSync(home, { recursive: true, mode: 0o700 })
  const firstText = 5
  const places = Object.keys(texts).flatMap((path, at) => ['--ro-bind-data', `${firstText + at}`, path])
  const [program, ...options] = sandboxAround(home)
  const child = spawn(program!, [...options, ...places, '--', ...words], {
    env: environmentIn(environment),
    stdio: ['ignore', ...Array<'pipe'>(firstText - 1 + Object.keys(texts).length).fill('pipe')],
    detached: true,
  })
  tellVariables(child, variables)
  for (const [at, text] of Object.values(texts).entries()) tell(child, firstText + at, text)
  const hear = (channel: number, told: (text: string) => void) =>
    (child.stdio[channel] as Duplex).setEncoding('utf8').on('data', told)
  hear(1, (text) => onOutput(text, false))
  hear(2, (text) => onOutput(text, true))
  hear(4, (text) => onNote?.(text))
  const end = () => {
    if (child.pid && child.exitCode === null && child.signalCode === null) process.kill(-child.pid, 'SIGKILL')
  }
  signal.addEventListener('abort', end)
  if (signal.aborted) end()
  return new Promise<number | null>((done, failed) => {
    child.once('error', failed)
    // By then all that it has written is heard.
    child.once('close', done)
  }).finally(() => signal.removeEventListener('abort', end))
}
