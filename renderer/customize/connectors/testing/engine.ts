/** For tests: an Engine with tool servers, of which a test says how they connect. */
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'

type Fields = Record<string, unknown>

interface FakeServer extends Fields {
  name: string
  enabled: boolean
  connected?: boolean
  /** What it says when it is to connect; nothing when it does. */
  refuses?: Fields
  tools?: Fields[]
}

export const tool = (name: string, description = '', more: Fields = {}): Fields => ({ name, description, ...more })

/**
 * Builds the fake around the given list itself, not a copy: servers and their connected flags
 * change in place, so a test can read the outcome from its own objects.
 */
export function createConnectorEngine(servers: FakeServer[]) {
  let version = 0
  const engine = {
    servers,
    // Always 64 hex digits, padded with zeros: after ten changes it ends in "a", as 10 is written
    // in base 16.
    revision: () => `mcp-v1-${version.toString(16).padStart(64, '0')}`,
    find: (name: string) => engine.servers.find((one) => one.name === name),
    /** Somebody else has changed the list. */
    touch: () => void (version += 1),
    // Takes a request line such as "POST /v1/apps/mcp/servers/files/enable", whose path splits
    // into "servers", the name "files" and the deed "enable". Lines outside this path give
    // undefined, so that they can be answered elsewhere.
    answer(line: string, { body, ifMatch }: RequestEnvelope): RequestResult | undefined {
      const [, method = '', path = ''] = /^(\w+) \/v1\/apps\/mcp\/([^?]*)/.exec(line) ?? []
      if (!path) return undefined
      if (path === 'tools') return listTools(new URLSearchParams(line.split('?')[1]))
      if (path === 'imports') return refusal(404)
      const [, name, deed] = path.split('/')
      if (method === 'GET' && !name) return ok({ revision: engine.revision(), servers: engine.servers.map(shown) })
      const server = name ? engine.find(name) : undefined
      if (name && !server) return refusal(404)
      if (method === 'GET') return ok({ ...detailOf(server!), revision: engine.revision() })
      // Stands before the revision check: connecting again needs no ifMatch and leaves the
      // revision as it is.
      if (deed === 'reconnect') return ok({ ok: connect(server!), connection: connectionOf(server!) })
      if (ifMatch !== engine.revision()) return refusal(412, 'stale')
      // Raised before the change is made, so that the answer carries the revision which the next
      // request must send.
      version += 1
      return change(method, server, deed, body as Fields)
    },
  }

  const shown = ({ refuses, tools, env, env_headers, args, ...server }: FakeServer) => ({
    ...{ writable: true, always_allow_tools: [] },
    ...server,
  })
  // For the environment and its headers only the names of the keys are told, not their values.
  const detailOf = (server: FakeServer) => ({
    ...shown(server),
    args: server.args ?? [],
    env_keys: Object.keys(server.env ?? {}),
    env_header_keys: Object.keys(server.env_headers ?? {}),
  })

  function connect(server: FakeServer) {
    server.connected = !server.refuses
    return server.connected
  }
  // What the server refuses with is spread last, so its fields win over the usual ones.
  const connectionOf = ({ name, connected, refuses }: FakeServer) => ({
    ...{ server: name, connected: connected === true },
    ...(!connected && refuses),
  })

  function listTools(query: URLSearchParams) {
    // Without a server in the query each name is compared with itself, so all enabled ones pass.
    const asked = engine.servers.filter(({ name, enabled }) => enabled && name === (query.get('server') ?? name))
    if (query.get('connect')) asked.forEach(connect)
    return ok({
      tools: asked.flatMap(({ name, connected, tools = [] }) =>
        connected ? tools.map((one) => ({ server: name, prefixed_name: `mcp_${name}_${one.name}`, ...one })) : [],
      ),
      connections: asked.map((one) =>
        query.get('connect') ? connectionOf(one) : { ...connectionOf(one), error: null },
      ),
    })
  }

  function change(method: string, server: FakeServer | undefined, deed: string | undefined, body: Fields) {
    if (!server) {
      if (engine.find(`${body.name}`)) return refusal(409, 'name_taken')
      engine.servers.push(body as FakeServer)
      return ok({ name: body.name, enabled: body.enabled, revision: engine.revision() })
    }
    // Removal puts a new array in place, so the caller's own array still holds the server.
    if (method === 'DELETE') engine.servers = engine.servers.filter((one) => one !== server)
    else if (deed) server.enabled = deed === 'enable'
    else Object.assign(server, body, { connected: false })
    return ok({ name: server.name, enabled: server.enabled, revision: engine.revision() })
  }

  return engine
}
