/**
 * One server of tools, spoken to in the model context protocol. The client for that is large: it is loaded, and a connection
 * made, with the first call.
 */
import type { Client } from '@modelcontextprotocol/client'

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
  let connected: Promise<Client> | null = null

  async function connect(): Promise<Client> {
    const { Client, StreamableHTTPClientTransport } = await import('@modelcontextprotocol/client')
    const client = new Client({ name: 'ridavuz', version: '1' })
    const requestInit = { headers: { authorization: `Bearer ${bearer}` }, redirect: 'error' as const }
    await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit }), { timeout: answerPatience })
    return client
  }

  /** What has failed isn't kept: the server may be back the next time. */
  function client(): Promise<Client> {
    if (connected) return connected
    const connecting = connect()
    connected = connecting
    connecting.catch(() => {
      if (connected === connecting) connected = null
    })
    return connecting
  }

  return {
    name,
    forget() {
      connected?.then((client) => client.close()).catch(() => {})
      connected = null
    },
    async call(tool, input, { signal, about }) {
      const request = { name: tool, arguments: input, ...(about && { _meta: about }) }
      const answer = await (await client()).callTool(request, { signal, timeout: callPatience })
      const texts = answer.content.flatMap((part) => (part.type === 'text' ? part.text : []))
      const images = answer.content.flatMap((part) =>
        part.type === 'image' ? { mime: part.mimeType, dataBase64: part.data } : [],
      )
      return { text: texts.join('\n'), images, failed: answer.isError === true, about: answer._meta ?? {} }
    },
  }
}
