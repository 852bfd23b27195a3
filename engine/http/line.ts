import type { Duplex } from 'node:stream'
import { lineName } from '#core/routes/line.ts'
import type { Answer } from './route.ts'

/** Answers anew whenever it is asked. Who asks waits for the answer before the next question. */
export function serveLine(socket: Duplex, answer: () => Promise<Answer>) {
  socket.write(`HTTP/1.1 101 Switching Protocols\r\nconnection: upgrade\r\nupgrade: ${lineName}\r\n\r\n`)
  socket.on('data', async () => {
    const { status, body } = await answer()
    socket.write(`${status} ${JSON.stringify(body ?? {})}\n`)
  })
  socket.on('end', () => socket.destroy())
}

export const refuseLine = (socket: Duplex) =>
  socket.end('HTTP/1.1 400 Bad Request\r\nconnection: close\r\n\r\n', () => socket.destroy())
