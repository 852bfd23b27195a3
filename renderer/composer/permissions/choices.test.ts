/*
 * Checks how sending, steering and the queue wait for a choice on the dial that hasn't taken hold.
 * `refuse` starts a choice through `chooseInTurn` whose outcome the test releases by hand, and a
 * desk stands in for the composer. The order of pressing send and calling `fail` decides whether
 * the failure is news to the waiting words.
 */
import { expect, it } from 'vitest'
import { createDesk, type Desk } from '#renderer/composer/sending/testing/desk.ts'
import type { RingValue } from '#renderer/foundation/permissions/options.ts'
import { chooseInTurn } from './choices.ts'

/** Somebody turns the dial, and the Engine refuses once `fail` is called: it stays at `now`. */
function refuse({ scope }: Desk, wanted: RingValue, now: RingValue = 'full_access') {
  const [, threadId] = JSON.parse(scope)
  const told: string[] = []
  let fail = () => {}
  const make = () =>
    new Promise<RingValue>((done) => {
      fail = () => done(now)
    })
  const done = chooseInTurn({ threadId, wanted, make, look: () => now, tell: () => void told.push(wanted) })
  return {
    told,
    async fail() {
      // `chooseInTurn` calls `make` a microtask later. Without this pause `fail` would still be
      // the empty function, and waiting for `done` would never end.
      await Promise.resolve()
      fail()
      await done
    },
  }
}

it('keeps the words when they were sent before the choice has failed, and lets them go the next time', async () => {
  const desk = createDesk()
  const { fail, told } = refuse(desk, 'plan')
  const sent = desk.press('send', 'careful')
  await fail()
  expect(await sent).toEqual({ kind: 'error', message: null })
  expect([desk.heard, desk.draft.getState().text, told]).toEqual([[], 'careful', []])
  await desk.says('send')
  expect(desk.heard).toEqual(['careful'])
})

it.each(['send', 'steer'] as const)('tells once more of a choice that had failed before: %s', async (how) => {
  const desk = createDesk()
  if (how === 'steer') desk.begin()
  const { fail, told } = refuse(desk, 'ask')
  await fail()
  await desk.says(how, 'careful')
  expect([desk.heard, told]).toEqual([[], ['ask']])
  await desk.says(how)
  expect([desk.heard.length, told]).toEqual([1, ['ask']])
})

it('holds nothing back for a choice that wanted more', async () => {
  const desk = createDesk()
  // Wanted `accept_edits`, got `ask`: the agent has fewer rights than were asked for, so the
  // failure isn't kept and no words have to wait.
  await refuse(desk, 'accept_edits', 'ask').fail()
  await desk.says('send', 'a')
  expect(desk.heard).toEqual(['a'])
})

it('stops the queue, without another word, until the person goes on', async () => {
  const desk = createDesk()
  desk.begin()
  await desk.queues('a')
  const { fail } = refuse(desk, 'plan')
  desk.end()
  await fail()
  await desk.settle()
  expect([desk.heard, desk.queued(), desk.paused(), desk.toasts]).toEqual([[], ['a'], true, []])
  desk.outbox.tryAgain()
  await desk.settle()
  expect([desk.heard, desk.queued()]).toEqual([['a'], []])
})
