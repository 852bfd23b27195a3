/** A computer whose cable is pulled: a network of its own that has nothing but loopback. */
import { spawn } from 'node:child_process'
import { type AddressInfo, createServer } from 'node:net'
import { onTestFinished } from 'vitest'

export interface OwnNetwork {
  /** The words before a program that is to run in it. */
  enter: string[]
  /** An address out here that leads to one in there. */
  reach(address: string): Promise<string>
}

const relay = 'process.stdin.pipe(require("node:net").connect(process.argv[1], "127.0.0.1")).pipe(process.stdout)'

/** Lasts as long as the test. Null where the system doesn't let us make one. */
export async function loopbackOnly(): Promise<OwnNetwork | null> {
  // It lives as long as our end of its input.
  const keeper = spawn('unshare', ['--map-root-user', '--net', 'sh', '-c', 'ip link set lo up && echo && read -r end'])
  const isThere = await new Promise<boolean>((known) => {
    keeper.stdout.once('data', () => known(true))
    keeper.once('error', () => known(false)).once('exit', () => known(false))
  })
  if (!isThere) return null
  onTestFinished(() => void keeper.stdin.end())
  const into = [`--target=${keeper.pid}`, '--user', '--net', '--preserve-credentials']

  async function reach(address: string) {
    const url = new URL(address)
    const { port } = url
    const server = createServer((socket) => {
      const inside = spawn('nsenter', [...into, process.execPath, '-e', relay, port])
      socket.pipe(inside.stdin).on('error', () => socket.destroy())
      inside.stdout.pipe(socket).on('error', () => {})
      socket.once('close', () => inside.kill())
    })
    await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
    onTestFinished(() => void server.close())
    url.port = String((server.address() as AddressInfo).port)
    return url.href
  }
  return { enter: ['nsenter', ...into], reach }
}
