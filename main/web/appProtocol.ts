/** Serves the pages: every document, script and font of the application comes from one folder, as `app://ridavuz/…`. */
import { extname, join, normalize, sep } from 'node:path'
import type { PageAnswer, PageRequest, Shell } from '#desktop/shell.ts'
import { readOrdinary } from '#main/files/ordinary.ts'
import { contentSecurityPolicyFor } from './policies.ts'

export const appEntryUrl = 'app://ridavuz/index.html'

export const APP_MIME_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.txt': 'text/plain; charset=utf-8',
}

interface File {
  /** Told by the name where it is missing. */
  type?: string
  body: Uint8Array
}

/** Another source than the folder: gets the address and what the page accepts; null when there is no such file. */
export type ReadPage = (url: URL, accept: string) => Promise<File | null>

const nothing: PageAnswer = { status: 404 }

export function serveAppProtocol(shell: Pick<Shell, 'scheme'>, pageFolder: string, readPage?: ReadPage) {
  const root = normalize(pageFolder).replace(/[/\\]*$/, sep)
  shell.scheme.serve((request) => answerFile(root, request, readPage))
}

async function answerFile(root: string, request: PageRequest, readPage?: ReadPage): Promise<PageAnswer> {
  const url = URL.parse(request.url)
  if (url?.host !== 'ridavuz' || request.method !== 'GET') return nothing
  let path: string
  try {
    path = decodeURIComponent(url.pathname === '/' || url.pathname === '' ? '/index.html' : url.pathname)
  } catch {
    return { status: 400 }
  }
  const name = normalize(join(root, path))
  if (path.includes('\0') || !name.startsWith(root)) return nothing
  const read: Promise<File | null> = readPage
    ? readPage(url, request.headers.accept ?? '*/*')
    : readOrdinary(name, Infinity).then((body) => ({ body }))
  const file = await read.catch(() => null)
  if (!file) return nothing
  return {
    status: 200,
    headers: {
      'content-type': file.type ?? APP_MIME_TYPES[extname(name).toLowerCase()] ?? 'application/octet-stream',
      'content-security-policy': contentSecurityPolicyFor(request.url),
      // A sandboxed frame of ours loads our own files from an origin that has no name.
      ...(request.headers.origin === 'null' ? { 'access-control-allow-origin': '*' } : {}),
      'x-content-type-options': 'nosniff',
      'cross-origin-opener-policy': 'same-origin',
    },
    body: file.body,
  }
}
