import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { preferredLanguages } from './languages.ts'
import { watchForWake } from './wake.ts'

test('a long sleep is told once, a busy moment never', async () => {
  const awake = createTestClock()
  let asleep = 0
  const clock = { ...awake, now: () => awake.now() + asleep }
  const heard: number[] = []
  const off = watchForWake(clock, ({ asleepMs }) => heard.push(asleepMs))
  await awake.advance(7_000)
  asleep += 14_000
  await awake.advance(20_000)
  expect(heard).toEqual([])
  asleep += 3_600_000
  await awake.advance(20_000)
  asleep -= 3_600_000
  await awake.advance(20_000)
  expect(heard).toEqual([3_600_000])
  off()
  expect(awake.waiting).toBe(0)
})

test.each([
  [{ LANG: 'cs_CZ.UTF-8' }, ['cs-CZ']],
  [{ LANG: 'de_AT', LANGUAGE: 'de_AT:de:en_GB:en' }, ['de-AT', 'de', 'en-GB', 'en']],
  [{ LANG: 'de_DE.UTF-8', LC_ALL: 'C.UTF-8', LANGUAGE: 'de' }, ['xx']],
  [{ LANG: 'en_US.UTF-8', LC_MESSAGES: 'sr_RS@latin' }, ['sr-Latn-RS']],
  [{ LANG: 'ca_ES.UTF-8@valencia', LANGUAGE: '' }, ['ca-ES']],
  [{ LANG: 'POSIX' }, ['xx']],
  [{}, ['xx']],
] as [Record<string, string>, string[]][])('%j prefers %j', (environment, languages) => {
  expect(preferredLanguages(environment, 'xx')).toEqual(languages)
})
