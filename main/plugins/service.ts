/** What an interface asks of its plugin's service: its routes, and why it doesn't work. */
import type { PluginRouteAnswer, PluginRouteRequest, PluginServiceTrouble } from '#core/plugins/records.ts'
import { resolvePluginRouteUrl } from '#core/plugins/urls.ts'
import { z } from '#core/schema.ts'
import { readBodyLimited } from '#main/engine/answer.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { type Ask, TimeLimitError } from './ask.ts'
import { type BoundGrant, type Grants, isBound } from './grants.ts'

const serviceMs = 3_000
const serviceLimit = 4_096
const routeMs = 20_000
const routeBodyLimit = 4_194_304
const routeAnswerLimit = 8_388_608

/**
 * Lists troubles only. Any other state fails to parse, which `readPluginService` turns into null.
 */
const ServiceState = z.object({
  revision: z.string(),
  state: z.enum(['failed', 'faulted', 'disabled', 'revoked', 'workspace_conflict']),
})

/** The interface isn't the one that was granted any more. */
const changed = 412

export function createServiceCalls({ grants, ask }: { grants: Grants; ask: Ask }) {
  const { isGrantActive, retireGrant } = grants

  // Looks the grant up anew for each call, so one that was retired in between is refused. Unknown,
  // unbound and inactive grants all give null.
  function boundGrant(window: WindowContext, id: string): BoundGrant | null {
    const grant = grants.find(window, id)
    return grant && isBound(grant) && isGrantActive(grant) ? grant : null
  }

  // Null stands both for no trouble and for not knowing: a missing grant, a refusal, a timeout and
  // an unreadable answer all end there.
  async function readPluginService(window: WindowContext, id: string): Promise<PluginServiceTrouble | null> {
    const grant = boundGrant(window, id)
    if (!grant) return null
    const { mount, revision } = grant.ui
    const read = async (answer: Response) => {
      if (answer.status === changed) retireGrant(grant)
      return answer.ok ? ServiceState.parse(JSON.parse(await readBodyLimited(answer, serviceLimit))) : null
    }
    try {
      // From a base ending in `/plugins/x/ui/` this leads to `/plugins/x/service`.
      const service = await ask(grant, new URL('../service', mount.base), { limitMs: serviceMs, read })
      // The state of another revision says nothing about the interface in this frame, so it is
      // dropped.
      return service?.revision === revision ? service.state : null
    } catch {
      return null
    }
  }

  // Failures come back as answers with `ok: false` and an `error`, so the interface can handle
  // them like any other response.
  async function proxyPluginRoute(
    window: WindowContext,
    id: string,
    { path, method, headers, body }: PluginRouteRequest,
  ): Promise<PluginRouteAnswer> {
    const grant = boundGrant(window, id)
    if (!grant) return refusal(changed, 'Precondition Failed', 'plugin UI grant is not active')
    const url = resolvePluginRouteUrl(grant.ui.mount.base, path)
    if (!url) return refusal(400, 'Bad Request', 'invalid plugin route path')
    // Counts UTF-8 bytes, not characters: `é` counts as two. Exactly 4,194,304 bytes still pass.
    // The check comes before anything is sent.
    if (body !== undefined && Buffer.byteLength(body) > routeBodyLimit) {
      return refusal(413, 'Payload Too Large', 'plugin route request body exceeds 4 MiB')
    }
    const read = async (answer: Response): Promise<PluginRouteAnswer> => {
      const { ok, status, statusText } = answer
      // Any 412 ends the grant, and its body isn't passed on. Later calls then stop at
      // `boundGrant` without asking the Engine.
      if (status === changed) {
        retireGrant(grant)
        return refusal(changed, statusText || 'Precondition Failed', 'plugin UI grant expired')
      }
      // `Headers` yields its names in lower case, which the pattern relies on.
      const passed = [...answer.headers].filter(([name]) => !isWithheldPluginHeader(name))
      const text = await readBodyLimited(answer, routeAnswerLimit)
      // Other error statuses, such as a plugin's own 404 or 500, pass through with their body and
      // without `error`.
      return { ok, status, statusText, headers: Object.fromEntries(passed), body: text }
    }
    try {
      // `fetch` refuses a GET that has a body, so a body given with GET is left out.
      return await ask(grant, url, {
        method,
        headers: pluginRouteHeaders(headers),
        body: method === 'GET' ? undefined : body,
        limitMs: routeMs,
        read,
      })
    } catch (error) {
      if (error instanceof TimeLimitError) return refusal(504, 'Gateway Timeout', 'plugin route timed out')
      return refusal(502, 'Bad Gateway', 'plugin route failed')
    }
  }

  return { readPluginService, proxyPluginRoute }
}

const refusal = (status: number, statusText: string, error: string): PluginRouteAnswer => ({
  ...{ ok: false, status, statusText, error },
  headers: {},
  body: '',
})

/** Of what an interface sends: its content, and names of its own that can't pass for a key. */
function pluginRouteHeaders(headers: Record<string, string> = {}) {
  // Names are put in lower case first, so `X-Auth` can't slip past the patterns. If two names
  // differ only in case, the last one wins.
  const given = Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value] as const)
  // `x-board` passes; `authorization` fails the first test and `x-csrf-token` the second. The
  // second looks for parts of words, so `x-author` is held back as well.
  const mayPass = (name: string) => /^(content-type|accept|x-.*)$/.test(name) && !/auth|token|cookie/.test(name)
  return Object.fromEntries(given.filter(([name]) => mayPass(name)))
}

/** What would tell an interface of keys, or steer the browser instead of it. */
const isWithheldPluginHeader = (name: string) =>
  /^(authorization|cookie|(www|proxy)-authenticate|set-cookie|content-security-policy|location|access-control-.*)$/.test(
    name,
  )
