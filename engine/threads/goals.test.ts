/*
 * Drives an engine through its HTTP routes to check a conversation's goal and its list of tasks.
 * Both tests share one engine, and each makes a thread of its own, so neither sees the other's
 * state.
 */
import { expect, it } from 'vitest'
import { engineForFile } from '#engine/testing/engineForFile.ts'

const engine = await engineForFile()

it('counts for a goal what is used while it stands, and tells of each change', async () => {
  const thread = await engine.createThread()
  const goal = `/v1/threads/${thread}/goal`
  expect((await engine.ask('POST', `${goal}/complete`)).status).toBe(404)
  expect((await engine.ask('PUT', goal, { objective: ' ' })).status).toBe(422)

  await engine.run(thread, 'say before')
  // Taken before the goal is set, so that the events read below include its first update.
  const { latest_seq } = await engine.snapshot(thread)
  await engine.ask('PUT', goal, { objective: 'Ship it' })
  // Of the three turns only this one runs between setting the goal and completing it.
  await engine.run(thread, 'say during')
  expect((await engine.ask('POST', `${goal}/block`)).body).toMatchObject({ status: 'paused' })
  await engine.ask('POST', `${goal}/complete`)
  await engine.run(thread, 'say after')
  expect((await engine.ask('GET', goal)).body).toMatchObject({
    ...{ thread_id: thread, objective: 'Ship it' },
    ...{ status: 'complete', tokens_used: 12 },
  })

  await engine.ask('DELETE', goal)
  expect((await engine.ask('GET', goal)).status).toBe(404)
  const events = await engine.eventsUntil(thread, ({ event }) => event === 'thread_goal_cleared', latest_seq)
  // One each for setting, blocking and completing; clearing has its own event.
  expect(events.filter(({ event }) => event === 'thread_goal_updated')).toHaveLength(3)
})

it('answers the list of tasks that the agent wrote last, until a later turn has done without', async () => {
  const thread = await engine.createThread()
  const tasks = async () => (await engine.ask('GET', `/v1/threads/${thread}/todo`)).body.items
  expect(await tasks()).toEqual([])
  // Two lists are written in one turn, and the later one, "test", replaces the earlier.
  await engine.run(thread, 'todo read write\ntodo test\nread notes')
  expect(await tasks()).toEqual([{ content: 'test', status: 'pending' }])
  // A failed turn leaves the list as it was; the next one, which ends without writing a list,
  // empties it.
  await engine.run(thread, 'fail')
  expect(await tasks()).toHaveLength(1)
  await engine.run(thread, 'say else')
  expect(await tasks()).toEqual([])
})
