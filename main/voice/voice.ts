/** Live speech: whose microphone it is, with whom the person talks, and the call itself. */
import type { Environment } from '#main/run/run.ts'
import { voiceAddresses } from './addresses.ts'
import { type CallNeeds, createCalls, type OpenSocket } from './calls.ts'
import { createMicrophone, type MicrophoneNeeds } from './microphone.ts'
import { createVoiceSettings, type VoiceSettingsNeeds } from './settings.ts'
import { createTokens, type TokenNeeds } from './tokens.ts'

export interface VoiceNeeds
  extends MicrophoneNeeds,
    VoiceSettingsNeeds,
    Omit<TokenNeeds, 'addresses'>,
    Pick<CallNeeds, 'vuzezName'> {
  environment: Environment
  openSocket?: OpenSocket
}

/**
 * Addresses come first because both the token minting and the calls use the same ones; the calls
 * come last because they take the microphone, the settings and `mint`. Handlers are merged by
 * name, so a name present twice would keep the one from the later spread, with `calls` last.
 */
export function createVoice({ openSocket = openRealSocket, ...needs }: VoiceNeeds) {
  const addresses = voiceAddresses(needs.environment['RIDAVUZ_VOICE_URL'])
  const microphone = createMicrophone(needs)
  const settings = createVoiceSettings(needs)
  const mint = createTokens({ ...needs, addresses })
  const calls = createCalls({ ...needs, addresses, microphone, settings, mint, open: openSocket })
  return { handlers: { ...microphone.handlers, ...settings.handlers, ...calls.handlers } }
}

/**
 * Imports `undici` when a socket is opened, not when the module loads.
 */
const openRealSocket: OpenSocket = async (url, authorization, events) => {
  const { WebSocket } = await import('undici')
  const socket = new WebSocket(url, { headers: { authorization } })
  // Binary messages then arrive as `ArrayBuffer` and pass the `instanceof` test below. As a
  // `Blob`, the default, they would reach `heard` as null.
  socket.binaryType = 'arraybuffer'
  socket.addEventListener('open', events.opened)
  socket.addEventListener('error', events.failed)
  socket.addEventListener('close', ({ code }) => events.closed(code))
  socket.addEventListener('message', ({ data }) =>
    events.heard(typeof data === 'string' ? data : data instanceof ArrayBuffer ? new Uint8Array(data) : null),
  )
  return {
    // Getters, so that each read gives the socket's state at that moment, not the one at opening.
    get isOpen() {
      return socket.readyState === WebSocket.OPEN
    },
    get waiting() {
      return socket.bufferedAmount
    },
    send: (text) => socket.send(text),
    close: () => socket.close(),
  }
}
