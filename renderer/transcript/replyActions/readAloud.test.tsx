import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { writeWav } from '#renderer/shell/voice/wav.ts'
import { readAloud, type ReadingState } from './readAloud.ts'
import { spokenWords } from './spokenWords.ts'

it.each([
  ['# Tides\n\nHigh at *six*.\n\n```sh\nnpm test\n```\n- one\n- two', ['Tides\n\nHigh at six.\n\none\ntwo']],
  ['See https://tides.test/x and [the table](https://tides.test).', ['See and the table.']],
  ['```\ncode alone\n```', []],
  ['---\n…', []],
])('of %j is read %j', (markdown, words) => expect(spokenWords(markdown)).toEqual(words))

it('reads the first sentence at once and the others in larger pieces, without losing a word', () => {
  const sentence = 'The tide comes in twice a day, and each time a little later than the day before. '
  const endless = 'name '.repeat(300).trim()
  const portions = spokenWords(`${sentence.repeat(20)}\n\n${endless}`)
  expect(portions[0]!.length).toBeLessThan(170)
  expect(Math.max(...portions.map(({ length }) => length))).toBeLessThanOrEqual(600)
  expect(portions.join(' ').replace(/\s+/g, ' ')).toBe(`${sentence.repeat(20)}${endless}`)
})

function later<Value>() {
  let give!: (value: Value) => void
  const promise = new Promise<Value>((done) => {
    give = done
  })
  return { promise, give }
}

const silence = btoa(String.fromCharCode(...writeWav([new Int16Array(800)], 16_000)))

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
  document.body.innerHTML = '<button>Allow sound</button>'
  await userEvent.click(page.getByRole('button'))
  const whole = start(['One.', 'Two.', 'Three.'], spoken)
  whole.begin()
  await expect.poll(() => whole.states).toEqual(['loading', 'playing', 'idle'])
  expect(whole.asked).toEqual(['One.', 'Two.', 'Three.'])

  const answer = later<RequestResult>()
  const first = start(['One.'], () => answer.promise)
  first.begin()
  const second = start(['Two.'], spoken)
  second.begin()
  answer.give({ status: 500, body: null })
  await expect.poll(() => second.states.at(-1)).toBe('idle')
  expect([first.states, first.failures]).toEqual([['loading', 'idle'], []])
})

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
