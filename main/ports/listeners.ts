/** What a page shows of open ports: who waits there, who can reach it, and at which address it surely answers. */
import type { PortListener } from '#core/records/terminals.ts'
import type { Socket } from './computer.ts'
import type { Origin } from './family.ts'

const mostListeners = 64
const isEverywhere = (address: string) => ['*', '0.0.0.0', '[::]'].includes(address)
const isLocal = (address: string) => address.startsWith('127.') || address === '[::1]'

/** `isHere`: whether a process belongs to the place that was asked for. */
export function buildListeners(
  sockets: readonly Socket[],
  family: ReadonlyMap<number, Origin>,
  place: string,
  isHere: (pid: number) => boolean,
): PortListener[] {
  // Sockets of processes outside the family go first, which is why `family.get(pid)!` below can't
  // miss.
  const known = sockets.filter(({ pid }) => family.has(pid))
  const own = new Map<string, { port: number; pid: number; name: string; addresses: string[] }>()
  for (const { port, pid, name, address } of known) {
    if (!isHere(pid)) continue
    const key = `${port} ${pid}`
    const { addresses } = own.get(key) ?? { addresses: [] }
    // Sorted and without duplicates, so that equal sets of addresses give equal text when they are
    // joined and compared below.
    own.set(key, { port, pid, name, addresses: [...new Set([...addresses, address])].sort() })
  }
  const entries = [...own.values()]

  // Sorting changes `entries` itself, but the cut makes a copy, so the comparison by port still
  // sees entries beyond the limit.
  return entries
    .sort((one, other) => one.port - other.port || one.pid - other.pid)
    .slice(0, mostListeners)
    .map(({ port, pid, name, addresses }) => {
      const strangers = known.filter((one) => one.port === port && !isHere(one.pid)).map(({ address }) => address)
      const hosts = hostsOf(addresses)
      const free = hosts.find((host) => !strangers.includes(host))
      const isShared = strangers.length > 0 && (!free || [...addresses, ...strangers].some(isEverywhere))
      // Processes that hold the same addresses on one port count as one set and stay unambiguous;
      // differing sets mark each of them.
      const sets = entries.filter((one) => one.port === port).map((one) => one.addresses.join())
      return {
        ...{ port, pid, name, addresses, place },
        reach: addresses.some(isEverywhere) ? 'all' : addresses.every(isLocal) ? 'local' : 'address',
        url: `http://${free ?? hosts[0] ?? '127.0.0.1'}:${port}/`,
        source: family.get(pid)!.from,
        ...((isShared || new Set(sets).size > 1) && { ambiguous: true }),
      }
    })
}

/** Where it can be asked for, the nearest first. */
function hostsOf(addresses: readonly string[]): string[] {
  const has = (...some: string[]) => some.some((one) => addresses.includes(one))
  return [
    ...new Set([
      ...addresses.filter((address) => address.startsWith('127.')),
      ...(has('*', '0.0.0.0') ? ['127.0.0.1'] : []),
      ...(has('[::1]', '[::]', '*') ? ['[::1]'] : []),
      ...addresses.filter((address) => !isEverywhere(address) && !isLocal(address)),
    ]),
  ]
}
