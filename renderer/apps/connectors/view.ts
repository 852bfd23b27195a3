/**
 * The connectors as they are now. The list is read again and again; a server that hasn't connected yet is asked to, once,
 * beside that. So the list goes on while a server takes its time, and one that hangs holds up nobody else.
 */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Clock, systemClock } from '#core/clock.ts'
import type { McpConnection, McpServer, McpTool } from '#core/engine/connectors.ts'
import { createStore } from 'zustand/vanilla'
import type { Off } from '#core/signal.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { keepFields } from '#renderer/foundation/thread/identity.ts'
import { noteConnectorFailure } from './failures.ts'
import { connectorProbeDeadline, failedConnection } from './problems.ts'
import { listMcpServers, listMcpTools } from './requests.ts'
import type { ConnectorLive } from './status.ts'

/** By the name of the server. */
export type ByServer<Value> = Readonly<Record<string, Value | undefined>>

export interface ConnectorsView {
  /** Of the list, for whoever changes something. */
  revision: string
  servers: readonly McpServer[]
  tools: ByServer<readonly McpTool[]>
  live: ByServer<ConnectorLive>
}

export interface ConnectorsState {
  value: ConnectorsView | null
  /** The list can't be read now. What is known of it stays. */
  blocked: boolean
}

/** Whose servers connect: all that still have to, the named one, or none. */
export type Probe = boolean | string

export type ConnectorsApi = Pick<HostApi, 'request'> & Partial<Pick<HostApi, 'noteFailure'>>

/** Others name the servers, so no name may mean something to the language. */
const byServer = <Value>(entries: Iterable<readonly [string, Value]>): ByServer<Value> =>
  Object.assign(Object.create(null), Object.fromEntries(entries))
const withServer = <Value>(all: ByServer<Value>, name: string, value: Value): ByServer<Value> =>
  Object.assign(Object.create(null), all, { [name]: value })

function groupTools(tools: readonly McpTool[]): ByServer<readonly McpTool[]> {
  const names = new Set(tools.map(({ server }) => server))
  return byServer([...names].map((name) => [name, tools.filter(({ server }) => server === name)]))
}

const isSettled = ({ connected, auth_required }: Pick<McpConnection, 'connected' | 'auth_required'>) =>
  connected || auth_required

/** One that the program itself brings is there when it is needed. */
export const needsConnectorProbe = (server: McpServer, connection?: McpConnection | null): boolean =>
  server.enabled &&
  server.origin !== 'runtime' &&
  !isSettled(server) &&
  !server.last_error &&
  !server.has_connection_backoff &&
  !(connection && (isSettled(connection) || connection.error))

/** An error stands until something else is known: the Engine forgets why a server isn't connected. */
export const mergeConnection = (now: McpConnection | null, before?: ConnectorLive): McpConnection | null =>
  now && !isSettled(now) && !now.error && before?.connection?.error ? { ...now, error: before.connection.error } : now

type Answer = ReturnType<typeof listMcpTools>

/** Several views of a page may want the same server to connect. */
const probes = new WeakMap<object, Map<string, Answer>>()

export function probeServerTools(api: ConnectorsApi, workspace: string | null, server: string): Answer {
  const running = probes.get(api) ?? new Map<string, Answer>()
  probes.set(api, running)
  const key = JSON.stringify([workspace, server])
  const known = running.get(key)
  if (known) return known
  const asked = listMcpTools(api, true, server, workspace).finally(() => running.delete(key))
  running.set(key, asked)
  return asked
}

export function createConnectorsView(api: ConnectorsApi, workspace: string | null, clock: Clock = systemClock) {
  const store = createStore<ConnectorsState>(() => ({ value: null, blocked: false }))
  const begin = latest()
  /** The newest probe of each server: an earlier one's answer is about settings that may be other ones now. */
  const probing = new Map<string, object>()
  /** Asked for, and not begun yet: a reading that overtakes another one does what that was to do. */
  const wanted = new Set<string>()
  let allWanted = false
  let readings = 0
  let isFollowed = false

  function change(make: (view: ConnectorsView) => Partial<ConnectorsView>) {
    const { value } = store.getState()
    if (value) store.setState({ value: keepFields(value, { ...value, ...make(value) }) })
  }

  const show = (name: string, live: ConnectorLive) => change((view) => ({ live: withServer(view.live, name, live) }))

  async function read(isLatest: () => boolean) {
    const list = await listMcpServers(api, workspace)
    if (!isLatest()) return
    if (!list) return store.setState({ blocked: true })
    const answer = await listMcpTools(api, false, null, workspace)
    if (!isLatest()) return

    const { value: before } = store.getState()
    const connections = new Map(answer?.connections.map((one) => [one.server, one]))
    const next: ConnectorsView = {
      ...{ revision: list.revision, servers: list.servers },
      tools: answer ? groupTools(answer.tools) : (before?.tools ?? byServer([])),
      live: byServer(
        list.servers.map(({ name }) => {
          const known = before?.live[name]
          const now = answer ? (connections.get(name) ?? null) : (known?.connection ?? null)
          const connection = mergeConnection(now, known)
          return [name, { connection, seenAt: known?.seenAt ?? null, checking: known?.checking ?? false }]
        }),
      ),
    }
    store.setState({ value: keepFields(before ?? undefined, next), blocked: false })

    for (const server of next.servers) {
      if (server.enabled) noteConnectorFailure(api, server.name, server.last_error, server.connected)
      const { connection, checking } = next.live[server.name]!
      const isAsked = wanted.has(server.name) && server.enabled && !server.connected
      // Who answers nothing at all about tools won't connect anything either.
      const isDue = allWanted && answer && !checking && needsConnectorProbe(server, connection)
      if (isAsked || isDue) void probe(server)
    }
    wanted.clear()
    allWanted = false
  }

  async function refresh(probe: Probe) {
    if (typeof probe === 'string') wanted.add(probe)
    allWanted ||= probe === true
    readings += 1
    await read(begin())
    readings -= 1
  }

  async function probe(server: McpServer) {
    const { name } = server
    const own = {}
    const isCurrent = () => isFollowed && probing.get(name) === own
    const before = store.getState().value?.live[name]
    probing.set(name, own)
    show(name, { connection: before?.connection ?? null, seenAt: before?.seenAt ?? null, checking: true })

    function tell(connection: McpConnection | null) {
      if (!isCurrent()) return
      show(name, { connection, seenAt: connection?.error ? clock.now() : null, checking: false })
      if (connection) noteConnectorFailure(api, name, connection.error, connection.connected)
    }
    const cancel = clock.after(connectorProbeDeadline(server), () => tell(failedConnection(name)))
    const answer = await probeServerTools(api, workspace, name)
    cancel()
    tell(answer?.connections.find((one) => one.server === name) ?? null)
    if (!isCurrent()) return
    probing.delete(name)
    if (!answer) return
    const tools = answer.tools.filter((tool) => tool.server === name)
    change((view) => ({ tools: withServer(view.tools, name, tools) }))
  }

  return {
    store,
    refresh,
    /** By who connects a server themselves: what a probe of it still says is old then. */
    setLive(name: string, live: ConnectorLive) {
      probing.delete(name)
      show(name, live)
    },
    /** What goes on by itself: never two at once, or a slow Engine would never be heard out. */
    poll: () => (readings === 0 ? refresh(true) : undefined),
    /** Another Engine answers now. Why the last one couldn't connect a server says nothing about this one. */
    renew() {
      change(({ live }) => ({
        live: byServer(
          Object.entries(live).map(([name, known]) => [
            name,
            { connection: null, seenAt: null, checking: known?.checking ?? false },
          ]),
        ),
      }))
      return refresh(true)
    },
    start(): Off {
      isFollowed = true
      void refresh(true)
      return () => {
        isFollowed = false
        begin()
      }
    },
  }
}
