/*
 * Shows a dictation under way: a stop button with the time and the words heard so far while
 * recording, then a spinner while the words are awaited. It keeps no state of the dictation but
 * the seconds; stopping and cancelling are handed to whoever renders it. While it records it also
 * listens for Escape on the whole window.
 */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { focusQuietly } from '#renderer/kit/core/focus/modality.ts'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './dictation.module.css'

interface DictationPillProps {
  phase: 'recording' | 'transcribing'
  /** What was heard and may still change. */
  interim?: string
  onStop(): void
  onCancel(): void
}

export function DictationPill({ phase, interim, onStop, onCancel }: DictationPillProps): ReactNode {
  const seconds = useSeconds(phase === 'recording')
  const stop = useRef<HTMLButtonElement>(null)
  // The listener below stays on for the whole recording, and through this it still calls the
  // `onCancel` of the latest render.
  const cancel = useEffectEvent(onCancel)
  // The button that had the focus is gone, and this one is in its place.
  useEffect(() => {
    if (stop.current) focusQuietly(stop.current)
  }, [])
  useEffect(() => {
    // Escape belongs to the pill only while recording. During transcribing it goes its usual way.
    if (phase !== 'recording') return
    function hear(event: KeyboardEvent) {
      if (event.key !== 'Escape') return
      event.preventDefault()
      // In the capture phase on the window this comes before handlers further in, so the same
      // Escape doesn't also close something around the composer.
      event.stopImmediatePropagation()
      cancel()
    }
    addEventListener('keydown', hear, { capture: true })
    return () => removeEventListener('keydown', hear, { capture: true })
  }, [phase])

  // No button here: what was recorded is on its way and can't be stopped or taken back from the
  // pill.
  if (phase === 'transcribing') {
    return (
      <span role="status" aria-busy className={styles.pill} data-dictate-pill={phase}>
        <span aria-hidden className={classes.spinner} />
        {translate('composer.voice_transcribing')}
      </span>
    )
  }
  return (
    <span className={styles.pill} data-dictate-pill={phase}>
      <button
        ref={stop}
        type="button"
        className={styles.heard}
        aria-label={translate('composer.listening')}
        onClick={onStop}
        data-dictate-stop=""
      >
        <span aria-hidden className={styles.bars}>
          <i />
          <i />
          <i />
        </span>
        <time>{`${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`}</time>
        {interim && (
          <span className={styles.interim} data-dictate-interim="">
            <span dir="auto">{interim}</span>
          </span>
        )}
      </button>
      <IconButton
        label={translate('composer.voice_cancel')}
        icon={<CloseIcon size={14} />}
        tooltipSide="top"
        onClick={onCancel}
      />
    </span>
  )
}

/**
 * Whole seconds since the recording began; 65 of them are shown as 1:05.
 */
function useSeconds(isRunning: boolean) {
  const [seconds, setSeconds] = useState(0)
  useEffect(() => {
    if (!isRunning) return
    const began = performance.now()
    // The time is measured from the start instead of counting ticks, so late timers add no error.
    // Four looks a second keep the display from skipping one.
    const timer = setInterval(() => setSeconds(Math.floor((performance.now() - began) / 1000)), 250)
    return () => clearInterval(timer)
  }, [isRunning])
  return seconds
}
