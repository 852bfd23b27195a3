/*
 * Runs two Engines at once on two folders of one place and compares what they tell. The first is
 * kept busy by a command that waits for a file, so the second starts and takes a message in the
 * middle of the first one's turn. Once the file is there, both are asked about both threads.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { EngineEvent } from '#engine/records.ts'
import { startEngine } from './helpers/engine.ts'
import { placeForTest } from './helpers/forTest.ts'

const isEnd = ({ event }: EngineEvent) => event === 'turn.completed'
const numbers = (events: EngineEvent[]) => events.map(({ seq, event }) => `${seq} ${event}`)

test('an Engine that starts leaves the work of another alone, and both tell the same', async () => {
  const place = placeForTest()
  const [one, two] = ['one', 'two'].map((name) => join(place.root, name)) as [string, string]
  for (const folder of [one, two]) mkdirSync(folder)

  const first = await startEngine(place, one)
  const long = await first.begin(one)
  await first.say(long, 'run until [ -e enough ]; do echo working; sleep 0.3; done')
  const second = await startEngine(place, two)
  const short = await second.begin(two)
  await second.say(short, 'list')
  expect((await first.thread(long)).turns[0]?.status, 'the first still works').toBe('in_progress')
  writeFileSync(join(one, 'enough'), '')

  for (const thread of [long, short]) {
    // Each Engine is also asked about the thread that the other one worked on.
    const [here, there] = await Promise.all([first.events(thread, isEnd), second.events(thread, isEnd)])
    expect(numbers(here)).toEqual(numbers(there))
    // Numbers must rise without repeats, though gaps are allowed: 1, 2, 2 and 1, 3, 2 both differ
    // from their sorted set. Sorting by value matters, as the default would put 10 before 9.
    expect(here.map(({ seq }) => seq)).toEqual([...new Set(here.map(({ seq }) => seq))].sort((a, b) => a - b))
    expect(here.at(-1)?.payload['turn']).toMatchObject({ status: 'completed' })
  }
  for (const engine of [first, second]) {
    expect((await engine.threads()).map(({ id }) => id).sort()).toEqual([long, short].sort())
  }
})
