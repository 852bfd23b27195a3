/*
 * Checks without a microphone when a recording is complete, how much of it is kept and what an
 * Engine's answer comes to. Sound is made in pieces of one second at an even level and fed to a
 * recording one after another.
 */
import { expect, it } from 'vitest'
import { writeWav } from '#renderer/shell/voice/wav.ts'
import { outcomeOf } from './dictate.ts'
import { createRecording, RATE } from './recording.ts'

/**
 * At an even level the measured loudness is the level itself: 0.01 is just below the speech level
 * of 0.012, and 0.1 well above it.
 */
const second = (level: number) => new Int16Array(RATE).fill(level * 32_768)
const [quiet, loud] = [0.01, 0.1]

// Silence has to last 1.2 seconds: one quiet second after speech is 16,000 samples of the 19,200
// needed, and the second one makes 32,000.
it.each([
  ['silence after speech ends it', [loud, quiet, quiet], 60, [false, false, true], true],
  ['silence before doesn’t', [quiet, quiet, quiet, loud], 60, [false, false, false, false], true],
  ['there is an end to speech, too', [loud, loud], 2, [false, true], true],
  ['nobody spoke', [quiet, quiet], 2, [false, true], false],
])('%s', (_, levels, maxSeconds, ends, isHeard) => {
  const recording = createRecording({ maxMs: maxSeconds * 1000, maxSamples: 10 * RATE })
  expect(levels.map((level) => recording.add(second(level)))).toEqual(ends)
  expect(recording.pieces() !== null).toBe(isHeard)
})

it('takes no more than the Engine does, and says in the file how much it is', () => {
  const recording = createRecording({ maxMs: 60_000, maxSamples: 1.5 * RATE })
  expect([recording.add(second(loud)), recording.add(second(loud))]).toEqual([false, true])
  const wav = writeWav(recording.pieces()!, RATE)
  const header = new DataView(wav.buffer)
  // Room for 24,000 samples cuts the second piece in half. At two bytes each that is 48,000 bytes
  // of sound, 48,044 with the header, and the size at byte 4 leaves out the first 8.
  expect([wav.length, header.getUint32(4, true), header.getUint32(40, true)]).toEqual([48_044, 48_036, 48_000])
})

it.each([
  [{ ok: true, text: ' Ahoy ' }, { text: 'Ahoy' }],
  [{ ok: true, text: '  ' }, { trouble: 'composer.voice_no_speech' }],
  [
    { ok: false, reason: 'no_provider_auth' },
    { trouble: 'composer.voice_no_key', setup: true },
  ],
  [{ ok: false, reason: 'unavailable' }, { trouble: 'composer.voice_failed' }],
  [null, { trouble: 'composer.voice_failed', setup: true }],
])('an answer of %j means %j', (answer, outcome) => expect(outcomeOf(answer)).toEqual(outcome))
