import { longestRecording, type VoiceRefusal, voiceLines } from '#core/engine/voice.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, problem, type Route, text } from '#engine/http/route.ts'
import type { Voice } from './voice.ts'

const longestText = 5000

const refused = (reason: VoiceRefusal) => ok<{ ok: boolean; reason: string }>({ ok: false, reason })

export const voiceRoutes = (voice: Voice): Route[] =>
  answers(voiceLines, {
    async 'GET /v1/voice'() {
      const { ears, missing, mouth } = await voice.abilities()
      return ok({
        // The page records: this process has no microphone.
        available: false,
        upload_available: ears !== null,
        tts_available: mouth !== null,
        tts_voices: [...(mouth?.voices ?? [])],
        max_record_seconds: 60,
        max_upload_bytes: longestRecording,
        asr: ears ?? { kind: 'none', missing },
      })
    },
    async 'POST /v1/voice/transcribe'({ body, signal }) {
      const wav = Buffer.from(text(body.audio_base64) ?? '', 'base64')
      if (wav.toString('latin1', 0, 4) !== 'RIFF') return problem(400, 'invalid_audio', 'This is no recording.')
      if (wav.length > longestRecording) return problem(413, 'payload_too_large', 'The recording is too long.')
      const heard = await voice.listen(wav, signal)
      return 'text' in heard ? ok({ ok: true, text: heard.text }) : refused(heard.reason)
    },
    async 'POST /v1/voice/tts'({ body, signal }) {
      const words = text(body.text)?.trim() ?? ''
      if (!words) return problem(400, 'invalid_text', 'There is nothing to read.')
      if (words.length > longestText) return problem(413, 'payload_too_large', 'This is too much to read at once.')
      const spoken = await voice.speak(words, text(body.voice) ?? null, signal)
      if ('reason' in spoken) return refused(spoken.reason)
      return ok({ ok: true, mime_type: 'audio/wav', audio_base64: Buffer.from(spoken.wav).toString('base64') })
    },
  })
