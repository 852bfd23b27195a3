/** The page on this computer to which a service sends the browser when the person has signed in. */
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

const path = '/signed-in'

export async function listenForAnswer(state: string) {
  let give: (answer: URLSearchParams) => void
  const given = new Promise<URLSearchParams>((done) => {
    give = done
  })
  let waiting: ServerResponse | null = null

  const server = createServer((request, response) => {
    const asked = URL.parse(request.url ?? '/', 'http://127.0.0.1')
    // Whoever doesn't know the state was not sent by the page that we have opened.
    if (asked?.pathname !== path || asked.searchParams.get('state') !== state || waiting) {
      response.writeHead(404).end()
      return
    }
    waiting = response
    give(asked.searchParams)
  })
  await new Promise<void>((done, failed) => {
    server.once('error', failed)
    server.listen(0, '127.0.0.1', done)
  })

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`,
    given,
    /** What the person reads there, once it is known how it has ended. */
    tell(words: string) {
      const page = `<!doctype html><meta charset="utf-8"><title>Ridavuz</title><p style="font: 16px system-ui; margin: 3em">${words}</p>`
      const headers = { 'content-type': 'text/html; charset=utf-8', connection: 'close' }
      waiting?.writeHead(200, headers).end(page)
    },
    async close() {
      await new Promise<void>((done) => {
        if (!waiting || waiting.writableFinished) done()
        else waiting.once('close', done)
        server.close()
      })
      server.closeAllConnections()
    },
  }
}
