/** How each provider of live speech wants to be spoken to. */
import type { LiveVoiceProvider } from '#core/records/voice.ts'
import { createRealtimeReceiver, createTurnReceiver, type Receiver } from './receivers.ts'

/**
 * `calls.ts` sends `setup` when the connection opens and `greet` when the receiver reports that
 * the provider is ready; sound flows after that. Where an optional method is absent, the request
 * from the page is dropped quietly and the call goes on.
 */
export interface Adapter {
  path(model: string): string
  /** How the connection shows its token. */
  scheme: 'Bearer' | 'Token'
  setup(model: string): object
  /** Once the provider is ready. */
  greet(words: string): object[]
  input(audio: string): object
  muted?(): object
  /** So much of it was heard before the person spoke. */
  truncate?(item: string, playedMs: number): object
  receiver(): Receiver
}

/**
 * The model is escaped as a query value, so a name with special characters can't change the rest
 * of the address.
 */
const withModel = (path: string) => (model: string) => `${path}?${new URLSearchParams({ model })}`

const pcm = { type: 'audio/pcm', rate: 24_000 }

/**
 * What the entries for `openai` and `xai` share. `satisfies` checks it without widening, so
 * `numbered.input` is known to exist where `alibaba` borrows it.
 */
const numbered = {
  path: withModel('/v1/realtime'),
  scheme: 'Bearer',
  greet: (instructions) => [{ type: 'response.create', response: { instructions } }],
  input: (audio) => ({ type: 'input_audio_buffer.append', audio }),
  // Drops the sound that was sent but not yet taken as a turn, so half a sentence doesn't wait for
  // the end of the muting.
  muted: () => ({ type: 'input_audio_buffer.clear' }),
  // Shortens the provider's own record of its answer to what was played, so the conversation goes
  // on from what the person heard.
  truncate: (item_id, audio_end_ms) => ({
    type: 'conversation.item.truncate',
    item_id,
    content_index: 0,
    audio_end_ms,
  }),
  receiver: createRealtimeReceiver,
} satisfies Partial<Adapter>

export const adapters: Record<LiveVoiceProvider, Adapter> = {
  openai: {
    ...numbered,
    // The model isn't used here because it already stands in the path.
    setup: () => ({
      type: 'session.update',
      session: {
        type: 'realtime',
        output_modalities: ['audio'],
        audio: {
          input: {
            format: pcm,
            transcription: { model: 'gpt-4o-mini-transcribe' },
            turn_detection: { type: 'server_vad' },
          },
          output: { format: pcm },
        },
      },
    }),
  },
  google: {
    // The path names no model; `setup` does, with `models/` before it.
    path: () => '/ws/google.ai.generativelanguage.v1beta.GenerativeService.BidiGenerateContentConstrained',
    scheme: 'Token',
    setup: (model) => ({
      setup: {
        model: `models/${model}`,
        generationConfig: { responseModalities: ['AUDIO'] },
        inputAudioTranscription: {},
        outputAudioTranscription: {},
      },
    }),
    // `turnComplete` makes the provider answer right away instead of waiting for more.
    greet: (text) => [{ clientContent: { turns: [{ role: 'user', parts: [{ text }] }], turnComplete: true } }],
    // 16,000 samples a second, where `pcm` above says 24,000. The sound is passed on as it comes,
    // so the page must record at the rate of its provider.
    input: (data) => ({ realtimeInput: { audio: { mimeType: 'audio/pcm;rate=16000', data } } }),
    muted: () => ({ realtimeInput: { audioStreamEnd: true } }),
    receiver: createTurnReceiver,
  },
  xai: {
    ...numbered,
    // Like the first entry the format is `pcm` both ways, but voice and turn detection stand
    // directly in the session.
    setup: () => ({
      type: 'session.update',
      session: {
        voice: 'eve',
        turn_detection: { type: 'server_vad' },
        audio: {
          input: { format: pcm, transport: 'json', transcription: { model: 'grok-transcribe' } },
          output: { format: pcm, transport: 'json' },
        },
      },
    }),
  },
  alibaba: {
    path: withModel('/api-ws/v1/realtime'),
    scheme: 'Bearer',
    // The voice goes with the model: a name that starts with `qwen-audio-3.1-` gets
    // `longanqian_v3.1`, others get `longanqian`.
    setup: (model) => ({
      type: 'session.update',
      session: {
        modalities: ['audio', 'text'],
        voice: model.startsWith('qwen-audio-3.1-') ? 'longanqian_v3.1' : 'longanqian',
        input_audio_format: 'pcm',
        output_audio_format: 'pcm',
        turn_detection: { type: 'server_vad' },
      },
    }),
    // Two messages in this order: the words go in as if the person had said them, then an answer
    // is asked for.
    greet: (text) => [
      {
        type: 'conversation.item.create',
        item: { type: 'message', role: 'user', content: [{ type: 'input_text', text }] },
      },
      { type: 'response.create' },
    ],
    input: numbered.input,
    receiver: createRealtimeReceiver,
  },
}
