/** Gathers all that waits for the person, here and elsewhere, for the drawer in the header. */
import type { ReactNode } from 'react'
import { refusal } from '#renderer/composer/sending/delivery.ts'
import { toast } from '#renderer/composer/sending/toast.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { needRowKey } from '#renderer/foundation/persona/look.ts'
import { useApp, useVuzezStatus, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { PullRequestView } from '#renderer/foundation/thread/types.ts'
import { isDecisionId, replyToDecision, replyToQuestion } from './drawerReply.ts'
import { useConversationFacts, type ViewProps } from './facts.ts'
import { useDecisions } from './ReplyCards.tsx'
import type { NeedFocus } from './useNeedFocus.ts'

const NeedsYouDrawer = lazyPart(
  async () => (await import('#renderer/composer/needs/NeedsYouDrawer.tsx')).NeedsYouDrawer,
)

/**
 * Answers a list of one or none, so that the caller can spread it without a check. Without an
 * address, a repository or a number there is nothing to open. For repository `a/b`, number 7 and
 * no title, the id is `a/b#7` and the title `a/b #7`.
 */
function toReview(pull: PullRequestView | null, sessionTitle: string) {
  if (!pull?.url || !pull.repo || pull.number === null) return []
  const { repo, number, url, title } = pull
  return [{ id: `${repo}#${number}`, title: title || `${repo} #${number}`, url, sessionTitle }]
}

export function NeedsDrawerFeed(props: ViewProps & { title: string; focus: NeedFocus }): ReactNode {
  const { facts, outbox, title, focus } = props
  const { id, commands, canAnswer } = facts
  const api = useHost(({ api }) => api)
  const registry = useRegistry()
  const needs = useVuzezStatus(({ needs }) => needs)
  const openJob = useApp(({ openJob }) => openJob)
  const decisions = useDecisions(id)
  // The conversation's own pull request comes first, then those of its agents, each under the
  // title of the agent it came from.
  const waiting = useConversationFacts(({ view: { approvals, overview, needsYou, pullRequest, agents } }) => {
    // There can be a need without a question. Id and title are then both null, so the drawer never
    // gets a title alone.
    const questionId = needsYou?.questionId ?? null
    return {
      approvals,
      approvers: overview.sections.approvals.approvers,
      questionId,
      questionTitle: needsYou && questionId !== null ? needsYou.text : null,
      pullRequests: [...toReview(pullRequest, title), ...agents.flatMap((agent) => toReview(agent.pr, agent.title))],
    }
  }, id)
  // Has to stay below the hooks above, which must run in every render, also while there is nothing
  // to gather.
  if (!waiting) return null

  function showQuestion(question: string) {
    // Decisions and questions share one list in the drawer, and the id tells them apart. A
    // question goes to the focus handling, a decision is only scrolled to.
    if (!isDecisionId(question)) return focus.question(question)
    // The id is escaped because a quote or a backslash in it would break the selector. If the
    // bullet isn't on the page, nothing happens.
    document.querySelector(`[data-decision-bullet="${CSS.escape(question)}"]`)?.scrollIntoView({ block: 'nearest' })
  }

  /** Each need by its own name: who puts one off still hears of the next one in that conversation. */
  const elsewhere = needs.filter((need) => need.id !== id).map((need) => ({ ...need, id: needRowKey(need) }))

  async function decide(approval: string, decision: 'allow' | 'deny') {
    // `already` is as quiet as `sent`. Any other kind brings a toast, with the command's own
    // message if it has one.
    const { kind, message } = await commands.decideApproval(approval, decision, { remember: false })
    if (kind !== 'sent' && kind !== 'already') toast(message ?? translate('outcome.not_sent'))
  }

  async function reply(text: string, question: string) {
    if (isDecisionId(question)) return replyToDecision(facts, outbox, text)
    // Read from the registry at the moment of the reply, not from the last render, so the answer
    // goes by the state as it is now. If the conversation is gone, the drawer gets a refusal.
    const state = registry.get(id)?.conv.store.getState()
    return state ? replyToQuestion(state, commands, text) : refusal('question.not_sent')
  }

  // `onOpenNeedJob` gets the row key made above and opens what stands before its first NUL
  // character: `a\0b` opens `a`. The outcome of `decide` is told by a toast and not awaited, while
  // `reply` hands its result back to the drawer.
  return (
    <NeedsYouDrawer
      {...waiting}
      extraQuestions={decisions.map(({ id, title, addressed, recommendation }) => ({
        ...{ id, title },
        answered: addressed,
        detail: recommendation,
      }))}
      crossSessionNeeds={elsewhere}
      scopeKey={id}
      canAnswer={canAnswer}
      onSelectApproval={focus.approval}
      onSelectQuestion={showQuestion}
      onOpenPullRequest={(url) => void api.openExternal(url).catch(() => {})}
      onOpenNeedJob={(need) => openJob(need.split('\0', 1)[0]!)}
      onDecideApproval={(approval, decision) => void decide(approval, decision)}
      onReplyDecision={reply}
    />
  )
}
