/** What a page has of its host, without host and page: the host's own code for requests and streams, straight to a service. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { systemClock } from '#core/clock.ts'
import type { HostState } from '#core/records/hostState.ts'
import { isRouteAllowed } from '#core/routes/allowed.ts'
import { readEventStream } from '#main/bridge/eventStream.ts'
import { exchange } from '#main/bridge/exchange.ts'

/** `service` is the address of an Engine or of the platform. */
export function hostOverHttp(
  service: string,
  token: string,
): Pick<HostApi, 'request' | 'subscribe' | 'state' | 'onState'> {
  const authorization = `Bearer ${token}`
  const clock = systemClock
  return {
    async request({ target, method, path, body, operationKey, ifMatch }) {
      // A route that isn't allowed rejects before anything is sent.
      if (!isRouteAllowed(target, method, path)) throw new Error('Route not allowed')
      // A field left undefined adds no header, while a body of null still goes out as JSON. The
      // version is put in quotes as an entity tag, so 7 becomes "7".
      const headers = {
        authorization,
        ...(body !== undefined && { 'content-type': 'application/json' }),
        ...(operationKey !== undefined && { 'idempotency-key': operationKey }),
        ...(ifMatch !== undefined && { 'if-match': `"${ifMatch}"` }),
      }
      const text = body === undefined ? undefined : JSON.stringify(body)
      // The minute is measured on the system clock, even for a person whose session runs on a
      // faster one.
      const endsAt = clock.elapsed() + 60_000
      return exchange(
        { url: new URL(path, service), method, headers, body: text, fetch, endsAt },
        { clock, failed() {} },
      )
    },
    async subscribe({ stream, id, cursor }, hear) {
      // Both forms end so that `since_seq` can follow directly: cursor 12 of a conversation gives
      // `envelopes?stream=1&since_seq=12`. Without a cursor it reads from 0.
      const place = stream === 'conversation' ? 'envelopes?stream=1&' : 'events?'
      const ended = new AbortController()
      // Reading isn't awaited, so the caller gets the function that ends it at once.
      void readEventStream({
        url: new URL(`/v1/threads/${id}/${place}since_seq=${cursor ?? 0}`, service),
        headers: { authorization },
        signal: ended.signal,
        deliver: (part) => hear({ subscription: id, ...part }),
        room: async () => {},
        fetch,
        clock,
      })
      return () => ended.abort()
    },
    state: async () => ({ engine: { state: 'ready' } }) as HostState,
    onState: () => () => {},
  }
}
