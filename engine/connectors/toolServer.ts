/**
 * One server of tools, spoken to in the model context protocol. The client for that is only loaded with the first server,
 * and a connection only made for the first question.
 */
import type { Client } from '@modelcontextprotocol/client'

export interface ToolServerPlace {
  /** As rows and settings name it. */
  name: string
  url: string
  /** Sent as `authorization`. */
  bearer: string
}

export interface ServedTool {
  name: string
  description: string
  input: Record<string, unknown>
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
  tools(): Promise<ServedTool[]>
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
  let listed: Promise<ServedTool[]> | null = null

  function forget() {
    connected?.then((client) => client.close()).catch(() => {})
    connected = listed = null
  }

  async function connect(): Promise<Client> {
    const { Client, StreamableHTTPClientTransport } = await import('@modelcontextprotocol/client')
    const client = new Client({ name: 'ridavuz', version: '1' })
    const requestInit = { headers: { authorization: `Bearer ${bearer}` }, redirect: 'error' as const }
    await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit }), { timeout: answerPatience })
    return client
  }

  /** What has failed isn't kept: the server may be back the next time. */
  function once<Value>(
    known: Promise<Value> | null,
    keep: (next: Promise<Value> | null) => void,
    make: () => Promise<Value>,
  ) {
    if (known) return known
    const next = make()
    keep(next)
    next.catch(() => keep(null))
    return next
  }
  const client = () => once(connected, (next) => void (connected = next), connect)

  return {
    name,
    forget,
    tools: () =>
      once(
        listed,
        (next) => void (listed = next),
        async () => {
          const { tools } = await (await client()).listTools(undefined, { timeout: answerPatience })
          return tools.map(({ name, description = '', inputSchema }) => ({ name, description, input: inputSchema }))
        },
      ),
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
