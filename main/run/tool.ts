/**
 * Runs the person's own command-line programs (git, and that of their code host) and answers all that they say. Nobody
 * can type into them, so what would ask ends instead.
 */
import { delimiter, isAbsolute, join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { isExecutableFile } from '#main/engine/executable.ts'
import type { Processes } from './processes.ts'
import { type Environment, startProgram } from './run.ts'

export interface ToolRun {
  /** It ran, and ended with 0. */
  ok: boolean
  stdout: string
  stderr: string
  /** 127 when the program or the folder isn't there, 1 when it was ended from outside. */
  exitCode: number
  timedOut: boolean
  /** It said more than anybody wants to hear, and was ended. */
  tooLong: boolean
}

export interface ToolStart {
  folder: string
  /** Joins the host's own. */
  environment?: Environment
  limitMs?: number
  /** Bytes, of each stream. */
  outputLimit?: number
  signal?: AbortSignal | undefined
}

export interface ToolsNeeds {
  /** The host's own. */
  environment: Environment
  clock: Clock
  processes: Pick<Processes, 'stopProcessTree'>
  system?: NodeJS.Platform
}

export type Tools = ReturnType<typeof createTools>

/** What is meant for the host alone, or would change how any program of the same runtime starts. */
const notForOthers = /^(RIDAVUZ_.*|NODE_OPTIONS|MALLOC_(ARENA_MAX|MMAP_THRESHOLD_|TRIM_THRESHOLD_))$/i

/** The person's own environment, as they would have it without this application. */
export const personEnvironment = (environment: Environment): Environment =>
  Object.fromEntries(Object.entries(environment).filter(([name]) => !notForOthers.test(name)))

/** Where programs lie that are started by name. Started from its icon, an application of macOS doesn't know all of it. */
export function searchPath(environment: Environment, system: NodeJS.Platform): string[] {
  const path = Object.entries(environment).find(([name]) => /^path$/i.test(name))?.[1] ?? ''
  const usual = system === 'darwin' ? ['/opt/homebrew/bin', '/usr/local/bin'] : []
  return [...path.split(system === 'win32' ? ';' : ':').filter(Boolean), ...usual]
}

/** Only whole entries of the path count: a program that lies in the folder that somebody opened never runs. */
export const findOn = (path: readonly string[], file: string): string | null =>
  path
    .filter(isAbsolute)
    .map((folder) => join(folder, file))
    .find(isExecutableFile) ?? null

const failed = (exitCode: number, stderr = ''): ToolRun => ({
  ...{ ok: false, stdout: '', stderr, exitCode, timedOut: false, tooLong: false },
})

export function createTools({ environment, clock, processes, system = process.platform }: ToolsNeeds) {
  const own = personEnvironment(environment)
  const path = searchPath(environment, system)
  const pathName = Object.keys(own).find((name) => /^path$/i.test(name)) ?? 'PATH'
  const all = { ...own, [pathName]: path.join(delimiter) }

  const find = (name: string) => findOn(path, system === 'win32' ? `${name}.exe` : name)

  async function run(name: string, args: readonly string[], start: ToolStart): Promise<ToolRun> {
    const { folder, limitMs = 15_000, outputLimit = 8 * 1024 * 1024, signal } = start
    const file = find(name)
    if (!file) return failed(127, `${name}: command not found`)
    if (signal?.aborted) return failed(1)
    const program = startProgram(file, args, { folder, environment: { ...all, ...start.environment }, group: true })
    let ended: 'timedOut' | 'tooLong' | 'stopped' | null = null
    /** Gently first: git then takes its locks away. */
    const end = (why: NonNullable<typeof ended>) => {
      if (ended) return
      ended = why
      void processes.stopProcessTree(program.pid)
    }
    const collect = (hear: typeof program.onOutput) => {
      const chunks: Uint8Array[] = []
      let size = 0
      hear((chunk) => {
        size += chunk.length
        if (size <= outputLimit) chunks.push(chunk)
        else end('tooLong')
      })
      return () => Buffer.concat(chunks).toString()
    }
    const [stdout, stderr] = [collect(program.onOutput), collect(program.onErrorOutput)]
    const stop = () => end('stopped')
    const cancel = clock.after(limitMs, () => end('timedOut'))
    signal?.addEventListener('abort', stop)
    await program.closed
    cancel()
    signal?.removeEventListener('abort', stop)
    if (program.failure) return failed((program.failure as NodeJS.ErrnoException).code === 'ENOENT' ? 127 : 1)
    const code = ended ? 1 : (program.exit?.code ?? 1)
    return {
      ...{ ok: code === 0, exitCode: code, stdout: stdout(), stderr: stderr() },
      ...{ timedOut: ended === 'timedOut', tooLong: ended === 'tooLong' },
    }
  }

  return { find, run }
}
