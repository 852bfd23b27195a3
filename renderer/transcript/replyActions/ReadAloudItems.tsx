/*
 * Gives a reply its read-aloud button, plus a stop button while sound plays or is paused. A click
 * in the idle state turns the Markdown into portions and hands them to `readAloud`; in the other
 * states the click goes to that reading's `press`. The reading reports back through `tell`, which
 * is the state setter here, so the label and icon follow what it says.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { readPref } from '#renderer/foundation/kept/prefs.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ToolbarItem } from '#renderer/kit/button/StyledToolbar.tsx'
import { PauseIcon, PlayIcon, ReadAloudIcon, StopIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { useVoice } from '#renderer/shell/voice/abilities.ts'
import { type Reading, type ReadingState, readAloud } from './readAloud.ts'
import { spokenWords } from './spokenWords.ts'

/**
 * While loading, a press gives the reading up, so that state wears the stop label and needs no
 * second button.
 */
const looks = {
  idle: { label: 'reply.read_aloud', icon: <ReadAloudIcon size={14} /> },
  loading: { label: 'reply.stop_reading', icon: <span aria-hidden className={classes.spinner} /> },
  playing: { label: 'reply.pause_reading', icon: <PauseIcon size={14} /> },
  paused: { label: 'reply.resume_reading', icon: <PlayIcon size={14} /> },
} as const

/** Nothing where nobody can read aloud. */
export function ReadAloudItems({ text }: { text: string }): ReactNode {
  const api = useHost(({ api }) => api)
  const { voice } = useVoice()
  const [state, setState] = useState<ReadingState>('idle')
  // Kept in a ref because the handlers and the cleanup need the current reading, while a change of
  // it alone need not draw anything.
  const reading = useRef<Reading | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text isn't the one that is read
  useEffect(() => () => reading.current?.stop(), [text])
  // Whoever listens can also stop it while the Engine is away.
  if (state === 'idle' && (!voice?.tts_available || !text.trim())) return null

  // Text that is code alone yields no portions: the toast is shown and the state stays idle,
  // because no reading was made.
  function begin() {
    const fail = (title: string) => void pageToasts.add({ title, data: { tone: 'error' } })
    const portions = spokenWords(text)
    if (portions.length === 0) return fail(translate('reply.tts_nothing'))
    const chosen = readPref('tts-voice')
    // A kept voice that the present list lacks becomes null, and the request then names no voice.
    reading.current = readAloud({
      ...{ api, portions, fail, tell: setState },
      voice: chosen && voice?.tts_voices.includes(chosen) ? chosen : null,
    })
  }

  const { label, icon } = looks[state]
  return (
    <>
      <ToolbarItem
        label={translate(label)}
        icon={icon}
        aria-busy={state === 'loading' || undefined}
        data-reply-tts={state}
        onClick={() => (state === 'idle' ? begin() : reading.current?.press())}
      />
      {(state === 'playing' || state === 'paused') && (
        <ToolbarItem
          label={translate('reply.stop_reading')}
          icon={<StopIcon size={14} />}
          data-reply-tts-stop=""
          onClick={() => reading.current?.stop()}
        />
      )}
    </>
  )
}
