/** Sends an edit to the Engine, and says how it stands afterwards. */
import type { Answer } from '#renderer/foundation/failure/failure.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { isRecord } from '#core/records/open.ts'
import { responseProblemText } from '#renderer/apps/records/answers.ts'
import { patchMcpServer, readMcpServer } from '#renderer/apps/connectors/requests.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { type ConnectorEdit, planEdit, renewEdit } from './edit.ts'
import { isPendingPair, pendingPairValues, withholdEchoedValues } from './pairs.ts'

export type EditOutcome =
  /** `values`: what was sent, which no text may show. */
  { ok: true; values: string[] } | { ok: false; edit: ConnectorEdit; problem: string }

export async function saveEdit(api: EngineHost, name: string, edit: ConnectorEdit): Promise<EditOutcome> {
  // The plan's `issue` isn't looked at here, so an edit must have none before it is passed in.
  const { next, retarget, sendsEnv, sendsHeaders } = planEdit(edit)
  const rows = [...edit.env, ...edit.headers]
  const env = pendingPairValues(edit.env)
  const headers = pendingPairValues(edit.headers)
  // `values(false)` sends empty objects rather than leaving the fields out, so the move itself
  // carries no values; `values(true)` sends what was typed.
  const values = (given: boolean) => ({
    ...(sendsEnv && { env: given ? env : {} }),
    ...(sendsHeaders && { env_headers: given ? headers : {} }),
  })
  // The new place gets its values once it stands: until then, the old ones could reach it.
  const isTwice =
    retarget && ((sendsEnv && Object.keys(env).length > 0) || (sendsHeaders && Object.keys(headers).length > 0))

  // The revision read last goes along, so a change made elsewhere since then is refused instead of
  // overwritten.
  const first = await patchMcpServer(api, name, edit.detail.revision, { ...(retarget && next), ...values(!isTwice) })
  if (!first || !isDone(first)) {
    // 412 and 428 are HTTP's answers to a failed or missing precondition. Only then is the
    // connector read again, and the typed rows are merged into what is there now.
    const isStale = first?.status === 412 || first?.status === 428
    const detail = isStale ? await readMcpServer(api, name) : null
    return { ok: false, edit: detail ? renewEdit(edit, detail) : edit, problem: refusalText(first, retarget, edit) }
  }
  if (isTwice) {
    // The first request gave the connector a new revision, and the second has to name it. Without
    // one, the edit counts as half saved.
    const revision = isRecord(first.body) && typeof first.body.revision === 'string' ? first.body.revision : null
    const second = revision && (await patchMcpServer(api, name, revision, values(true)))
    if (!second || !isDone(second)) return { ok: false, ...(await halfSaved(api, name, edit)) }
  }
  const sent = rows.filter(isPendingPair).map(({ value }) => value.trim())
  return { ok: true, values: sent.filter(Boolean) }
}

function refusalText(answer: Answer, retarget: boolean, { env, headers }: ConnectorEdit) {
  if (answer?.status === 412 || answer?.status === 428) return translate('connectors.edit.stale')
  if (answer?.status === 409 && retarget) return translate('connectors.edit.refused')
  const problem = answer && responseProblemText(answer)
  // A problem that contains one of the typed values is dropped as a whole for the general text.
  return withholdEchoedValues(problem, [...env, ...headers]) ?? translate('connectors.not_saved')
}

/** The connector is at its new place, without its values. */
async function halfSaved(api: EngineHost, name: string, edit: ConnectorEdit) {
  const detail = await readMcpServer(api, name)
  // `touched` is reset so that `renewEdit` takes the target from what was read. Only pending rows
  // are kept, as they still hold values to send; saved names come from the fresh detail.
  const rest = {
    ...edit,
    touched: false,
    ...(detail && { env: edit.env.filter(isPendingPair), headers: edit.headers.filter(isPendingPair) }),
  }
  return { edit: detail ? renewEdit(rest, detail) : rest, problem: translate('connectors.edit.partial') }
}
