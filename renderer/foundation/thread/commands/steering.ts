/** What a person does to a turn that runs, and to the messages that wait behind it. */
import type { RequestEnvelope } from '#core/records/requests.ts'
import { AnsweredTurn, SteerBody } from '#core/engine/turns.ts'
import { requestTo } from '#renderer/foundation/failure/ask.ts'
import { explainRefusal, isDone, isStaleMembership } from '#renderer/foundation/failure/failure.ts'
import type { CommandOutcome, OperationKey, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { read } from '#core/records/open.ts'
import { RemoteOperationResult } from '#renderer/foundation/wire/remote.ts'
import { ending, type Frame, problemEnding } from './frame.ts'

/**
 * Local and shared conversations differ in how a request is built and in how some refusals are
 * read; the outcomes are the same kind. Steering has its own path through `sendSteer`, while
 * interrupting and the queue go through `runKeyed` and `carryOut`.
 */
export function createSteerCommands(frame: Frame) {
  const { store, isShared, threadId, client = 'desktop', mintKey } = frame

  /** The Engine no longer works on that turn. When the page still shows it as running, it has missed something. */
  function turnIsOver(turnId: string, outcome = ending('no_turn')): CommandOutcome {
    // An answer about an older turn must not reload the page, hence the comparison. The reload
    // isn't awaited, so the outcome comes at once.
    if (store.getState().activeTurnId === turnId) void frame.reload()
    return outcome
  }

  /** `doubtful`: an earlier try was never answered. */
  async function sendSteer(
    turnId: string,
    prompt: string,
    key: OperationKey,
    doubtful = false,
  ): Promise<CommandOutcome> {
    // Keeps turn, key and doubt, so a retry is the same operation on the same turn, even if
    // another turn has begun since.
    const retry = () => sendSteer(turnId, prompt, key, doubtful)
    const request = (): RequestEnvelope =>
      isShared
        ? frame.operate({ kind: 'steer', request: { turnId, prompt } }, key)
        : requestTo('POST /v1/threads/{id}/turns/{turn}/steer', {
            params: { id: threadId, turn: turnId },
            body: { prompt, client },
            operationKey: key,
          })
    // A single attempt: after a lost answer the steer goes out again only when somebody calls the
    // retry.
    const settled = await frame.send(request, { attempts: 1 })
    const { answer } = settled
    if (!answer) {
      // `untouched` clears this try alone. If an earlier one was lost, the words may still have
      // arrived, and the outcome stays unconfirmed.
      if (!doubtful && settled.untouched) return ending('not_sent', 'outcome.not_sent', retry)
      return ending('unconfirmed', 'composer.unconfirmed', () => sendSteer(turnId, prompt, key, true))
    }
    if (isDone(answer)) {
      // A local answer is the turn itself; a shared one holds it in `result`. The last item id is
      // taken as this steer's: `['m1', 'm2']` gives `m2`. An unreadable turn gives null and the
      // steer still counts as delivered.
      const turn = read(AnsweredTurn, isShared ? read(RemoteOperationResult, answer.body)?.result : answer.body)
      store.dispatch({ type: 'steer.sent', key, turnId, itemId: turn?.item_ids?.at(-1) ?? null, text: prompt })
      return ending('delivered')
    }
    // The reload is awaited before the retry is offered, because the retry builds its request anew
    // and should do so from the reloaded state.
    if (isShared && isStaleMembership(answer)) {
      await frame.reload()
      return ending('not_sent', 'outcome.stale', retry)
    }
    const { status } = answer
    if (isShared && (status === 401 || status === 403)) return ending('not_available', 'outcome.not_allowed')
    // The turn ended before the words came. The page may need the same reload as for 404, but the
    // person is told that the guidance was dropped.
    if (status === 409) return turnIsOver(turnId, ending('dropped', 'notice.steer_dropped'))
    if (status === 404 || status === 422) return turnIsOver(turnId)
    return problemEnding(explainRefusal(answer, { local: !isShared }), retry)
  }

  // A local conversation has no queue here, so its entries are gone without a request. The key
  // includes the action, so steering and dropping one entry are separate operations.
  const changeQueue = (entryId: string, action: 'steer' | 'drop') =>
    isShared
      ? frame.runKeyed(`queue:${action}:${entryId}`, (key, retry) =>
          frame.carryOut({
            request: () => frame.operate({ kind: 'queue', request: { entryId, action } }, key),
            retry,
            done: () => ending('done'),
            refused: ({ status }) => (status === 404 || status === 409 ? ending('gone') : undefined),
          }),
        )
      : Promise.resolve(ending('gone'))

  return {
    /** Rejects words that can't be any: they must be known to be wrong before the composer lets go of them. */
    async steer(text, key = mintKey()) {
      const { activeTurnId } = store.getState()
      if (activeTurnId === null) return ending('no_turn')
      // The built request is thrown away: the call is made because it throws on words that are too
      // long. The method is async, so the caller sees a rejection.
      if (isShared) frame.operate({ kind: 'steer', request: { turnId: activeTurnId, prompt: text } }, key)
      else SteerBody.parse({ prompt: text, client })
      return sendSteer(activeTurnId, text, key)
    },
    takeDroppedSteers() {
      const dropped = store.getState().sentSteers.filter((steer) => steer.dropped)
      // Marks them as returned, so the next call gives none; whoever calls this must keep the
      // result.
      if (dropped.length) store.dispatch({ type: 'steer.returned', keys: dropped.map(({ key }) => key) })
      // `dropped` was read before the dispatch and is still complete. A steer without an item id
      // is named by its key.
      return dropped.map(({ key, itemId, text }) => ({ id: `vl-dropped-${itemId ?? key}`, text }))
    },
    async interrupt() {
      const { activeTurnId: turnId } = store.getState()
      if (turnId === null) return ending('no_turn')
      return frame.runKeyed(`interrupt:${turnId}`, (key, retry) =>
        frame.carryOut({
          request: () =>
            isShared
              ? frame.operate({ kind: 'stop', request: { turnId } }, key)
              : requestTo('POST /v1/threads/{id}/turns/{turn}/interrupt', {
                  params: { id: threadId, turn: turnId },
                  operationKey: key,
                }),
          retry,
          done: () => ending('interrupting'),
          // Each of these says that there is no such turn to interrupt, so the outcome is
          // `no_turn`, with a reload if the page still shows it.
          refused: ({ status }) => ([404, 409, 422].includes(status) ? turnIsOver(turnId) : undefined),
          notSent: 'actions.not_done',
          stale: 'not_sent',
        }),
      )
    },
    steerQueued: (entryId) => changeQueue(entryId, 'steer'),
    dropQueued: (entryId) => changeQueue(entryId, 'drop'),
  } satisfies Partial<ThreadCommands>
}
