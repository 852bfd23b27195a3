/** A server of tools that belongs to the application itself, at an address that it has told us. */
import { systemClock } from '#core/clock.ts'
import { type Connection, connect } from './connection.ts'
import { createRemote } from './remote.ts'

export interface ToolServerPlace {
  /** As rows and settings name it. */
  name: string
  url: string
  /** Sent as `authorization`. */
  bearer: string
}

export interface Served {
  text: string
  images: { mime: string; dataBase64: string }[]
  failed: boolean
  /** What the server says about its answer, for whoever knows it. */
  about: Readonly<Record<string, unknown>>
}

export interface ToolServer {
  readonly name: string
  call(
    tool: string,
    input: Record<string, unknown>,
    options: { signal: AbortSignal; about?: Record<string, unknown> },
  ): Promise<Served>
  /** The next question connects anew. */
  forget(): void
}

const answerPatience = 10_000
/** A call may wait for the person. */
const callPatience = 330_000

export function createToolServer({ name, url, bearer }: ToolServerPlace): ToolServer {
  let connected: Promise<Connection> | null = null

  /** What has failed isn't kept: the server may be back the next time. */
  function connection(): Promise<Connection> {
    if (connected) return connected
    const forgetIt = () => {
      if (connected === connecting) connected = null
    }
    const headers = { authorization: `Bearer ${bearer}` }
    const connecting = connect({
      open: () => createRemote({ url, transport: null, headers }, systemClock),
      patienceMs: answerPatience,
      toolsChanged() {},
      ended: forgetIt,
    })
    connected = connecting
    connecting.catch(forgetIt)
    return connecting
  }

  return {
    name,
    forget() {
      connected?.then((one) => one.stop()).catch(() => {})
      connected = null
    },
    async call(tool, input, options) {
      const answer = await (await connection()).call(tool, input, { ...options, patienceMs: callPatience })
      const texts = answer.content.flatMap((part) => (part.type === 'text' ? part.text : []))
      const images = answer.content.flatMap((part) =>
        part.type === 'image' ? { mime: part.mimeType, dataBase64: part.data } : [],
      )
      return { text: texts.join('\n'), images, failed: answer.isError === true, about: answer._meta ?? {} }
    },
  }
}
