import { expect, test } from 'vitest'
import { createLatest } from './latest.ts'

const [enter, leave] = ['\x1b[?1049h', '\x1b[?1049l']
const much = 'x'.repeat(600_000)

test.each([
  [
    'a program that took the whole screen leaves what was there before',
    ['$ vim\r\n', `${enter}${much}`, leave, '$ '],
    '$ vim\r\n$ ',
  ],
  ['while it runs, it still has its own page', ['$ vim\r\n', enter, 'text'], `$ vim\r\n${enter}text`],
  ['a switch can come in two parts', ['$ ', '\x1b[?10', '49htext', '\x1b', '[?1049l', '$ '], '$ $ '],
  ['what is still to come isn’t lost', ['$ ', '\x1b[?10'], '$ \x1b[?10'],
  ['what it has set on its page stays set', [`${enter}\x1b[?1000;1006h${leave}`], '\x1b[?1000h\x1b[?1006h'],
  ['a terminal that was made new has only what came since', [`old\x1b[?1h${enter}\x1bcnew`], 'new'],
])('%s', (_, written, kept) => {
  const latest = createLatest()
  for (const text of written) latest.add(text)
  expect(latest.text()).toBe(kept)
  expect(latest.isTrimmed).toBe(false)
  expect(latest.isPatchy).toBe(false)
})

test('who has cleared it finds it so', () => {
  const latest = createLatest()
  latest.add(`${much}\r\n$ `)
  latest.clear()
  expect([latest.text(), latest.isTrimmed]).toEqual(['$ ', false])
})

test('modes outlast the output that set them, and a long page tells that its beginning is gone', () => {
  const latest = createLatest()
  latest.add(`\x1b[?2004h${much}`)
  expect(latest.text()).toBe(`${'x'.repeat(524_288)}\x1b[?2004h`)
  latest.add(`${enter}${much}`)
  expect(latest.isPatchy).toBe(true)
})
