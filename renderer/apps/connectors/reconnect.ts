/** Connects a server anew, because the person wants it or its settings are other ones now. */
import type { McpConnection, McpServer } from '#core/engine/connectors.ts'
import { type Clock, pause, systemClock } from '#core/clock.ts'
import { responseProblemText } from '#renderer/apps/records/answers.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { type FailureLog, noteConnectorFailure } from './failures.ts'
import { CONNECTOR_NO_ANSWER, connectorProbeDeadline, connectorProblemText, failedConnection } from './problems.ts'

export interface McpReconnectResult {
  ok: boolean
  connection: McpConnection | null
  problem: string | null
}

type Api = EngineHost & FailureLog

export async function reconnectMcpServer(api: Api, name: string): Promise<McpReconnectResult> {
  const { answer, body } = await ask(api, 'POST /v1/apps/mcp/servers/{name}/reconnect', { params: { name } })
  const ok = body?.ok === true
  const told = body?.connection ?? null
  const error = told ? (told.error ?? null) : responseProblemText(answer)
  const reason = error ?? `reconnect answered ${answer ? `HTTP ${answer.status}` : 'nothing'}`
  noteConnectorFailure(api, name, ok ? null : reason, told?.connected === true)
  // Without a connection it would look as if nobody had asked for one.
  const connection = told ?? (ok ? null : failedConnection(name, error ?? translate('actions.not_done')))
  return { ok, connection, problem: error }
}

/** Doesn't wait longer than the server may take. It goes on connecting all the same. */
export function reconnectWithDeadline(
  api: Api,
  server: Pick<McpServer, 'name' | 'command'>,
  clock: Clock = systemClock,
): Promise<McpReconnectResult> {
  const { name } = server
  let isOver = false
  const answered = reconnectMcpServer(api, name).finally(() => {
    isOver = true
  })
  const late = pause(clock, connectorProbeDeadline(server)).then(() => {
    if (!isOver) noteConnectorFailure(api, name, CONNECTOR_NO_ANSWER, false)
    const problem = connectorProblemText(CONNECTOR_NO_ANSWER, server)
    return { ok: false, connection: failedConnection(name), problem }
  })
  return Promise.race([answered, late])
}
