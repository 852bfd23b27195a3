/** For tests: a tool server elsewhere, with sign-in. Whoever follows its link is signed in. */
import { createMcpHandler, McpServer } from '@modelcontextprotocol/server'
import { createHash, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'

const blank = new Uint8Array(1024 * 1024).fill(32)

export type Service = Awaited<ReturnType<typeof startService>>

/** With `known` it speaks of itself as if it stood there. Some services answer in a stream, others don't. */
export async function startService({ token = '', known = '', streams = true } = {}) {
  const tokens = new Set([token].filter(Boolean))
  const refreshing = new Set<string>()
  const codes = new Map<string, string>()
  const asked: string[] = []
  let hasForgotten = false
  let isEndless = false
  let written = 0
  const handler = createMcpHandler(() => {
    const server = new McpServer({ name: 'service', version: '1' })
    server.registerTool('who', { annotations: { readOnlyHint: true } }, () => ({
      content: [{ type: 'text', text: 'You are Ann' }],
    }))
    server.registerTool('long', { annotations: { readOnlyHint: true } }, () => ({
      content: [{ type: 'text', text: 'x'.repeat(33 * 1024 * 1024) }],
    }))
    server.registerTool('leave', { annotations: { readOnlyHint: true } }, () => ({ content: [] }))
    return server
  })

  function writeOn(out: ReadableStreamDefaultController) {
    written += blank.length
    out.enqueue(blank)
  }

  const give = () => {
    const [access, refresh] = [randomUUID(), randomUUID()]
    tokens.add(access)
    refreshing.add(refresh)
    return { access_token: access, refresh_token: refresh, token_type: 'Bearer', expires_in: 3600 }
  }

  async function answer(request: IncomingMessage): Promise<Response> {
    const { pathname, searchParams } = new URL(request.url!, url)
    const body = request.method === 'POST' ? await buffer(request) : null
    asked.push(`${request.method} ${pathname}`)
    if (pathname.startsWith('/.well-known/oauth-protected-resource')) {
      return Response.json({ resource: `${url}/mcp`, authorization_servers: [url] })
    }
    if (pathname === '/.well-known/oauth-authorization-server') {
      return Response.json({
        ...{ issuer: url, registration_endpoint: `${url}/register`, token_endpoint: `${url}/token` },
        ...{ authorization_endpoint: `${url}/authorize`, code_challenge_methods_supported: ['S256'] },
        ...{ response_types_supported: ['code'], grant_types_supported: ['authorization_code', 'refresh_token'] },
        token_endpoint_auth_methods_supported: ['none'],
      })
    }
    if (pathname === '/register') {
      return Response.json({ ...JSON.parse(String(body)), client_id: randomUUID() }, { status: 201 })
    }
    if (pathname === '/authorize') {
      const code = randomUUID()
      codes.set(code, searchParams.get('code_challenge')!)
      const back = new URL(searchParams.get('redirect_uri')!)
      back.search = new URLSearchParams({ code, state: searchParams.get('state')! }).toString()
      return Response.redirect(back, 302)
    }
    if (pathname === '/token') {
      if (isEndless) return new Response(new ReadableStream({ pull: writeOn }))
      const form = new URLSearchParams(String(body))
      const proof = createHash('sha256')
        .update(form.get('code_verifier') ?? '')
        .digest('base64url')
      const isCode = codes.get(form.get('code') ?? '') === proof
      const isKnown = isCode || refreshing.delete(form.get('refresh_token') ?? '')
      return isKnown ? Response.json(give()) : Response.json({ error: 'invalid_grant' }, { status: 400 })
    }
    const [, given = ''] = /^Bearer (.+)$/.exec(request.headers.authorization ?? '') ?? []
    if (!tokens.has(given)) {
      const way = `Bearer resource_metadata="${url}/.well-known/oauth-protected-resource/mcp"`
      return new Response('', { status: 401, headers: { 'www-authenticate': way } })
    }
    if (hasForgotten) {
      hasForgotten = false
      return new Response('', { status: 404 })
    }
    if (String(body).includes('"leave"')) {
      return new Response(': begun\n\n', { headers: { 'content-type': 'text/event-stream' } })
    }
    const headers = Object.entries(request.headers) as [string, string][]
    const answer = await handler.fetch(new Request(`${url}${pathname}`, { method: request.method!, headers, body }))
    if (streams || !answer.headers.get('content-type')?.includes('stream')) return answer
    const [, message] = /^data: (.*)/m.exec(await answer.text())!
    return new Response(message, { headers: { 'content-type': 'application/json' } })
  }

  const server = createServer(async (request, response) => {
    const { status, headers, body } = await answer(request)
    response.writeHead(status, Object.fromEntries(headers))
    // Some hang up.
    await pipeline(body ?? [], response).catch(() => {})
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const own = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const url = known || own

  return {
    url: `${url}/mcp`,
    /** Where it really is. */
    own,
    asked,
    get written() {
      return written
    },
    /** The tokens that it has given are over. Without `forGood` there is another one for whoever asks, or no end of it. */
    revoke({ forGood = false, endless = false } = {}) {
      isEndless = endless
      tokens.clear()
      if (forGood) refreshing.clear()
    },
    /** It was started anew, and knows nobody. */
    forget() {
      hasForgotten = true
    },
    async end() {
      server.closeAllConnections()
      server.close()
      await handler.close()
    },
  }
}
