/** On macOS its own programs list processes and what they have open. */
import type { Clock } from '#core/clock.ts'
import { isExecutableFile } from '#main/engine/executable.ts'
import { runToEnd } from '#main/run/run.ts'
import { type Computer, longestName, parseEndpoint, type Socket } from './computer.ts'
import { parseFamilies } from './family.ts'

export interface MacNeeds {
  clock: Clock
  /** Runs a program and answers what it wrote. `mayFind` nothing: then it ends with 1. Null when it went wrong. */
  run?(path: string, args: string[], mayFindNothing?: boolean): Promise<string | null>
  find?(paths: string[]): string | null
}

const limitMs = 4000
const atOnce = 100
const environment = { PATH: '/usr/bin:/bin:/usr/sbin:/sbin', LC_ALL: 'C' }

export function createMac({ clock, ...given }: MacNeeds): Computer {
  const { find = (paths) => paths.find(isExecutableFile) ?? null } = given
  const run: NonNullable<MacNeeds['run']> =
    given.run ??
    (async (path, args, mayFindNothing = false) => {
      const { code, output } = await runToEnd(path, args, { clock, limitMs, environment })
      return code === 0 || (code === 1 && mayFindNothing) ? output : null
    })
  const ps = find(['/bin/ps', '/usr/bin/ps'])
  const lsof = find(['/usr/sbin/lsof', '/usr/bin/lsof', '/bin/lsof'])

  /** In parts, all at once. Null when none could be read. */
  async function listOpen(pids: readonly number[], before: string[], after: string[]): Promise<string | null> {
    if (!lsof) return null
    const parts: string[] = []
    for (let at = 0; at < pids.length; at += atOnce) parts.push(pids.slice(at, at + atOnce).join())
    const read = await Promise.all(parts.map((part) => run(lsof, [...before, '-a', '-p', part, ...after], true)))
    const known = read.filter((output) => output !== null)
    return known.length ? known.join('\n') : null
  }

  return {
    async families() {
      const table = ps && lsof ? await run(ps, ['-A', '-o', 'pid=,ppid=']) : null
      return table === null ? null : parseFamilies(table)
    },
    async sockets(pids) {
      const output = await listOpen(pids, ['-nP'], ['-iTCP', '-sTCP:LISTEN', '-F', 'pcn'])
      return output === null ? null : parseOpenSockets(output)
    },
    async folders(pids) {
      const output = await listOpen(pids, [], ['-d', 'cwd', '-F', 'n'])
      return new Map(parseFields(output ?? '').flatMap(({ pid, text }) => (pid && text ? [[pid, text]] : [])))
    },
  }
}

/** Each line has one field, named by its first letter: a process, its name, and then what it has open. */
function parseFields(output: string) {
  const found: { pid: number; name: string; text: string }[] = []
  let [pid, name] = [0, '']
  for (const line of output.split('\n')) {
    const text = line.slice(1)
    if (line[0] === 'p') [pid, name] = [/^\d+$/.test(text) ? Number(text) : 0, '']
    else if (line[0] === 'c') name = text.slice(0, longestName)
    else if (line[0] === 'n') found.push({ pid, name, text })
  }
  return found
}

export const parseOpenSockets = (output: string): Socket[] =>
  parseFields(output).flatMap(({ pid, name, text }) => {
    const endpoint = parseEndpoint(text)
    return pid > 0 && endpoint ? [{ pid, name, ...endpoint }] : []
  })
