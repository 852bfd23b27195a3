/** Spoken conversations with a provider's realtime model. */
import { z } from '#core/schema.ts'
import { text } from './fields.ts'

export const LiveVoiceProvider = z.enum(['openai', 'google', 'xai', 'alibaba'])
export type LiveVoiceProvider = z.infer<typeof LiveVoiceProvider>

/** The models that can be chosen; the first of each is the default. */
export const LIVE_VOICE_DEFAULT_MODELS: Record<LiveVoiceProvider, readonly [string, ...string[]]> = {
  openai: ['gpt-realtime-2.1'],
  google: ['gemini-4-live'],
  xai: ['grok-voice-latest'],
  alibaba: ['qwen-audio-3.1-realtime-plus'],
}

/** The name of the workspace that alibaba wants beside the key. */
export const LiveVoiceWorkspaceId = z.string().regex(/^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/)

export const LiveVoiceModel = text(1, 160)

export const LiveVoiceSettingsCommand = z.discriminatedUnion('command', [
  z.strictObject({ command: z.literal('get') }),
  z.strictObject({
    command: z.literal('select'),
    enabled: z.boolean(),
    provider: LiveVoiceProvider,
    model: LiveVoiceModel,
  }),
  z.strictObject({
    command: z.literal('setKey'),
    provider: LiveVoiceProvider,
    key: z.string().regex(/^[!-~]{8,2048}$/),
    workspace: LiveVoiceWorkspaceId.optional(),
  }),
  z.strictObject({ command: z.literal('clearKey'), provider: LiveVoiceProvider }),
])
export type LiveVoiceSettingsCommand = z.infer<typeof LiveVoiceSettingsCommand>

export type LiveVoiceSettingsView =
  | {
      ok: true
      settings: {
        enabled: boolean
        provider: LiveVoiceProvider
        model: string
        workspace: string | null
        /** Which providers have a key. The keys themselves never reach a page. */
        keys: Record<LiveVoiceProvider, boolean>
      }
    }
  | { ok: false; reason: 'changed' | 'invalid' | 'unavailable' }

/** 16-bit mono PCM in base64. */
export const VoiceAudio = text(4, 32_768)

export type VoiceCallFrame = { id: string } & (
  | { kind: 'ready' }
  /** The person speaks: what still plays stops. */
  | { kind: 'interrupted' }
  | { kind: 'audio'; data: string; item?: string }
  | { kind: 'transcript'; role: 'user' | 'assistant'; segment: string; text: string }
  /** Nothing follows these two. */
  | { kind: 'ended' | 'error' }
)
