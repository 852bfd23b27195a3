/** A window whose Engine keeps a list of connectors, and the services of the host around it. */
import type { ConnectorTokenCommand } from '#core/records/connectors.ts'
import { createConnectorServices } from '#main/connectors/connectors.ts'
import { sendByFetch } from '#main/engine/send.ts'
import { createSecureFiles } from '#main/prefs/secureFiles.ts'
import { noEngineServices } from '#main/engine/needs.ts'
import type { Environment } from '#main/run/run.ts'
import { createTestWindows } from '#main/windows/testing/windows.ts'

export interface ListedServer {
  name: string
  url?: string
  command?: string
  args?: string[]
  writable?: boolean
  bearer_token_env_var?: string | null
}

/** As much of an Engine as connectors need. Every change makes a new revision. */
export function createEngineList(servers: ListedServer[] = []) {
  let revision = 1
  // Writes as method, path and body, in the order in which they came.
  const changes: unknown[] = []
  const answer = (status: number, body: object) => Response.json(body, { status })
  const send = sendByFetch(async (input, options) => {
    const { pathname } = new URL(String(input))
    const { method = 'GET', body, headers } = options ?? {}
    // The sixth piece of the path: `/a/b/c/d/my%20one` gives `my one`. A shorter path gives an
    // empty name, which for GET means the whole list.
    const name = decodeURIComponent(pathname.split('/')[5] ?? '')
    const server = servers.find((one) => one.name === name)
    if (method === 'GET') {
      // The default stands first, so a server listed with `writable: false` keeps it.
      const all = servers.map((one) => ({ writable: true, ...one }))
      return name
        ? answer(server ? 200 : 404, { ...server, revision: `${revision}` })
        : answer(200, { revision: `${revision}`, servers: all })
    }
    const given = JSON.parse(String(body ?? '{}'))
    // Noted before the revision is checked, so refused writes appear here too.
    changes.push([method, pathname, given])
    // A reload needs no `if-match` and leaves the revision alone.
    if (pathname === '/v1/config/reload') return answer(200, {})
    // The header has to hold the current revision in quotes: at revision 3 only `"3"` passes. Each
    // accepted write raises it, so a second write with the same value gets 412.
    if ((headers as Record<string, string>)['if-match'] !== `"${revision}"`) return answer(412, {})
    revision++
    // Given fields are merged into the server found by name, and null is stored as null. Without a
    // match the body becomes a new entry.
    if (server) Object.assign(server, given)
    else servers.push(given)
    return answer(200, given)
  })
  return { send, servers, changes }
}

export async function createConnectorWorld({
  servers,
  environment = {},
}: {
  servers?: ListedServer[]
  environment?: Environment
} = {}) {
  const world = createTestWindows()
  const folder = world.folder('project')
  const home = world.folder('home')
  const window = await world.open(folder)
  window.engine = world.engines.of(folder)
  world.engines.of(folder).becomes({ state: 'ready' })
  const engine = createEngineList(servers)
  const logged: string[] = []
  const logError = (context: string, error: unknown) => void logged.push(`${context}: ${(error as Error).message}`)
  // A test sets `next` to choose what the restart answers, and reads `times` to see how often it
  // was asked for.
  const applied: { next: 'now' | 'later'; times: number } = { next: 'now', times: 0 }

  // Each call makes new services around the same windows, Engine list and log. What the former
  // services held only in memory, such as which tokens were unlocked, is gone.
  const begin = () =>
    createConnectorServices({
      ...{ ...world, home, environment, logError, send: engine.send, system: 'linux', uuid: () => crypto.randomUUID() },
      ...createSecureFiles({ shell: world.shell, secrets: { registerSecret() {} } }),
      build: { packaged: false, resources: null },
      services: { ...noEngineServices, logError },
      async restartEnginesToApply() {
        applied.times++
        return applied.next
      },
    })
  // The functions below read this variable when they are called, so after `restart` they reach the
  // new services.
  let services = begin()

  return {
    ...{ ...world, project: folder, home, environment, window, engine, logged, applied },
    // An empty token is left out of the command, just like a missing one.
    token: (command: ConnectorTokenCommand['command'], server: string, token?: string) =>
      services.handlers['vl:connector-token'](window, { command, server, ...(token && { token }) }),
    given: () => services.connectorTokenEnv(),
    signIn: (command: 'start' | 'status' | 'cancel', server: string) =>
      services.handlers['vl:mcp-sign-in'](window, { command, server }),
    setups: (...[command]: [Parameters<(typeof services.handlers)['vl:external-setups']>[1]]) =>
      services.handlers['vl:external-setups'](window, command),
    /** The application was started anew. */
    restart: () => void (services = begin()),
  }
}
