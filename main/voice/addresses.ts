/** Where the providers of live speech are. */
import type { LiveVoiceProvider } from '#core/records/voice.ts'

const hosts: Record<LiveVoiceProvider, string> = {
  openai: 'api.openai.com',
  google: 'generativelanguage.googleapis.com',
  xai: 'api.x.ai',
  // The person's workspace stands before it.
  alibaba: 'ap-southeast-1.maas.aliyuncs.com',
}

export interface VoiceAddresses {
  http(provider: LiveVoiceProvider): string
  socket(provider: LiveVoiceProvider, workspace?: string): string
}

/** `standIn` speaks for all of them, each under its name. */
export function voiceAddresses(standIn: string | undefined): VoiceAddresses {
  const http = (provider: LiveVoiceProvider, workspace?: string) =>
    standIn ? `${standIn}/${provider}` : `https://${workspace ? `${workspace}.` : ''}${hosts[provider]}`
  return { http, socket: (...given) => http(...given).replace(/^http/, 'ws') }
}
