/**
 * What connectors need of this computer, and the Engine can't do or may not see alone:
 *
 *   tokens.ts          access tokens, encrypted, for the Engines that start
 *   signIn.ts          signing in, which engineCommand.ts leaves to the Engine's own program
 *   setups/            connectors that other programs have, to take over
 *   engineCalls.ts     how they all ask a window's Engine
 */
import type { Handlers } from '#core/channels/types.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createEngineCalls } from './engineCalls.ts'
import type { EngineCommandNeeds } from './engineCommand.ts'
import type { Setups, SetupsNeeds } from './setups/setups.ts'
import { createConnectorSignIn } from './signIn.ts'
import { createConnectorTokens, type TokensNeeds } from './tokens.ts'

type ConnectorsNeeds = Omit<TokensNeeds & EngineCommandNeeds & SetupsNeeds, 'askEngine' | 'callEngineJson'> &
  Parameters<typeof createEngineCalls>[0]

export type ConnectorServices = ReturnType<typeof createConnectorServices>

export function createConnectorServices(given: ConnectorsNeeds) {
  const needs = { ...given, ...createEngineCalls(given) }
  const { connectorTokenCommand, connectorTokenEnv } = createConnectorTokens(needs)
  let setups: Promise<Setups> | null = null

  /** The readers of other programs' files are loaded when somebody looks for them. */
  function loadExternalSetupsChunk() {
    setups ??= import('./setups/setups.ts')
      .then(({ createSetups }) => createSetups(needs))
      .catch((error) => {
        setups = null
        throw error
      })
    return setups
  }

  return {
    connectorTokenEnv,
    handlers: {
      'vl:connector-token': connectorTokenCommand,
      'vl:mcp-sign-in': createConnectorSignIn(needs),
      'vl:external-setups': async (window, command) =>
        (await loadExternalSetupsChunk()).externalSetups(window, command),
    } satisfies Partial<Handlers<WindowContext>>,
  }
}
