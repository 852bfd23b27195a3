/** Signs the person in to a connector, one at a time in each window. */
import { connectorLines } from '#core/engine/connectors.ts'
import type { McpSignInCommand, SignInFlowState } from '#core/records/connectors.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { serversPath } from './engineCalls.ts'
import {
  createEngineCommands,
  type EngineCommandNeeds,
  newFlow,
  type SignInFlow,
  stopCliFlow,
} from './engineCommand.ts'

interface ConnectorFlow extends SignInFlow {
  /**
   * Lets `status` and `cancel` tell whether the window's flow belongs to the connector they ask
   * about.
   */
  server: string
}

/**
 * The first group is the address. The whitespace required after it keeps an address that has
 * arrived only in part from matching.
 */
const link = /Authorize\s+`[^`]*`\s+by opening this URL in your browser:\s+(https:\S+)\s/
const limitMs = 20_000
const listMs = 10_000

export function createConnectorSignIn(needs: EngineCommandNeeds) {
  const { services, callEngineJson } = needs
  const { runEngineCliFlow } = createEngineCommands(needs)
  // One flow for each window; a weak key doesn't keep a closed window in memory.
  const flows = new WeakMap<WindowContext, ConnectorFlow>()

  // A list that can't be fetched or parsed counts as no, so `start` then fails without running the
  // command.
  async function isRemoteMcpServer(window: WindowContext, server: string) {
    try {
      const list = await callEngineJson(window, 'GET', serversPath, { limitMs: listMs })
      const { servers } = connectorLines[`GET ${serversPath}`].answer.parse(list)
      return servers.some(({ name, url }) => name === server && Boolean(url))
    } catch (error) {
      services.logError('mcp sign-in list', error)
      return false
    }
  }

  function stop(window: WindowContext) {
    const flow = flows.get(window)
    if (flow) stopCliFlow(flow)
  }

  async function start(window: WindowContext, server: string): Promise<SignInFlowState> {
    stop(window)
    if (window.engine?.mode.kind !== 'launch') return { state: 'failed' }
    const flow: ConnectorFlow = { server, ...newFlow() }
    // Stored before the first wait, so that `cancel` or another `start` can find and stop this
    // flow while the list is being fetched.
    flows.set(window, flow)
    const isRemote = await isRemoteMcpServer(window, server)
    // A flow that ended during the wait keeps its own state and doesn't run the command.
    if (!flow.isOver && !isRemote) flow.state = { state: 'failed' }
    if (!flow.isOver && isRemote) {
      const command = { words: ['mcp', 'login', server], link, limitMs, label: 'mcp sign-in' }
      await runEngineCliFlow(window, flow, command)
    }
    return flow.state
  }

  return async function runMcpSignIn(window: WindowContext, { command, server }: McpSignInCommand) {
    const flow = flows.get(window)
    switch (command) {
      case 'start':
        return server ? start(window, server) : { state: 'failed' as const }
      case 'status':
        return flow?.server === server && flow ? flow.state : { state: 'idle' as const }
      case 'cancel':
        // Without a name, whatever flow the window has is stopped; with one, a flow for another
        // connector goes on.
        if (!server || flow?.server === server) stop(window)
        return { state: 'idle' as const }
    }
  }
}
