/*
 * Checks reading aloud from Markdown to sound, in a real browser page. The first tests call
 * `spokenWords` directly; the next ones run `readAloud` against a fake `request` that records
 * which texts were asked for, which states were told and which failures were said. One test goes
 * through the rendered `ReadAloudItems`, with a world that answers the voice lines. The sound is
 * silent WAV data, so playback really starts and ends and the tests wait for states by polling.
 */
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { toBase64 } from '#renderer/foundation/attachments/images.ts'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { StyledToolbar } from '#renderer/kit/button/StyledToolbar.tsx'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { writeWav } from '#renderer/shell/voice/wav.ts'
import { ReadAloudItems } from './ReadAloudItems.tsx'
import { readAloud, type ReadingState } from './readAloud.ts'
import { spokenWords } from './spokenWords.ts'

// Links written as words keep their words, bare addresses and code blocks go, and list marks are
// dropped. What has neither letter nor digit, such as a rule and an ellipsis, gives no portion at
// all.
it.each([
  ['# Tides\n\nHigh at *six*.\n\n```sh\nnpm test\n```\n- one\n- two', ['Tides\n\nHigh at six.\n\none\ntwo']],
  ['See https://tides.test/x and [the table](https://tides.test).', ['See and the table.']],
  ['```\ncode alone\n```', []],
  ['---\n…', []],
])('of %j is read %j', (markdown, words) => expect(spokenWords(markdown)).toEqual(words))

// One sentence has 81 characters with its space, so two make 162 and pass the 160 allowed at
// first: the first portion is a single sentence. The 300 names make 1,499 characters without a
// sentence end, so they have to be cut at spaces to stay within 600.
it('reads the first sentence at once and the others in larger pieces, without losing a word', () => {
  const sentence = 'The tide comes in twice a day, and each time a little later than the day before. '
  const endless = 'name '.repeat(300).trim()
  const portions = spokenWords(`${sentence.repeat(20)}\n\n${endless}`)
  expect(portions[0]!.length).toBeLessThan(170)
  expect(Math.max(...portions.map(({ length }) => length))).toBeLessThanOrEqual(600)
  expect(portions.join(' ').replace(/\s+/g, ' ')).toBe(`${sentence.repeat(20)}${endless}`)
})

/**
 * A promise that the test settles by hand. The executor runs at once, so `give` is set before it
 * is returned.
 */
function later<Value>() {
  let give!: (value: Value) => void
  const promise = new Promise<Value>((done) => {
    give = done
  })
  return { promise, give }
}

/**
 * 800 samples at 16,000 a second last 50 ms: long enough to play, short enough to wait for.
 */
const silence = btoa(String.fromCharCode(...writeWav([new Int16Array(800)], 16_000)))

/**
 * Prepares a reading without beginning it, so a test can choose when it takes over from another.
 * The three arrays are filled in place and can be polled while it runs.
 */
function start(portions: string[], answer: (text: string) => RequestResult | Promise<RequestResult>) {
  const states: ReadingState[] = []
  const failures: string[] = []
  const asked: string[] = []
  const request = async ({ body }: RequestEnvelope) => {
    const { text } = body as { text: string }
    asked.push(text)
    return answer(text)
  }
  const begin = () =>
    readAloud({
      ...{ api: { request }, portions, voice: null },
      tell: (state) => states.push(state),
      fail: (words) => failures.push(words),
    })
  return { begin, states, failures, asked }
}

const spoken = () => ({ status: 200, body: { ok: true, mime_type: 'audio/wav', audio_base64: silence } })

it('reads one portion after the other, and whoever begins silences who reads', async () => {
  // Browsers may refuse to play sound before the person has used the page, so a click comes first.
  document.body.innerHTML = '<button>Allow sound</button>'
  await userEvent.click(page.getByRole('button'))
  const whole = start(['One.', 'Two.', 'Three.'], spoken)
  whole.begin()
  // Three portions tell `playing` once: going from one to the next is no change of state.
  await expect.poll(() => whole.states).toEqual(['loading', 'playing', 'idle'])
  expect(whole.asked).toEqual(['One.', 'Two.', 'Three.'])

  // The first reading is still waiting for its answer when the second begins, which stops it. The
  // 500 that comes afterwards finds it over, so it adds neither a state nor a failure.
  const answer = later<RequestResult>()
  const first = start(['One.'], () => answer.promise)
  first.begin()
  const second = start(['Two.'], spoken)
  second.begin()
  answer.give({ status: 500, body: null })
  await expect.poll(() => second.states.at(-1)).toBe('idle')
  expect([first.states, first.failures]).toEqual([['loading', 'idle'], []])
})

it('goes on where it was paused, also while it waits for more words', async () => {
  const played = vi.spyOn(HTMLMediaElement.prototype, 'play')
  const letGo = vi.spyOn(URL, 'revokeObjectURL')
  const answer = later<RequestResult>()
  const { begin, states, failures } = start(['One.', 'Two.'], (text) => (text === 'One.' ? spoken() : answer.promise))
  const reading = begin()
  // The first released URL means that "One." has been played to its end. The reading now waits for
  // "Two." and holds no audio element.
  await expect.poll(() => letGo.mock.calls.length).toBe(1)
  // Pausing and going on here changes the state alone. There is nothing to play yet, so `play` has
  // still been called once, and the second call follows when the answer comes.
  reading.press()
  reading.press()
  expect(played).toHaveBeenCalledOnce()
  answer.give(spoken())
  await expect.poll(() => states).toEqual(['loading', 'playing', 'paused', 'playing', 'idle'])
  expect([played.mock.calls.length, failures]).toEqual([2, []])
})

it('can be stopped while the Engine is away, and says of mere code that there is nothing to read', async () => {
  const world = createWorld()
  // 500,000 samples at 8,000 a second last 62.5 seconds, so the sound is still playing when the
  // test pauses to look and then stops it.
  const minute = await toBase64(new Blob([writeWav([new Int16Array(500_000)], 8000)]))
  world.answer = (line) => {
    if (line === 'GET /v1/voice') return ok({ tts_available: true })
    return line === 'POST /v1/voice/tts' ? ok({ ok: true, audio_base64: minute }) : undefined
  }
  const reply = (text: string) => (
    <StyledToolbar aria-label="Reply">
      <ReadAloudItems text={text} />
    </StyledToolbar>
  )
  const { show, tell } = showInWindow(reply('Ahoy.'), { world })
  await userEvent.click(page.getByRole('button', { name: 'Read aloud' }))
  await expect.element(page.getByRole('button', { name: 'Pause reading' })).toBeVisible()
  // The Engine goes away in the middle of the reading. The buttons stay because the state isn't
  // idle; once it is stopped, nothing can be read and they vanish.
  tell(hostState({}, null, 'starting'))
  await userEvent.click(page.getByRole('button', { name: 'Stop reading' }))
  await expect.element(page.getByRole('toolbar').getByRole('button')).not.toBeInTheDocument()

  tell(hostState())
  show(reply('```\nnpm test\n```'))
  await userEvent.click(page.getByRole('button', { name: 'Read aloud' }))
  await expect.element(page.getByText('Here are only code and addresses')).toBeVisible()
})

// A known reason comes before the message, and the message before the general words. White space
// instead of sound counts as no sound. Without a body the status decides: 503 means unavailable,
// 500 is a plain failure.
it.each([
  [200, { ok: false, reason: 'no_provider_auth' }, 'needs a speech provider'],
  [200, { ok: false, message: `${'a'.repeat(180)}b` }, 'a'.repeat(180)],
  [200, { ok: true, audio_base64: '  ' }, 'Couldn’t read'],
  [503, null, 'isn’t available'],
  [500, null, 'Couldn’t read'],
])('says why nothing is heard: %s %j', async (status, body, words) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const { begin, states, failures } = start(['One.'], () => ({ status, body }))
  begin()
  await expect.poll(() => failures).toEqual([expect.stringContaining(words)])
  expect(states).toEqual(['loading', 'idle'])
})
