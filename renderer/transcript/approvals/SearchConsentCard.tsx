/** Whether another company may carry out the agent's searches, and which one. */
import { type FocusEvent, type ReactNode, useId, useRef, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ApprovalView, SearchConsent } from '#renderer/foundation/thread/types.ts'
import { PreferredStopToolbar } from '#renderer/kit/button/StyledToolbar.tsx'
import { GlobeIcon } from '#renderer/kit/icons/icons.ts'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { ProblemLine } from '#renderer/transcript/notices/ProblemLine.tsx'
import styles from './approvals.module.css'
import { focusDeny, useFocusOnward } from './focusOnward.ts'
import { Askers, ChoiceButton } from './pieces.tsx'
import { type ApprovalCommands, BAND_ARMING_MS, useApprovalDecision } from './useApprovalDecision.ts'

interface SearchConsentCardProps {
  approval: ApprovalView
  consent: SearchConsent
  commands: ApprovalCommands
  canAnswer: boolean
  from?: string | null | undefined
  /** It stands above the composer, in place of the band. */
  docked?: boolean
  switcher?: ReactNode
}

export function SearchConsentCard(props: SearchConsentCardProps): ReactNode {
  const { approval, consent, commands, canAnswer, from, docked = false, switcher } = props
  // Both are needed: an approval that is already decided gives no choice even to someone who may
  // answer. The buttons, the provider list, the retry and the passing on of focus all hang on
  // this.
  const canAct = approval.state === 'waiting' && canAnswer
  // Docked, the card can appear under a pointer or a key that is already on its way, so its
  // choices wait for the arming time. In the transcript that time is 0.
  const decision = useApprovalDecision(approval, commands, canAct, docked ? BAND_ARMING_MS : 0)
  const card = useRef<HTMLDivElement>(null)
  const headingId = useId()
  useFocusOnward(card, approval.sending)

  // The id "any" stands for no particular provider, so its label comes from the translations and
  // not from the request.
  const options = consent.providers.map(({ id, label }) => ({
    value: id,
    label: id === 'any' ? translate('search_consent.any') : label,
  }))
  // The request sets the starting value once; a later change of its selected provider doesn't move
  // what the person has picked.
  const [picked, setPicked] = useState(consent.selected)
  // A picked id that is not on offer falls back to "any". The list shows this same value, so what
  // is sent is what the person sees.
  const provider = options.some(({ value }) => value === picked) ? picked : 'any'

  // Trying again takes the provider that is chosen by then: the last one may be what failed.
  const lastChoice = useRef<'allow' | 'deny'>('deny')
  // The choice is noted before it is sent, so that a failure finds it there for the retry. A
  // denial carries no provider.
  function choose(choice: 'allow' | 'deny') {
    lastChoice.current = choice
    decision.decide(choice, choice === 'allow' ? provider : undefined)
  }

  // React's focus events bubble, so focus on the provider list arrives here too. Without the
  // comparison, the list would lose it to the denying button at once.
  function hearFocus({ target, currentTarget }: FocusEvent) {
    if (canAct && target === currentTarget) focusDeny(currentTarget)
  }

  // In the transcript the card itself can take focus. While it can be answered, Tab skips it for
  // its controls, and focus set on it by script moves on to deny. When it can't be answered it
  // becomes a Tab stop, so that it can still be read by keyboard.
  const place = docked
    ? { role: 'region', 'data-decision-band': '' }
    : { role: 'group', tabIndex: canAct ? -1 : 0, onFocus: hearFocus }

  return (
    <div
      {...{ ...place, 'aria-labelledby': headingId }}
      ref={card}
      className={joinClasses('raised', docked ? styles.band : styles.card, styles.consent)}
      data-search-consent=""
      data-approval={approval.id}
      data-state={approval.state}
      data-approval-ready={(canAct && decision.armed) || undefined}
    >
      <div className={styles.head}>
        {docked ? <StateGlyph state="needs-you" size={12} /> : <GlobeIcon />}
        <h3 id={headingId}>{translate('search_consent.title')}</h3>
        <Askers from={from} approvers={approval.approvers} />
        <span className="space" />
        {switcher}
      </div>
      <p className={styles.purpose}>{translate('search_consent.body')}</p>
      <div className={styles.consentRow}>
        <Select
          label={translate('search_consent.provider')}
          options={options}
          value={provider}
          onValueChange={setPicked}
          disabled={!canAct || approval.sending}
          data-search-provider=""
        />
        {canAct && (
          <PreferredStopToolbar aria-labelledby={headingId} hasPreferredStop className={styles.answers}>
            <ChoiceButton choice="deny" decision={decision} onClick={() => choose('deny')}>
              {translate('search_consent.deny')}
            </ChoiceButton>
            <ChoiceButton choice="allow" decision={decision} onClick={() => choose('allow')}>
              {translate('search_consent.enable')}
            </ChoiceButton>
          </PreferredStopToolbar>
        )}
      </div>
      <ProblemLine
        message={decision.outcome?.message}
        onRetry={decision.outcome?.retry && canAct ? () => choose(lastChoice.current) : null}
        retryProps={{ disabled: approval.sending, 'data-search-consent-retry': '' }}
        data-search-consent-problem=""
      />
    </div>
  )
}
