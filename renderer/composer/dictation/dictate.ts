/** One dictation: from a press of its button to words. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { systemClock } from '#core/clock.ts'
import { type EngineVoice, longestRecording } from '#core/engine/voice.ts'
import type { Off } from '#core/signal.ts'
import { ask } from '#renderer/foundation/failure/ask.ts'
import { toBase64 } from '#renderer/foundation/attachments/images.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { borrowMicrophone, hearMicrophone, whyNoMicrophone } from '#renderer/shell/voice/microphone.ts'
import { samplesIn, writeWav } from '#renderer/shell/voice/wav.ts'
import { createRecording, RATE } from './recording.ts'

export interface Dictation {
  /** What was said so far is all. */
  stop(): void
  /** Nothing was said. */
  cancel(): void
  /**
   * Never rejects: failures and cancelling arrive as outcomes too.
   */
  readonly ended: Promise<Outcome>
}

export type Outcome =
  | { text: string }
  /** `setup`: the Engine may not hear any more. */
  | { trouble: TextKey; setup?: true }
  | 'cancelled'

interface DictationNeeds {
  api: HostApi
  voice: EngineVoice
  /** The microphone is open, and then closed. */
  phase(phase: 'recording' | 'transcribing'): void
}

const between = (least: number, value: number, most: number) => Math.min(most, Math.max(least, value))

/**
 * Starts at once and returns the handles while `run` goes on. `stop` lets the recording end and be
 * sent; `cancel` aborts the signal, which is looked at again after the waits, so that no words
 * come of it.
 */
export function dictate({ api, voice, phase }: DictationNeeds): Dictation {
  const cancelled = new AbortController()
  const { signal } = cancelled
  let stop = () => {}
  const spoken = new Promise<void>((done) => {
    // From here `stop` settles `spoken`. It may come from the person, the time limit or a full
    // recording, in any order and more than once; only the first counts.
    stop = done
  })
  // Without this a cancelled recording would go on waiting for `spoken` until its time limit.
  signal.addEventListener('abort', stop)

  async function record() {
    const maxBytes = voice.max_upload_bytes || longestRecording
    // Seconds are kept from 5 to 120, with 60 where the Engine names none: 300 gives 120,000 ms,
    // and 2 gives 5,000.
    const maxMs = 1000 * between(5, voice.max_record_seconds || 60, 120)
    const recording = createRecording({
      maxMs,
      maxSamples: samplesIn(Math.min(maxBytes, longestRecording)),
    })
    const giveBack = await borrowMicrophone(api)
    // Gives the microphone back at the moment of cancelling, even while it is still being opened.
    // A cancel before this line is caught by the check below, and `finally` does the same.
    signal.addEventListener('abort', giveBack)
    let close: Off = () => {}
    // A microphone that gives nothing at all fills no recording.
    const cancelLimit = systemClock.after(maxMs, stop)
    try {
      if (signal.aborted) return null
      // `add` answers true when the recording is complete, and that ends it like a press on stop.
      close = (await hearMicrophone(RATE, (samples) => recording.add(samples) && stop(), stop)).stop
      // Opening can take a while, and the person may have cancelled by now. Reporting 'recording'
      // then would bring back a pill that is already gone.
      if (signal.aborted) return null
      phase('recording')
      await spoken
    } finally {
      // Runs on every way out, also when opening fails; `close` does nothing until there is
      // something to close.
      cancelLimit()
      close()
      giveBack()
    }
    return recording.pieces()
  }

  async function run(): Promise<Outcome> {
    const pieces = await record()
    // Comes first, because `record` gives null both for a cancelled dictation and for one in which
    // nobody spoke.
    if (signal.aborted) return 'cancelled'
    if (!pieces) return { trouble: 'composer.voice_no_speech' }
    phase('transcribing')
    const audio_base64 = await toBase64(new Blob([writeWav(pieces, RATE)]))
    const body = { audio_base64, mime_type: 'audio/wav' as const, mode: 'insert' as const }
    const { body: heard } = await ask(api, 'POST /v1/voice/transcribe', { body })
    // Cancelling doesn't stop the request, but its answer is dropped.
    return signal.aborted ? 'cancelled' : outcomeOf(heard ?? null)
  }

  return {
    stop: () => stop(),
    cancel: () => cancelled.abort(),
    ended: run().catch((error) => {
      // An error after cancelling is of no interest to anyone, so it isn't reported.
      if (signal.aborted) return 'cancelled'
      const why = whyNoMicrophone(error)
      return { trouble: why ? `vuzez.call.${why}` : 'composer.voice_failed' }
    }),
  }
}

/**
 * By the reason that the Engine gives. Those with `setup` make the button read the Engine's
 * abilities again.
 */
const troubles: Record<string, Outcome> = {
  no_speech: { trouble: 'composer.voice_no_speech' },
  no_recorder: { trouble: 'composer.voice_no_recorder', setup: true },
  no_provider_auth: { trouble: 'composer.voice_no_key', setup: true },
}

/**
 * `{ ok: true, text: ' Ahoy ' }` gives the text 'Ahoy'. No answer at all counts as a sign that the
 * Engine may not hear any more.
 */
export function outcomeOf(heard: { ok: boolean; text?: string | null; reason?: string | null } | null): Outcome {
  if (!heard) return { trouble: 'composer.voice_failed', setup: true }
  const text = heard.text?.trim()
  // A success with nothing but blanks is treated as silence, so `onText` never gets an empty text
  // from here.
  if (heard.ok) return text ? { text } : troubles['no_speech']!
  return troubles[heard.reason ?? ''] ?? { trouble: 'composer.voice_failed' }
}
