/*
 * Takes a fence, makes one change and lists what no longer holds, for a row of changes. `holds` is
 * asked for each thing by itself and once without a name, which must agree with the list.
 */
import { expect, test } from 'vitest'
import type { Fenced } from './fence.ts'
import { createWorld, type World } from './testing/world.ts'
import type { WindowContext } from '#main/windows/context.ts'

const things: Fenced[] = ['window', 'page', 'folder', 'engine', 'connection', 'person']

// Some losses bring others along: a closed window has no page that holds, and with another Engine
// the connection counts as gone.
test.each<[what: string, change: (window: WindowContext, world: World) => unknown, lost: Fenced[]]>([
  ['nothing', () => {}, []],
  ['the window closes', ({ window }) => window.destroy(), ['window', 'page']],
  ['the page is loaded anew', ({ window }) => void window.page.reload(), ['page']],
  ['another folder', (window) => (window.folder = '/other'), ['folder']],
  ['another Engine', (window, { createEngine }) => (window.engine = createEngine(null)), ['engine', 'connection']],
  ['the Engine restarts', ({ engine }) => restart(engine), ['connection']],
  ['another person', (_, world) => (world.person = 'person-2'), ['person']],
  ['the same person at another Engine', (_, world) => (world.accountEngine = world.createEngine(null)), []],
])('%s', async (_, change, lost) => {
  const world = createWorld()
  const window = await world.openWindow()
  const before = world.bridge.fence(window)
  await change(window, world)
  await world.shell.clock.advance(100)
  expect(things.filter((thing) => !before.holds(thing))).toEqual(lost)
  expect(before.holds()).toBe(lost.length === 0)
  expect([before.folder, before.person]).toEqual(['/project', 'person-1'])
})

const restart = (engine: unknown) => {
  const { connected } = engine as ReturnType<World['createEngine']>
  // The Engine itself stays the same object, so only its connection is lost.
  connected!.token = 'another'
}
