import { expect, test } from 'vitest'
import { pause, systemClock } from '#core/clock.ts'
import { killIfThere, until } from '../helpers/processes.ts'
import { placementOf, twoPlaces } from '../helpers/twoPlaces.ts'

test('whoever is killed while a conversation moves, it lives in one place, and goes on there', async () => {
  const places = await twoPlaces()
  const { cloud, project, environment, startAgain, startCloud } = places
  let { engine, first: platform } = places
  const thread = await engine.begin(project)
  await engine.say(thread, 'list')
  await engine.events(thread, ({ event }) => event === 'turn.completed')
  const where = async () => ({
    here: (await engine.threads()).map(({ id }) => id),
    there: (await cloud('GET', '/v1/threads/summary')).map(({ id }: { id: string }) => id),
  })
  for (const target of ['cloud', 'this-mac', 'cloud', 'this-mac', 'cloud', 'this-mac']) {
    const to = target === 'cloud' ? { kind: target, environment_id: environment } : { kind: target }
    const isDone = async () =>
      (await placementOf({ engine }, thread))?.state === (target === 'cloud' ? 'moved' : 'home')
    for (let tries = 0; !(await isDone()); tries++) {
      expect(tries).toBeLessThan(5)
      await engine.request('POST', '/v1/placements', { thread_id: thread, to, operation_key: `${target} ${tries}` })
      await pause(systemClock, Math.random() * 2000)
      killIfThere(engine.pid)
      await pause(systemClock, Math.random() * 1000)
      await platform.stop()
      platform = await startCloud()
      engine = await startAgain()
      // Done or undone, but nothing in between.
      await until('it has settled', async () => (await placementOf({ engine }, thread))?.state !== 'moving', 60_000)
    }
    const [here, there] = target === 'cloud' ? [[], [thread]] : [[thread], []]
    expect(await where()).toEqual({ here, there })
  }
  await engine.say(thread, 'list')
  const { items } = await engine.thread(thread)
  expect(items.filter(({ kind }) => kind === 'user_message').map(({ detail }) => detail)).toEqual(['list', 'list'])
}, 300_000)
