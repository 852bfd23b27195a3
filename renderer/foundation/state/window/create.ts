/** Beginning a conversation. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { agentExecutorBody, modelChoice, pendingModelBody } from '#renderer/foundation/engine/modelChoice.ts'
import { createThread } from '#renderer/foundation/engine/threadModel.ts'
import { bodyOf } from '#renderer/foundation/failure/ask.ts'
import { type Answer, explainRefusal } from '#renderer/foundation/failure/failure.ts'
import { modeRefusalCodeText, newThreadDefaults } from '#renderer/foundation/slots.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import type { CreateIn } from './types.ts'

export interface Beginning {
  key: OperationKey
  /** Where it works, wherever the window is by then. */
  folder: string | null
  /** The Vuzez's own: always the Engine's, whoever was chosen for others. */
  home?: boolean
  preset?: string | undefined
  /** Nobody trusts its folder: it asks first, whatever others begin with. */
  untrusted?: boolean
  /** Null: the Engine itself. Undefined: whoever was chosen last. */
  executor?: CreateIn['executor']
}

export type Begun = { id: string; hasAgent: boolean } | { id: null; problem: string | null }

export async function beginConversation(host: Pick<HostApi, 'request'>, beginning: Beginning): Promise<Begun> {
  const { key, folder, home = false, preset, executor } = beginning
  const isNamed = executor !== undefined
  const agent = home ? null : isNamed ? executor : agentExecutorBody()
  const pending = home || isNamed || agent ? null : modelChoice.pending()
  /** Where the way to the model matters, it must still be there. */
  const exact = pending?.selection ? pending : null
  const body = {
    ...newThreadDefaults(),
    ...(beginning.untrusted && { permission_posture: 'ask' }),
    ...(preset && !agent && { agent_preset: preset }),
    ...(agent ?? (home || isNamed || exact ? {} : pendingModelBody())),
    ...(folder && { workspace: folder }),
  }
  const { response, refusal } = await createThread(host, key, body, exact)
  const created = bodyOf('POST /v1/threads', response)
  const id = created?.thread?.id ?? created?.id
  if (!id) return { id: null, problem: refusal ? translate(refusal) : explain(response) }
  if (pending) modelChoice.clearPending(pending)
  return { id, hasAgent: agent !== null }
}

function explain(answer: Answer): string {
  const notSent = translate('outcome.not_sent')
  if (!answer) return notSent
  // "It still works" is about conversations that exist.
  return (
    modeRefusalCodeText(answer.body) ??
    (answer.status === 409 ? notSent : explainRefusal(answer, { local: true }).message)
  )
}
