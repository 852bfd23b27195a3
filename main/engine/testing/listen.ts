import type { Server } from 'node:http'
import { onTestFinished } from 'vitest'

/** The address at which this server listens until the test ends. */
export async function listen(server: Server) {
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return new URL(`http://127.0.0.1:${(server.address() as { port: number }).port}/`)
}
