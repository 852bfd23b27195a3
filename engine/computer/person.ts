/**
 * The person's own screen. The application alone touches it, and asks them for each program; it is reached through the server
 * of a plugin that came with it. No other may know how, so its files are compared with those that came.
 */
import type { Clock } from '#core/clock.ts'
import type { Turn } from '#engine/agent/provider.ts'
import { type Connection, connect } from '#engine/connectors/connection.ts'
import { readServers } from '#engine/connectors/definitions.ts'
import { createPipe } from '#engine/connectors/pipe.ts'
import { imagesOf, textOf } from '#engine/connectors/results.ts'
import { type ActivePlugins, screenPlugin } from '#engine/plugins/active.ts'
import { hashOfTree, lookAtTree } from '#engine/plugins/tree.ts'
import type { Run } from '#engine/run/run.ts'
import type { ToolResult } from '#engine/tools/tool.ts'

export interface PersonScreenNeeds {
  plugins: ActivePlugins
  run: Pick<Run, 'talk' | 'find'>
  clock: Clock
  /** The Engine's own, and what was taken out of it. */
  environment: Record<string, string | undefined>
  keys: Readonly<Record<string, string>>
  titleOf(thread: string): string | null
}

export type PersonScreen = ReturnType<typeof createPersonScreen>

const beginPatience = 30_000
/** The person may have taken over, for as long as they like. */
const callPatience = 86_400_000
const endPatience = 5000

const hashOf = async (folder: string) => hashOfTree(folder, await lookAtTree(folder))

export function createPersonScreen({ plugins, run, clock, environment, keys, titleOf }: PersonScreenNeeds) {
  let server: { folder: string; connection: Promise<Connection> } | null = null
  /** Those that have used it. */
  const turns = new Set<string>()

  async function begin(folder: string): Promise<Connection> {
    const { servers } = await readServers(folder)
    const file = servers[0]?.command && (await run.find(servers[0].command))
    if (!file) throw new Error('The program that leads to the person’s screen can’t be started.')
    const pipe = createPipe(
      {
        ...{ file, args: servers[0]!.args, folder, reach: null },
        environment: {
          RIDAVUZ_CU_APP_SOCKET: environment.RIDAVUZ_CU_APP_SOCKET!,
          RIDAVUZ_CU_BRIDGE_TOKEN: keys.RIDAVUZ_CU_BRIDGE_TOKEN!,
        },
      },
      { run, clock },
    )
    const forget = () => {
      if (server?.folder === folder) server = null
    }
    return connect({
      open: async () => pipe,
      complaint: pipe.complaint,
      patienceMs: beginPatience,
      toolsChanged() {},
      ended: forget,
    })
  }

  /** Null while the person lets no agent there. */
  async function reach(): Promise<Connection | null> {
    const plugin = (await plugins()).find(({ name }) => name === screenPlugin)
    const { RIDAVUZ_CU_APP_SOCKET: socket, RIDAVUZ_CU_PLUGIN_DIR: shipped } = environment
    if (!plugin || !socket || !shipped || !keys.RIDAVUZ_CU_BRIDGE_TOKEN) return null
    const { folder } = plugin
    if (server?.folder !== folder) {
      const [ours, theirs] = await Promise.all([hashOf(shipped), hashOf(folder)])
      if (ours !== theirs) return null
      if (server?.folder !== folder) {
        server = { folder, connection: begin(folder) }
        server.connection.catch(() => {
          server = null
        })
      }
    }
    return server!.connection
  }

  function endWith({ turnId, signal }: Turn, connection: Connection, about: Record<string, unknown>) {
    if (turns.has(turnId)) return
    turns.add(turnId)
    const end = async () => {
      const over = AbortSignal.timeout(endPatience)
      await connection.call('turn_over', {}, { signal: over, about, patienceMs: endPatience }).catch(() => {})
      turns.delete(turnId)
      if (turns.size === 0) connection.stop()
    }
    if (signal.aborted) void end()
    else signal.addEventListener('abort', () => void end(), { once: true })
  }

  return {
    /** Null while the person lets no agent there. */
    async act(input: Record<string, unknown>, turn: Turn): Promise<ToolResult | null> {
      const connection = await reach()
      if (!connection) return null
      const { threadId, turnId, signal } = turn
      const about = {
        'ridavuz/turn': { conversation: threadId, title: titleOf(threadId) ?? 'A conversation', turn: turnId },
      }
      endWith(turn, connection, about)
      const answer = await connection.call('computer', input, { signal, about, patienceMs: callPatience })
      const images = imagesOf(answer)
      return {
        text: textOf(answer) || 'Done.',
        ...(images.length > 0 && { images }),
        ...(answer.isError === true && { failed: true as const }),
      }
    },
  }
}
