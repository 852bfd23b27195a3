/** What a server's own page asks of that server, through the Engine. */
import type { McpResource } from '#core/engine/connectors.ts'
import { isRecord } from '#core/records/open.ts'
import { responseProblemText } from '#renderer/apps/records/answers.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/** `status` is 0 when there was no answer. */
export type McpResourceResult = { ok: true; resource: McpResource } | { ok: false; status: number; message: string }

export async function readMcpResource(
  api: EngineHost,
  server: string,
  uri: string,
  workspace: string | null,
): Promise<McpResourceResult> {
  const { answer, body } = await ask(api, 'POST /v1/apps/mcp/servers/{name}/resources/read', {
    params: { name: server },
    body: { uri },
    expectedWorkspace: workspace,
  })
  if (body) return { ok: true, resource: body }
  // An answer that is done but brought no `body` has no problem text: it fails with its own status
  // and the general message.
  const problem = answer && !isDone(answer) ? responseProblemText(answer) : null
  return { ok: false, status: answer?.status ?? 0, message: problem ?? translate('common.load_failed') }
}

/** As JSON-RPC has them. */
const INVALID_PARAMS = -32602
const METHOD_NOT_FOUND = -32601
const INTERNAL_ERROR = -32603

export type McpToolCallResult =
  { ok: true; result: Record<string, unknown> } | { ok: false; code: number; message: string }

/**
 * Failures come back as values with a JSON-RPC code. A request that rejects ends that way too, as
 * a call without an answer.
 */
export async function callMcpTool(
  api: EngineHost,
  server: string,
  tool: string,
  given: Record<string, unknown>,
  workspace: string | null,
): Promise<McpToolCallResult> {
  const { answer } = await ask(api, 'POST /v1/apps/mcp/servers/{name}/tools/call', {
    params: { name: server },
    body: { tool, arguments: given },
    expectedWorkspace: workspace,
  })
  // Takes the raw `answer.body`, and only if it is a record. A done answer that carries a list,
  // like `ok([])` in the test, falls through to the failure below.
  if (answer && isDone(answer) && isRecord(answer.body)) return { ok: true, result: answer.body }
  const problem = answer && !isDone(answer) ? responseProblemText(answer) : null
  return { ok: false, code: codeFor(answer?.status), message: problem ?? translate('actions.not_done') }
}

/**
 * 400 gives -32602, 403 and 404 give -32601, and the rest -32603. Undefined, for no answer,
 * belongs to the rest, as does a done answer whose body was no record.
 */
function codeFor(status: number | undefined) {
  if (status === 400) return INVALID_PARAMS
  return status === 403 || status === 404 ? METHOD_NOT_FOUND : INTERNAL_ERROR
}
