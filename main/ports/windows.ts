/** On Windows its shell lists processes and connections; an old one without the command for these has another program. */
import type { Clock } from '#core/clock.ts'
import { type Environment, runToEnd } from '#main/run/run.ts'
import { systemProgram } from '#main/terminals/command.ts'
import { type Computer, isPort, longestName, parseEndpoint, type Socket } from './computer.ts'
import { parseFamilies } from './family.ts'

export interface WindowsNeeds {
  clock: Clock
  environment: Environment
  /** Runs one of the system's programs and answers what it wrote; null when it went wrong. */
  run?(path: string, args: string[]): Promise<string | null>
}

const limitMs = 4000
/**
 * The process and its parent come first on each line, as `parseFamilies` expects; the name follows
 * because it may hold spaces.
 */
const listProcesses =
  'Get-CimInstance Win32_Process | ForEach-Object { "$($_.ProcessId) $($_.ParentProcessId) $($_.Name)" }'
/**
 * Exit code 1 makes `ask` try the next shell. When nothing is found, the command raises an error
 * as well, but that is a sound answer: it ends with 0 and empty output.
 */
const listConnections = `
if (-not (Get-Command Get-NetTCPConnection -ErrorAction SilentlyContinue)) { exit 1 }
try {
  Get-NetTCPConnection -State Listen -ErrorAction Stop |
    ForEach-Object { "$($_.LocalAddress) $($_.LocalPort) $($_.OwningProcess)" }
} catch { if ($_.CategoryInfo.Category -eq 'ObjectNotFound') { exit 0 } else { exit 1 } }`

export function createWindows({ clock, environment, ...given }: WindowsNeeds): Computer {
  const run =
    given.run ??
    (async (path: string, args: string[]) => {
      const options = { clock, limitMs, environment: { ...environment, LC_ALL: 'C' } }
      const { code, output } = await runToEnd(path, args, options)
      return code === 0 ? output : null
    })
  // Asked in this order; the second is tried only when the first gave null.
  const shells = [
    systemProgram(environment, 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    `${environment.ProgramFiles || 'C:\\Program Files'}\\PowerShell\\7\\pwsh.exe`,
  ]
  // Filled by `families` and read by `sockets`, so that one has to run first. A process unknown to
  // the last table gets an empty name.
  let names = new Map<number, string>()

  async function ask(script: string) {
    for (const shell of shells) {
      const output = await run(shell, ['-NoProfile', '-NonInteractive', '-Command', script])
      if (output !== null) return output
    }
    return null
  }

  return {
    async families() {
      const table = await ask(listProcesses)
      // A table without text counts as a failure, not as a computer without processes.
      if (!table?.trim()) return null
      // The gap before the name may not hold a line break, or a process without a name would take
      // the next line for it. Trimming then removes the carriage return.
      const named = table.matchAll(/^\s*(\d+)\s+\d+[^\S\n]+(\S.*)$/gm)
      names = new Map([...named].map(([, pid, name]) => [Number(pid), name!.trim().slice(0, longestName)]))
      return parseFamilies(table)
    },
    async sockets(pids) {
      const named = (sockets: Omit<Socket, 'name'>[]) =>
        sockets.flatMap((one) => (pids.includes(one.pid) ? [{ ...one, name: names.get(one.pid) ?? '' }] : []))
      const output = await ask(listConnections)
      const connections = parseConnections(output ?? '')
      // Empty output means that nothing listens and is accepted. Output of which no line could be
      // read isn't, and netstat is asked instead.
      if (output !== null && (connections.length || !output.trim())) return named(connections)
      const table = await run(systemProgram(environment, 'netstat.exe'), ['-ano', '-p', 'TCP'])
      return table === null ? null : named(parseNetstat(table))
    },
    // What the Engine runs is never known to belong to a place here.
    folders: async () => new Map(),
  }
}

export const parseConnections = (output: string): Omit<Socket, 'name'>[] =>
  output.split('\n').flatMap((line) => {
    const [local = '', port, pid, ...more] = line.trim().split(/\s+/)
    // The zone goes and brackets are added below: `fe80::1%12` becomes `[fe80::1]`, the form used
    // for sockets.
    const plain = local.replace(/%.*$/, '')
    // A line with a fourth field, a port out of range or process 0 is left out without failing the
    // rest.
    const isSound = more.length === 0 && /[.:]/.test(plain) && isPort(Number(port)) && Number(pid) > 0
    const address = plain.includes(':') && !plain.startsWith('[') ? `[${plain}]` : plain
    return isSound ? [{ address, port: Number(port), pid: Number(pid) }] : []
  })

export const parseNetstat = (table: string): Omit<Socket, 'name'>[] =>
  table.split('\n').flatMap((line) => {
    // The third column, the far end, is skipped. `TCP [::]:445 [::]:0 LISTENING 7` gives address
    // `[::]`, port 445 and process 7.
    const [kind, local = '', , state, pid] = line.trim().split(/\s+/)
    const endpoint = parseEndpoint(local)
    const isSound = kind?.toUpperCase() === 'TCP' && state?.toUpperCase() === 'LISTENING' && Number(pid) > 0
    return isSound && endpoint ? [{ ...endpoint, pid: Number(pid) }] : []
  })
