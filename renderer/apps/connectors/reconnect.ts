/** Connects a server anew, because the person wants it or its settings are other ones now. */
import type { McpConnection, McpServer } from '#core/engine/connectors.ts'
import { type Clock, pause, systemClock } from '#core/clock.ts'
import { responseProblemText } from '#renderer/apps/records/answers.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { type FailureLog, noteConnectorFailure } from './failures.ts'
import { CONNECTOR_NO_ANSWER, connectorProbeDeadline, connectorProblemText, noAnswerConnection } from './problems.ts'

export interface McpReconnectResult {
  ok: boolean
  connection: McpConnection | null
  problem: string | null
}

type Api = EngineHost & FailureLog

export async function reconnectMcpServer(api: Api, name: string): Promise<McpReconnectResult> {
  const { answer, body } = await ask(api, 'POST /v1/apps/mcp/servers/{name}/reconnect', { params: { name } })
  const ok = body?.ok === true
  const connection = body?.connection ?? null
  const problem = connection ? (connection.error ?? null) : responseProblemText(answer)
  const reason = problem ?? `reconnect answered ${answer ? `HTTP ${answer.status}` : 'nothing'}`
  noteConnectorFailure(api, name, ok ? null : reason, connection?.connected === true)
  return { ok, connection, problem }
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
    return { ok: false, connection: noAnswerConnection(name), problem }
  })
  return Promise.race([answered, late])
}
