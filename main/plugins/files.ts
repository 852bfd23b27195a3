/**
 * The files of an interface. Its frame asks for them by their address at the Engine, which no page can reach; the host
 * fetches those that belong to the interface, and refuses all else.
 */
import { parsePluginUiBase, pluginRouteBase, resolvePluginEntryUrl, resolvePluginRouteUrl } from '#core/plugins/urls.ts'
import type { Frame, Page, PageAnswer, PageRequest } from '#desktop/shell.ts'
import { ResponseTooLargeError } from '#main/engine/answer.ts'
import type { Ask } from './ask.ts'
import { type BoundGrant, type Grants, isBound } from './grants.ts'

export interface FilesNeeds {
  grants: Grants
  ask: Ask
  note(detail: string): void
}

type FrameRequest = PageRequest & { kind: string }

const loadingLimit = 1_024
const fileLimit = 33_554_432
/** As long as browsers wait for an answer. */
const fileMs = 300_000

export function createFiles({ grants, ask, note }: FilesNeeds) {
  const { grantsOf, isGrantActive, retireGrant } = grants
  let loading = 0

  /** Whether a frame is the one that was bound, and still shows what it showed then. */
  const isGrantFrame = (grant: BoundGrant, frame: Frame | null) =>
    frame !== null &&
    !frame.detached &&
    frame.id === grant.frame.id &&
    frame.document === grant.frame.document &&
    frame.url.split('#', 1)[0] === grant.ui.hostUrl &&
    isGrantActive(grant)

  /** Judges every request that pages and frames make to the network. */
  async function answerGrantRequest(request: FrameRequest): Promise<PageAnswer | 'refuse'> {
    const { page, frame, kind, headers } = request
    const bound = grantsOf(page).filter(isBound)
    const grant = bound.find((one) => isGrantFrame(one, frame) && isGrantFile(one, request))
    if (!grant || loading >= loadingLimit) return 'refuse'
    const { slot } = grant.ui.mount
    const isImage = kind === 'image'
    loading++
    try {
      const file = await ask(grant, new URL(request.url), {
        headers: { accept: headers.accept ?? '*/*' },
        limitMs: fileMs,
        read: async (answer) => ({
          status: answer.status,
          type: { 'content-type': answer.headers.get('content-type') ?? 'application/octet-stream' },
          body: answer.status === 200 ? await readBytes(answer, fileLimit) : null,
        }),
      })
      const isSameFrame = isGrantFrame(grant, frame)
      if (file.body && isSameFrame) return { status: 200, headers: { ...fileHeaders, ...file.type }, body: file.body }
      note(`asset ${slot}: HTTP ${file.status} or frame mismatch`)
      // An interface can do without a picture.
      if (!isImage || !isSameFrame || file.status === 412) retireGrant(grant)
    } catch {
      if (!isImage && isGrantActive(grant)) {
        note(`asset ${slot}: request failed`)
        retireGrant(grant)
      }
    } finally {
      loading--
    }
    return 'refuse'
  }

  /** A frame goes elsewhere. What it was granted ends, unless it is another place in the same document. */
  function checkGrantFrameNavigation(page: Page, frame: Frame, sameDocument: boolean) {
    for (const grant of grantsOf(page).filter(isBound)) {
      const stays = grant.frame.id !== frame.id || (sameDocument && isGrantFrame(grant, frame))
      if (!stays) retireGrant(grant)
    }
  }

  return { answerGrantRequest, checkGrantFrameNavigation }
}

/** The frame's origin has no name. What it was granted doesn't outlive the grant in a cache. */
const fileHeaders = {
  'access-control-allow-origin': 'null',
  'cache-control': 'no-store',
  'x-content-type-options': 'nosniff',
}

/** Whether the request is for a file of the interface, written in the one way in which it may be. */
function isGrantFile({ ui: { mount } }: BoundGrant, { method, kind, url }: FrameRequest) {
  if (method !== 'GET' || !['script', 'stylesheet', 'font', 'image'].includes(kind)) return false
  const below = (base: URL | null) => (base && url.startsWith(base.href) ? url.slice(base.href.length) : '')
  const { base, bridge } = mount
  if (resolvePluginEntryUrl(base, below(parsePluginUiBase(base)))?.href === url) return true
  // Interfaces written for the bmh harness also get pictures from their service.
  if (kind !== 'image' || !bridge || url.includes('?')) return false
  return resolvePluginRouteUrl(base, below(pluginRouteBase(base)))?.href === url
}

async function readBytes(answer: Response, limit: number) {
  const parts: Uint8Array[] = []
  let size = 0
  for await (const part of answer.body ?? []) {
    size += part.length
    if (size > limit) throw new ResponseTooLargeError()
    parts.push(part)
  }
  return Buffer.concat(parts)
}
