/** An approval in the transcript: a card while it waits, one line once it is settled. */
import { type FocusEvent, type KeyboardEvent, memo, type ReactNode, useId, useRef, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { ApprovalView } from '#renderer/foundation/thread/types.ts'
import { PreferredStopToolbar } from '#renderer/kit/button/StyledToolbar.tsx'
import { BlockedIcon, CheckIcon, ShieldIcon, TerminalIcon, WarningIcon } from '#renderer/kit/icons/icons.ts'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import styles from './approvals.module.css'
import { approvalCommand, approvalSubject, approvalWords, outsideText, savedRuleText } from './approvalTexts.ts'
import { choiceLabels, choiceNumbers, choiceOfKey, offeredChoices } from './choices.ts'
import { focusDeny, useFocusOnward } from './focusOnward.ts'
import {
  ApprovalMenu,
  Askers,
  ChoiceButton,
  DecisionProblem,
  type Details,
  DetailsPanel,
  DetailsToggle,
  useDetails,
} from './pieces.tsx'
import { RoutineRequest } from './RoutineRequest.tsx'
import { SearchConsentCard } from './SearchConsentCard.tsx'
import { type ApprovalCommands, type ApprovalDecision, useApprovalDecision } from './useApprovalDecision.ts'

/**
 * With `canAnswer` false the waiting card still tells what is asked, but offers no choices and
 * ignores the number keys.
 */
export interface ApprovalCardProps {
  approval: ApprovalView
  commands: ApprovalCommands
  canAnswer: boolean
  /** The title of the agent that asks, when it isn't the conversation's own. */
  from?: string | null | undefined
}

/**
 * `memo` skips a render when the props are the same. The hook's result isn't used; it is called so
 * that a change of language still redraws the texts.
 */
export const TranscriptApproval = memo(function TranscriptApproval(props: ApprovalCardProps): ReactNode {
  useLocale()
  const { id, state, searchConsent } = props.approval
  // The consent card is for waiting only. Once settled, a search consent goes on to `ApprovalCard`
  // and ends as a receipt like the others.
  if (searchConsent && state === 'waiting') return <SearchConsentCard key={id} {...props} consent={searchConsent} />
  // The id as key gives another approval a fresh component, so an open details panel or
  // `wasWaiting` doesn't carry over from the one before.
  return <ApprovalCard key={id} {...props} />
})

/**
 * The decision and the details are held here, above the switch between the two forms. They
 * therefore outlive the moment when the card becomes a receipt; held inside either form, they
 * would be lost with it.
 */
export function ApprovalCard({ approval, commands, canAnswer, from }: ApprovalCardProps): ReactNode {
  const isWaiting = approval.state === 'waiting'
  const canAct = isWaiting && canAnswer
  // Keeps the value of the first render, as the setter is left out. An approval first seen waiting
  // and then allowed gives true; one that was already settled when it appeared gives false.
  const [wasWaiting] = useState(isWaiting)
  const decision = useApprovalDecision(approval, commands, canAct)
  const details = useDetails(approval)
  const shared = { approval, from, decision, details }
  return isWaiting ? <WaitingCard {...shared} canAct={canAct} /> : <Receipt {...shared} isLive={wasWaiting} />
}

interface FormProps extends Pick<ApprovalCardProps, 'approval' | 'from'> {
  decision: ApprovalDecision
  details: Details
}

/**
 * `canAct` governs all ways of answering at once: the buttons, the keys, the passing on of focus
 * and the preview of the rule. The card itself is a tab stop only when it can't be answered;
 * otherwise its buttons are the stops, and -1 merely lets it be focused by script or click.
 */
function WaitingCard({ approval, from, decision, details, canAct }: FormProps & { canAct: boolean }): ReactNode {
  const { id, heading, category, effect, approvers, status } = approval
  const card = useRef<HTMLDivElement>(null)
  const headingId = useId()
  useFocusOnward(card, approval.sending)
  const outside = outsideText(approval)
  // What a saved rule would cover matters only to somebody who can save it, so it is left out for
  // mere onlookers.
  const rule = canAct && savedRuleText(approval)

  function hearKey(event: KeyboardEvent) {
    // Without the right to answer this is false, and the key passes through untouched.
    const choice = canAct && choiceOfKey(event.nativeEvent, approval)
    if (!choice) return
    event.preventDefault()
    decision.decide(choice)
  }

  function hearFocus({ target, currentTarget }: FocusEvent) {
    // React lets focus events bubble, so this also hears its own buttons. Comparing the two
    // targets passes focus on only when the card itself received it; otherwise somebody tabbing to
    // another button would be thrown back to deny.
    if (canAct && target === currentTarget) focusDeny(currentTarget)
  }

  // A routine brings its own description, so the request, the details toggle and the panel are all
  // left out for it. The choices and the problem message stay the same for both.
  return (
    <ApprovalMenu approval={approval} details={details}>
      {/* biome-ignore lint/a11y/useSemanticElements: it is no part of a form */}
      <div
        ref={card}
        role="group"
        aria-labelledby={headingId}
        tabIndex={canAct ? -1 : 0}
        className={joinClasses('raised', styles.card)}
        data-approval={id}
        data-state="waiting"
        data-approval-ready={(canAct && decision.armed) || undefined}
        data-outside-workspace={approval.outsideWorkspace || undefined}
        onKeyDown={hearKey}
        onFocus={hearFocus}
      >
        {(from || approvers) && (
          <div className={styles.line}>
            <Askers from={from} approvers={approvers} />
          </div>
        )}
        <div className={styles.head}>
          {category === 'command' ? <TerminalIcon /> : <ShieldIcon />}
          <h3 id={headingId}>{heading}</h3>
          {category === 'other' && <Chip tone="muted">{effect}</Chip>}
        </div>
        {outside && (
          <p className={styles.outside} data-approval-outside="">
            <WarningIcon size={14} />
            {outside}
          </p>
        )}
        {approval.routine ? (
          <RoutineRequest routine={approval.routine} />
        ) : (
          <>
            <Request approval={approval} />
            <DetailsToggle details={details} worded />
            {details.open && <DetailsPanel approval={approval} />}
          </>
        )}
        {status && <p className={styles.aside}>{status}</p>}
        {rule && (
          <p className={styles.aside} data-approval-rule-preview="">
            {rule}
          </p>
        )}
        {canAct && <Choices approval={approval} decision={decision} />}
        <DecisionProblem decision={decision} />
      </div>
    </ApprovalMenu>
  )
}

/** What would be done, and what for. */
function Request({ approval }: { approval: ApprovalView }): ReactNode {
  // A command outranks a path, and the path is shown only when there is no command.
  const { path, intent, summary } = approval
  const command = approvalCommand(approval)
  // The intent is preferred. The summary steps in only where no command speaks for itself: with
  // the command `npm test`, no intent and a summary, just the command is shown, while a path with
  // the same summary shows both.
  const purpose = intent || (!command && summary)
  return (
    <>
      {command && (
        <pre className={joinClasses('scroll', styles.command)}>
          <code>$ {command}</code>
        </pre>
      )}
      {!command && path && (
        <code className={styles.command} data-approval-path="">
          {approvalWords(path, approval)}
        </code>
      )}
      {purpose && (
        <p dir="auto" className={styles.purpose}>
          {approvalWords(purpose, approval)}
        </p>
      )}
    </>
  )
}

/**
 * Draws exactly what `offeredChoices` returns, in that order. Deny is claimed as the toolbar's
 * preferred stop only if it is among them, so that the toolbar doesn't count on a button that
 * isn't there.
 */
function Choices({ approval, decision }: Pick<FormProps, 'approval' | 'decision'>): ReactNode {
  const choices = offeredChoices(approval)
  return (
    <PreferredStopToolbar
      aria-label={approval.heading}
      hasPreferredStop={choices.includes('deny')}
      className={styles.choices}
    >
      {choices.map((choice) => {
        // A rule for the repository gets no number. Undefined then drops both the key cap and the
        // `aria-keyshortcuts` attribute, so no key is promised for it.
        const number = choice === 'allow_repo' ? undefined : choiceNumbers[choice]
        return (
          <ChoiceButton key={choice} choice={choice} decision={decision} aria-keyshortcuts={number}>
            {translate(choiceLabels[choice])}
            {number && (
              <kbd aria-hidden className="key" data-cap="">
                {number}
              </kbd>
            )}
          </ChoiceButton>
        )
      })}
    </PreferredStopToolbar>
  )
}

/** `isLive`: it was settled before the person's eyes. */
function Receipt({ approval, from, decision, details, isLive }: FormProps & { isLive: boolean }): ReactNode {
  const { id, state, heading, status, approvers } = approval
  const subject = approvalSubject(approval)
  // Only `allowed` earns the check mark; each other state gets the blocked icon. The status is the
  // text where there is one, else the heading. The problem message is kept here as well, so one
  // that belongs to the decision isn't lost when the card turns into this line.
  return (
    <ApprovalMenu approval={approval} details={details}>
      {/* biome-ignore lint/a11y/useSemanticElements: it is no part of a form */}
      <div
        role="group"
        aria-label={heading}
        className={styles.settled}
        data-approval={id}
        data-state={state}
        data-heading={heading}
        data-settled-live={isLive || undefined}
      >
        <div className={styles.receipt} data-approval-receipt="">
          {state === 'allowed' ? <CheckIcon /> : <BlockedIcon />}
          <span>{status ?? heading}</span>
          {subject && (
            <>
              <span aria-hidden>·</span>
              <code className="cut" title={subject}>
                {subject}
              </code>
            </>
          )}
          <Askers from={from} />
          <span className="space" />
          <Askers approvers={approvers} />
          <DetailsToggle details={details} />
        </div>
        {details.open && <DetailsPanel approval={approval} />}
        <DecisionProblem decision={decision} />
      </div>
    </ApprovalMenu>
  )
}
