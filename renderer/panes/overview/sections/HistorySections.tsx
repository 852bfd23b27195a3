/** What has happened in the conversation, and what the person has answered. */
import { type ReactNode, useMemo } from 'react'
import { useRegistry } from '#renderer/foundation/state/contexts.ts'
import { readConversation, useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { groupApprovalActivity } from '#renderer/panes/overview/approvals/activity.ts'
import { AnsweredApprovalsList } from '#renderer/panes/overview/approvals/AnsweredApprovals.tsx'
import { useAnsweredApprovals } from '#renderer/panes/overview/approvals/useAnsweredApprovals.ts'
import { OverviewSection } from './OverviewSection.tsx'
import styles from './sections.module.css'

/**
 * The lines aren't kept anywhere: they are grouped anew from the conversation's state and the
 * activity items. The last of them also stands beside the heading while the section is folded.
 */
export function ActivitySection({ id }: { id: string }): ReactNode {
  const registry = useRegistry()
  const items = useConversationPart(({ view }) => view.overview.sections.activity.items)
  // The value is used only as a dependency of the memo below. Without it, a change to the
  // approvals alone would leave the old lines standing.
  const approvals = useConversationPart(({ state }) => state.approvals)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the lines are about these, whatever else has changed
  const lines = useMemo(() => {
    // This reads the conversation as it is at that moment and doesn't subscribe to it, so the
    // dependencies have to name what should cause a new reading.
    const conversation = readConversation(registry, id)
    return conversation ? groupApprovalActivity(conversation.state, items ?? []) : []
  }, [registry, id, items, approvals])
  const last = lines.at(-1)
  if (!last) return null
  return (
    <OverviewSection
      id="activity"
      title={translate('overview.activity')}
      count={lines.length}
      startsOpen={false}
      asideFolded={<span className="cut">{last.text}</span>}
    >
      <ol className={styles.lines}>
        {lines.map(({ id, time, text }) => (
          <li key={id}>
            <time>{time}</time>
            <span dir="auto">{text}</span>
          </li>
        ))}
      </ol>
    </OverviewSection>
  )
}

export function AnsweredSection(): ReactNode {
  // The ids are joined into one string, because "a,b" equals "a,b" at the next render, where a
  // newly mapped array would not. It changes when an approval comes or goes.
  const waiting = useConversationPart(({ view }) => view.approvals.map(({ id }) => id).join())
  const shared = useConversationPart(({ meta, commands }) => (meta.conversationId === null ? null : commands))
  const answered = useAnsweredApprovals(waiting, shared)
  // A failed load keeps the section even with no rows, and the list is handed `failed` along with
  // the rest. A load that worked but found nothing hides it, as does one that isn't done.
  if (!answered.loaded || (!answered.failed && answered.rows.length === 0)) return null
  return (
    <OverviewSection id="answered" title={translate('your_vuzez.approvals.history')} startsOpen={false}>
      <AnsweredApprovalsList {...answered} />
    </OverviewSection>
  )
}
