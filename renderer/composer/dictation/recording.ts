/** What is heard, from the first sample to the silence after the last word. */

export const RATE = 16_000

/** A whisper near the microphone is above it, a quiet room below. */
const speechLevel = 0.012
const silenceMs = 1200

export interface RecordingLimits {
  maxMs: number
  maxSamples: number
}

export function createRecording({ maxMs, maxSamples }: RecordingLimits) {
  const room = Math.min(maxSamples, Math.floor((maxMs / 1000) * RATE))
  const pieces: Int16Array<ArrayBuffer>[] = []
  let samples = 0
  let lastVoice: number | null = null

  return {
    /** Answers whether that was all: the person has said something and is silent now, or no more has room. */
    add(heard: Int16Array<ArrayBuffer>): boolean {
      const piece = heard.subarray(0, room - samples)
      pieces.push(piece)
      samples += piece.length
      if (levelOf(piece) >= speechLevel) lastVoice = samples
      const isSilent = lastVoice !== null && samples - lastVoice >= (silenceMs / 1000) * RATE
      return isSilent || samples >= room
    },
    /** Null when nobody has spoken. */
    pieces: () => (lastVoice === null ? null : pieces),
  }
}

function levelOf(samples: Int16Array): number {
  if (samples.length === 0) return 0
  let sum = 0
  for (const sample of samples) sum += sample * sample
  return Math.sqrt(sum / samples.length) / 32_768
}
