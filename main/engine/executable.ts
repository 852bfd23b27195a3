/** Finding the Engine's program, and telling whether a process runs it. */
import { accessSync, constants, realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, dirname, isAbsolute, join } from 'node:path'
import type { ProcessCommandLine, Processes } from '#main/run/processes.ts'
import { type Environment, runToEnd } from '#main/run/run.ts'
import type { EngineRecord } from './records.ts'

/** How this build was put on the computer. */
export interface Build {
  packaged: boolean
  /** What ships beside the host's own program; null in a build that has no such folder. */
  resources: string | null
}

export type LocatedEngine = { path: string } | { error: 'missing' | 'explicit-missing' }

const fileName = process.platform === 'win32' ? 'ridavuz.exe' : 'ridavuz'

export async function locateEngineExecutable(environment: Environment, build: Build): Promise<LocatedEngine> {
  if (build.packaged) {
    const own = build.resources && join(build.resources, 'bin', fileName)
    return own && isExecutableFile(own) ? { path: own } : { error: 'missing' }
  }
  const named = environment.RIDAVUZ_ENGINE_BIN?.trim()
  if (named) return isAbsolute(named) && isExecutableFile(named) ? { path: named } : { error: 'explicit-missing' }
  const beside = [
    ...(build.resources ? [build.resources, join(build.resources, 'bin')] : []),
    dirname(process.execPath),
  ]
  const shipped = beside.map((folder) => join(folder, fileName)).find(isExecutableFile)
  if (shipped) return { path: shipped }
  const home = environment.HOME?.trim() || homedir()
  const usual = [join(home, '.local/bin'), join(home, '.cargo/bin'), '/opt/homebrew/bin', '/usr/local/bin']
  const searched = (environment.PATH ?? '').split(delimiter).filter((folder) => isAbsolute(folder))
  for (const folder of new Set([...searched, ...usual])) {
    const path = join(folder, fileName)
    if (await isEngineExecutable(path, environment)) return { path }
  }
  return { error: 'missing' }
}

export function isExecutableFile(path: string) {
  try {
    accessSync(path, process.platform === 'win32' ? constants.F_OK : constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/** Another program may carry the name; ours says which version it is. */
export async function isEngineExecutable(path: string, environment: Environment) {
  if (!isExecutableFile(path)) return false
  const { output } = await runToEnd(path, ['--version'], { environment, limitMs: 5000 })
  return output
    .trim()
    .split('\n')
    .some((line) => /^ridavuz \d+\.\d+\.\d+( \([0-9a-f]{7,40}\)| \(dev\))?$/.test(line))
}

/** Remembers a file; the answer tells later whether it is still the very same one. Null when there is none. */
export function executableIdentity(path: string): (() => boolean) | null {
  const look = () => {
    try {
      const found = statSync(path, { bigint: true })
      return found.isFile() ? [found.dev, found.ino, found.size, found.mtimeNs, found.ctimeNs].join() : null
    } catch {
      return null
    }
  }
  const first = look()
  return first === null ? null : () => look() === first
}

export const realPathOf = (path: string) => {
  try {
    return realpathSync.native(path)
  } catch {
    return null
  }
}

type ProcessReader = Pick<Processes, 'isProcessAlive' | 'readProcessCommandLine'>

/** How a process runs the recorded Engine: as a program, or in a checkout as a script of its interpreter. */
function runsAs({ argv }: ProcessCommandLine, { executable, port }: EngineRecord, build: Build) {
  if (port !== undefined && argv[argv.indexOf('--port') + 1] !== String(port)) return null
  const fits = ([path, command]: string[]) => command === 'app-server' && (!executable || path === executable)
  if (fits(argv)) return 'program'
  return !build.packaged && fits(argv.slice(1)) ? 'script' : null
}

/**
 * Whether the recorded process still runs an Engine, of whatever build: its number may belong to anything by now.
 * 'unknown' where the system doesn't tell.
 */
export async function isRecordedEngine(
  record: EngineRecord,
  processes: ProcessReader,
  build: Build,
): Promise<boolean | 'unknown'> {
  if (!processes.isProcessAlive(record.pid)) return false
  const line = await processes.readProcessCommandLine(record.pid, record.executable ?? '')
  return line === 'unknown' ? line : line !== null && runsAs(line, record, build) !== null
}

/** Whether the recorded process is an Engine of this very build, so that this run may take it over. */
export async function isOurEngineProcess(
  record: EngineRecord,
  processes: ProcessReader,
  environment: Environment,
  build: Build,
) {
  if (!record.executable || !processes.isProcessAlive(record.pid)) return false
  const located = await locateEngineExecutable(environment, build)
  const real = 'path' in located ? realPathOf(located.path) : null
  if (real === null || real !== realPathOf(record.executable)) return false
  const line = await processes.readProcessCommandLine(record.pid, record.executable)
  if (line === 'unknown' || line === null) return line === 'unknown'
  const way = runsAs(line, record, build)
  return way === 'script' || (way === 'program' && (line.exe === null || line.exe === real))
}
