/**
 * Stands in for a provider of live speech: it speaks by humming, and writes down what was asked of it. Its greeting is long
 * enough for somebody to cut in.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import { greeting, sendFrame } from '#engine/computer/socket.ts'

interface Talker {
  url: string
  /** The headers of every request that showed a key or a token, with its path. */
  asked: string[]
  /** What was said to it in calls, by type. */
  heard: string[]
  /** As whom it was to greet, and how. */
  greetings: string[]
  /** Tells all who call that they have begun to speak. */
  hearVoice(): void
  /** Tells all who call what they have said, and replies. */
  understand(words: string): void
  close(): void
}

const rate = 24_000

/** As much sound as one message may hold. */
const hum = Buffer.from(
  Int16Array.from({ length: 10 * rate }, (_, at) => 3_000 * Math.sin((2 * Math.PI * 220 * at) / rate)).buffer,
)

export async function startTalker(): Promise<Talker> {
  const asked: string[] = []
  const heard: string[] = []
  const greetings: string[] = []
  const sockets = new Set<Duplex>()
  const say = (to: Duplex, message: object) => sendFrame(to, 1, Buffer.from(JSON.stringify(message)))
  let replies = 0
  function speak(to: Duplex, transcript: string, seconds: number) {
    const [response_id, item_id] = [`reply ${++replies}`, `words ${replies}`]
    say(to, { type: 'response.created', response: { id: response_id } })
    for (let left = seconds * 2 * rate; left > 0; left -= hum.length) {
      const delta = hum.subarray(0, left).toString('base64')
      say(to, { type: 'response.output_audio.delta', response_id, item_id, delta })
    }
    const output = [{ id: item_id, role: 'assistant', content: [{ type: 'output_audio', transcript }] }]
    say(to, { type: 'response.done', response: { id: response_id, status: 'completed', output } })
  }
  const server = createServer((request, response) => {
    asked.push(`${request.url} ${request.headers.authorization}`)
    response.end(JSON.stringify({ value: 'token-of-one-call', expires_at: Math.ceil(Date.now() / 1000) + 60 }))
  })
  server.on('upgrade', (request, socket) => {
    asked.push(`${request.url} ${request.headers.authorization}`)
    socket.write(greeting(request.headers['sec-websocket-key']!))
    sockets.add(socket.on('error', () => {}))
    let rest = Buffer.alloc(0)
    socket.on('data', (chunk: Buffer) => {
      rest = Buffer.concat([rest, chunk])
      for (let read = readFrame(rest); read; read = readFrame(rest)) {
        rest = rest.subarray(read.size)
        if (read.kind === 8) return void socket.end(Buffer.from([0x88, 0]))
        const { type, response } = JSON.parse(read.text)
        heard.push(type)
        if (type === 'session.update') say(socket, { type: 'session.updated' })
        if (type === 'response.create') {
          greetings.push(response.instructions)
          speak(socket, 'Ahoy!', 50)
        }
      }
    })
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    ...{ asked, heard, greetings, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` },
    hearVoice() {
      for (const socket of sockets) say(socket, { type: 'input_audio_buffer.speech_started' })
    },
    understand(transcript) {
      const type = 'conversation.item.input_audio_transcription.completed'
      for (const socket of sockets) {
        say(socket, { type, item_id: transcript, transcript })
        speak(socket, 'Aye!', 0.5)
      }
    },
    close() {
      for (const socket of sockets) socket.destroy()
      server.close()
    },
  }
}

/** Null until all of it is there. What a caller says is masked. */
function readFrame(bytes: Buffer): { kind: number; text: string; size: number } | null {
  if (bytes.length < 2) return null
  const short = bytes[1]! & 127
  const from = short === 126 ? 4 : short === 127 ? 10 : 2
  if (bytes.length < from + 4) return null
  const length = short === 126 ? bytes.readUInt16BE(2) : short === 127 ? bytes.readUInt32BE(6) : short
  const size = from + 4 + length
  if (bytes.length < size) return null
  const body = bytes.subarray(from + 4, size).map((byte, at) => byte ^ bytes[from + (at % 4)]!)
  return { kind: bytes[0]! & 15, text: Buffer.from(body).toString(), size }
}
