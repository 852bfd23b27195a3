/** The approval that waits, docked above the composer. With several, the person picks which one comes first. */
import { memo, type ReactNode, type Ref, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { ApprovalView } from '#renderer/foundation/thread/types.ts'
import { Menu, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { ApprovalBand } from './ApprovalBand.tsx'
import styles from './approvals.module.css'
import { approvalSubject } from './approvalTexts.ts'
import { focusDeny } from './focusOnward.ts'
import { SearchConsentCard } from './SearchConsentCard.tsx'
import type { ApprovalCommands } from './useApprovalDecision.ts'

export interface DecisionBandHandle {
  /** Answers whether one of its choices took the focus. */
  focus(): boolean
}

export interface DecisionBandProps {
  approvals: readonly ApprovalView[]
  commands: ApprovalCommands
  canAnswer: boolean
  agentTitle?: ((approval: ApprovalView) => string | null) | null
  ref?: Ref<DecisionBandHandle>
  /** Which approval it shows, so that the transcript can leave out that one. */
  onShow?(approvalId: string | null): void
}

export const DecisionBand = memo(function DecisionBand(props: DecisionBandProps): ReactNode {
  const { approvals, commands, canAnswer, agentTitle, ref, onShow } = props
  useLocale()
  const dock = useRef<HTMLDivElement>(null)
  const [selectedId, setSelectedId] = useState<string | null>(null)
  // Without the right to answer, the list is empty, so the band shows nothing and reports null.
  const waiting = canAnswer ? approvals.filter(({ state }) => state === 'waiting') : []
  // The pick is looked up again on each render, so it needs no clearing. With a, b and c waiting
  // and c picked, c stays when a ends; once c is settled the lookup fails and b, by then the
  // first, takes its place.
  const current = waiting.find(({ id }) => id === selectedId) ?? waiting[0]
  const currentId = current?.id ?? null

  // The ref is read when focus is asked for, so the handle can stay the same while the dock comes
  // and goes.
  useImperativeHandle(ref, () => ({ focus: () => focusDeny(dock.current) }), [])
  useLayoutEffect(() => onShow?.(currentId), [onShow, currentId])
  // The menu that had the focus has gone with the band before.
  useLayoutEffect(() => {
    // Null at first, so a band that merely appears takes no focus here. A pick changes the id, and
    // the new card, already in the page when this runs, gets the focus on its denying choice.
    if (selectedId) focusDeny(dock.current)
  }, [selectedId])

  if (!current) return null
  const switcher = waiting.length > 1 && (
    <MoreApprovalsMenu waiting={waiting} current={current} onSelect={setSelectedId} />
  )
  const shared = { approval: current, commands, switcher, from: agentTitle?.(current) }
  // The key ties a card's own state to one approval. Without it, a provider picked for one request
  // would carry over to the next.
  return (
    <div ref={dock} className={styles.dock}>
      {current.searchConsent ? (
        <SearchConsentCard key={currentId} {...shared} consent={current.searchConsent} canAnswer docked />
      ) : (
        <ApprovalBand key={currentId} {...shared} />
      )}
    </div>
  )
})

interface MoreApprovalsMenuProps {
  waiting: readonly ApprovalView[]
  current: ApprovalView
  onSelect(approvalId: string): void
}

function MoreApprovalsMenu({ waiting, current, onSelect }: MoreApprovalsMenuProps): ReactNode {
  // The approval on show is not counted, though the menu lists it: with three waiting the chip
  // reads +2 above three items.
  const more = waiting.length - 1
  const chip = (
    <button
      type="button"
      className={styles.more}
      aria-label={translatePlural('decision.more_approvals', more)}
      data-approval-more=""
    >
      +{formatNumber(more)}
    </button>
  )
  // The current one is found by identity, which holds because it was taken from this same array.
  return (
    <Menu trigger={chip} side="top" align="end">
      {waiting.map((approval) => (
        <MenuItem
          key={approval.id}
          label={
            <span className={joinClasses('cut', styles.waitingItem)}>
              {[approval.heading, approvalSubject(approval)].filter(Boolean).join(': ')}
            </span>
          }
          detail={approval === current ? translate('decision.current') : undefined}
          data-approval-more-item={approval.id}
          onClick={() => onSelect(approval.id)}
        />
      ))}
    </Menu>
  )
}
