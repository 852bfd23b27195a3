/** The private socket on which Engines reach the person's screen. Messages are lines of JSON, and the first shows a key. */
import { chmodSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { dirname } from 'node:path'
import { z } from '#core/schema.ts'
import { makePrivateFolder, removeFile } from '#main/files/files.ts'

export interface Answer {
  text: string
  failed?: true
  /** PNG. */
  picture?: Uint8Array
}

export interface CallerNeeds {
  mayEnter(key: string): boolean
  /** `from` is the same for all calls of one Engine. */
  answer(call: { name: string; input: unknown; about: unknown }, from: object, signal: AbortSignal): Promise<Answer>
  /** It has gone, and can end nothing any more itself. */
  gone(from: object): void
}

const Message = z.union([
  z.object({ id: z.int(), call: z.string(), input: z.unknown(), about: z.unknown() }),
  z.object({ cancel: z.int() }),
])
const Greeting = z.object({ key: z.string() })

/**
 * Counts characters of the unfinished rest plus the new chunk, before splitting, so several short
 * lines that arrive together add up too.
 */
const longest = 1024 * 1024
/**
 * Milliseconds without traffic, and only until the key is accepted.
 */
const greetingPatience = 10_000

export async function listen(path: string, { mayEnter, answer, gone }: CallerNeeds) {
  const sockets = new Set<Socket>()
  const server = createServer((socket) => {
    // Each socket has its own map, so two callers can use the same ids.
    const calls = new Map<number, AbortController>()
    let isIn = false
    let text = ''
    sockets.add(socket)
    socket.setEncoding('utf8')
    socket.setTimeout(greetingPatience, () => socket.destroy())
    // Without a listener, Node would throw the error and could end the host. The cleaning up is
    // left to 'close', which follows.
    socket.on('error', () => {})
    socket.on('close', () => {
      sockets.delete(socket)
      for (const call of calls.values()) call.abort(new Error('The caller has gone.'))
      if (isIn) gone(socket)
    })
    socket.on('data', (chunk: string) => {
      text += chunk
      if (text.length > longest) return void socket.destroy()
      const lines = text.split('\n')
      // The last piece has no line end yet: of `{"cancel":1}\n{"can`, the first part is heard and
      // `{"can` waits for the next chunk. After a complete line it is empty.
      text = lines.pop()!
      try {
        for (const line of lines) hear(JSON.parse(line))
      } catch {
        // Whoever speaks otherwise isn't one of ours.
        socket.destroy()
      }
    })

    function hear(given: unknown) {
      if (!isIn) {
        if (!mayEnter(Greeting.parse(given).key)) throw new Error('wrong key')
        isIn = true
        socket.setTimeout(0)
        return
      }
      const message = Message.parse(given)
      // An unknown or finished id does nothing. A cancelled call stays in the map until its answer
      // settles, and that is still sent.
      if ('cancel' in message) return calls.get(message.cancel)?.abort(new Error('It is no longer wanted.'))
      const { id, call: name, input, about } = message
      const call = new AbortController()
      calls.set(id, call)
      // Not awaited, so that later lines, a cancel among them, are heard while it runs.
      answer({ name, input, about }, socket, call.signal)
        .catch((error): Answer => ({ text: error instanceof Error ? error.message : String(error), failed: true }))
        .then(({ picture, ...rest }) => {
          calls.delete(id)
          const image = picture && { picture: Buffer.from(picture).toString('base64') }
          if (!socket.destroyed) socket.write(`${JSON.stringify({ id, ...rest, ...image })}\n`)
        })
    }
  })

  if (process.platform !== 'win32') {
    makePrivateFolder(dirname(path))
    // A killed host leaves it. Only one runs on this data.
    removeFile(path)
  }
  // A failure to listen comes as an event; this makes it a rejection of `listen`.
  await new Promise<void>((done, failed) => {
    server.once('error', failed)
    server.listen(path, done)
  })
  if (process.platform !== 'win32') chmodSync(path, 0o600)
  return {
    async end() {
      // This refuses new connections at once, but calls back only when the last socket has closed.
      // So they are destroyed before the wait, which could otherwise last as long as a caller
      // stays.
      const closed = new Promise<void>((done) => server.close(() => done()))
      for (const socket of sockets) socket.destroy()
      await closed
    },
  }
}
