/** The page's end of the wire: texts to the host through a function that only it has, texts back through `receive`. */
import type { HostPort } from '#core/bridge/port.ts'

type Hear = (...values: unknown[]) => void

/** Above this many characters the host fetches a text faster than the page can hand it over. */
const asideFrom = 200_000

export function createWire(post: (text: string) => void) {
  const load = window.fetch.bind(window)
  const { Blob } = globalThis
  const { parse, stringify } = JSON
  const asked = new Map<number, { done(value: unknown): void; failed(error: Error): void }>()
  const hearers = new Map<string, Set<Hear>>()
  const files = new Map<number, object>()
  let asks = 0

  /** While it hands over a large text, the page stands still and no other page is heard. So this lies aside instead. */
  function say(id: number, text: string) {
    if (text.length <= asideFrom) return post(text)
    files.set(id, new Blob([text]))
    post(stringify(['aside', id]))
  }

  function ask(kind: string, ...values: unknown[]): Promise<unknown> {
    return new Promise((done, failed) => {
      const id = ++asks
      asked.set(id, { done, failed })
      say(id, stringify([kind, id, ...values]))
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

  // What is large comes beside the wire. Whatever follows waits for it, so that the host is heard in order.
  let behind = 0
  let last = Promise.resolve()
  function receive(text: string) {
    const [kind, to, values] = parse(text) as [string, string | number, unknown[]]
    if (kind === 'parked') {
      const [parkedKind, path] = values as [string, string]
      const body = load(path).then((answer) => {
        if (!answer.ok) throw new Error(`The host's answer was lost (${answer.status}).`)
        return answer.json() as Promise<unknown[]>
      })
      wait(async () => {
        try {
          take(parkedKind, to, await body)
        } catch (error) {
          if (parkedKind !== 'push') take('refusal', to, [(error as Error).message])
        }
      })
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
    pathForFile(file) {
      const id = ++asks
      files.set(id, file)
      return ask('path', id) as Promise<string>
    },
  }
  return {
    port,
    receive,
    /** Gives the host a file that it was asked about (from the object it learns the path) or what lies aside, once. */
    file(id: number) {
      const file = files.get(id)
      files.delete(id)
      return file
    },
    /** Says something to the shell itself. */
    tell: (what: string, ...values: unknown[]) => post(stringify(['shell', what, ...values])),
  }
}
