/** Four short sounds, made of tones, for who likes to hear what happens. */
import { useSyncExternalStore } from 'react'
import { pause, systemClock } from '#core/clock.ts'
import { followPref, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'

interface Tone {
  /** Seconds after the cue begins, and how long. */
  at: number
  lasts: number
  hertz: number
  /** Where it glides to. */
  to?: number
  gain: number
  wave?: OscillatorType
}

const cues = {
  send: [{ at: 0, lasts: 0.068, hertz: 520, to: 390, gain: 0.04 }],
  done: [
    { at: 0, lasts: 0.16, hertz: 523.25, gain: 0.045 },
    { at: 0.075, lasts: 0.24, hertz: 783.99, gain: 0.05 },
  ],
  needs_you: [
    { at: 0, lasts: 0.18, hertz: 587.33, gain: 0.05, wave: 'triangle' },
    { at: 0.095, lasts: 0.26, hertz: 440, gain: 0.045 },
  ],
  pet: [{ at: 0, lasts: 0.095, hertz: 640, to: 880, gain: 0.035 }],
} satisfies Record<string, Tone[]>

export type Cue = keyof typeof cues

export const soundscapeOn = (): boolean => readPref('soundscape') === 'on'
export const setSoundscape = (on: boolean): void => writePref('soundscape', on ? 'on' : null)
const follow = (heard: () => void) => followPref('soundscape', heard)
export const useSoundscape = (): boolean => useSyncExternalStore(follow, soundscapeOn)

let context: AudioContext | null = null

/** One for the page. Null where there is no sound; the next cue tries again. */
export function sharedAudioContext(): AudioContext | null {
  try {
    context ??= new AudioContext()
    // Browsers let a page make no sound before the person has done something in it.
    if (context.state === 'suspended') context.resume().catch(() => {})
  } catch {}
  return context
}

/** `force` lets the person hear it before they have switched the sounds on. */
export function playCue(cue: Cue, force = false): void {
  if ((!force && !soundscapeOn()) || !Object.hasOwn(cues, cue)) return
  const output = sharedAudioContext()
  if (!output) return
  try {
    // Read once: the sound's own time goes on between two tones.
    const now = output.currentTime
    for (const tone of cues[cue]) play(output, now, tone)
  } catch {}
}

/** Other windows may hear of the same event within this time. */
const sameEventMs = 10_000

/** For what several windows hear of: only one of them plays. `event` names it. */
export function playCueOnce(cue: Cue, event: string): void {
  if (!soundscapeOn()) return
  const play = async (lock: Lock | null) => {
    if (!lock) return
    playCue(cue)
    await pause(systemClock, sameEventMs)
  }
  navigator.locks.request(`cue:${event}`, { ifAvailable: true }, play).catch(() => {})
}

const silence = 0.0001

function play(output: AudioContext, now: number, { at, lasts, hertz, to, gain, wave = 'sine' }: Tone) {
  const start = now + at
  const end = start + lasts
  const oscillator = output.createOscillator()
  const volume = output.createGain()
  oscillator.type = wave
  oscillator.frequency.setValueAtTime(hertz, start)
  if (to !== undefined) oscillator.frequency.exponentialRampToValueAtTime(to, end)
  volume.gain.setValueAtTime(silence, start)
  volume.gain.linearRampToValueAtTime(gain, start + Math.min(0.014, lasts / 4))
  volume.gain.exponentialRampToValueAtTime(silence, end)
  oscillator.connect(volume).connect(output.destination)
  oscillator.start(start)
  oscillator.stop(end + 0.01)
}
