/**
 * Every request of every page ends here. Those to the application's own addresses are answered by the host, others only
 * if the host's rule has an answer; none ever leaves the browser.
 */
import type { Protocol } from 'devtools-protocol'
import { type Clock, pause } from '#core/clock.ts'
import { createSignal, type Off } from '#core/signal.ts'
import { headerToBrowser, ownOrigin, pageOrigin, toHost } from '#desktop/chromium/addresses.ts'
import { type Parked, parkedPath } from '#desktop/chromium/bridge/parked.ts'
import type { HeldPage } from '#desktop/chromium/pages/page.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { Opener } from '#desktop/chromium/windows/opener.ts'
import { type Sights, sightPath } from '#desktop/chromium/views/sights.ts'
import type { AppScheme, Frame, PageAnswer, PageNetwork, PageRequest } from '#desktop/shell.ts'

export interface RequestNeeds {
  clock: Clock
  parked: Parked
  /** Pictures of the foreign pages beside the application's. */
  sights: Pick<Sights, 'answer'>
  pages(): Iterable<HeldPage>
  /** Files of the shell's own windows; null where there is none. */
  ownFile(path: string): Promise<PageAnswer | null>
  /** Whether a frame belongs to a window of the shell's own. */
  isOwn(frame: string): boolean
  log(line: string): void
}

type Refusal = Parameters<Parameters<PageNetwork['onRefused']>[0]>[0]

export interface Requests {
  readonly scheme: AppScheme
  readonly network: PageNetwork
  listen(root: Session, opener: Opener): void
  /** Something that a page tried was stopped elsewhere. */
  refused(held: HeldPage, what: Refusal['what'], url: string): void
}

/** A frame's first request can be faster than the news of the frame. */
const frameNews = 250

export function createRequests(needs: RequestNeeds): Requests {
  const refusals = createSignal<[Refusal]>()
  let serve: Parameters<AppScheme['serve']>[0] = () => ({ status: 404 })
  let rule: Parameters<PageNetwork['filter']>[0] | null = null

  function find(id: string): { held: HeldPage; frame: Frame } | null {
    for (const held of needs.pages()) {
      const frame = held.frames.find(id)
      if (frame) return { held, frame }
    }
    return null
  }

  // An address can hold a whole file (`data:`).
  const refused: Requests['refused'] = ({ page }, what, url) =>
    refusals.tell({ page, what, url: toHost(url).slice(0, 2_000) })

  async function answer(event: Protocol.Fetch.RequestPausedEvent): Promise<PageAnswer | 'refuse'> {
    const { request, frameId, resourceType } = event
    const { origin, pathname } = new URL(request.url)
    if (origin === ownOrigin) return (needs.isOwn(frameId) && (await needs.ownFile(pathname))) || { status: 404 }

    let from = find(frameId)
    // Only a new frame's document can be that early; a worker without a page stays unknown.
    for (let waited = 0; !from && resourceType === 'Document' && waited < frameNews; waited += 10) {
      await pause(needs.clock, 10)
      from = find(frameId)
    }
    const page = from?.held.page ?? null
    const frame = from?.frame ?? null
    if (origin === pageOrigin) {
      const isMain = !!from && from.frame === from.held.frames.main
      if (pathname.startsWith(sightPath)) return needs.sights.answer(isMain ? page : null, new URL(request.url))
      if (pathname.startsWith(parkedPath)) {
        const asks = from && isMain ? from.held.frames : null
        const body = await needs.parked.take(asks, pathname)
        return body === null ? { status: 404 } : { status: 200, headers: parkedHeaders, body }
      }
      return guardDocument(await serve(read(request, page, frame)), resourceType)
    }
    if (resourceType === 'Document') {
      if (from) refused(from.held, 'navigation', request.url)
      return 'refuse'
    }
    return rule ? await rule({ ...read(request, page, frame), kind: resourceType.toLowerCase() }) : 'refuse'
  }

  return {
    scheme: {
      serve(answer) {
        serve = answer
      },
    },
    network: {
      filter(next): Off {
        rule = next
        return () => {
          if (rule === next) rule = null
        }
      },
      onRefused: refusals.on,
    },
    refused,
    listen(root, opener) {
      opener.onUnasked(({ openerId, url }) => {
        const from = openerId && find(openerId)
        if (from) refused(from.held, 'window', url)
      })
      root.on('Browser.downloadWillBegin', ({ frameId, url }) => {
        const from = find(frameId)
        if (from) refused(from.held, 'download', url)
      })
      root.on('Fetch.requestPaused', async (event) => {
        let given: PageAnswer | 'refuse' = 'refuse'
        try {
          given = await answer(event)
        } catch (error) {
          needs.log(`desktop: a request of a page failed: ${error instanceof Error ? error.message : error}`)
        }
        const { requestId, resourceType } = event
        if (given === 'refuse') {
          // A document that is "aborted" leaves the old one where it is; another word would show the browser's error page.
          const errorReason = resourceType === 'Document' ? 'Aborted' : 'BlockedByClient'
          root.tell('Fetch.failRequest', { requestId, errorReason })
        } else {
          const { status, headers = {}, body = '' } = given
          root.tell('Fetch.fulfillRequest', {
            requestId,
            responseCode: status,
            responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value: headerToBrowser(value) })),
            body: Buffer.from(body as string).toString('base64'),
          })
        }
      })
    },
  }
}

const parkedHeaders = { 'content-type': 'application/gzip', 'cache-control': 'no-store' }

function read(request: Protocol.Network.Request, page: PageRequest['page'], frame: Frame | null): PageRequest {
  const parts = request.postDataEntries?.map(({ bytes }) => Buffer.from(bytes ?? '', 'base64'))
  const headers = Object.entries(request.headers).map(([name, value]) => [name.toLowerCase(), toHost(value)])
  return {
    url: toHost(request.url + (request.urlFragment ?? '')),
    method: request.method,
    headers: Object.fromEntries(headers) as Record<string, string>,
    body: parts?.length ? Buffer.concat(parts) : null,
    page,
    frame,
  }
}

/** Of all that a document may do by itself, it opens no window and moves no page but its own. */
const documentGuard = 'sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads'

/** Nor does it ask for devices, whatever its permissions. */
const deviceGuard =
  'microphone=(self), camera=(), display-capture=(), usb=(), serial=(), hid=(), bluetooth=(), midi=(), geolocation=()'

function guardDocument(answer: PageAnswer, type: string): PageAnswer {
  if (type !== 'Document') return answer
  const headers = { ...answer.headers }
  const name = Object.keys(headers).find((name) => name.toLowerCase() === 'content-security-policy')
  headers[name ?? 'content-security-policy'] = name ? `${headers[name]}, ${documentGuard}` : documentGuard
  return { ...answer, headers: { 'permissions-policy': deviceGuard, ...headers } }
}
