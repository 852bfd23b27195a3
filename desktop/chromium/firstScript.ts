/** Puts together what a page gets before its own code: the first script with its settings, and the host's bridge. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { ownOrigin, pageOrigin } from './addresses.ts'

export function createFirstScript({ files, bridgeScript }: { files: string; bridgeScript: string }) {
  let first: string | null = null
  return (binding: string, secret: string, title: string) => {
    first ??= readFileSync(join(files, 'first.js'), 'utf8')
    const settings = { secret, title, origin: pageOrigin, ownOrigin, mac: process.platform === 'darwin' }
    // All in one function: nothing of it, nor the browser's way to the host, is left for the page to find.
    return `(() => {
      const post = globalThis[${JSON.stringify(binding)}]
      delete globalThis[${JSON.stringify(binding)}]
      ${first}
      first.start(${JSON.stringify(settings)}, post, (port) => {
        ${bridgeScript}
        bridge.install(port)
      })
    })()`
  }
}
