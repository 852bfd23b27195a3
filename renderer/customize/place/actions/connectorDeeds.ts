/*
 * Carries out what is asked of a connector through the engine's requests and says how it went.
 * Both ways wait for the answer, then announce the change whether or not it succeeded, and only
 * then show the message.
 */
import { notifyConnectorsChanged } from '#renderer/apps/connectors/changes.ts'
import { reconnectMcpServer } from '#renderer/apps/connectors/reconnect.ts'
import { listMcpServers, setMcpServerEnabled } from '#renderer/apps/connectors/requests.ts'
import { toSkillResult } from '#renderer/apps/records/answers.ts'
import type { ActionTarget, CommandContext } from '#renderer/shell/actions/types.ts'
import { sayResult } from './outcome.ts'

type Connector = ActionTarget<'connector'>

export async function reconnect(context: CommandContext, { name, label }: Connector): Promise<void> {
  const result = await reconnectMcpServer(context.api, name)
  notifyConnectorsChanged()
  sayResult(context, result, 'connectors.reconnected', { name: label })
}

/** Only as the connectors are now: the Engine wants to hear their revision. */
export async function turn(context: CommandContext, connector: Connector, on: boolean): Promise<void> {
  const { api } = context
  const { name, label } = connector
  const list = await listMcpServers(api)
  // Without a list there is no revision to send, so the request is left out and the empty answer
  // goes to toSkillResult.
  const answer = list && (await setMcpServerEnabled(api, name, on, list.revision))
  notifyConnectorsChanged()
  const result = toSkillResult(answer)
  // Only turning off offers a way back. That calls this function again, which fetches the list
  // anew and so doesn't reuse the old revision.
  if (on) sayResult(context, result, 'connectors.now_on', { name: label })
  else sayResult(context, result, 'toast.off', { thing: label }, () => void turn(context, connector, true))
}
