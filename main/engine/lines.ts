/** The lines that Engines offer for what they are asked all day: one for each Engine and question. */
import { request } from 'node:http'
import type { Socket } from 'node:net'
import { askAgain, lineName } from '#core/routes/line.ts'
import { ResponseTooLargeError } from './answer.ts'
import type { Letter, Sent } from './letter.ts'

type Line = (letter: Letter) => Sent | null

const keyOf = ({ method, url, headers }: Letter) => `${method} ${url.href} ${headers.authorization}`

export function createLines() {
  /** Null while one opens, and for good where none can be had. */
  const lines = new Map<string, Line | null>()
  return {
    /** Null when there is no free line for this. */
    send: (letter: Letter) => lines.get(keyOf(letter))?.(letter) ?? null,

    /** Nobody waits for it: until it is open, requests do. */
    open(letter: Letter) {
      const key = keyOf(letter)
      if (lines.has(key)) return
      lines.set(key, null)
      request(letter.url, { agent: false, headers: { ...letter.headers, connection: 'upgrade', upgrade: lineName } })
        .on('socket', (socket) => socket.unref())
        .on('upgrade', (_, socket) => {
          lines.set(key, createLine(socket))
          socket.on('close', () => lines.delete(key))
        })
        .on('response', (refusal) => refusal.destroy())
        .on('error', () => {})
        .end()
    },
  }
}

function createLine(socket: Socket): Line {
  /** The one question that waits for its answer. */
  let open: { hear(text: string): void; failed(reason: Error): void } | null = null
  socket.setEncoding('utf8')
  socket.on('data', (text: string) => (open ? open.hear(text) : socket.destroy()))
  socket.on('end', () => socket.destroy())
  socket.on('error', (error) => open?.failed(error))
  socket.on('close', () => open?.failed(new Error('the Engine hung up')))

  return ({ mostBytes }) => {
    if (open || socket.destroyed) return null
    let giveUp: Sent['giveUp'] = () => {}
    const answer: Sent['answer'] = new Promise((done, failed) => {
      let heard = ''
      function hear(more: string) {
        heard += more
        if (heard.length < 4) return
        const [status, text] = [Number(heard.slice(0, 3)), heard.slice(4)]
        const most = mostBytes(status)
        if (most === 0) {
          done({ status, text: '' })
          return void socket.destroy()
        }
        if (Buffer.byteLength(text) > most) return giveUp(new ResponseTooLargeError())
        if (!text.endsWith('\n')) return
        open = null
        done({ status, text })
      }
      // An answer that came after all would be taken for that of the next question.
      giveUp = (reason) => {
        failed(reason)
        if (open?.hear === hear) socket.destroy()
      }
      open = { hear, failed }
    })
    socket.write(askAgain)
    return { answer, giveUp }
  }
}
