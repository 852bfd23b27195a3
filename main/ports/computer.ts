import type { ChildrenOf } from './family.ts'

/** One address on which a process waits for others. IPv6 stands in brackets. */
export interface Socket {
  pid: number
  /** Of the program; empty when it isn't known. */
  name: string
  address: string
  port: number
}

/** What a system tells of its processes. Null: it doesn't. */
export interface Computer {
  families(): Promise<ChildrenOf | null>
  sockets(pids: readonly number[]): Promise<Socket[] | null>
  /** The folders in which they work, as far as they can be known. */
  folders(pids: readonly number[]): Promise<ReadonlyMap<number, string>>
}

export const longestName = 64
export const isPort = (port: number) => Number.isInteger(port) && port > 0 && port < 65_536

/** "127.0.0.1:80" or "[::1]:80"; null for anything else. */
export function parseEndpoint(text: string): Pick<Socket, 'address' | 'port'> | null {
  const [, address, digits] = /^(.+):(\d+)$/.exec(text) ?? []
  const port = Number(digits)
  return address && isPort(port) ? { address, port } : null
}
