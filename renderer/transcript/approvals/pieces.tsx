/** What the card, the receipt and the band have in common. */
import { type ReactElement, type ReactNode, useMemo, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ApprovalView } from '#renderer/foundation/thread/types.ts'
import { Button, type ButtonProps } from '#renderer/kit/button/Buttons.tsx'
import { PreferredStopButton } from '#renderer/kit/button/StyledToolbar.tsx'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { ActionContextMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import { ProblemLine } from '#renderer/transcript/notices/ProblemLine.tsx'
import styles from './approvals.module.css'
import { RoutineRequest } from './RoutineRequest.tsx'
import {
  approvalDetailsText,
  diffLineKind,
  hasApprovalDetails,
  isToldByDetails,
  withoutSecrets,
} from './approvalTexts.ts'
import type { DecisionChoice } from './choices.ts'
import type { ApprovalDecision } from './useApprovalDecision.ts'

/**
 * `open` can be true while `toggle` is null, since `unasked` opens them even for an approval that
 * has no details. So test `toggle` to learn whether there is anything to show.
 */
export interface Details {
  open: boolean
  /** Null where there are none. */
  toggle: (() => void) | null
}

/**
 * With `unasked` they are open until the person says otherwise. So they are where nothing else shows what would be allowed:
 * what would be written into a file, for example, or whom a payment goes to.
 */
export function useDetails(approval: ApprovalView, unasked = false): Details {
  // Null until the person first toggles. From then on their choice wins, even when the approval
  // stops waiting.
  const [choice, choose] = useState<boolean | null>(null)
  // A diff, a routine or whatever `isToldByDetails` reports opens the details only while the
  // approval waits. Once it is answered, details that nobody touched fold away by themselves.
  const isUnseen = approval.diff !== null || approval.routine !== undefined || isToldByDetails(approval)
  const open = choice ?? (unasked || (approval.state === 'waiting' && isUnseen))
  // This negates what is on the screen, not `choice`: where the details opened by themselves,
  // `choice` is still null, and the first press must store false to close them.
  return { open, toggle: hasApprovalDetails(approval) ? () => choose(!open) : null }
}

/**
 * Without `worded` the button is only an icon, so the label moves into `aria-label` and `title`;
 * otherwise it would have no name for a screen reader.
 */
export function DetailsToggle({ details, worded = false }: { details: Details; worded?: boolean }): ReactNode {
  if (!details.toggle) return null
  const label = translate(details.open ? 'action.hide_details' : 'action.show_details')
  return (
    <button
      type="button"
      className={styles.toggle}
      aria-expanded={details.open}
      data-approval-details=""
      data-worded={worded ? '' : undefined}
      {...(!worded && { 'aria-label': label, title: label })}
      onClick={details.toggle}
    >
      {worded && label}
      <ChevronDownIcon size={12} />
    </button>
  )
}

export function DetailsPanel({ approval }: { approval: ApprovalView }): ReactNode {
  if (approval.routine) return <RoutineRequest routine={approval.routine} />
  return <DetailsText approval={approval} />
}

function DetailsText({ approval }: { approval: ApprovalView }) {
  // No text gives no lines, and an empty `pre`. Splitting drops the line breaks, so each span puts
  // its own back; without them the lines would run together on the screen and when copied.
  const lines = useMemo(() => approvalDetailsText(approval)?.split('\n') ?? [], [approval])
  return (
    <pre className={joinClasses('scroll', styles.details)} data-approval-details-panel="">
      {lines.map((line, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a line has only its place
        <span key={at} data-diff-line={diffLineKind(line)}>
          {`${line}\n`}
        </span>
      ))}
    </pre>
  )
}

/** Which agent asks, and whom. */
export const Askers = ({ from, approvers }: { from?: string | null | undefined; approvers?: string | null }) => (
  <>
    {from && <bdi className={joinClasses('cut', styles.aside)}>{from}</bdi>}
    {approvers && (
      <span className={joinClasses('cut', styles.aside)} data-approvers="">
        {approvers}
      </span>
    )}
  </>
)

interface ChoiceButtonProps extends ButtonProps {
  choice: DecisionChoice
  decision: ApprovalDecision
}

/**
 * `props` come last, so a caller's `onClick` or `variant` replaces the one here. While an answer
 * is being sent, `isLocked` leaves the chosen button enabled and it shows as loading; a second
 * press does nothing, because `send` returns early.
 */
export const ChoiceButton = ({ choice, decision, ...props }: ChoiceButtonProps): ReactNode => (
  <PreferredStopButton
    initialFocus={choice === 'deny'}
    disabled={decision.isLocked(choice)}
    render={
      <Button
        variant={choice === 'deny' ? 'ghost' : 'glass'}
        loading={decision.choosing === choice}
        data-choice={choice}
        onClick={() => decision.decide(choice)}
        {...props}
      />
    }
  />
)

/**
 * The hook's `retry` is handed on, not `outcome.retry` itself, so that a second try passes the
 * same guard against two requests at once and clears the old problem first.
 */
export const DecisionProblem = ({ decision: { outcome, retry } }: { decision: ApprovalDecision }): ReactNode => (
  <ProblemLine message={outcome?.message} onRetry={outcome?.retry && retry} />
)

interface ApprovalMenuProps {
  approval: ApprovalView
  details: Details
  children: ReactElement
}

/**
 * The command goes through `withoutSecrets` before the menu gets it, and null stays null.
 * Spreading `details` gives the menu the same `open` and `toggle` as the button has.
 */
export const ApprovalMenu = ({ approval, details, children }: ApprovalMenuProps): ReactNode => (
  <ActionContextMenu
    target={{ kind: 'approval', command: approval.command && withoutSecrets(approval.command, approval), ...details }}
    name={approval.heading}
  >
    {children}
  </ActionContextMenu>
)
