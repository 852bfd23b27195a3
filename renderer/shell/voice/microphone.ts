/** The microphone, for one use: the host lends it after a press, and it goes back when this use is over. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { Off } from '#core/signal.ts'

export class NoMicrophone extends Error {
  override readonly name = 'NoMicrophone'
}

class MicrophoneInUse extends Error {
  override readonly name = 'MicrophoneInUse'
}

const reasons = {
  NotFoundError: 'no_microphone',
  NotAllowedError: 'permission',
  MicrophoneInUse: 'in_use',
} as const

export type WhyNoMicrophone = (typeof reasons)[keyof typeof reasons]

/** There is none, the system doesn't give it, or this page has it already. Null for any other failure. */
export const whyNoMicrophone = (error: unknown): WhyNoMicrophone | null =>
  (reasons as Record<string, WhyNoMicrophone>)[(error as Error).name] ?? null

/** By a call or a dictation of this page. */
let isLent = false

/** Given back once, by whoever has borrowed it: a later use isn't disturbed, and neither is one that goes on. */
export async function borrowMicrophone(api: Pick<HostApi, 'startVoice' | 'stopVoice'>): Promise<Off> {
  if (isLent) throw new MicrophoneInUse('This page uses the microphone already.')
  isLent = true
  if (!(await api.startVoice().catch(() => false))) {
    isLent = false
    throw new NoMicrophone('The host doesn’t lend the microphone.')
  }
  let isMine = true
  return () => {
    if (!isMine) return
    isMine = isLent = false
    void api.stopVoice().catch(() => {})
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
