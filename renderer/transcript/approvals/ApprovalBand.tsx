/** One approval in one line: what the agent wants to do, and the answers. */
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ApprovalView } from '#renderer/foundation/thread/types.ts'
import { Button, SplitButton } from '#renderer/kit/button/Buttons.tsx'
import { PreferredStopButton, PreferredStopToolbar } from '#renderer/kit/button/StyledToolbar.tsx'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import styles from './approvals.module.css'
import { bandSubject, bandVerb, repoScopeText } from './approvalTexts.ts'
import { altHint, choiceLabels, choiceNumbers, choiceOfKey, type DecisionChoice, type KeyedChoice } from './choices.ts'
import { useFocusOnward } from './focusOnward.ts'
import {
  ApprovalMenu,
  Askers,
  ChoiceButton,
  DecisionProblem,
  DetailsPanel,
  DetailsToggle,
  useDetails,
} from './pieces.tsx'
import { useAltKeys } from './useAltKeys.ts'
import { useWasCut } from './useWasCut.ts'
import {
  type ApprovalCommands,
  type ApprovalDecision,
  BAND_ARMING_MS,
  useApprovalDecision,
} from './useApprovalDecision.ts'

interface ApprovalBandProps {
  approval: ApprovalView
  commands: ApprovalCommands
  from?: string | null | undefined
  switcher?: ReactNode
}

/**
 * The two shortcuts are alternatives, parted by a space as `aria-keyshortcuts` requires: a choice
 * with number 2 gives `Alt+2 2`.
 */
const keysOf = (choice: KeyedChoice) => ({
  title: `${translate(choiceLabels[choice])} · ${altHint(choice)}`,
  'aria-keyshortcuts': `Alt+${choiceNumbers[choice]} ${choiceNumbers[choice]}`,
})

/**
 * Buttons, plain number keys, Alt keys and the scopes menu all answer through the one `decision`
 * object, so they share its locks, its arming and its problem message. A new way to answer should
 * go through `decision.decide` too.
 */
export function ApprovalBand({ approval, commands, from, switcher }: ApprovalBandProps): ReactNode {
  const band = useRef<HTMLElement>(null)
  const decision = useApprovalDecision(approval, commands, true, BAND_ARMING_MS)
  const line = useRef<HTMLElement>(null)
  // Nobody should allow what they can't see.
  const details = useDetails(approval, useWasCut(line))
  // Kept here and not in the menu, because both key handlers need it: the plain keys are ignored
  // while the menu is open, and an Alt key closes it.
  const [scopesOpen, setScopesOpen] = useState(false)
  useFocusOnward(band, approval.sending)
  // Unlike the plain keys, these work with the menu open, so it is closed before the decision is
  // made.
  useAltKeys(band, (choice) => {
    setScopesOpen(false)
    decision.decide(choice)
  })

  function hearKey(event: KeyboardEvent) {
    // Keys of its menus come up to here as well, though those lie elsewhere on the page.
    const isOwn = !scopesOpen && event.currentTarget.contains(event.target as Node)
    // With the menu open, or with a target outside the band, this is false and the key is left
    // alone.
    const choice = isOwn && choiceOfKey(event.nativeEvent, approval)
    if (!choice) return
    // Reached only when the key stands for a choice, so Tab, Enter and the rest keep their usual
    // effect.
    event.preventDefault()
    decision.decide(choice)
  }

  const subject = bandSubject(approval)
  // The conversation-wide option alone decides whether the scopes menu exists. Without it the
  // plain allow button stands by itself, even if a rule for the repository could be saved.
  const hasScopes = approval.options.includes('allow_conversation')
  // Built once, since it stands either inside the split button or alone. The visible word is
  // short, so the label for assistive technology says that it allows just once.
  const allow = (
    <ChoiceButton
      choice="allow"
      decision={decision}
      aria-label={translate('approval.allow_once')}
      data-band-control="allow"
      {...keysOf('allow')}
    >
      {translate('approval.allow')}
    </ChoiceButton>
  )

  // Each run of line breaks in the subject becomes one visible mark, so `ls`, a break and `rm x`
  // read as `ls ↵ rm x`. A second command thus can't hide behind the single line, and the title
  // keeps the original text. Without a subject the heading takes its place and `line` has no
  // element to measure. `armed` falls back to undefined so that the attribute is absent, not
  // `false`.
  return (
    <ApprovalMenu approval={approval} details={details}>
      <section
        ref={band}
        aria-label={translate('approval.needs')}
        className={joinClasses('raised', styles.band)}
        data-decision-band=""
        data-approval={approval.id}
        data-state={approval.state}
        data-heading={approval.heading}
        data-approval-ready={decision.armed || undefined}
        onKeyDown={hearKey}
      >
        <div className={styles.bar}>
          <StateGlyph state="needs-you" size={12} />
          <span className={styles.subject}>
            <strong data-outside={approval.outsideWorkspace ? '' : undefined}>{bandVerb(approval)}</strong>
            {subject ? (
              <code ref={line} className="cut" title={subject}>
                {subject.replace(/[\r\n]+/g, ' ↵ ')}
              </code>
            ) : (
              <span className="cut">{approval.heading}</span>
            )}
            <Askers from={from} approvers={approval.approvers} />
          </span>
          <div className={styles.answers}>
            {switcher}
            <DetailsToggle details={details} />
            <PreferredStopToolbar aria-label={approval.heading} hasPreferredStop className={styles.answers}>
              {hasScopes ? (
                <SplitButton data-split="">
                  {allow}
                  <ScopesMenu approval={approval} decision={decision} open={scopesOpen} onOpenChange={setScopesOpen} />
                </SplitButton>
              ) : (
                allow
              )}
              <ChoiceButton choice="deny" decision={decision} data-band-control="deny" {...keysOf('deny')}>
                {translate('approval.deny_short')}
              </ChoiceButton>
            </PreferredStopToolbar>
          </div>
        </div>
        {details.open && <DetailsPanel approval={approval} />}
        <DecisionProblem decision={decision} />
      </section>
    </ApprovalMenu>
  )
}

interface ScopesMenuProps {
  approval: ApprovalView
  decision: ApprovalDecision
  open: boolean
  onOpenChange(open: boolean): void
}

/** For how long it is allowed. */
function ScopesMenu({ approval, decision, open, onOpenChange }: ScopesMenuProps): ReactNode {
  // The trigger is locked and shown as busy for the two wider choices together; a plain allow
  // shows its progress on its own button.
  const isLocked = decision.isLocked('allow_conversation', 'allow_repo')
  const isBusy = decision.choosing === 'allow_conversation' || decision.choosing === 'allow_repo'
  const label = translate('approval.scopes')
  const trigger = (
    <PreferredStopButton
      aria-label={label}
      disabled={isLocked}
      render={
        <Button
          title={label}
          loading={isBusy}
          className={styles.scopes}
          data-band-control="scopes"
          data-approval-scopes=""
        >
          {!isBusy && <ChevronDownIcon size={12} />}
        </Button>
      }
    />
  )
  // `allow_repo` has no shortcut, so it can only be picked from the menu. It stays listed but
  // disabled when no rule can be saved, and while an answer is being sent none of the items can be
  // picked.
  const item = (choice: DecisionChoice, detail: string) => (
    <MenuItem
      label={translate(choiceLabels[choice])}
      detail={detail}
      shortcut={choice === 'allow_repo' ? undefined : altHint(choice)}
      disabled={approval.sending || (choice === 'allow_repo' && !approval.canSaveRule)}
      className={styles.scope}
      data-scope={choice}
      onClick={() => decision.decide(choice)}
    />
  )
  // The lock is applied twice: a menu that is open closes as soon as the choices lock, and a
  // request to open it while locked is passed on as closed.
  return (
    <Menu
      trigger={trigger}
      side="top"
      align="end"
      open={open && !isLocked}
      onOpenChange={(next) => onOpenChange(next && !isLocked)}
    >
      {item('allow', translate('approval.scope.once_detail'))}
      {item('allow_conversation', translate('approval.scope.session_detail'))}
      {item('allow_repo', repoScopeText(approval))}
    </Menu>
  )
}
