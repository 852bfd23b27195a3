/** Where no Engine runs on this computer, the browser understands speech itself, and gives the words while one speaks. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { asAskedThen } from '#renderer/foundation/page/personWaits.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { MicrophoneIcon } from '#renderer/kit/icons/icons.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { focusComposerOrMain } from '#renderer/shell/stores/focus.ts'
import type { DictationProps } from './EngineDictation.tsx'
import { DictationPill } from './DictationPill.tsx'

/**
 * A result is a list of alternatives that carries `isFinal` itself. Only the first alternative is
 * read here.
 */
type Piece = ArrayLike<{ transcript: string }> & { isFinal: boolean }

/** As browsers have it; their types are in no library yet. */
interface Recognition {
  lang: string
  continuous: boolean
  interimResults: boolean
  onresult: ((event: { resultIndex: number; results: ArrayLike<Piece> }) => void) | null
  onerror: ((event: { error: string }) => void) | null
  onend: (() => void) | null
  start(): void
  stop(): void
  abort(): void
}

type Names = 'SpeechRecognition' | 'webkitSpeechRecognition'

/**
 * Null outside a secure context, where the page's policy forbids the microphone, or where neither
 * name exists. A browser without `featurePolicy` gives undefined, which is not false and so counts
 * as allowed.
 */
function findRecognition(): (new () => Recognition) | null {
  const { SpeechRecognition, webkitSpeechRecognition } = globalThis as { [Name in Names]?: new () => Recognition }
  const { featurePolicy } = document as { featurePolicy?: { allowsFeature(name: string): boolean } }
  const isAllowed = isSecureContext && featurePolicy?.allowsFeature('microphone') !== false
  return (isAllowed && (SpeechRecognition ?? webkitSpeechRecognition)) || null
}

const troubles: Record<string, TextKey> = {
  'no-speech': 'composer.voice_no_speech',
  'audio-capture': 'vuzez.call.no_microphone',
  'not-allowed': 'vuzez.call.permission',
}
/**
 * An error without an entry, or no error at all, gets the general text.
 */
const tell = (error = '') =>
  pageToasts.add({ title: translate(troubles[error] ?? 'composer.voice_failed'), data: { tone: 'error' } })

/**
 * Pieces that are blank after trimming fall out before the join, so they leave no double spaces.
 */
const wordsOf = (pieces: readonly Piece[]) =>
  pieces
    .map((piece) => piece[0]?.transcript.trim())
    .filter(Boolean)
    .join(' ')

export function BrowserDictation({ disabled, onText }: DictationProps): ReactNode {
  useLocale()
  const [found] = useState(() => ({ Recognition: findRecognition() }))
  /** What may still change; null while nobody listens. */
  const [interim, setInterim] = useState<string | null>(null)
  const running = useRef<Recognition | null>(null)

  // Both ways out come through here: the browser's own `onend` and `cancel`. The focus is looked
  // at while the pill still stands in the page, since afterwards nothing would tell that it was
  // there.
  function end() {
    running.current = null
    // The pill goes now. Who was there writes on.
    if (document.activeElement?.closest('[data-dictate-pill]')) focusComposerOrMain()
    setInterim(null)
  }
  function cancel() {
    const recognition = running.current
    if (!recognition) return
    // The handlers go before `abort()`, so that neither a late result nor the end that follows can
    // reach this component, where a newer dictation may be running by then.
    recognition.onresult = recognition.onerror = recognition.onend = null
    recognition.abort()
    end()
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: it ends when one can't write any more, or with the composer
  useEffect(() => cancel, [disabled])

  function start(Recognition: new () => Recognition) {
    const recognition = new Recognition()
    // Kept before `start()` is tried, because `cancel` in the catch below finds the recognition
    // only through this ref.
    running.current = recognition
    recognition.lang = document.documentElement.lang || navigator.language
    recognition.continuous = true
    recognition.interimResults = true
    recognition.onresult = ({ resultIndex, results }) => {
      // Results pile up over a continuous dictation, and `resultIndex` is the first one that
      // changed. Taking the earlier ones again would write their words twice.
      const news = Array.from(results).slice(resultIndex)
      const said = wordsOf(news.filter(({ isFinal }) => isFinal))
      // The focus stays where one stops it.
      if (said)
        asAskedThen(
          () => false,
          () => onText(said),
        )
      // With nothing uncertain this is an empty string, which still means listening. Only null
      // takes the pill away.
      setInterim(wordsOf(news.filter(({ isFinal }) => !isFinal)))
    }
    recognition.onerror = ({ error }) => {
      // An abort is no trouble to tell anyone about. The state isn't touched here, as `onend`
      // follows an error and clears it.
      if (error !== 'aborted') tell(error)
    }
    recognition.onend = end
    try {
      recognition.start()
      setInterim('')
    } catch {
      // A recognition that threw on starting may never send `onend`, so the ref and the handlers
      // are cleared by hand.
      cancel()
      tell()
    }
  }

  const { Recognition } = found
  if (!Recognition) return null
  // Compared with null, as the empty string at the start of a dictation has to show the pill too.
  if (interim !== null) {
    return (
      <DictationPill phase="recording" interim={interim} onStop={() => running.current?.stop()} onCancel={cancel} />
    )
  }
  return (
    <IconButton
      label={translate('composer.dictate')}
      icon={<MicrophoneIcon />}
      tooltipSide="top"
      disabled={disabled}
      data-dictate="browser"
      onClick={() => start(Recognition)}
    />
  )
}
