/**
 * In a checkout, `RIDAVUZ_RENDERER_URL` can name a development server on this computer, which makes the pages anew for
 * each request. They keep their address and their policies: the host fetches them and serves them as its own.
 */
import type { Fetch } from '#main/engine/handshake.ts'
import type { Environment } from '#main/run/run.ts'
import { isLocalUrl } from './addresses.ts'

export interface DevRendererNeeds {
  environment: Environment
  build: { packaged: boolean }
}

export function devRendererOrigin({ environment, build }: DevRendererNeeds): string | null {
  const url = build.packaged ? null : URL.parse(environment.RIDAVUZ_RENDERER_URL ?? '')
  return url && isLocalUrl(url) ? url.origin : null
}

export const readDevPage = (fetch: Fetch, origin: string) => async (url: URL, accept: string) => {
  // What a module gets of a style sheet isn't what a link gets: the server looks at what is accepted.
  const answer = await fetch(origin + url.pathname + url.search, { headers: { accept }, redirect: 'error' })
  const type = answer.headers.get('content-type') ?? undefined
  return answer.ok ? { type, body: new Uint8Array(await answer.arrayBuffer()) } : null
}
