/*
 * Checks steering and interrupting from the outcome back to the requests, keys and reloads behind
 * it. Each test moves one conversation through several states, so the order of its steps matters:
 * `begin` and `tell` change what the page believes, `fake.answers` what the Engine says, and the
 * counts of reloads add up along the way.
 */
import { expect, test } from 'vitest'
import { lost, notConnected, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import type { CommandOutcome, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { busy, converse, notSent, short, turn, unconfirmed } from './testing/converse.ts'

test('a double press is one request, and a press a minute later the same change', async () => {
  const presses: [string, (commands: ThreadCommands) => Promise<CommandOutcome>][] = [
    ['interrupting', (commands) => commands.interrupt()],
    ['stopping', (commands) => commands.stopRun('w1')],
  ]
  for (const [kind, press] of presses) {
    const { fake, commands, ends, sent, begin, tell } = converse()
    begin()
    tell('agent.spawned', { agent_id: 'w1', run_id: 'run 1' })
    fake.answers = () => ok({}, 202)
    // Both presses are made before either is awaited, so the second meets the first still under
    // way. The cast is there because `ends` is typed for a single outcome.
    const both = await ends(Promise.all([press(commands), press(commands)]) as never)
    expect(both).toMatchObject([{ kind }, { kind }])
    expect(sent).toHaveLength(1)
    // `ends` has moved the clock by two minutes, yet this press must reuse the first key.
    await ends(press(commands))
    expect(sent.map(({ operationKey }) => operationKey)).toEqual(['vl-key-1', 'vl-key-1'])
  }
})

test('a turn that only the page knows makes it read anew', async () => {
  const { fake, commands, ends, begin, reloads, tell } = converse()
  expect(short(await commands.interrupt())).toBe('no_turn')
  begin()
  fake.answers = () => refusal(404)
  expect(short(await ends(commands.interrupt()))).toBe('no_turn')
  expect(short(await ends(commands.steer('left')))).toBe('no_turn')
  // One reload for each of the two 404s; the interrupt before `begin` asked nobody and caused
  // none.
  expect(reloads).toHaveLength(2)
  // And so does one that only the Engine knows.
  tell('turn.completed', { turn: turn('t1', { status: 'completed' }) })
  fake.answers = () => refusal(409)
  expect(short(await ends(commands.sendMessage('hi')))).toBe(busy)
  expect(reloads).toHaveLength(3)
})

test('words for a running turn arrive, come too late, or may have arrived', async () => {
  const { fake, commands, ends, begin, tell, store, sent } = converse()
  expect(short(await commands.steer('left'))).toBe('no_turn')
  begin()
  // Of several item ids the last is the steer's own, here `m2`.
  fake.answers = () => ok(turn('t1', { item_ids: ['m1', 'm2'] }))
  expect(short(await ends(commands.steer('left')))).toBe('delivered')
  expect(store.getState().sentSteers).toMatchObject([{ itemId: 'm2', text: 'left' }])
  tell('turn.steer_dropped', { turn_id: 't1', input: 'left' }, { item_id: 'm2' })
  // Taking hands the words over, so a second call finds nothing.
  expect([commands.takeDroppedSteers(), commands.takeDroppedSteers()]).toEqual([
    [{ id: 'vl-dropped-m2', text: 'left' }],
    [],
  ])

  fake.answers = () => refusal(409)
  expect(short(await ends(commands.steer('right')))).toMatch(/^dropped \| Your guidance arrived after/)
  sent.length = 0
  fake.answers = () => lost
  const outcome = await ends(commands.steer('up'))
  expect([short(outcome), sent.length]).toEqual([unconfirmed, 1])
  fake.answers = () => notConnected
  // On its own, `notConnected` would mean not sent, as "down" shows at the end. After a lost try
  // that can no longer be said.
  expect(short(await ends(outcome.retry!())), 'the first may have arrived').toBe(unconfirmed)
  expect(new Set(sent.map(({ operationKey }) => operationKey))).toHaveLength(1)
  expect(short(await ends(commands.steer('down')))).toBe(`${notSent} | again`)
})
