/** The microphone, for one use: the host lends it after a press, and it goes back when this use is over. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { Off } from '#core/signal.ts'

export class NoMicrophone extends Error {
  override readonly name = 'NoMicrophone'
}

/** There is none, or the system doesn't give it. Null for any other failure. */
export function whyNoMicrophone(error: unknown): 'no_microphone' | 'permission' | null {
  const { name } = error as Error
  return name === 'NotFoundError' ? 'no_microphone' : name === 'NotAllowedError' ? 'permission' : null
}

/** Given back once, by whoever has borrowed it: a later use isn't disturbed. */
export async function borrowMicrophone(api: Pick<HostApi, 'startVoice' | 'stopVoice'>): Promise<Off> {
  if (!(await api.startVoice().catch(() => false))) throw new NoMicrophone('The host doesn’t lend the microphone.')
  let isMine = true
  return () => {
    if (isMine) void api.stopVoice().catch(() => {})
    isMine = false
  }
}

const input = new URL('./voiceInput.js', import.meta.url).href

export interface HeardMicrophone {
  /** Closed, it hears silence and stays where it is. */
  open(isOpen: boolean): void
  stop: Off
}

/** Hears in samples of 16 bits, so many a second, until it is stopped or the system takes the microphone away. */
export async function hearMicrophone(
  rate: number,
  hear: (samples: Int16Array<ArrayBuffer>) => void,
  lost: () => void,
): Promise<HeardMicrophone> {
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { channelCount: 1, sampleRate: rate, echoCancellation: true, noiseSuppression: true },
    video: false,
  })
  const context = new AudioContext({ sampleRate: rate })
  function stop() {
    for (const track of stream.getTracks()) {
      track.onended = null
      track.stop()
    }
    if (context.state !== 'closed') void context.close()
  }
  try {
    await context.audioWorklet.addModule(input)
    const node = new AudioWorkletNode(context, 'ridavuz-voice-input', { numberOfOutputs: 0 })
    node.port.onmessage = ({ data }) => hear(new Int16Array(data))
    context.createMediaStreamSource(stream).connect(node)
    if (context.state === 'suspended') await context.resume()
    for (const track of stream.getTracks()) track.onended = lost
    return {
      open(isOpen) {
        for (const track of stream.getTracks()) track.enabled = isOpen
      },
      stop() {
        node.port.onmessage = null
        stop()
      },
    }
  } catch (error) {
    stop()
    throw error
  }
}
