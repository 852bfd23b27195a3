/** The person connects a service that we know. The agent only learns whether they did. */
import { type Clock, pause } from '#core/clock.ts'
import { connectorLines } from '#core/engine/connectors.ts'
import { CONNECTOR_CATALOG } from '#core/records/connectorCatalog.ts'
import { createEngineCalls, serversPath } from '#main/connectors/engineCalls.ts'
import type { EngineNeeds } from '#main/engine/needs.ts'
import type { WindowContext } from '#main/windows/context.ts'

/**
 * Milliseconds: the person has five minutes, with a pause of one second before each look.
 */
const patience = 300_000
const lookEvery = 1_000
/**
 * For one request to the Engine; a look makes up to three of them.
 */
const limitMs = 5_000
/** One that rests has to start first. */
const wakeMs = 15_000

export async function connectConnector(
  needs: Pick<EngineNeeds, 'send'> & { clock: Clock },
  context: WindowContext,
  id: string,
  isStillThere: () => boolean,
): Promise<string> {
  const { clock } = needs
  const { window } = context
  const { callEngineJson } = createEngineCalls(needs)
  const entry = CONNECTOR_CATALOG.find((one) => one.id === id)
  if (!entry) throw new Error(`Unknown connector. Valid ids: ${CONNECTOR_CATALOG.map((one) => one.id).join(', ')}`)
  if (!context.engine?.connection()) throw new Error('Ridavuz is not ready in this folder yet.')
  const { name, url } = entry

  async function readServer() {
    // The answer is parsed, so a list of another shape throws, which look takes as not connected.
    const list = await callEngineJson(context, 'GET', serversPath, { limitMs })
    const { revision, servers } = connectorLines[`GET ${serversPath}`].answer.parse(list)
    // The address must be the same to the letter. A server that runs a command or is switched off
    // doesn't count.
    const fitting = servers.filter((server) => server.url === url && !server.command && server.enabled)
    // Of several at that address the one named like the connector goes first, then the first in
    // the list; undefined when there is none.
    return { revision, server: fitting.find((server) => server.name === id) ?? fitting[0] }
  }

  /** How many tools it offers for sure; 0 while it isn't connected. */
  async function countTools(wakes: boolean) {
    const before = await readServer()
    // Without wakes a resting server isn't even asked, so the looks during the wait start nothing.
    if (!before.server || !(wakes || before.server.connected)) return 0
    const one = encodeURIComponent(before.server.name)
    const path = `/v1/apps/mcp/tools?server=${one}${wakes ? '&connect=true' : ''}`
    const answer = await callEngineJson(context, 'GET', path, { limitMs: wakes ? wakeMs : limitMs })
    const { tools, connections } = connectorLines['GET /v1/apps/mcp/tools'].answer.parse(answer)
    const isOwn = ({ server }: { server: string }) => server === before.server?.name
    if (!connections.some((connection) => isOwn(connection) && connection.connected && !connection.error)) return 0
    // Reads the list again, because it may have changed while the tools were fetched. If the
    // revision went from 4 to 5 meanwhile, the count is 0 and a later look decides.
    const after = await readServer()
    const isSame = after.revision === before.revision && after.server?.name === before.server.name
    return isSame && after.server?.connected ? tools.filter(isOwn).length : 0
  }

  const look = async (wakes = false) => {
    // Any failure, a timeout included, means not connected yet and doesn't end the wait.
    const count = await countTools(wakes).catch(() => 0)
    return count > 0
      ? `${name} is connected with ${count} tools. Any sign-in happened in the person's browser and no credential is available to you.`
      : null
  }

  // Only this first look wakes; if it succeeds, the person isn't disturbed.
  const known = await look(true)
  if (known) return known
  await window.show()
  window.page.push('vl:ask-connect', id)
  // The window is checked before the pause, so one more look follows after it has gone.
  for (const end = clock.elapsed() + patience; clock.elapsed() < end && isStillThere(); ) {
    await pause(clock, lookEvery)
    const connected = await look()
    if (connected) return connected
  }
  return `${name} is not connected: the person did not finish. Do not ask for a token or password in the conversation.`
}
