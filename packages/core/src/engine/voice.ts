/** What the Engine hears and speaks with. Sounds travel as WAV, in Base64. */
import { amount, flagOrFalse, flagOrNone, listOfWords, orNull, record, words, wordsOrNull } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

/** A recording can't be longer, whatever an Engine says. */
export const longestRecording = 8 * 1024 * 1024

export const EngineVoice = record(() => ({
  /** It records by itself. */
  available: flagOrFalse,
  /** It can turn a recording into words now. Without this field an Engine takes none at all. */
  upload_available: flagOrNone,
  tts_available: flagOrFalse,
  /** Whom one can choose to be read to by. */
  tts_voices: listOfWords,
  max_record_seconds: orNull(amount),
  max_upload_bytes: orNull(amount),
  /** Who listens: 'program', 'provider' or 'none'. `missing`: the program that should, and isn't installed. */
  asr: orNull(record(() => ({ kind: words, model: wordsOrNull, missing: wordsOrNull }))),
}))
export type EngineVoice = z.infer<typeof EngineVoice>

/** Why there are no words, or no sound. */
export type VoiceRefusal = 'no_speech' | 'no_recorder' | 'no_provider_auth' | 'unavailable'

export const voiceLines = {
  'GET /v1/voice': { answer: EngineVoice },
  'POST /v1/voice/transcribe': {
    body: late(() => z.object({ audio_base64: words, mime_type: z.literal('audio/wav'), mode: z.literal('insert') })),
    answer: record(() => ({ ok: z.boolean(), text: wordsOrNull, reason: wordsOrNull })),
  },
  'POST /v1/voice/tts': {
    body: late(() => z.object({ text: words, format: z.literal('wav'), voice: words.optional() })),
    answer: record(() => ({
      ok: z.boolean(),
      mime_type: wordsOrNull,
      audio_base64: wordsOrNull,
      reason: wordsOrNull,
      message: wordsOrNull,
    })),
  },
} satisfies Lines
