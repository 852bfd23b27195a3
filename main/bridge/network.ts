/** What Node's `fetch` leaves to us. */
import { proxyIn } from '#core/proxy.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import type { Environment } from '#main/run/run.ts'

/** Under this name Node keeps what carries all its requests; there is no other way to its maker. */
const carrier = Symbol.for('undici.globalDispatcher.1')

type Carrier = new (options: { headersTimeout: number; bodyTimeout: number }) => object

/** Behind a proxy, lets all requests of this process take it. To be called before the first. */
export async function heedProxy(environment: Environment) {
  const proxy = proxyIn(environment)
  if (!proxy) return
  const { EnvHttpProxyAgent, setGlobalDispatcher } = await import('undici')
  // A class of its own, so that one that is made with more patience heeds the same.
  class ProxyCarrier extends EnvHttpProxyAgent {
    constructor(more = {}) {
      super({ ...more, ...proxy })
    }
  }
  setGlobalDispatcher(new ProxyCarrier())
}

/**
 * Node gives up on any request after 300 s without an answer, and some of ours take 600. The answer makes a `fetch` wait
 * for as long as its caller does (0), or for `patienceMs`.
 */
export function createPatience(patienceMs = 0) {
  let own: { dispatcher?: object } = {}
  // The first request of a process makes the usual carrier, from which its maker is known.
  void fetch('data:,').then(() => {
    const usual = (globalThis as unknown as Record<symbol, object | undefined>)[carrier]?.constructor as Carrier
    if (usual) own = { dispatcher: new usual({ headersTimeout: patienceMs, bodyTimeout: patienceMs }) }
  })
  return (fetch: Fetch): Fetch =>
    (url, options) =>
      fetch(url, { ...options, ...own } as RequestInit)
}

/** Whether a failed request can't have reached anybody: there was no connection to send it over. */
export function neverArrived(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  const { syscall, code } = error as NodeJS.ErrnoException
  return (
    syscall === 'connect' ||
    syscall === 'getaddrinfo' ||
    code === 'UND_ERR_CONNECT_TIMEOUT' ||
    (error instanceof AggregateError && error.errors.length > 0 && error.errors.every(neverArrived)) ||
    neverArrived(error.cause)
  )
}
