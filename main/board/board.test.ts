/*
 * Checks the board of jobs that all windows share, through the handlers that pages call and the
 * messages pushed back to them. A test opens windows, lets them publish jobs, and advances the
 * fake clock by 16 ms before it reads what arrived, since a board isn't sent at once. Who is
 * signed in comes from one map that the tests change by hand. The later tests cover which results
 * count as seen, what stays on an overlong board, and which window shows a clicked conversation.
 */
import { describe, expect, test } from 'vitest'
import { createSignal } from '#core/signal.ts'
import type { VuzezBoardPublish, VuzezBoardState, VuzezJob } from '#core/vuzez/job.ts'
import type { EngineSupervisor } from '#main/engine/engine.ts'
import { createTestWindows } from '#main/windows/testing/windows.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createVuzezBoard } from './board.ts'

const ada = '00000000-0000-4000-8000-00000000000a'
const bob = '00000000-0000-4000-8000-00000000000b'

/**
 * A resting job that needs nothing and has no result; `more` is spread last, so it wins over these
 * values.
 */
const job = (id: string, more: Partial<VuzezJob> = {}): VuzezJob => ({
  id,
  cloud: false,
  home: false,
  title: id,
  folder: null,
  state: 'resting',
  act: 'rest',
  kind: null,
  agents: 0,
  spans: [],
  failed: null,
  need: null,
  outcome: null,
  seq: 1,
  live: true,
  ...more,
})

/**
 * A finished result. Its token is what the board's `ack` names once the person has seen it.
 */
const done = (token: string): Partial<VuzezJob> => ({
  outcome: { kind: 'ready', token, reason: null, at: null, seq: 1 },
})

function createWorld() {
  const world = createTestWindows()
  const { shell, windowContexts, engines, heard } = world
  // Changing `people` tells nobody; a test has to send this signal as well.
  const accountChange = createSignal<[EngineSupervisor | null, boolean]>()
  /** Who is signed in, by window; undefined while nobody can tell. */
  const people = new Map<WindowContext, string | null | undefined>()
  // Three answers: an id, null for nobody signed in, and undefined when it can't be told or no
  // window has that Engine.
  const personAt = (engine: EngineSupervisor | null) => {
    const window = [...people.keys()].find((one) => one.engine === engine)
    return window && people.get(window)
  }
  const board = createVuzezBoard({
    shell,
    clock: shell.clock,
    windowContexts,
    engines,
    account: {
      // Undefined becomes null here, so only `isAccountKnown` still tells "nobody" from "not
      // known".
      accountIdOf: (engine) => personAt(engine) ?? null,
      isAccountKnown: (engine) => personAt(engine) !== undefined,
      onAccountChange: accountChange.on,
    },
    // A person's incarnation is their id here.
    state: { accountIncarnation: (window) => people.get(window) ?? null },
    logError: (context, error) => void heard.errors.push([context, error]),
  })
  board.initVuzezBoard()

  const boardsOf = (window: WindowContext) =>
    shell.pageOf(window.window).pushed('vl:vuzez-changed').flat() as VuzezBoardState[]
  return {
    ...world,
    board,
    people,
    accountChange,
    async openOn(name: string, person: string | null = null) {
      const window = await world.open(world.folder(name))
      engines.of(window.folder!).becomes({ state: 'ready', source: 'launched' })
      people.set(window, person)
      return window
    },
    // Publishes in the name of whoever is at the window, unless `more` claims somebody else.
    tell(window: WindowContext, jobs: VuzezJob[], more: Partial<VuzezBoardPublish> = {}) {
      const person = people.get(window) ?? null
      return board.handlers['vl:vuzez-publish'](window, { person, incarnation: person, viewing: null, jobs, ...more })
    },
    boardsOf,
    // Lets a waiting board go out first. When nothing new was sent, the last board still stands,
    // so this gives what the page shows now.
    async jobsOf(window: WindowContext) {
      await shell.clock.advance(16)
      return boardsOf(window)
        .at(-1)
        ?.jobs.map(({ id }) => id)
    },
    placesOf: (window: WindowContext) => shell.pageOf(window.window).pushed('vl:notification-open').flat(),
  }
}

test('all windows have one board, told at most once in 16 ms and only when it is another', async () => {
  const { openOn, tell, boardsOf, clock } = createWorld()
  const [one, two] = [await openOn('one'), await openOn('two')]
  expect([tell(one, [job('b')]), tell(two, [job('a')]), tell(two, [job('a'), job('c')])]).toEqual([true, true, true])
  await clock.advance(15)
  expect(boardsOf(one)).toEqual([])
  await clock.advance(1)
  // Three publishes within 16 ms make one board with revision 1, its jobs ordered by id and not by
  // who told them first.
  const first = { revision: 1, person: null, jobs: [job('a'), job('b'), job('c')], ack: {} }
  expect([boardsOf(one), boardsOf(two)]).toEqual([[first], [first]])

  tell(one, [job('b')])
  await clock.advance(16)
  // The repeat of the same job before this sent nothing, yet the next revision is 3: pages can't
  // count on numbers without gaps.
  tell(one, [job('b', { seq: 2 })])
  await clock.advance(16)
  expect(boardsOf(two).map(({ revision }) => revision)).toEqual([1, 3])
})

test('a window’s jobs leave with its page, and when it tells something that is no board', async () => {
  const { openOn, tell, board, jobsOf, shell } = createWorld()
  const windows = [await openOn('a'), await openOn('b'), await openOn('c'), await openOn('d'), await openOn('e')]
  for (const [at, window] of windows.entries()) tell(window, [job(`${at}`)])
  const [one, two, three, four, five] = windows as [WindowContext, ...WindowContext[]]
  expect(await jobsOf(five!)).toEqual(['0', '1', '2', '3', '4'])
  expect(board.handlers['vl:vuzez-publish'](one, null)).toBe(false)
  void two!.window.page.reload()
  await shell.pageOf(three!.window).crashes()
  await four!.window.destroy()
  // Job 0 left with the refused publish, 1 with the reload, 2 with the crash and 3 with the closed
  // window.
  expect(await jobsOf(five!)).toEqual(['4'])
})

describe('a shared conversation', () => {
  const shared = job('shared', { cloud: true })

  test('is seen by windows of the same person alone', async () => {
    const { openOn, tell, jobsOf } = createWorld()
    const [one, two, other] = [await openOn('a', ada), await openOn('b', ada), await openOn('c', bob)]
    tell(one, [shared, job('local')])
    expect([await jobsOf(two), await jobsOf(other)]).toEqual([['local', 'shared'], ['local']])
    // A window where Bob is signed in can't publish as Ada.
    expect(tell(other, [shared], { person: ada, incarnation: ada })).toBe(false)
  })

  test('leaves when somebody else signs in, but not while nobody can say who is there', async () => {
    const { openOn, tell, jobsOf, people, accountChange } = createWorld()
    const window = await openOn('a', ada)
    tell(window, [shared, job('local')])
    // Not known is different from signed out: the shared job has to stay through this.
    people.set(window, undefined)
    accountChange.tell(null, true)
    expect(await jobsOf(window)).toEqual(['local', 'shared'])
    people.set(window, bob)
    accountChange.tell(null, true)
    expect(await jobsOf(window)).toEqual(['local'])
  })
})

describe('a result is seen', () => {
  test('once the person has its conversation before them, and then in every window', async () => {
    const { openOn, tell, boardsOf, shell, clock } = createWorld()
    const [one, two] = [await openOn('a'), await openOn('b')]
    const acks = async () => {
      await clock.advance(16)
      return boardsOf(two).map(({ ack }) => ack.a)
    }
    tell(one, [job('a', done('t1'))], { viewing: 'a' })
    // The window views the conversation but isn't in front, so nothing is seen yet.
    expect(await acks()).toEqual([undefined])
    await shell.person.focuses(one.window)
    expect(await acks()).toEqual([undefined, 't1'])
    await shell.person.focuses(null)
    await shell.person.focuses(one.window)
    // Coming back to a result already seen changes nothing, so no third board is sent.
    expect(await acks()).toEqual([undefined, 't1'])
    tell(one, [job('a', done('t2'))], { viewing: 'a' })
    expect((await acks()).at(-1)).toBe('t2')
  })

  test('of the last 512 conversations', async () => {
    const { openOn, tell, boardsOf, clock } = createWorld()
    const window = await openOn('a')
    // One more than is remembered: `t0` to `t512` are seen in turn, and `t0` is forgotten as the
    // oldest.
    const all = Array.from({ length: 513 }, (_, at) => job(`${at}`, done(`t${at}`)))
    for (const one of all) tell(window, [one], { viewing: one.id })
    // Only these three are on the last board, and its `ack` names no others, though `2` to `511`
    // were seen too.
    tell(window, [all[0]!, all[1]!, all[512]!])
    await clock.advance(16)
    expect(boardsOf(window).at(-1)!.ack).toEqual({ 1: 't1', 512: 't512' })
  })
})

test('a board that pages would refuse for its length keeps what the person needs', async () => {
  const { openOn, tell, boardsOf, clock } = createWorld()
  const need = { what: '', approvalId: null, questionId: null, agentKey: null, since: null }
  for (let at = 0; at < 5; at++) {
    const resting = Array.from({ length: 125 }, (_, index) => job(`${at}-${index}`))
    // One job for each reason to be kept: a need, a result, running work. Five windows with 128
    // jobs give 640, and ordered by id the first four windows alone fill 512, so a plain cut would
    // lose `4-x`, `4-y` and `4-z`.
    const urgent = [job(`${at}-z`, { need }), job(`${at}-y`, done('t')), job(`${at}-x`, { state: 'running' })]
    tell(await openOn(`${at}`), [...resting, ...urgent])
  }
  const last = await openOn('last')
  await clock.advance(16)
  const ids = boardsOf(last)
    .at(-1)!
    .jobs.map(({ id }) => id)
  expect(ids).toHaveLength(512)
  // Choosing by urgency must not show in the order, which stays by id.
  expect(ids).toEqual([...ids].sort())
  expect(ids.filter((id) => /[xyz]/.test(id))).toHaveLength(15)
})

describe('a conversation that is clicked', () => {
  const open = (world: ReturnType<typeof createWorld>, from: WindowContext, id: string, folder: string | null = null) =>
    world.board.handlers['vl:vuzez-open'](from, { id, folder })

  test('is shown where it is open already, or where its folder is, never by taking a window from another folder', async () => {
    const world = createWorld()
    const { openOn, tell, placesOf, shell, clock } = world
    const [from, inFolder, viewing] = [await openOn('a'), await openOn('b'), await openOn('c')]
    const known = job('x', { folder: inFolder.folder })
    tell(from, [known])
    // The window on that folder hasn't told of this job yet, so it isn't asked to show it.
    expect(open(world, from, 'x', inFolder.folder)).toBe(false)
    tell(viewing, [known])
    // Knowing the job isn't enough either: this window is on another folder and has something else
    // before it.
    expect(open(world, from, 'x', inFolder.folder)).toBe(false)

    tell(inFolder, [known])
    await shell.person.minimizes(inFolder.window)
    expect(open(world, from, 'x', inFolder.folder)).toBe(true)
    await clock.advance(0)
    expect([placesOf(inFolder), inFolder.window.minimized, inFolder.window.focused]).toEqual([
      ['conversation:x'],
      false,
      true,
    ])
    // Both windows could show it now; the one that has it before the person goes first.
    tell(viewing, [known], { viewing: 'x' })
    expect(open(world, from, 'x', inFolder.folder)).toBe(true)
    expect(placesOf(viewing)).toEqual(['conversation:x'])
  })

  test('opens here when it is the Vuzez’s own; a shared one where the person was last', async () => {
    const world = createWorld()
    const { openOn, tell, placesOf, shell, clock } = world
    const [from, older, newer] = [await openOn('a', ada), await openOn('b', ada), await openOn('c', ada)]
    const other = await openOn('d', bob)
    // The first job lies in the folder of `older`, so the false below shows that `home` outweighs
    // the folder rule.
    const jobs = [job('home', { home: true, folder: older.folder }), job('shared', { cloud: true })]
    for (const window of [from, older, newer, other]) tell(window, jobs)
    for (const window of [older, newer, other, from]) {
      // Keeps the moments of focus apart, so that "last" has one answer.
      await clock.advance(1000)
      await shell.person.focuses(window.window)
    }
    expect(open(world, from, 'home', older.folder)).toBe(false)
    expect(open(world, from, 'shared')).toBe(true)
    // `other` had the focus later than `newer` but is Bob's, and `from` is the window that asks.
    expect([older, newer, other].map(placesOf)).toEqual([[], ['conversation:shared'], []])
  })
})
