/**
 * Waits on this computer for the person's browser to come back from signing in. It takes one visit, which must carry
 * exactly what this sign-in was begun with; everybody else hears that it isn't theirs.
 */
import { timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type CallbackPageCopy, callbackPage } from './callbackPage.ts'

/** What tells one sign-in from all others. */
export interface AttemptSecrets {
  attemptId: string
  state: string
  nonce: string
}

export interface CallbackNeeds {
  secrets: AttemptSecrets
  copy: CallbackPageCopy
  /** Whether a visit would still be in time. */
  isWaiting(): boolean
  /** Called once, when the browser has its page. */
  arrived(code: string): void
}

const limits = { maxHeaderSize: 8192, requestTimeout: 5000, headersTimeout: 5000 }

const parameters = ['attempt', 'state', 'nonce', 'code']

const headers = {
  'cache-control': 'no-store',
  'referrer-policy': 'no-referrer',
  'x-content-type-options': 'nosniff',
  'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'",
  connection: 'close',
}

/** Rejects when this computer lets nobody listen. */
export async function listenForCallback({ secrets, copy, isWaiting, arrived }: CallbackNeeds) {
  let taken = false
  const server = createServer(
    // Whether a limit has passed is only looked at this often.
    { ...limits, connectionsCheckingInterval: 1000, requireHostHeader: false },
    answer,
  )
  server.maxConnections = 16
  server.keepAliveTimeout = 1
  server.unref()
  await new Promise<void>((listening, failed) => {
    server.once('error', failed)
    server.listen(0, '127.0.0.1', listening)
  })
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`

  function answer(request: IncomingMessage, response: ServerResponse) {
    const code = taken || !isWaiting() ? null : codeIn(request, host, secrets)
    if (code === null) {
      response.writeHead(404, { ...headers, 'content-type': 'text/plain; charset=utf-8' })
      return response.end(copy.refused)
    }
    taken = true
    response.writeHead(200, { ...headers, 'content-type': 'text/html; charset=utf-8' })
    // Only then: what ends the waiting also cuts this line.
    response.once('close', () => arrived(code))
    response.end(callbackPage(copy))
  }

  return {
    redirectUri: `http://${host}/auth/callback`,
    get taken() {
      return taken
    },
    close() {
      server.close()
      setImmediate(() => server.closeAllConnections())
    },
  }
}

/** The code that a visit brings; null when it isn't the one that is waited for. */
function codeIn({ rawHeaders, method, url = '' }: IncomingMessage, host: string, secrets: AttemptSecrets) {
  const hosts = rawHeaders.filter((_, at) => at % 2 === 1 && rawHeaders[at - 1]!.toLowerCase() === 'host')
  if (hosts.length !== 1 || hosts[0] !== host || method !== 'GET' || !url.startsWith('/')) return null
  const target = URL.parse(url, `http://${host}`)
  if (target?.host !== host || target.pathname !== '/auth/callback') return null
  const given = [...target.searchParams]
  const inOrder = given.length === parameters.length && given.every(([name], at) => name === parameters[at])
  if (!inOrder || !given.every(([, value]) => /^[\w-]{43}$/.test(value))) return null
  const [attempt, state, nonce, code] = given.map(([, value]) => value) as [string, string, string, string]
  const { attemptId, state: ownState, nonce: ownNonce } = secrets
  const ours = [same(attempt, attemptId), same(state, ownState), same(nonce, ownNonce)]
  return ours.every(Boolean) ? code : null
}

const same = (a: string, b: string) => a.length === b.length && timingSafeEqual(Buffer.from(a), Buffer.from(b))
