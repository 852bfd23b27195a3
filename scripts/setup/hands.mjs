// A person's own mouse and keyboard for a virtual display: the system takes what comes from here for real devices, while
// what programs press (xdotool, or an agent) comes from others.
import { connect } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'

/** By the protocol of remote frame buffers (RFC 6143), over the socket at `path`. */
export async function personsHands(path) {
  const socket = await reach(path)
  let heard = Buffer.alloc(0)
  let more = () => {}
  socket.on('data', (chunk) => {
    heard = Buffer.concat([heard, chunk])
    more()
  })
  socket.on('error', () => {})
  async function read(length) {
    while (heard.length < length) await new Promise((next) => (more = next))
    const part = heard.subarray(0, length)
    heard = heard.subarray(length)
    return part
  }
  const version = await read(12)
  socket.write(version)
  const [kinds] = await read(1)
  await read(kinds)
  const [none, shared] = [1, 1]
  socket.write(Buffer.of(none))
  await read(4)
  socket.write(Buffer.of(shared))
  const start = await read(24)
  await read(start.readUInt32BE(20))
  const [key, pointer] = [4, 5]
  const press = (sign, down) => socket.write(Buffer.of(key, down, 0, 0, 0, 0, sign >> 8, sign & 0xff))
  return {
    move: (x, y) => void socket.write(Buffer.of(pointer, 0, x >> 8, x & 0xff, y >> 8, y & 0xff)),
    /** By the sign's number, which is its letter's. */
    press(sign) {
      press(sign, 1)
      press(sign, 0)
    },
    end: () => socket.destroy(),
  }
}

async function reach(path) {
  for (let tries = 0; ; tries++) {
    const socket = connect(path)
    const error = await new Promise((done) => socket.once('connect', () => done(null)).once('error', done))
    if (!error) return socket
    if (tries > 100) throw error
    await pause(50)
  }
}
