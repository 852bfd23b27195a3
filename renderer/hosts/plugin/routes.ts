/**
 * A frame has no network. What a plugin fetches is a route of its own service, and goes as a message through the page to
 * the host.
 */
import { PLUGIN_ROUTE_METHODS } from '#core/plugins/messages.ts'
import type { PluginRouteAnswer, PluginRouteRequest } from '#core/plugins/records.ts'
import { pluginRouteBase, resolvePluginRouteUrl } from '#core/plugins/urls.ts'

export type RouteAnswer = PluginRouteAnswer & { id: string }

/**
 * It counts from the sending of a request: reading the body comes before it and has no limit here.
 */
const limitMs = 30_000

/**
 * The route that an address means: of the service itself, or written as if the frame's page had it, as the browser makes
 * one of every name in a request.
 */
export function pluginRoutePath(base: string, address: string, page = location.href): string | null {
  const root = pluginRouteBase(base)
  const url = URL.parse(address)
  const { protocol, host, pathname } = new URL(page)
  // An address that neither test below matches goes on as written, so a relative one is left to
  // resolvePluginRouteUrl.
  let path = address
  if (root && url?.href.startsWith(root.href)) path = url.href.slice(root.href.length)
  else if (url?.protocol === protocol && url.host === host && url.pathname !== pathname)
    path = url.pathname + url.search
  const route = root && resolvePluginRouteUrl(base, path)
  // What comes back is relative to the root. Null means there is no root or the address resolves
  // to no route.
  return route ? route.href.slice(root.href.length) : null
}

/**
 * Each request waits in `pending` until `settle` is called with an answer of the same id. Whoever
 * receives the host's answers has to pass them there, or the request fails after thirty seconds.
 */
export function createRoutes(base: string, send: (id: string, request: PluginRouteRequest) => void) {
  const pending = new Map<string, (answer: RouteAnswer) => void>()
  let count = 0

  async function fetchRoute(input: RequestInfo | URL, options: RequestInit = {}): Promise<Response> {
    // Of a Request, only what `options` leaves out is used, as with fetch itself.
    const request = input instanceof Request ? input : null
    const path = pluginRoutePath(base, request ? request.url : String(input))
    if (path === null) throw new TypeError('the plugin may only fetch its own routes')
    const method = (options.method ?? request?.method ?? 'GET').toUpperCase()
    if (!isRouteMethod(method)) throw new TypeError(`unsupported plugin route method ${method}`)
    const headers = Object.fromEntries(new Headers(options.headers ?? request?.headers))
    const body = await textOf(options.body ?? (request?.body ? await request.text() : null))
    const answer = await ask({ path, method, headers, ...(body !== null && { body }) })
    // Status 0 with an error means that there was no response, and rejects as a failed fetch does.
    // An error with any other status still becomes a Response.
    if (answer.error !== undefined && answer.status === 0) throw new TypeError(answer.error)
    // The Response constructor throws a RangeError outside 200 to 599, so a status such as 101 or
    // 700 turns into 502.
    const isKnown = answer.status >= 200 && answer.status <= 599
    // For these statuses the constructor throws if it is given a body, even an empty text.
    const isBare = [204, 205, 304].includes(answer.status)
    return new Response(isBare ? null : answer.body, {
      status: isKnown ? answer.status : 502,
      statusText: answer.statusText,
      headers: answer.headers,
    })
  }

  function ask(request: PluginRouteRequest) {
    const id = `route-${++count}`
    return new Promise<RouteAnswer>((done, failed) => {
      const timer = setTimeout(() => {
        // With the entry gone, an answer that comes too late finds nobody in `settle` and is
        // dropped.
        pending.delete(id)
        failed(new Error('plugin route request timed out'))
      }, limitMs)
      // The entry is there before `send` runs, so even an answer given during that call finds it.
      pending.set(id, (answer) => {
        clearTimeout(timer)
        pending.delete(id)
        done(answer)
      })
      send(id, request)
    })
  }

  return { fetchRoute, settle: (answer: RouteAnswer): void => pending.get(answer.id)?.(answer) }
}

const isRouteMethod = (method: string): method is PluginRouteRequest['method'] =>
  (PLUGIN_ROUTE_METHODS as readonly string[]).includes(method)

/**
 * Everything goes as text, since the request is a message. FormData and streams are refused.
 */
async function textOf(body: BodyInit | null): Promise<string | null> {
  if (body === null || typeof body === 'string') return body
  if (body instanceof URLSearchParams) return `${body}`
  if (body instanceof Blob || body instanceof ArrayBuffer || ArrayBuffer.isView(body)) return new Response(body).text()
  throw new TypeError('unsupported plugin route request body')
}
