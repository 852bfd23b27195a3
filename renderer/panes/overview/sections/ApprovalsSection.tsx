/*
 * Lists the approvals that wait in the conversation, each as a row that leads to its place there.
 * The section reads them from the conversation's view and is gone when there are none. A row
 * answers nothing itself: it first gets the conversation into sight, then asks for its own
 * approval to be revealed. `useShowConversation` holds that first step and is exported, so other
 * rows can lead there the same way.
 */
import type { ReactNode } from 'react'
import { useLayout } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ApprovalView } from '#renderer/foundation/thread/types.ts'
import { QuestionIcon, TerminalIcon } from '#renderer/kit/icons/icons.ts'
import { revealNeed } from '#renderer/shell/stores/reveal.ts'
import { approvalSubject } from '#renderer/transcript/approvals/approvalTexts.ts'
import { OverviewSection } from './OverviewSection.tsx'
import styles from './sections.module.css'

/** What the agent waits for leave to do. It is given where the conversation shows all of it. */
export function ApprovalsSection({ id }: { id: string }): ReactNode {
  const approvals = useConversationPart(({ view }) => view.approvals)
  const approvers = useConversationPart(({ view }) => view.overview.sections.approvals.approvers)
  const isShared = useConversationPart(({ meta }) => meta.conversationId !== null)
  if (!approvals?.length) return null
  // Without approvers there is no note, whatever else holds. With them, `filter(Boolean)` drops
  // the parts whose condition failed: one command among the approvals of an unshared conversation
  // gives two parts with one dot between them.
  const policy = approvers
    ? [
        approvers,
        approvals.some(({ command }) => command) && translate('approval.each_command_asks'),
        isShared && translate('approval.allow_or_deny'),
      ].filter(Boolean)
    : []
  return (
    <OverviewSection id="approvals" title={translate('overview.approvals')} count={approvals.length}>
      {policy.length > 0 && <p className={styles.note}>{policy.join(' · ')}</p>}
      <ul>
        {approvals.map((approval) => (
          <li key={approval.id}>
            <ApprovalRow approval={approval} conversation={id} />
          </li>
        ))}
      </ul>
    </OverviewSection>
  )
}

function ApprovalRow({ approval, conversation }: { approval: ApprovalView; conversation: string }) {
  const showConversation = useShowConversation()
  const Icon = approval.command ? TerminalIcon : QuestionIcon
  function show() {
    // This goes before the reveal: in a narrow window the panel would otherwise still cover what
    // is revealed.
    showConversation()
    revealNeed({ id: conversation, approvalId: approval.id })
  }
  return (
    <button type="button" className={styles.row} onClick={show}>
      <Icon size={16} />
      <span className={styles.two}>
        <span className="cut">{approval.heading}</span>
        <small className="cut">
          <bdi>{approvalSubject(approval) ?? approval.status}</bdi>
        </small>
      </span>
    </button>
  )
}

/** In a narrow window the panel lies over the conversation. */
export function useShowConversation(): () => void {
  const isWide = useLayout(({ wide }) => wide)
  const setRight = useLayout(({ setRight }) => setRight)
  return () => {
    // In a wide window the returned function does nothing, and the panel stays as it is.
    if (!isWide) setRight(false)
  }
}
