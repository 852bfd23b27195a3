/*
 * Checks on a test clock that `watchHealth` reports a page as hung only if the browser still
 * answers meanwhile. Two fake sessions stand for page and browser, and each can be silenced on its
 * own.
 */
import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import { watchHealth } from './health.ts'

/** A session whose answers the test holds back. */
function silentable() {
  const waiting: (() => void)[] = []
  let silent = false
  // While silent, a send stays pending and never fails, as with a process that hangs.
  const session = { ended: false, send: () => new Promise<void>((done) => (silent ? waiting.push(done) : done())) }
  return {
    session: session as unknown as Session,
    set silent(on: boolean) {
      silent = on
      // `splice(0)` empties the list as it answers, so no send is answered twice.
      if (!on) for (const answer of waiting.splice(0)) answer()
    },
  }
}

test('only a page that is silent while the browser speaks is hung', async () => {
  const clock = createTestClock()
  const page = silentable()
  const browser = silentable()
  const heard: string[] = []
  const health = watchHealth(page.session, browser.session, clock, () => false)
  health.onHung(() => void heard.push('hung'))
  health.onAnswering(() => void heard.push('answering'))

  await clock.advance(30_000)
  // The whole computer stands still.
  page.silent = browser.silent = true
  await clock.advance(30_000)
  page.silent = browser.silent = false
  await clock.advance(30_000)
  expect(heard).toEqual([])

  page.silent = true
  await clock.advance(10_000)
  expect(heard).toEqual(['hung'])
  // Another minute of silence must add no second `hung`; the last expectation would show it.
  await clock.advance(60_000)
  page.silent = false
  await clock.advance(10_000)
  expect(heard).toEqual(['hung', 'answering'])
})
