/** The end of the control row: send or stop, and while a turn runs the two ways that a message can take. */
import { type ComponentProps, memo, useLayoutEffect } from 'react'
import { useStore } from 'zustand'
import { isEmptyDraft } from '#renderer/foundation/kept/draft.ts'
import { queueStore } from '#renderer/foundation/kept/queues.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { withTooltip } from '#renderer/kit/button/withTooltip.tsx'
import { ArrowUpIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import { type Box, inSight } from './box.ts'
import styles from './controls.module.css'
import { sendKeyHints } from './enterKey.ts'
import { stopTurn } from './fieldKeys.ts'
import { fitsIntoTurn, hasWords, isBareSign } from './message.ts'
import { useMidTurnEnter, useSendKey } from './preferences.ts'
import { sendDraft } from './send.ts'

interface SendControlsProps {
  box: Box
  /** Where the messages of this composer wait, if they can. */
  queueScope: string | undefined
  cloud: boolean
  disabled: boolean
  held: string | null
  /**
   * A turn is at work. Together with content in the box this brings up the two ways, and together
   * with `canStop` it puts the stop button in the place of the send button.
   */
  running: boolean
  stopping: boolean
  canSteer: boolean
  canStop: boolean
  /** Else that key leads elsewhere now. */
  escapeStops: boolean
}

export const SendControls = memo(function SendControls(props: SendControlsProps) {
  const { box, queueScope, cloud, disabled, held, running, stopping, canSteer, canStop, escapeStops } = props
  useLocale()
  const isAutomation = useStore(box.automation)
  // The automation chip alone counts as content, so the two ways appear before a word is typed.
  // They stay disabled until `isMessage` is true as well.
  const hasContent = useStore(box.draft, (draft) => isAutomation || !isEmptyDraft(inSight(draft)))
  // Judged by the files in sight, not by the words. A message whose files don't fit can still be
  // queued.
  const fits = useStore(box.draft, (draft) => fitsIntoTurn(inSight(draft).items, cloud))
  // Three states of the draft block a further send from the buttons: a message on its way,
  // something still being prepared, and a message that is marked to leave.
  const isBusy = useStore(
    box.draft,
    ({ sending, preparing, leaves }) => sending || preparing !== null || leaves !== null,
  )
  const isMessage = useStore(
    box.draft,
    (draft) => hasWords(inSight(draft), isAutomation) && !isBareSign(inSight(draft)),
  )
  // The buttons for steering and queueing depend on this alone. The round send button also looks
  // at `held`, to stay reachable when there is a reason to read.
  const canSend = isMessage && !isBusy && !disabled && held === null
  const { primary, alternate } = sendKeyHints(useSendKey(), isMac)
  const steersFirst = useMidTurnEnter() === 'steer'
  // Decides both whether the steer button is drawn and which key the queue button shows. If Enter
  // steers first but the files don't fit, the steer button is missing and the queue button has to
  // show the primary key, not the alternate one.
  const offersSteer = canSteer && fits

  return (
    <>
      {running && hasContent ? (
        <>
          {offersSteer && (
            <Button
              variant="ghost"
              className={styles.way}
              data-steer-now=""
              disabled={!canSend}
              onClick={() => void sendDraft(box, true)}
            >
              {translate('composer.steer_now')}
              <Keys>{steersFirst ? primary : alternate}</Keys>
            </Button>
          )}
          <Button
            variant="ghost"
            className={styles.way}
            data-queue-next=""
            disabled={!canSend}
            onClick={() => void sendDraft(box)}
          >
            {translate('composer.queue_next')}
            {queueScope && <Queued scope={queueScope} inPill />}
            <Keys>{steersFirst && offersSteer ? alternate : primary}</Keys>
          </Button>
        </>
      ) : (
        queueScope && <Queued scope={queueScope} />
      )}
      {running && canStop ? (
        <StopButton box={box} stopping={stopping} keys={escapeStops ? 'esc' : undefined} />
      ) : (
        <SendButton box={box} canSend={canSend} isBusy={isBusy} held={held} keys={primary} />
      )}
    </>
  )
})

/**
 * Hidden from screen readers, so the key names don't become part of what the button is called.
 */
const Keys = ({ children }: { children: string }) => (
  <kbd aria-hidden className={`key ${styles.keys}`}>
    {children}
  </kbd>
)

function Queued({ scope, inPill = false }: { scope: string; inPill?: boolean }) {
  // Selects the number alone: a change inside a waiting message that leaves the count at 3 draws
  // nothing.
  const count = useStore(queueStore(scope), ({ items }) => items.length)
  if (count === 0) return null
  return inPill ? (
    <span data-queue-next-count="" className={styles.count}>
      {formatNumber(count)}
    </span>
  ) : (
    <span data-composer-queued="" className={styles.queued}>
      {translate('queue.waiting', { count })}
    </span>
  )
}

interface SendButtonProps {
  box: Box
  canSend: boolean
  isBusy: boolean
  held: string | null
  keys: string
}

/**
 * There are three states. With `canSend` it is a plain button. Without it and without a reason it
 * is really disabled. With a reason it is only marked as disabled, so a press still reaches
 * `sendDraft`.
 */
function SendButton({ box, canSend, isBusy, held, keys }: SendButtonProps) {
  // With a reason it stays within reach of pointer and keys, or nobody could read that.
  return (
    <RoundButton
      data-send=""
      label={translate('composer.send')}
      reason={held ?? undefined}
      keys={keys}
      waits={isBusy}
      aria-busy={isBusy || undefined}
      aria-disabled={held !== null || undefined}
      disabled={!canSend && held === null}
      onClick={() => void sendDraft(box)}
    >
      <ArrowUpIcon />
    </RoundButton>
  )
}

/**
 * While stopping it is only marked as disabled. It keeps the focus and its click still arrives, so
 * `stopTurn` has to cope with a second call.
 */
function StopButton({ box, stopping, keys }: { box: Box; stopping: boolean; keys: string | undefined }) {
  // It goes with the turn. This runs while it is still in the page, and so still has the focus.
  useLayoutEffect(
    () => () => {
      // Only a focus that sits on the stop button is moved. Somebody who is typing or has gone
      // elsewhere when the turn ends isn't disturbed.
      if (document.activeElement?.matches('[data-stop]')) box.field.current?.focus()
    },
    [box],
  )
  return (
    <RoundButton
      data-stop=""
      label={translate('action.stop')}
      keys={keys}
      waits={stopping}
      aria-disabled={stopping || undefined}
      aria-busy={stopping || undefined}
      onClick={() => stopTurn(box)}
    >
      <span className={styles.square} />
    </RoundButton>
  )
}

interface RoundButtonProps extends ComponentProps<'button'> {
  label: string
  /** Why it can't be pressed. */
  reason?: string | undefined
  keys: string | undefined
  waits: boolean
}

/**
 * The remaining props are spread last, so a caller's `className` or `type` would replace the ones
 * set here. `reason`, `keys` and `waits` are taken out first and don't reach the DOM element.
 */
function RoundButton({ label, reason, keys, waits, children, ...props }: RoundButtonProps) {
  const button = (
    <button type="button" className={styles.send} aria-label={label} {...props}>
      {waits && (
        <span aria-hidden className={styles.waiting}>
          <span className={classes.spinner} />
        </span>
      )}
      {children}
    </button>
  )
  return withTooltip(label, true, reason, keys, 'top', button)
}
