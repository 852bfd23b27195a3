/**
 * A small platform for development and tests: accounts, signing in through a browser, and conversations that people
 * share, and repositories that the agent looks after. It listens on this computer only, and keeps what must last in one file.
 */
import type { AddressInfo } from 'node:net'
import { type Clock, systemClock } from '#core/clock.ts'
import { accountRoutes } from './account/routes.ts'
import { createSessions } from './account/sessions.ts'
import { createComputers } from './conversations/computer.ts'
import { createConversations } from './conversations/conversations.ts'
import { inviteRoutes } from './conversations/invites.ts'
import { conversationRoutes } from './conversations/routes.ts'
import { keepData } from './data.ts'
import { ok, type OpenRoute } from './http/route.ts'
import { createPlatformServer } from './http/server.ts'
import { createAttempts } from './signIn/attempts.ts'
import { lookRoutes } from './signIn/look.ts'
import { maintainerRoutes } from './maintainer/routes.ts'
import { signInPages } from './signIn/pages.ts'

export interface PlatformOptions {
  /** 0 (or nothing) for any free one. */
  port?: number
  /** Where it keeps what must last; without it nothing does. */
  file?: string | null
  /** The folder with what its pages look like, as the build makes it. Without it they are plain. */
  look?: string | null
  clock?: Clock
  /** How long a key for requests lasts. */
  accessMs?: number
  log?(line: string): void
}

export type Platform = Awaited<ReturnType<typeof startPlatform>>

export async function startPlatform({
  port = 0,
  file = null,
  look = null,
  clock = systemClock,
  accessMs,
  log = console.error,
}: PlatformOptions = {}) {
  const data = keepData(file)
  const sessions = createSessions({ data, clock, accessMs })
  const conversations = createConversations({ data, clock })
  const computers = createComputers({ data, conversations, clock })
  computers.tidyUp()

  const origin = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const attempts = createAttempts({ data, sessions, clock, origin })
  /** By this a second start knows that it need not start another one. */
  const health: OpenRoute = {
    open: true,
    method: 'GET',
    path: '/health',
    handle: () => ok({ status: 'ok', service: 'ridavuz-platform' }),
  }
  const server = createPlatformServer({
    personOf: sessions.personOf,
    log,
    routes: [
      health,
      ...attempts.routes,
      ...signInPages({ data, attempts }),
      ...lookRoutes(look),
      ...accountRoutes({ data, sessions, clock }),
      ...conversationRoutes({ data, conversations, computers, clock }),
      ...inviteRoutes({ data, conversations, clock }),
      ...maintainerRoutes({ data, clock }),
    ],
  })
  await new Promise<void>((done, failed) => {
    server.once('error', failed)
    server.listen(port, '127.0.0.1', done)
  })
  return {
    url: origin(),
    async stop() {
      const closed = new Promise((done) => server.close(done))
      server.closeAllConnections()
      await closed
    },
  }
}
