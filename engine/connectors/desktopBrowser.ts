/**
 * The browser beside the conversation, which the application offers to the Engine that it has started. Whoever offers it
 * must hold the private half of the key that came with the start: a program that only knows the port can't pass for it.
 */
import { createPublicKey, verify } from 'node:crypto'
import { fields, problem, type Route, text } from '#engine/http/route.ts'
import { createToolServer, type ToolServer } from './toolServer.ts'

export const browserServer = 'ridavuz-browser'

export interface DesktopBrowserNeeds {
  /** The folder of this Engine. */
  folder: string
  /** Raw Ed25519, as base64url; without one there is no such browser. */
  publicKey: string | undefined
}

export type DesktopBrowser = ReturnType<typeof createDesktopBrowser>

export function createDesktopBrowser({ folder, publicKey }: DesktopBrowserNeeds) {
  let server: ToolServer | null = null

  function isSigned(url: string, bearer: string, signature: string): boolean {
    try {
      const key = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x: publicKey! }, format: 'jwk' })
      const signed = Buffer.from(['pqozyyr-htpqdmz-e0', folder, url, bearer].join('\0'))
      return verify(null, signed, key, Buffer.from(signature, 'base64url'))
    } catch {
      return false
    }
  }

  const routes: Route[] = [
    {
      method: 'POST',
      path: '/v1/apps/mcp/desktop-browser',
      handle({ body }) {
        const { url: givenUrl, bearer: givenBearer, signature: givenSignature } = fields(body)
        const [url, bearer, signature] = [text(givenUrl), text(givenBearer), text(givenSignature)]
        if (!publicKey) return problem(404, 'no_browser_owner', 'This Engine was started without a browser.')
        if (!url || !bearer || !signature || !isSigned(url, bearer, signature)) {
          return problem(
            400,
            'browser_owner_mismatch',
            'This browser isn’t that of the application that started the Engine.',
          )
        }
        server?.forget()
        server = createToolServer({ name: browserServer, url, bearer })
        return { status: 200, body: {} }
      },
    },
  ]

  return { routes, server: () => server }
}
