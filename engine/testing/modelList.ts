import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'

/** A service that tells its models to whoever shows the right key, and does nothing else. */
export async function startModelList({
  key,
  models = ['small', 'large'],
  takes,
  silent = 0,
}: {
  key?: string
  models?: string[]
  /** How many tokens each takes. */
  takes?: number
  /** To so many questions it says nothing at first. */
  silent?: number
} = {}) {
  const heard: { path: string; headers: IncomingHttpHeaders }[] = []
  const now = { key, models }
  const server = createServer((request, response) => {
    heard.push({ path: request.url ?? '', headers: request.headers })
    if (heard.length <= silent) return
    const shown = request.headers.authorization?.replace('Bearer ', '')
    const refused = now.key !== undefined && shown !== now.key
    response.writeHead(refused ? 401 : 200, { 'content-type': 'application/json' })
    response.end(
      JSON.stringify(
        refused
          ? { error: { message: `Wrong key: ${shown}` } }
          : { data: now.models.map((id) => ({ id, context_length: takes })) },
      ),
    )
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    heard,
    now,
    end: () => void server.close().closeAllConnections(),
  }
}
