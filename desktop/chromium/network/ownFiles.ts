/** Serves the documents of the shell's own windows from the folder that was built for them. */
import { readFile } from 'node:fs/promises'
import { extname, join, normalize, sep } from 'node:path'
import type { PageAnswer } from '#desktop/shell.ts'

/**
 * Also the list of what is served at all: a file with another ending, or with `.HTML` in capitals,
 * counts as missing.
 */
const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
}

const policy =
  "default-src 'none'; script-src 'self'; style-src 'self'; font-src 'self'; img-src 'self' data:; connect-src 'self'; " +
  "base-uri 'none'; form-action 'none'; frame-ancestors 'none'; sandbox allow-scripts allow-same-origin allow-modals"

export function createOwnFiles(folder: string) {
  // The separator at the end matters for the check below: from `/a/own`, the path `/../own2/x.js`
  // leads to `/a/own2/x.js`, which begins with `/a/own` but not with `/a/own/`.
  const root = normalize(folder + sep)
  return async (path: string): Promise<PageAnswer | null> => {
    const file = normalize(join(root, path))
    const type = types[extname(file)]
    if (!type || !file.startsWith(root)) return null
    // A file that can't be read is null like a missing one. An empty file is still a buffer, so it
    // is served.
    const body = await readFile(file).catch(() => null)
    return body && { status: 200, headers: { 'content-type': type, 'content-security-policy': policy }, body }
  }
}
