/** Sending a message: once, whatever becomes of the answer. */
import type { MessageImage } from '#core/records/images.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { bodyOf, requestTo } from '#renderer/foundation/failure/ask.ts'
import { codeOf, explainRefusal, isDone, isStaleMembership } from '#renderer/foundation/failure/failure.ts'
import { requestWithRetry, type Road, type Settled } from '#renderer/foundation/failure/requestWithRetry.ts'
import type {
  CommandOutcome,
  FileRef,
  ModelFields,
  OperationKey,
  ThreadCommands,
} from '#renderer/foundation/thread/types.ts'
import { TurnBody } from '#core/engine/turns.ts'
import { read } from '#core/records/open.ts'
import { RemoteOperationResult } from '#renderer/foundation/wire/remote.ts'
import { ending, type Frame, problemEnding } from './frame.ts'
import { createRestore } from './restore.ts'

interface Message {
  prompt: string
  effort: string | null
  model: ModelFields | null
  images: readonly MessageImage[]
  fileRefs: readonly FileRef[]
  key: OperationKey
}

/** What has been tried with a message already. */
interface Before {
  /** Its key is not new, so an earlier try may have begun the turn that is in the way now. */
  resumed: boolean
  /** An earlier try was never answered. */
  doubtful?: boolean
  /** This send has brought the computer back once. */
  restored?: boolean
}

/**
 * Which turn a message has begun, or gone into, by the key that it was sent with. 'none': it never arrived. 'unknown':
 * nobody could say. For whoever has a message of which it isn't known whether it was sent.
 */
export async function findSentTurn(road: Road, threadId: string, key: OperationKey) {
  const line = 'GET /v1/threads/{id}/turn-operations/{key}'
  const { answer } = await requestWithRetry(road, () => requestTo(line, { params: { id: threadId, key } }))
  if (answer?.status === 404) return 'none'
  const turn = bodyOf(line, answer)
  return turn?.thread_id === threadId ? { turnId: turn.id } : 'unknown'
}

/** An answer mostly follows its turn within a moment. Only later is it worth asking whose turn that is. */
const answerGraceMs = 1000

const awayCodes = ['session_computer_unavailable', 'session_computer_changed', 'computer_vm_preserving']

export function createTurnCommands(frame: Frame) {
  const { store, isShared, threadId, client = 'desktop', mintKey } = frame
  const { restoreComputer, cancelRestore } = createRestore(frame)

  function requestFor({ prompt, effort, model, images, fileRefs, key }: Message): RequestEnvelope {
    const reasoning = effort ? { reasoning_effort: effort } : {}
    if (!isShared) {
      const body = TurnBody.parse({
        prompt,
        operation_key: key,
        ...reasoning,
        ...(images.length > 0 && { images }),
        client,
      })
      return requestTo('POST /v1/threads/{id}/turns', { params: { id: threadId }, body, operationKey: key })
    }
    // Only the message that begins the conversation chooses its model.
    const choice = store.getState().membershipRevision ? {} : { ...model, ...reasoning }
    const files = fileRefs.length > 0 ? { fileRefs: [...fileRefs] } : {}
    return frame.operate({ kind: 'turn', request: { prompt, operation_key: key, ...files, ...choice } }, key)
  }

  /** An answer can get lost on its way back while the turn shows already. Then nobody should wait for it. */
  function unlessTurnShows(key: OperationKey, sending: Promise<Settled>) {
    return new Promise<Settled | { turnId: string }>((done, failed) => {
      let cancelAsking = () => {}
      const ask = async () => {
        const found = await findSentTurn(frame, threadId, key)
        if (typeof found === 'object') done(found)
      }
      const off = store.subscribe(({ turns }, before) => {
        if (turns.size <= before.turns.size) return
        cancelAsking()
        cancelAsking = frame.clock.after(answerGraceMs, () => void ask())
      })
      void sending.then(done, failed).finally(() => {
        off()
        cancelAsking()
      })
    })
  }

  async function send(message: Message, before: Before): Promise<CommandOutcome> {
    const { resumed, doubtful, restored } = before
    const retry = () => send(message, { resumed: true, doubtful })
    const unconfirmed = ending('unconfirmed', 'composer.unconfirmed', () =>
      send(message, { resumed: true, doubtful: true }),
    )
    const sending = frame.send(() => requestFor(message))
    const settled = await (isShared ? sending : unlessTurnShows(message.key, sending))
    if ('turnId' in settled) return { kind: 'sent', message: null, ...settled }
    const { answer, tries } = settled
    if (!answer) {
      if (doubtful || !settled.untouched) return unconfirmed
      return ending('not_sent', 'outcome.not_sent', tries > 0 ? retry : undefined)
    }
    if (isDone(answer)) return (isShared ? takenByComputer(answer) : takenByEngine(answer)) ?? unconfirmed

    if (!isShared && answer.status === 409 && (resumed || tries > 1)) {
      const found = await findSentTurn(frame, threadId, message.key)
      if (found === 'unknown') return unconfirmed
      if (found !== 'none') return { kind: 'sent', message: null, ...found }
    }
    if (isShared && isStaleMembership(answer)) {
      await frame.reload()
      return ending('stale', 'outcome.stale', retry)
    }
    const isAway = isShared && answer.status === 409 && awayCodes.includes(codeOf(answer) ?? '')
    if (isAway && !restored) {
      const result = await restoreComputer(message.key)
      if (result.kind === 'running') return send(message, { ...before, restored: true })
      if (result.kind === 'cancelled') return ending('cancelled', 'environment.restore_cancelled')
      const { computers } = frame
      const gaveUp = result.kind === 'gave_up' && computers?.startWaitText(result.reason, 'gave_up')
      return ending('not_sent', gaveUp || 'environment.start_failed', retry)
    }
    const problem = explainRefusal(answer, { local: !isShared, images: message.images.length > 0 })
    // The Engine works on a turn that this page knows nothing of.
    if (problem.kind === 'busy' && store.getState().activeTurnId === null) void frame.reload()
    return problemEnding(problem, retry)
  }

  function takenByEngine(answer: RequestResult): CommandOutcome | null {
    const turn = bodyOf('POST /v1/threads/{id}/turns', answer)?.turn
    return turn?.thread_id === threadId ? { kind: 'sent', message: null, turnId: turn.id } : null
  }

  function takenByComputer({ body }: RequestResult): CommandOutcome | null {
    const taken = read(RemoteOperationResult, body)
    if (!taken || (taken.threadId && taken.threadId !== store.getState().conversationId)) return null
    const { queued, result, runtimeThreadId } = taken
    if (!queued) {
      const turn = result?.turn
      return turn && turn.thread_id === runtimeThreadId ? { kind: 'sent', message: null, turnId: turn.id } : null
    }
    if (queued.state === 'queued' || queued.state === 'starting') return ending('queued')
    if (queued.state === 'failed' || queued.state === 'dropped') return ending('not_available', 'queue.dropped')
    const began = (queued.state === 'started' || queued.state === 'steered') && queued.engineTurnId
    return began ? { kind: 'sent', message: null, turnId: began } : null
  }

  return {
    cancelRestore,
    async sendMessage(prompt, effort = null, model = null, images = [], operationKey, fileRefs = []) {
      if (isShared ? images.length > 0 : fileRefs.length > 0) return ending('not_available', 'outcome.not_sent')
      const message = { prompt, effort, model, images, fileRefs, key: operationKey ?? mintKey() }
      return send(message, { resumed: operationKey !== undefined })
    },
  } satisfies Partial<ThreadCommands>
}
