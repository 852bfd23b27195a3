/*
 * Drives the notices through a world of test windows, a fake shell and a clock that moves only
 * when a test moves it. createWorld wires these up and hands out one object that is both the
 * tests' tool and the state the board answers from. A test opens windows, lets them tell of
 * events, then reads what the shell has seen: notices, badge, opened pages, and what was pushed to
 * a page. Many tests run twice, with conversations shared between windows and with them apart,
 * because most rules depend on the scope that two windows have in common.
 */
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { DesktopNotice } from '#core/records/application.ts'
import type { Lack } from '#desktop/fake/fakeShell.ts'
import { createTestWindows } from '#main/windows/testing/windows.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createNotices } from './notices.ts'

interface Given {
  lacks?: Lack[]
  system?: NodeJS.Platform
  /** Every folder has conversations of its own. */
  apart?: boolean
}

function createWorld({ lacks = [], system = 'linux', apart = false }: Given = {}) {
  const world = createTestWindows({ lacks })
  const { shell, windowContexts, userData, heard } = world
  const given = {
    person: 'ada' as string | null,
    /** The window in which the board would show a conversation. */
    best: null as WindowContext | null,
  }
  // Kept as a function so that a second call gives notices with empty memory over the same
  // userData, as a restart would.
  const make = () =>
    createNotices({
      shell,
      clock: shell.clock,
      userData,
      system,
      environment: apart ? { RIDAVUZ_RUNTIME_DIR: 'runtime' } : { RIDAVUZ_TASKS_DIR: '/tasks' },
      windowContexts,
      board: { personOf: () => given.person, windowOfConversation: () => given.best },
      logError: (context, error) => void heard.errors.push([context, error]),
    })
  const notices = make()
  // Comes before any window is opened, since it is what hears of windows and their closing;
  // otherwise closing one would not set the badge anew.
  notices.initNotifications()
  // Gives each notice a key of its own, so that the one-minute rule applies only where a test
  // passes the same key on purpose.
  let keys = 0
  // Object.assign returns given itself, not a copy. The board's functions read given when they are
  // called, so a test that sets world.person or world.best changes the board's later answers.
  return Object.assign(given, {
    ...world,
    notices,
    /** The same after a new start. */
    again: make,
    openOn: (name: string) => world.open(world.folder(name)),
    notify: (from: WindowContext, more: Partial<DesktopNotice> = {}) =>
      notices.showDesktopNotice(from, {
        kind: 'needs_you',
        key: `${++keys}`,
        title: 'Title',
        body: 'Body',
        place: 'conversation:x',
        ...more,
      }),
    placesOf: (window: WindowContext) => shell.pageOf(window.window).pushed('vl:notification-open').flat(),
  })
}

// A sound that the page names wins over the person's choice, and finishedSound counts only for
// 'ready' without one. In the third row false beats a choice of true, so silent is true; 'blocked'
// without a sound is heard whatever finishedSound says.
test.each<[DesktopNotice['kind'], sound: boolean | undefined, finishedSound: boolean, silent: boolean]>([
  ['ready', undefined, false, true],
  ['ready', undefined, true, false],
  ['ready', false, true, true],
  ['ready', true, false, false],
  ['blocked', undefined, false, false],
  ['needs_you', false, false, true],
])('of kind %s, with sound %s and the person’s choice %s, silent is %s', async (kind, sound, finishedSound, silent) => {
  const { notices, notify, openOn, shell } = createWorld()
  notices.writeNotificationPrefs({ finishedSound })
  expect(notify(await openOn('a'), { kind, sound })).toBe(true)
  expect(shell.seen.notices).toMatchObject([{ title: 'Title', body: 'Body', silent }])
})

test('the person chooses what they hear of, and the choice lasts', async () => {
  const { notices, notify, openOn, again, userData } = createWorld()
  const window = await openOn('a')
  expect(notices.writeNotificationPrefs({ needsYou: false, failed: false })).toEqual({
    needsYou: false,
    finished: true,
    failed: false,
    finishedSound: false,
  })
  const kinds = ['needs_you', 'blocked', 'ready'] as const
  // The choice is looked at before the event is recorded. The refused 'needs_you' therefore leaves
  // no trace, and the same key can be told below without the clock moving.
  expect(kinds.map((kind) => notify(window, { kind, key: kind }))).toEqual([false, false, true])
  notices.writeNotificationPrefs({ needsYou: true })
  expect(notify(window, { key: 'needs_you' })).toBe(true)
  expect(again().readNotificationPrefs()).toMatchObject({ needsYou: true, failed: false })
  expect(statSync(join(userData, 'notification-prefs.json')).mode & 0o777).toBe(0o600)
})

test('the same event is told once a minute, whichever window says it, unless their conversations are others', async () => {
  for (const apart of [false, true]) {
    const { notify, openOn, clock } = createWorld({ apart })
    const [one, two] = [await openOn('a'), await openOn('b')]
    // The second call repeats an event within the minute. The third has the same key from another
    // window, which is the same event only if both windows share a scope.
    expect([notify(one, { key: 'k' }), notify(one, { key: 'k' }), notify(two, { key: 'k' })]).toEqual([
      true,
      false,
      apart,
    ])
    // A refused repeat doesn't renew the time. At 59,999 ms the event is still remembered; one
    // more makes 60,000 since it was first told, and it is news again.
    await clock.advance(59_999)
    expect(notify(one, { key: 'k' })).toBe(false)
    await clock.advance(1)
    expect(notify(one, { key: 'k' })).toBe(true)
  }
})

test('what is settled is taken back, whichever window says so, and told by none that is late', async () => {
  for (const apart of [false, true]) {
    const { notices, notify, openOn, shell, clock } = createWorld({ apart })
    const [one, two] = [await openOn('a'), await openOn('b')]
    notify(one, { key: 'k' })
    notify(one, { key: 'other' })
    notices.withdrawDesktopNotice(two, 'k')
    // This key was never told, yet withdrawing it records it as told. That is why the other
    // window's notice with it is refused below when the conversations are shared.
    notices.withdrawDesktopNotice(two, 'late')
    await clock.advance(0)
    expect(shell.seen.notices.map(({ open }) => open)).toEqual([apart, true])
    expect(notify(one, { key: 'late' })).toBe(apart)
  }
})

test('nobody is told of what they are looking at', async () => {
  for (const apart of [false, true]) {
    const { notices, notify, openOn, shell } = createWorld({ apart })
    const [looking, other] = [await openOn('a'), await openOn('b')]
    await shell.person.focuses(looking.window)
    notices.setViewedThread(looking, 'x')
    const about = (threadId?: string) => notify(other, { threadId })
    // Only 'x' is on the screen, and it is the same conversation only in a shared scope. A notice
    // without a threadId is never held back for being looked at.
    expect([about('x'), about('y'), about()]).toEqual([apart, true, true])
    expect(notify(looking, { threadId: 'x' })).toBe(false)
    notices.setViewedThread(looking, null)
    expect(notify(looking, { threadId: 'x' })).toBe(true)
    notices.setViewedThread(looking, 'x')
    // The window still shows 'x', but without focus nobody is taken to be looking.
    await shell.person.focuses(null)
    expect(notify(looking, { threadId: 'x' })).toBe(true)
  }
})

test('a click, hours later too, leads to where the conversation is, else to who told of it', async () => {
  const world = createWorld()
  const { notify, openOn, shell, clock, placesOf } = world
  const [from, best] = [await openOn('a'), await openOn('b')]
  notify(from, { threadId: 'x' })
  notify(from, { place: 'place:automations' })
  await shell.person.minimizes(from.window)
  await clock.advance(12 * 3_600_000)

  // Set after the notices were shown: the board is asked at the click. The second notice has no
  // threadId, so it goes to the window that told of it.
  world.best = best
  await shell.seen.notices[0]!.click()
  await shell.seen.notices[1]!.click()
  // The click's handler starts comeForward without waiting for it, so the windows are checked only
  // after this.
  await clock.advance(0)
  expect([placesOf(best), placesOf(from)]).toEqual([['conversation:x'], ['place:automations']])
  expect([from.window.minimized, from.window.focused]).toEqual([false, true])
})

// At the click, the scope and the person are compared with those from when the notice was shown.
// The first case needs apart, because with a shared store another folder would leave the scope as
// it was.
test.each<[string, given: Given, change: (world: ReturnType<typeof createWorld>, window: WindowContext) => unknown]>([
  [
    'its window shows other conversations',
    { apart: true },
    (world, window) => world.windows.switchWindowFolder(window, world.folder('other')),
  ],
  ['somebody else has signed in', {}, (world) => (world.person = 'bob')],
  ['its window is closed', {}, (_, window) => window.window.destroy()],
])('a click leads nowhere once %s', async (_, given, change) => {
  const world = createWorld(given)
  const window = await world.openOn('a')
  world.notify(window)
  // With no window focused beforehand, a focus that is still null at the end proves that none came
  // forward.
  await world.shell.person.focuses(null)
  await change(world, window)
  await world.shell.seen.notices[0]!.click()
  await world.clock.advance(0)
  expect([world.placesOf(window), world.shell.windows.focused]).toEqual([[], null])
})

test('the clicks of the last 50 are followed', async () => {
  const { notify, openOn, shell, placesOf } = createWorld()
  const window = await openOn('a')
  // The 51st notice finds 50 followed and ends the oldest. So the click on number 0 does nothing,
  // while number 1 still leads to its place.
  for (let at = 0; at < 51; at++) notify(window, { place: `conversation:${at}` })
  await shell.seen.notices[0]!.click()
  await shell.seen.notices[1]!.click()
  expect(placesOf(window)).toEqual(['conversation:1'])
})

test('the number at the icon counts what waits once, and forgets closed windows', async () => {
  const one = createWorld()
  const two = createWorld({ apart: true })
  // Windows with shared conversations count the larger number, max(5, 7) = 7; windows apart are
  // added, 5 + 7 = 12.
  for (const [world, both] of [[one, 7] as const, [two, 12] as const]) {
    const [first, second] = [await world.openOn('a'), await world.openOn('b')]
    world.notices.setWindowBadge(first, 5)
    world.notices.setWindowBadge(second, 7)
    expect(world.shell.seen.badge).toBe(both)
    await first.window.destroy()
    expect(world.shell.seen.badge).toBe(7)
    // Zero removes the window's entry, and the sum over no windows is 0.
    world.notices.setWindowBadge(second, 0)
    expect(world.shell.seen.badge).toBe(0)
  }
})

test('a system without notifications shows none; its settings open where it has some', async () => {
  const { notify, openOn } = createWorld({ lacks: ['notifications', 'badge'] })
  expect(notify(await openOn('a'))).toBe(false)
  const opened = await Promise.all(
    (['linux', 'win32', 'darwin'] as const).map(async (system) => {
      // Linux has no settings page listed, so the answer is false and nothing is opened.
      const { notices, shell } = createWorld({ system })
      return [await notices.openSystemNotificationSettings(), ...shell.seen.opened]
    }),
  )
  expect(opened).toEqual([
    [false],
    [true, { url: 'ms-settings:notifications' }],
    [true, { url: 'x-apple.systempreferences:com.apple.preference.notifications' }],
  ])
})
