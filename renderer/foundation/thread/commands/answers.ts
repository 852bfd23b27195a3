/** The person's answers to the agent: approvals, questions, and taking back what was allowed for longer. */
import { AnswerBody, ApprovalBody } from '#core/engine/asks.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { bodyOf, requestTo } from '#renderer/foundation/failure/ask.ts'
import { codeOf } from '#renderer/foundation/failure/failure.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { CommandOutcome, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import type { PersonRef } from '#core/records/open.ts'
import { readErrorBody } from '#renderer/foundation/wire/platform.ts'
import { ending, type Frame } from './frame.ts'
import { searchConsentFor, searchProviderChoice } from './searchConsent.ts'

/** Nobody has answered: the question ended with its turn. */
const isOver = (answer: RequestResult) => codeOf(answer) === 'ask_over'

/** Somebody was there first. */
const already = (by: PersonRef | null): CommandOutcome => ({
  kind: 'already',
  by,
  message: by ? translate('approval.already_answered_by', { name: by.name }) : translate('approval.already_answered'),
})

export function createAnswerCommands(frame: Frame) {
  const { store, isShared, threadId, client, mintKey } = frame
  // In a shared conversation 422 also counts as an approval or question that was answered before.
  const answeredFirst = ({ status }: { status: number }) =>
    status === 404 || status === 409 || (isShared && status === 422)

  const findApproval = (id: string) => store.getState().approvals.get(id)

  type Options = NonNullable<Parameters<ThreadCommands['decideApproval']>[2]>

  function approvalBody(id: string, decision: 'allow' | 'deny', { remember, rememberScope, searchProvider }: Options) {
    const own = client ? { client } : {}
    const approval = findApproval(id)
    // Consent to a search has a body of its own: the provider may go in, but `remember` and the
    // scope are left out.
    if (approval && searchConsentFor(store.getState(), approval)) {
      const provider = decision === 'allow' ? searchProviderChoice(searchProvider) : null
      const body = ApprovalBody.parse({ decision, ...(provider && { search_provider: provider }), ...own })
      return { body, isConsent: true }
    }
    // Only an allow can last. Deny with a workspace scope gives lasting = false, so the body has
    // remember: false and no scope.
    const lasting = decision === 'allow' && (remember === true || rememberScope === 'workspace')
    const scope = lasting && rememberScope ? { remember_scope: rememberScope } : {}
    return { body: ApprovalBody.parse({ decision, remember: lasting, ...scope, ...own }), isConsent: false }
  }

  return {
    async decideApproval(approvalId, decision, options = {}) {
      const name = `approval:${approvalId}`
      const earlier = frame.underWay(name)
      // The second press may have said the opposite, so it isn't told 'sent'. Any other outcome is
      // shared, with its retry.
      if (earlier) return earlier.then((outcome) => (outcome.kind === 'sent' ? already(null) : outcome))
      const asked = findApproval(approvalId)
      // An unknown approval ends here too, as undefined isn't 'waiting'. `sending` holds back one
      // that was sent but not yet settled by an event.
      if (asked?.state !== 'waiting' || asked.sending) return already(asked?.decidedBy ?? null)

      // Key and body are made once, outside `request`, so each try and a later retry repeat the
      // same change.
      const key = mintKey()
      const { body, isConsent } = approvalBody(approvalId, decision, options)
      const request = (): RequestEnvelope =>
        isShared
          ? frame.operate({ kind: 'approve', request: { id: approvalId, decision } }, key)
          : requestTo('POST /v1/approvals/{id}', { params: { id: approvalId }, body, operationKey: key })

      async function decide(): Promise<CommandOutcome> {
        store.dispatch({ type: 'approval.sending', approvalId, decision })
        return frame.carryOut({
          request,
          retry,
          // Stops further tries when the provider couldn't be saved; the person has to choose
          // again or press retry.
          isFinal: (answer) => isConsent && codeOf(answer) === 'search_provider_persist_failed',
          failed: () => store.dispatch({ type: 'approval.unsent', approvalId }),
          done() {
            store.dispatch({ type: 'approval.sent', approvalId })
            return ending('sent')
          },
          refused(answer) {
            // This comes before the status check, since an ended question with 404 or 409 would
            // otherwise be told as somebody's answer.
            if (isOver(answer)) {
              store.dispatch({ type: 'approval.over', approvalId })
              return ending('gone')
            }
            if (answeredFirst(answer)) {
              // The person named in the answer goes first, then the one that an event has told of
              // meanwhile.
              const by = readErrorBody(answer.body).answeredBy ?? findApproval(approvalId)?.decidedBy ?? null
              store.dispatch({ type: 'approval.refused', approvalId, by })
              return already(by)
            }
            const code = isConsent ? codeOf(answer) : null
            if (code === 'invalid_search_provider') return ending('refused', 'search_consent.provider_refused')
            // Undefined leaves the answer to carryOut, which has the general outcomes, such as for
            // 403.
            if (code !== 'search_provider_persist_failed') return undefined
            return ending('not_sent', 'search_consent.provider_not_saved', retry)
          },
        })
      }
      // The approval is read anew, because it may have been settled since the first attempt
      // failed. One still under way is joined and not sent again.
      const retry = async () => {
        const now = findApproval(approvalId)
        const isOpen = now?.state === 'waiting' || frame.underWay(name)
        return isOpen ? frame.join(name, decide) : already(now?.decidedBy ?? null)
      }
      return frame.join(name, decide)
    },

    async answerQuestion(questionId, answers) {
      const key = mintKey()
      // The key goes along only in a shared conversation; the local route gets none.
      const request = (): RequestEnvelope =>
        isShared
          ? frame.operate({ kind: 'answer', request: { id: questionId, answers: [...answers] } }, key)
          : requestTo('POST /v1/user-input/{thread}/{input}', {
              params: { thread: threadId, input: questionId },
              body: AnswerBody.parse({ answers }),
            })
      // The first send runs through retry as well, so all presses for one question share the join
      // name.
      const retry = () =>
        frame.join(`question:${questionId}`, () =>
          frame.carryOut({
            request,
            retry,
            done: () => ending('sent'),
            refused(answer) {
              if (isOver(answer)) return ending('gone')
              return answeredFirst(answer) ? already(readErrorBody(answer.body).answeredBy) : undefined
            },
            notSent: 'question.not_sent',
            stale: 'not_sent',
          }),
        )
      return retry()
    },

    async revokeApprovalGrant(grantId) {
      if (isShared || !grantId) return ending('not_allowed', 'outcome.not_allowed')
      const key = mintKey()
      const line = 'DELETE /v1/threads/{id}/approval-grants/{grant}'
      const retry = () =>
        frame.join(`grant:${grantId}`, async () => {
          const outcome = await frame.carryOut({
            request: () => requestTo(line, { params: { id: threadId, grant: grantId }, operationKey: key }),
            retry,
            // A success must name the very grant that was asked for. For another id `done` gives
            // undefined and the permission isn't called revoked.
            done: (answer) => (bodyOf(line, answer)?.grant_id === grantId ? ending('revoked') : undefined),
            refused: ({ status }) => (status === 404 ? ending('gone') : undefined),
          })
          // The permission is gone in both cases, so the page is read anew before the outcome is
          // given.
          if (outcome.kind === 'revoked' || outcome.kind === 'gone') await frame.reload()
          return outcome
        })
      return retry()
    },
  } satisfies Partial<ThreadCommands>
}
