/** The page's end of the wire: texts to the host through a function that only it has, texts back through `receive`. */
import { type HostPort, mostSaid } from '#core/bridge/port.ts'
import { joined } from '#core/web.ts'

type Hear = (...values: unknown[]) => void

/** Above this many characters the host fetches a text faster than the page can hand it over. */
const asideFrom = 100_000

export function createWire(post: (text: string) => void) {
  const load = window.fetch.bind(window)
  const { Blob, DecompressionStream, TextDecoder } = globalThis
  const { parse, stringify } = JSON
  const asked = new Map<number, { done(value: unknown): void; failed(error: Error): void }>()
  const hearers = new Map<string, Set<Hear>>()
  const files = new Map<number, object>()
  const aside = new Map<number, object>()
  let asks = 0

  /** The page would stand still while it hands over a large text, and no other be heard. So the host fetches it. */
  function say(id: number, text: string) {
    if (text.length > mostSaid) throw new Error('This is too much to say to the host at once.')
    if (text.length <= asideFrom) return post(text)
    aside.set(id, new Blob([text]))
    post(stringify(['aside', id]))
  }

  function ask(kind: string, ...values: unknown[]): Promise<unknown> {
    return new Promise((done, failed) => {
      const id = ++asks
      say(id, stringify([kind, id, ...values]))
      asked.set(id, { done, failed })
    })
  }

  function take(kind: string, to: string | number, values: unknown[]) {
    if (kind === 'push') {
      for (const hear of [...(hearers.get(to as string) ?? [])]) {
        try {
          hear(...values)
        } catch (error) {
          // One listener's fault is reported and keeps nobody else from hearing.
          reportError(error)
        }
      }
      return
    }
    const wait = asked.get(to as number)
    asked.delete(to as number)
    if (kind === 'answer') wait?.done(values[0])
    else wait?.failed(new Error(String(values[0])))
  }

  async function unpack(path: string, take: (piece: Uint8Array) => void) {
    const answer = await load(path)
    if (!answer.ok || !answer.body) throw new Error(`The host's answer was lost (${answer.status}).`)
    const reader = answer.body.pipeThrough(new DecompressionStream('gzip')).getReader()
    for (;;) {
      const { value, done } = await reader.read()
      if (done) return
      take(value)
    }
  }

  /** Piece by piece, which takes the page half as long as `Response.json()` on the same stream. */
  async function unpackValues(path: string): Promise<unknown[]> {
    const decoder = new TextDecoder()
    let text = ''
    await unpack(path, (piece) => void (text += decoder.decode(piece, { stream: true })))
    return parse(text + decoder.decode()) as unknown[]
  }

  async function unpackBytes(path: string): Promise<Uint8Array> {
    const pieces: Uint8Array[] = []
    await unpack(path, (piece) => void pieces.push(piece))
    return joined(pieces)
  }

  // What is large comes beside the wire. Whatever follows waits for it, so that the host is heard in order.
  let behind = 0
  let last = Promise.resolve()
  function receive(text: string) {
    const [kind, to, values] = parse(text) as [string, string | number, unknown[]]
    if (kind === 'aside') {
      const wanted = aside.get(to as number)
      aside.delete(to as number)
      return wanted
    }
    if (kind === 'parked') {
      const [parkedKind, path] = values as [string, string]
      const body = unpackValues(path)
      wait(async () => {
        try {
          take(parkedKind, to, await body)
        } catch (error) {
          if (parkedKind !== 'push') take('refusal', to, [(error as Error).message])
        }
      })
    } else if (kind === 'bytes') {
      const [rest, { path, text = '' }] = values as [unknown[], { path?: string; text?: string }]
      // None at all tells that they are lost.
      const body = path === undefined ? null : unpackBytes(path).catch(() => new Uint8Array())
      const read = () => Uint8Array.from(atob(text), (sign) => sign.charCodeAt(0))
      wait(async () => take('push', to, [...rest, (await body) ?? read()]))
    } else if (behind > 0) wait(async () => take(kind, to, values))
    else take(kind, to, values)
  }
  function wait(step: () => Promise<void>) {
    behind++
    last = last.then(step).finally(() => {
      behind--
    })
  }

  const port: HostPort = {
    invoke: (channel, ...values) => ask('ask', channel, ...values),
    send: (channel, ...values) => say(++asks, stringify(['tell', channel, ...values])),
    listen(channel, hear) {
      const entry: Hear = (...values) => hear(...values)
      const list = hearers.get(channel) ?? new Set()
      hearers.set(channel, list.add(entry))
      return () => void list.delete(entry)
    },
    async pathForFile(file) {
      const id = ++asks
      files.set(id, file)
      try {
        return (await ask('path', id)) as string
      } finally {
        files.delete(id)
      }
    },
  }
  return {
    port,
    /** Hears the host. When that wants something that lies aside, it gets it: the host alone, and once. */
    receive,
    /** Gives the host the file that it was asked about; from the object it learns the path. */
    file: (id: number) => files.get(id),
    /** Says something to the shell itself. */
    tell: (what: string, ...values: unknown[]) => post(stringify(['shell', what, ...values])),
  }
}
