/*
 * Shows a message in one of four tones, with an optional action and a button to dismiss it. The
 * visible words are also read back from the page after a short delay and put into an unseen live
 * region, which is what a screen reader says. A change of tone to error sets a flag that starts
 * the shake, and the end of that animation clears it.
 */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CloseIcon, ErrorIcon, type Icon, InfoIcon, SuccessIcon, WarningIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import { prefersReducedMotion } from '#renderer/kit/styled/motion.ts'
import { focusNeighbourOf } from './focusNeighbour.ts'
import styles from './notice.module.css'

const icons = { info: InfoIcon, warning: WarningIcon, success: SuccessIcon, error: ErrorIcon }

/**
 * Follows the keys of the icons, so a new tone needs an icon there and nothing here.
 */
export type NoticeTone = keyof typeof icons

export const NoticeIcon = (tone: NoticeTone = 'info'): Icon => icons[tone]

/** So that the region is there before its words, without which nobody hears them. */
const ANNOUNCE_AFTER_MS = 150

export interface NoticeProps {
  tone?: NoticeTone
  title?: ReactNode
  children?: ReactNode
  action?: { label: ReactNode; onPress(): void; loading?: boolean }
  onDismiss?(): void
  /** Whether a screen reader says it as soon as it is there. */
  announce?: boolean
  className?: string
}

/** Inside a page, about the thing below it. */
export function Notice({
  tone = 'info',
  title,
  children,
  action,
  onDismiss,
  announce = true,
  className,
}: NoticeProps): ReactNode {
  useLocale()
  const notice = useRef<HTMLDivElement>(null)
  const message = useRef<HTMLDivElement>(null)
  const [shakes, setShakes] = useShake(tone)
  const [spoken, setSpoken] = useState('')
  // Depends on announce alone, so new words or a new tone on a mounted notice are not said again.
  // Going away within the 150 ms clears the timer.
  useEffect(() => {
    if (!announce) return
    const timer = setTimeout(() => {
      // Title and body are read apart and joined with a space. The text of the whole element would
      // run them together, as in "not pushedTry again."
      const parts = [...(message.current?.children ?? [])].map((part) => part.textContent)
      setSpoken(parts.join(' '))
    }, ANNOUNCE_AFTER_MS)
    return () => clearTimeout(timer)
  }, [announce])

  const Mark = icons[tone]
  // Only undefined and null mean no body, so a 0 is shown. The title is tested for truth instead.
  const hasBody = children !== undefined && children !== null
  return (
    <div
      ref={notice}
      data-tone={tone}
      data-shake={shakes ? '' : undefined}
      className={joinClasses(styles.notice, className)}
      onAnimationEnd={({ target, currentTarget, animationName }) => {
        // The end of its rise is not that of its shake.
        if (target === currentTarget && animationName.includes('shake')) setShakes(false)
      }}
    >
      <Mark className={styles.mark} />
      <div ref={message} className={styles.message}>
        {title ? <p className={styles.title}>{title}</p> : null}
        {hasBody ? <div className={styles.body}>{children}</div> : null}
      </div>
      {action || onDismiss ? (
        <div className={styles.actions}>
          {action ? (
            <Button variant="glass" data-size="compact" loading={action.loading} onClick={() => action.onPress()}>
              {action.label}
            </Button>
          ) : null}
          {onDismiss ? (
            <button
              type="button"
              aria-label={translate('ui.notice.dismiss')}
              className={styles.dismiss}
              onClick={() => {
                // Must come before onDismiss: the owner may take the notice away there, and the
                // search for a neighbour needs its place in the document.
                if (notice.current) focusNeighbourOf(notice.current)
                onDismiss()
              }}
            >
              <CloseIcon size={14} />
            </button>
          ) : null}
        </div>
      ) : null}
      {announce ? (
        <div className={classes.unseen} aria-live={tone === 'error' ? 'assertive' : 'polite'}>
          {spoken}
        </div>
      ) : null}
    </div>
  )
}

/** True once when the tone turns to error; one that begins as an error needs no shake. */
function useShake(tone: NoticeTone) {
  // Starts as the first tone, so the effect sees no change on mount, also when StrictMode runs it
  // twice.
  const before = useRef(tone)
  const [shakes, setShakes] = useState(false)
  // A layout effect, so that the flag is on the element before the browser paints the new tone.
  useLayoutEffect(() => {
    if (before.current === tone) return
    before.current = tone
    // Any other change of tone switches a running shake off. With reduced motion the flag stays
    // false, as it otherwise waits for the end of an animation to be cleared.
    setShakes(tone === 'error' && !prefersReducedMotion())
  }, [tone])
  return [shakes, setShakes] as const
}
