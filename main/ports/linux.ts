/** Linux has it all in files that are made as they are read, in a fortieth of the time that programs need to list it. */
import { existsSync, readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { type Computer, longestName, type Socket } from './computer.ts'
import { parseFamilies } from './family.ts'

/** What a process had is gone with it. */
function tried<Value>(read: () => Value, otherwise: Value): Value {
  try {
    return read()
  } catch {
    return otherwise
  }
}

export function createLinux(proc = '/proc'): Computer {
  const text = (path: string) => tried(() => readFileSync(`${proc}/${path}`, 'utf8'), '')
  const names = (path: string) => tried(() => readdirSync(`${proc}/${path}`), [])

  function childrenOf(pid: number): number[] {
    const lists = names(`${pid}/task`).map((task) => text(`${pid}/task/${task}/children`))
    return lists.flatMap((list) => list.split(' ').filter(Boolean).map(Number))
  }

  /** For a kernel that doesn't list children. */
  function readAllParents() {
    const lines = names('').flatMap((pid) => {
      const stat = /^\d+$/.test(pid) ? text(`${pid}/stat`) : ''
      // The second field is a name that may hold anything; its last ")" ends it.
      const parent = stat.slice(stat.lastIndexOf(')') + 2).split(' ')[1]
      return parent ? [`${pid} ${parent}`] : []
    })
    return parseFamilies(lines.join('\n'))
  }

  return {
    async families() {
      return existsSync(`${proc}/self/task/${process.pid}/children`) ? childrenOf : readAllParents()
    },

    async sockets(pids) {
      const waiting = new Map([...parseSockets(text('self/net/tcp')), ...parseSockets(text('self/net/tcp6'))])
      if (waiting.size === 0) return []
      return pids.flatMap((pid): Socket[] => {
        const held = names(`${pid}/fd`).map((one) => tried(() => readlinkSync(`${proc}/${pid}/fd/${one}`), ''))
        const own = [...new Set(held)].flatMap((link) => waiting.get(link) ?? [])
        if (own.length === 0) return []
        const name = text(`${pid}/comm`).trim().slice(0, longestName)
        return own.map((endpoint) => ({ pid, name, ...endpoint }))
      })
    },

    async folders(pids) {
      const found = pids.map((pid) => [pid, tried(() => readlinkSync(`${proc}/${pid}/cwd`), '')] as const)
      return new Map(found.filter(([, folder]) => folder !== ''))
    },
  }
}

const listening = '0A'

/** Those that wait for others, by what a process has open for them. */
export function parseSockets(table: string): Map<string, Pick<Socket, 'address' | 'port'>> {
  const found = new Map<string, Pick<Socket, 'address' | 'port'>>()
  for (const line of table.split('\n').slice(1)) {
    const [, local = '', , state, , , , , , inode] = line.trim().split(/\s+/)
    if (state !== listening) continue
    const [address = '', port = ''] = local.split(':')
    found.set(`socket:[${inode}]`, { address: readAddress(address), port: Number.parseInt(port, 16) })
  }
  return found
}

/** Each four bytes stand in the order of the processor. */
function readAddress(hex: string): string {
  const bytes = Buffer.from(hex, 'hex')
  for (let at = 0; at < bytes.length; at += 4) bytes.subarray(at, at + 4).reverse()
  const isMapped = bytes.length === 16 && bytes.subarray(0, 12).toString('hex') === '00000000000000000000ffff'
  if (bytes.length === 4 || isMapped) return bytes.subarray(-4).join('.')
  const groups = bytes.toString('hex').match(/.{4}/g) ?? []
  return new URL(`http://[${groups.join(':')}]`).hostname
}
