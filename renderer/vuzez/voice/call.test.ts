/*
 * Tests startCall with a silent microphone stream and a fake host, while sound is played through a
 * real audio context. start() waits until the call has reached host.start, then hands out frame(),
 * through which a test plays the provider's side. States and transcripts are collected in arrays,
 * so their order can be compared.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { VoiceCallFrame } from '#core/records/voice.ts'
import { borrowMicrophone, whyNoMicrophone } from '#renderer/shell/voice/microphone.ts'
import { type CallState, startCall } from './call.ts'

// Browsers may hold back sound until the page has had a user gesture, so a click comes before each
// test.
beforeEach(async () => {
  document.body.innerHTML = '<button>Allow sound</button>'
  await userEvent.click(page.getByRole('button'))
})

/**
 * The conditional applies Omit to each frame kind by itself; Omit on the whole union would keep
 * only the fields they share.
 */
type Frame<Value = VoiceCallFrame> = Value extends unknown ? Omit<Value, 'id'> : never

async function start() {
  const silence = new AudioContext().createMediaStreamDestination().stream
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(silence)
  const [states, said]: [CallState[], string[]] = [[], []]
  let hear: (frame: VoiceCallFrame) => void = () => {}
  const host = {
    start: vi.fn(async (_id: string) => true),
    ...{ send: vi.fn(async () => {}), mute: vi.fn(async () => {}), end: vi.fn(async () => {}) },
    truncate: vi.fn(async (_id: string, _item: string, _playedMs: number) => {}),
    // The returned off does nothing, so frames still reach the call after it has closed and its
    // own isOver test must turn them away.
    onFrame(listener: typeof hear) {
      hear = listener
      return () => {}
    },
  }
  const api = { startVoice: async () => true, stopVoice: vi.fn(async () => {}), voiceCall: host }
  const call = startCall({
    ...{ api: api as unknown as HostApi, provider: 'openai', model: 'm' },
    tell: (state) => states.push(state),
    said: ({ text }) => said.push(text),
  })
  onTestFinished(() => call.close())
  await expect.poll(() => host.start.mock.calls.length).toBe(1)
  const id = host.start.mock.calls[0]![0]
  const frame = (...frames: Frame[]) => {
    for (const one of frames) hear({ id, ...one } as VoiceCallFrame)
  }
  return { silence, states, said, host, api, call, frame }
}

it('keeps its microphone when something else on the page asks for one, and gives it back for the next use', async () => {
  const { api, call, silence } = await start()
  const why = await borrowMicrophone(api).catch(whyNoMicrophone)
  // The second request is refused as in use, without stopping voice on the host or ending the
  // call's track.
  expect([why, api.stopVoice.mock.calls.length, silence.getTracks()[0]!.readyState]).toEqual(['in_use', 0, 'live'])
  call.close()
  const giveBack = await borrowMicrophone(api)
  giveBack()
})

/**
 * 48,000 bytes are one second of 16-bit mono at 24,000 samples per second, so 0.2 gives 9,600
 * bytes.
 */
const sound = (seconds: number) => btoa('\0'.repeat(48_000 * seconds))
const answer = (segment: string, text: string) => ({ kind: 'transcript', role: 'assistant', segment, text }) as const

it('sends nothing before the provider is ready, nor while muted', async () => {
  const { host, frame, call, states } = await start()
  expect(host.send).not.toHaveBeenCalled()
  frame({ kind: 'ready' })
  await expect.poll(() => host.send.mock.calls.length).toBeGreaterThan(1)
  call.mute(true)
  // Counted after muting: the time the answer takes to play would let more samples through, so an
  // equal count at the end means that muting held.
  const sent = host.send.mock.calls.length
  frame({ kind: 'audio', data: sound(0.2), item: 'a' })
  await expect.poll(() => states).toEqual(['live', 'speaking', 'live'])
  expect([host.send.mock.calls.length, host.mute.mock.calls.length]).toEqual([sent, 1])
})

it('is silent as soon as the person speaks, and writes down only what was heard to its end', async () => {
  const { host, frame, said, states, api, silence } = await start()
  frame({ kind: 'ready' }, { kind: 'audio', data: sound(0.1), item: 'a' }, answer('a', 'Heard.'))
  // The transcript came with its sound but is held back until that sound has been played.
  expect(said).toEqual([])
  await expect.poll(() => said).toEqual(['Heard.'])
  // Thirty seconds can't have been played yet, so the interruption cuts b short and its text isn't
  // written, not even when it comes again.
  frame({ kind: 'audio', data: sound(30), item: 'b' }, answer('b', 'Cut short.'), { kind: 'interrupted' })
  frame(answer('b', 'Cut short.'), { kind: 'transcript', role: 'user', segment: 'u', text: 'Stop!' })
  expect(host.truncate.mock.calls.map(([, item]) => item)).toEqual(['b'])
  frame({ kind: 'audio', data: sound(30) }, { kind: 'interrupted' })
  expect(host.truncate).toHaveBeenCalledOnce()
  // The ready after the end must change nothing; taken seriously, it would tell 'live' and 'ended'
  // would no longer be the last state.
  frame({ kind: 'ended' }, { kind: 'ready' })
  expect([said, states.at(-1), api.stopVoice.mock.calls.length]).toEqual([['Heard.', 'Stop!'], 'ended', 1])
  expect(silence.getTracks()[0]!.readyState).toBe('ended')
})
