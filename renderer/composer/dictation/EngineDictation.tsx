/** Speech in place of typing. What was said goes to the draft that it was said for, whatever is open by then. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { EngineVoice } from '#core/engine/voice.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { asAskedThen, personWaits, type StillWaits } from '#renderer/foundation/page/personWaits.ts'
import { openConnect } from '#renderer/foundation/routes/connect.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { MicrophoneIcon } from '#renderer/kit/icons/icons.ts'
import { Popover } from '#renderer/kit/popover/Popover.tsx'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { useVoice } from '#renderer/shell/voice/abilities.ts'
import { DictationPill } from './DictationPill.tsx'
import { type Dictation, dictate } from './dictate.ts'
import styles from './dictation.module.css'

export interface DictationProps {
  disabled: boolean
  onText(text: string): void
}

export function EngineDictation({ disabled, onText }: DictationProps): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const { voice, read } = useVoice()
  const [phase, setPhase] = useState<'idle' | 'recording' | 'transcribing'>('idle')
  // Besides reaching the dictation for stop and cancel, this ref keeps a second one from starting.
  const running = useRef<Dictation | null>(null)
  const button = useRef<HTMLButtonElement>(null)
  /** Since the last press that was about this dictation. */
  const stillWaits = useRef<StillWaits>(() => true)
  // Whoever goes elsewhere has finished speaking.
  useEffect(() => () => running.current?.stop(), [])

  // Set by `goBack` and used up by the next effect. The button isn't in the page while the pill
  // is, so it can take the focus only after the idle render.
  const comesBack = useRef(false)
  // The pill that had the focus makes way for the button. Whoever writes elsewhere by now goes on there.
  useEffect(() => {
    if (phase !== 'idle' || !comesBack.current) return
    comesBack.current = false
    if (stillWaits.current()) button.current?.focus()
  }, [phase])

  // For endings without words: cancelled or failed. When words arrive, the focus is left to
  // `onText`.
  function goBack() {
    comesBack.current = true
    setPhase('idle')
  }

  if (phase !== 'idle') {
    return (
      <DictationPill
        phase={phase}
        onStop={() => {
          // Taken anew at this press, so what the person did while speaking doesn't count as
          // having gone elsewhere.
          stillWaits.current = personWaits()
          running.current?.stop()
        }}
        onCancel={() => {
          // Escape is heard from everywhere.
          if (document.activeElement?.closest('[data-dictate-pill]')) stillWaits.current = personWaits()
          running.current?.cancel()
          // The button returns at once, without waiting for `ended`. When that gives 'cancelled',
          // `start` leaves the phase alone.
          goBack()
        }}
      />
    )
  }
  if (!voice) return null
  // Anything but a true `upload_available` leads to the setup, which explains what is missing.
  if (!voice.upload_available) return <DictationSetup voice={voice} onRead={read} />

  async function start(voice: EngineVoice) {
    // The phase stays idle until the microphone is open, so the button can be pressed again in the
    // meantime. The ref is set at the first press and turns the second away.
    if (running.current) return
    const dictation = dictate({ api, voice, phase: setPhase })
    running.current = dictation
    stillWaits.current = personWaits()
    comesBack.current = false
    // Needs no catch, as `dictate` turns its failures into outcomes.
    const outcome = await dictation.ended
    running.current = null
    if (outcome === 'cancelled') return
    if ('text' in outcome) {
      setPhase('idle')
      // `onText` is the one from the render in which the button was pressed. That is how late
      // words find their own draft, even when this component is gone. Whether they may take the
      // focus is decided by `stillWaits`.
      return asAskedThen(stillWaits.current, () => onText(outcome.text))
    }
    goBack()
    // The Engine's abilities may have changed since they were read. Reading them again can put the
    // setup in the button's place.
    if (outcome.setup) void read()
    pageToasts.add({ title: translate(outcome.trouble), data: { tone: 'error' } })
  }

  return (
    <IconButton
      ref={button}
      label={translate('composer.dictate')}
      icon={<MicrophoneIcon />}
      tooltipSide="top"
      disabled={disabled}
      data-dictate="ready"
      data-asr-kind={voice.asr?.kind}
      onClick={() => void start(voice)}
    />
  )
}

/** The page can always record. What is missing is who understands it, unless this Engine takes no recordings at all. */
function setupHint({ upload_available, asr }: EngineVoice): string {
  // A named program that is missing comes first, whatever `upload_available` says.
  if (asr?.missing) return translate('composer.voice_no_program', { program: asr.missing })
  // Only an explicit false means that a key is lacking. An absent value is taken for an Engine
  // without recordings.
  return translate(upload_available === false ? 'composer.voice_no_key' : 'composer.voice_no_recorder')
}

function DictationSetup({ voice, onRead }: { voice: EngineVoice; onRead(): Promise<void> }) {
  const [isOpen, setOpen] = useState(false)
  // True in the same case in which the hint speaks of a missing key. Otherwise connecting a model
  // wouldn't help, and only trying again is offered.
  const needsProvider = voice.upload_available === false && !voice.asr?.missing
  return (
    <Popover
      open={isOpen}
      onOpenChange={setOpen}
      side="top"
      align="end"
      title={translate('composer.voice_setup_title')}
      description={setupHint(voice)}
      trigger={
        <IconButton
          label={translate('composer.dictate')}
          icon={<MicrophoneIcon />}
          tooltipSide="top"
          data-dictate="unavailable"
        />
      }
    >
      <footer className={styles.steps}>
        <Button variant="ghost" onClick={() => void onRead()}>
          {translate('action.try_again')}
        </Button>
        {needsProvider && (
          <Button
            variant="primary"
            onClick={() => {
              setOpen(false)
              // Once connected, the abilities are read again, so that the ready button can take
              // the place of this one.
              openConnect({ onConnected: () => void onRead() })
            }}
          >
            {translate('action.connect_model')}
          </Button>
        )}
      </footer>
    </Popover>
  )
}
