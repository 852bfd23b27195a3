/*
 * Runs one voice call and shows its state, with buttons to mute, end, close or go on in text.
 * Mounting starts the call through startCall, which reports back through tell into state and
 * through said into the target's record and the latest user utterance. Unmounting closes the call,
 * and so does isElsewhere, which leaves the panel up to show that it ended. The panel also
 * publishes its own height as a CSS variable on the root element, so the page around it can make
 * room.
 */
import { type ReactNode, type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { LiveVoiceProvider } from '#core/records/voice.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useHost, useLayout } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import { recordVoiceSegment, type VoiceTargetRecord } from '#renderer/shell/voice/history.ts'
import { type Utterance, VoiceTaskControls } from '#renderer/vuzez/voiceTask/VoiceTaskControls.tsx'
import { type CallState, isRunning, startCall, type VoiceCall } from './call.ts'
import type { Transcript } from './playback.ts'
import styles from './voice.module.css'

interface VoiceCallPanelProps {
  provider: LiveVoiceProvider
  model: string
  /** Where what is said is written down. */
  target: VoiceTargetRecord | null
  /** The window shows another folder or person by now. */
  isElsewhere: boolean
  onClose(): void
  onContinue(): void
}

export function VoiceCallPanel({ provider, model, target, isElsewhere, ...on }: VoiceCallPanelProps): ReactNode {
  const api = useHost(({ api }) => api)
  const [state, setState] = useState<CallState>('connecting')
  const [isMuted, setMuted] = useState(false)
  const call = useRef<VoiceCall | null>(null)
  const end = useRef<HTMLButtonElement>(null)
  const [utterance, setUtterance] = useState<Utterance | null>(null)
  // As an effect event this sees the target of the latest render without being a dependency, so a
  // new target doesn't restart the call. Without a target nothing is recorded and no utterance is
  // passed on; the assistant's words are recorded but don't become the utterance.
  const write = useEffectEvent((said: Transcript) => {
    if (!target) return
    void recordVoiceSegment(target, said)
    if (said.role === 'user') setUtterance(said)
  })

  useEffect(() => {
    end.current?.focus()
    // A page that is drawn twice to find mistakes makes one call.
    const timer = setTimeout(() => {
      call.current = startCall({ api, provider, model, tell: setState, said: write })
    })
    // Clearing the timer covers an unmount before the call began, close the time after it. No
    // state is passed, so the call reports nothing to a panel that is going away.
    return () => {
      clearTimeout(timer)
      call.current?.close()
    }
  }, [api, provider, model])
  useEffect(() => {
    if (isElsewhere) call.current?.close('ended')
  }, [isElsewhere])

  const runs = isRunning(state)
  const [hasSpoken, setSpoken] = useState(false)
  // Set while drawing, which React answers by drawing again at once; the hasSpoken test keeps that
  // from looping. It stays true after the call, so the task controls can remain once a call has
  // been live.
  if (state === 'live' && !hasSpoken) setSpoken(true)
  // Refusals such as 'permission' share the 'error' look, while the status text below is still
  // chosen by the exact state.
  const phase = runs || state === 'ended' ? state : 'error'
  const hasSidebar = useLayout(({ medium, leftOpen }) => medium && leftOpen)
  const panel = useRoom(hasSidebar ? '--call-room' : '--call-bar-room')
  // The last button has two steps: while the call runs it ends it and the panel stays, after that
  // it closes the panel. Muted is shown only in 'live', so an answer being heard still reads as
  // speaking.
  return (
    <section
      ref={panel}
      aria-label={translate('vuzez.voice.title')}
      className={joinClasses('raised', styles.call)}
      data-voice-call=""
      data-phase={phase}
      data-bar={hasSidebar ? undefined : ''}
    >
      <header>
        <h2>{translate('vuzez.voice.title')}</h2>
        <small className="cut">{model}</small>
        <IconButton label={translate('action.close')} icon={<CloseIcon size={14} />} onClick={on.onClose} />
      </header>
      <p role="status" className={styles.state}>
        <i aria-hidden className={styles.drop} data-phase={state === 'live' && isMuted ? 'muted' : phase} />
        {translate(`vuzez.call.${state === 'live' && isMuted ? 'muted' : state}`)}
      </p>
      <div className={styles.buttons}>
        {(state === 'live' || state === 'speaking') && (
          <Button
            aria-pressed={isMuted}
            onClick={() => {
              call.current?.mute(!isMuted)
              setMuted(!isMuted)
            }}
            data-voice-mute=""
          >
            {translate(isMuted ? 'vuzez.call.unmute' : 'vuzez.call.mute')}
          </Button>
        )}
        {!runs && !isElsewhere && (
          <Button variant="primary" onClick={on.onContinue} data-voice-continue-text="">
            {translate(target ? 'vuzez.call.continue_text' : 'vuzez.open_chat')}
          </Button>
        )}
        <Button
          ref={end}
          variant={runs ? 'danger' : 'ghost'}
          onClick={() => (runs ? call.current?.close('ended') : on.onClose())}
          data-voice-end=""
        >
          {translate(runs ? 'vuzez.call.end' : 'action.close')}
        </Button>
      </div>
      {target?.threadId && (runs || hasSpoken) && !isElsewhere && (
        <VoiceTaskControls target={{ ...target, threadId: target.threadId }} utterance={utterance} />
      )}
    </section>
  )
}

/** What lies around the call keeps as much room for it as it takes by now. */
function useRoom(name: '--call-room' | '--call-bar-room'): RefObject<HTMLElement | null> {
  const panel = useRef<HTMLElement>(null)
  useLayoutEffect(() => {
    const { style } = document.documentElement
    // An observer reports once right after observe, so the property is set without a separate
    // first measurement. The border box includes padding and borders: 120 pixels become calc(120px
    // + var(--spacing-control)).
    const sizes = new ResizeObserver(([entry]) => {
      const height = entry!.borderBoxSize[0]!.blockSize
      style.setProperty(name, `calc(${height}px + var(--spacing-control))`)
    })
    sizes.observe(panel.current!)
    return () => {
      sizes.disconnect()
      // When the name changes, the old variable goes before the effect sets the new one, so this
      // panel reserves room under one name at a time.
      style.removeProperty(name)
    }
  }, [name])
  return panel
}
