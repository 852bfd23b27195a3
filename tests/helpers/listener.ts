/*
 * Listens for TCP connections and UDP datagrams on one loopback port and notes both in a shared
 * list until the test finishes.
 */
import { createSocket } from 'node:dgram'
import { type AddressInfo, createServer } from 'node:net'
import { onTestFinished } from 'vitest'

/** A program outside, which hears whatever gets out of a page. */
export async function startListener() {
  const heard: string[] = []
  const server = createServer((socket) => {
    heard.push('connection')
    socket.destroy()
  }).listen(0, '127.0.0.1')
  await new Promise((done) => server.once('listening', done))
  // The system picked the port, so it is known only now; the datagram socket takes the same
  // number.
  const { port } = server.address() as AddressInfo
  const datagrams = createSocket('udp4', () => void heard.push('datagram'))
  await new Promise<void>((done) => void datagrams.bind(port, '127.0.0.1', done))
  onTestFinished(() => {
    server.close()
    datagrams.close()
  })
  return { heard, at: `127.0.0.1:${port}` }
}
