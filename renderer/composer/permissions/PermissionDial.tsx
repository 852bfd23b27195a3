/** How far the agent may go without asking, and whether it only plans: the control in the composer. */
import { type ReactNode, useEffect, useEffectEvent, useId, useState } from 'react'
import { formatKeyBinding, keyBindingKeyNames } from '#core/keys/chords.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import type { RingValue } from '#renderer/foundation/permissions/options.ts'
import { modeLabel, permissionSummary } from '#renderer/foundation/permissions/words.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { useActionHandler } from '#renderer/shell/actions/handlers.ts'
import { useActionBindings } from '#renderer/shell/actions/shortcuts/bindings.ts'
import { OptionMenu } from '#renderer/shell/pieces/OptionMenu.tsx'
import { handlePermissionCycleKey } from './cycleKey.ts'
import { DialMenuSections } from './DialMenuSections.tsx'
import styles from './pill.module.css'
import { CloudPermissionChip, dialIcons, TrustLockPill } from './pills.tsx'
import { usePermissionRules } from './rules.ts'
import { useDial } from './useDial.ts'

/**
 * Comes in by a dynamic import, so the dial doesn't need the dialog's code to draw itself.
 */
const FullAccessDialog = lazyPart(async () => (await import('./FullAccessDialog.tsx')).FullAccessDialog)

export interface PermissionControlProps {
  disabled?: boolean
  /** The conversation runs in a cloud environment. */
  cloud?: boolean
  /** The folder isn't trusted. */
  locked?: boolean
}

/**
 * Picks which control stands in the composer. A cloud conversation wins over an untrusted folder,
 * and only the last case draws the real dial with its keys.
 */
export function PermissionControl({ disabled = false, cloud, locked }: PermissionControlProps): ReactNode {
  useLocale()
  const threadId = useApp(({ activeId }) => activeId)
  if (cloud) return <CloudPermissionChip />
  if (locked) return <TrustLockPill />
  // The key makes a new dial for each conversation, so an open menu or a half-answered question
  // isn't carried over to another one.
  return <PermissionDial key={threadId} threadId={threadId} disabled={disabled} />
}

const named = (label: string) => `${translate('composer.permission')}: ${label}`
/**
 * Leaves out null and empty texts, so no separator is left over: 'Ask' and null give 'Ask', two
 * texts give 'a · b'.
 */
const dotted = (...texts: (string | null)[]) => texts.filter(Boolean).join(' · ')

/**
 * Brings together the dial's state, the folder's rules and the conversation's pause. `useDial`
 * decides what a choice does; this part only draws the value and passes on clicks and keys.
 */
export function PermissionDial({ threadId, disabled }: { threadId: string | null; disabled: boolean }): ReactNode {
  const dial = useDial(threadId)
  const rules = usePermissionRules(threadId)
  const [isOpen, setOpen] = useState(false)
  const keys = useDialKeyNames()
  const detailId = useId()
  const pause = useConversationPart(({ view }) => view.autoReview.paused, threadId)
  const commands = useConversationPart(({ commands }) => commands, threadId)

  const { posture, mode, value, options } = dial
  // Without a posture there is nothing to turn: a plan gets its pill, anything else draws nothing.
  // This has to stay below the hooks, which must run on every render.
  if (posture === null) return value === 'plan' ? <PlanOnlyPill /> : null

  const label = permissionSummary(mode, posture) ?? ''
  // Looked up by the posture, not by the dial's value: while the dial stands at `plan`, this still
  // describes the rights that lie beneath it.
  const detail = options.find((option) => option.value === posture)?.detail ?? ''
  // A pause matters only while the posture is `ask`. Under any other posture it is dropped here,
  // and so from the badge, the texts and the menu alike.
  const paused = pause && posture === 'ask' ? pause : null
  const pausedText =
    paused &&
    (paused.reason
      ? translate('auto_review.paused_reason', { reason: paused.reason })
      : translate('auto_review.paused_title'))
  const DialIcon = dialIcons[value]

  // The way in for both the pointer and the shortcut, so each opening reads the rules and the
  // blocked actions afresh. Closing loads nothing.
  function changeOpen(open: boolean) {
    setOpen(open)
    if (!open) return
    void rules.load()
    void commands?.refreshAutoReviewBlocks()
  }

  // The menu opens upwards: rules that came only then would push its options from under the pointer.
  const prepare = disabled ? undefined : () => rules.answer || void rules.load()
  // Uses `aria-disabled` instead of `disabled`, so the button can still take the focus and show
  // its tooltip when it can't be used.
  const button = (
    <button
      type="button"
      className={styles.pill}
      aria-label={dotted(named(label), pausedText)}
      aria-describedby={detailId}
      aria-disabled={disabled || undefined}
      aria-keyshortcuts={keys.all}
      data-permission={posture}
      data-dial={value}
      data-tone={value === 'full_access' ? 'open' : undefined}
      data-vive-dizevi-paused={paused ? true : undefined}
      onPointerEnter={prepare}
      onFocus={prepare}
    >
      <DialIcon size={14} />
      <span className={joinClasses('cut', styles.spare)}>{label}</span>
      <span id={detailId} hidden>
        {detail}
      </span>
      {paused && <Chip data-vive-dizevi-paused-badge="">{translate('auto_review.paused_badge')}</Chip>}
      <ChevronDownIcon size={12} className={styles.chevron} />
    </button>
  )
  // Returns before the menu, the dialog and `DialKeys`, so a disabled dial doesn't answer the
  // keyboard either.
  if (disabled) return <Tooltip label={detail}>{button}</Tooltip>

  // A pause takes the place of the posture's description. With no conversation yet, a second part
  // says that the choice is for new ones.
  const meaning = dotted(pausedText ?? detail, threadId === null ? translate('permission.for_new') : null)
  const onChange = (next: string) => dial.choose(next as RingValue)
  return (
    <>
      <OptionMenu
        trigger={button}
        label={translate('composer.permission')}
        tooltip={{ label: meaning, ...(keys.shown && { shortcut: keys.shown }) }}
        side="top"
        align="start"
        open={isOpen}
        onOpenChange={changeOpen}
        groups={[{ label: translate('permission.menu'), value, options, onChange }]}
      >
        <DialMenuSections threadId={threadId} isFixed={!dial.editable} rules={rules} pause={paused} />
      </OptionMenu>
      <DialKeys onOpen={() => changeOpen(true)} onStep={dial.step} />
      <FullAccessDialog open={dial.isConfirming} onAnswer={dial.answerFullAccess} />
    </>
  )
}

/** The keys work for as long as this is drawn. */
function DialKeys({ onOpen, onStep }: { onOpen(): void; onStep(): void }) {
  useActionHandler('app.permissions', onOpen)
  useActionHandler('app.mode', onStep)
  // Always calls the latest `onStep`, which lets the effect below add its listener once and still
  // not act on an old value.
  const step = useEffectEvent(onStep)
  useEffect(() => {
    // Listens on the window and so hears every key that bubbles up to it;
    // `handlePermissionCycleKey` lets through only Shift+Tab from the composer's field, outside of
    // menus and dialogs.
    const hear = (event: KeyboardEvent) => handlePermissionCycleKey(event, () => step())
    addEventListener('keydown', hear)
    return () => removeEventListener('keydown', hear)
  }, [])
  return null
}

/**
 * Names the keys for assistive technology and for the tooltip. Shift+Tab is added by hand, because
 * it is fixed in `handlePermissionCycleKey` and isn't one of the bindings. `shown` is undefined
 * when opening has no binding, and the tooltip then names no shortcut.
 */
function useDialKeyNames() {
  const opening = useActionBindings('app.permissions')
  const stepping = useActionBindings('app.mode')
  return {
    all: [...[...opening, ...stepping].map((binding) => keyBindingKeyNames(binding, isMac)), 'Shift+Tab'].join(' '),
    shown: opening[0] && formatKeyBinding(opening[0], isMac),
  }
}

/** The Engine says that it plans, but not with which rights. */
function PlanOnlyPill() {
  // Used as visible text and, with the control's name before it, for the tooltip and the
  // accessible name.
  const label = modeLabel('plan')
  return (
    <Tooltip label={named(label)}>
      <span role="note" className={styles.pill} aria-label={named(label)} data-permission-unknown="">
        <dialIcons.plan size={14} />
        {label}
      </span>
    </Tooltip>
  )
}
