/** Which tools of a folder's servers bring an app. One list serves every row of a conversation, however many there are. */
import { createStore } from 'zustand/vanilla'
import { type Clock, pause, systemClock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import { listMcpTools } from '#renderer/apps/connectors/requests.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { keepFields } from '#renderer/foundation/thread/identity.ts'
import { splitMcpToolName } from '#renderer/foundation/thread/tools.ts'
import { type McpAppBinding, toMcpAppBinding } from './binding.ts'

/** By the agent's name for the tool; null for one without an app. */
type Bindings = ReadonlyMap<string, McpAppBinding | null>

const FRESH_MS = 8000
/** A tool that was called just now can be newer than the list. */
const MOST_LOOKS = 3

export function createMcpAppScope(api: EngineHost, workspace: string | null, clock: Clock = systemClock) {
  const store = createStore<{ bindings: Bindings }>(() => ({ bindings: new Map() }))
  /** The servers of which no tool is known. */
  let unknown: readonly string[] = []
  let loadedAt = Number.NEGATIVE_INFINITY
  let loading: Promise<void> | null = null
  const connected = new Set<string>()
  let lookers = 0

  const has = (tool: string) => store.getState().bindings.has(tool)

  async function read(connect: string | null) {
    // Only the last known tools, so that reading an old conversation starts no program.
    if (connect !== null) await listMcpTools(api, true, connect, workspace)
    const answer = await listMcpTools(api, false, null, workspace)
    if (!answer) return
    const { bindings: before } = store.getState()
    const bindings = answer.tools.map((tool) => {
      const made = toMcpAppBinding(tool)
      // A new one would draw its frame anew.
      return [tool.prefixed_name, made && keepFields(before.get(tool.prefixed_name) ?? undefined, made)] as const
    })
    const listed = new Set(answer.tools.map(({ server }) => server))
    unknown = answer.connections.map(({ server }) => server).filter((server) => !listed.has(server))
    loadedAt = clock.elapsed()
    store.setState({ bindings: new Map(bindings) })
  }

  /** Of several at once only the first asks the Engine. */
  async function load(connect: string | null = null): Promise<void> {
    if (loading) {
      await loading
      if (connect === null) return
    }
    if (connect === null && clock.elapsed() - loadedAt < FRESH_MS) return
    loading ??= read(connect).finally(() => {
      loading = null
    })
    await loading
  }

  async function search(tool: string, isOver: () => boolean) {
    const isDone = () => isOver() || has(tool)
    for (let look = 0; look < MOST_LOOKS && !isDone(); look++) {
      if (look > 0) await pause(clock, Math.max(2000, FRESH_MS + 100 + loadedAt - clock.elapsed()))
      if (isDone()) return
      await load()
      const server = unknown.find((name) => isOfServer(tool, name))
      if (isDone() || server === undefined || connected.has(server)) continue
      connected.add(server)
      await load(server)
    }
  }

  return {
    store,
    /** Until the answer is called. */
    look(tool: string): Off {
      let isOver = false
      lookers++
      void search(tool, () => isOver)
      return () => {
        isOver = true
        lookers--
      }
    },
    /** What is known may no longer hold. */
    refresh() {
      loadedAt = Number.NEGATIVE_INFINITY
      connected.clear()
      if (lookers > 0) void load()
    },
  }
}

/** The Engine writes a "-" for whatever could be taken for the end of the server's name, and a mark behind it where two would be equal. */
function isOfServer(tool: string, server: string) {
  const named = splitMcpToolName(tool)?.server
  const written = server.replace(/[^A-Za-z0-9-]/g, '-')
  return named === written || named?.replace(/-[0-9a-f]{8}$/, '') === written
}

type McpAppScope = ReturnType<typeof createMcpAppScope>

const MOST_SCOPES = 8
const scopes = new Map<string, McpAppScope>()

export function mcpAppScopeFor(api: EngineHost, key: string, workspace: string | null): McpAppScope {
  const known = scopes.get(key)
  if (known) return known
  const made = createMcpAppScope(api, workspace)
  scopes.set(key, made)
  if (scopes.size > MOST_SCOPES) scopes.delete(scopes.keys().next().value!)
  return made
}

export function refreshMcpAppScopes(): void {
  for (const scope of scopes.values()) scope.refresh()
}
