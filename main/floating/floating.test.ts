/*
 * Drives the floating window through a fake shell and a clock that moves when a test says so. Each
 * test builds a world, opens main windows, and lets pages call channels as the real ones would;
 * what was pushed to the pages, where the window stands and what `floating.json` keeps are then
 * compared. The order matters: a main window has to be open before the floating one appears, the
 * clock has to move before it is there, and its page has to say that it is ready before it is sent
 * anything.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import type { FloatingCommand, FloatingSnapshot, FloatingWindowState } from '#core/records/floating.ts'
import { oneDisplay } from '#desktop/fake/system.ts'
import type { FakeShellOptions } from '#desktop/fake/fakeShell.ts'
import type { MenuItem } from '#desktop/shell.ts'
import { sampleOf } from '#main/bridge/testing/samples.ts'
import { createTestWindows } from '#main/windows/testing/windows.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createFloating } from './floating.ts'

/**
 * A record that passes the check as it stands, so a test names just the fields it is about.
 */
const snapshot = (name: string, more: Partial<FloatingSnapshot> = {}): FloatingSnapshot => ({
  name,
  caption: '',
  label: '',
  mark: null,
  act: 'rest',
  state: 'resting',
  agents: 0,
  kind: null,
  turn: null,
  spans: [],
  failed: null,
  unread: 0,
  color: null,
  rows: [],
  ...more,
})

interface Given extends FakeShellOptions {
  /**
   * The folder of an earlier world. A second world on it finds what the first one kept, as after a
   * new start.
   */
  root?: string
  /** What `floating.json` says. */
  saved?: unknown
  /** Shortcuts that other programs hold. */
  taken?: string[]
}

/**
 * Builds the floating window on top of test windows. The saved file and the taken shortcuts are in
 * place before it is created, so it meets them at its start.
 */
function createWorld({ saved, taken = [], ...options }: Given = {}) {
  const world = createTestWindows(options)
  const { shell, clock, userData, windowContexts, texts, heard } = world
  const file = join(userData, 'floating.json')
  mkdirSync(userData, { recursive: true })
  // Text is written as it is, which allows a file that is no JSON; anything else is turned into
  // JSON first.
  if (saved !== undefined) writeFileSync(file, typeof saved === 'string' ? saved : JSON.stringify(saved))
  for (const keys of taken) shell.computer.takesShortcut(keys)
  const problems: string[] = []
  let changes = 0
  let nonces = 0
  const floating = createFloating({
    shell,
    clock,
    // Counts up instead of drawing lots: the first one ends in 000000000001, the second in
    // 000000000002.
    uuid: () => `00000000-0000-4000-8000-${`${++nonces}`.padStart(12, '0')}`,
    userData,
    system: 'linux',
    appEntryUrl: 'app://ridavuz/index.html',
    isAppUrl: (url) => url.startsWith('app://ridavuz/'),
    windowContexts,
    texts,
    services: {
      noteProblem: (kind, detail) => void problems.push(`${kind}: ${detail}`),
      logError: (context, error) => void heard.errors.push([context, error]),
    },
  })
  // Has to come before `initFloatingWindow`: the `answers` below are made from the calls recorded
  // here. The spy still passes them on, so the channels work.
  const bound = vi.spyOn(shell.bridge, 'handle')
  floating.initFloatingWindow(() => changes++)

  // A hidden window doesn't count, so null means that the person sees none. To follow one while it
  // is hidden, a test must hold on to it beforehand.
  const panel = () => shell.windows.all().find((window) => window.visible && floating.isFloatingWindow(window)) ?? null
  const panelPage = () => shell.pageOf(panel()!)
  const pageOf = (window: WindowContext) => shell.pageOf(window.window)
  return {
    ...world,
    floating,
    /** What answers each channel, to be called as anybody. */
    answers: new Map(bound.mock.calls),
    problems,
    // A function, because the number itself would be copied now and stay at its present value.
    changes: () => changes,
    // Reads the disk at each call, so it shows what a next start would find. It throws as long as
    // nothing was written.
    kept: () => JSON.parse(readFileSync(file, 'utf8')),
    panel,
    panelPage,
    pageOf,
    /** Where it stands once the system has done what was asked. */
    async place() {
      // Lets through what is due now; without it the bounds could still be the old ones.
      await clock.advance(0)
      const { x, y, width, height } = panel()!.normalBounds
      return [x, y, width, height]
    },
    /** Shows it, with its page listening. */
    async shown(from: WindowContext) {
      // The three steps build on each other: the call asks for the window, the time lets it open,
      // and only then is there a page that can say it listens.
      await pageOf(from).invoke('vl:floating-set', true)
      await clock.advance(100)
      await panelPage().send('vl:floating-ready')
    },
    // The names from the beginning on, in order, not just the present one; a snapshot that was
    // sent twice is in it twice.
    shownNames: () =>
      panelPage()
        .pushed('vl:floating-snapshot')
        .map(([shown]) => (shown as FloatingSnapshot).name),
  }
}

describe('the window', () => {
  test('opens in the corner without taking the keyboard, stays for the next start, and goes when it is put away', async () => {
    const world = createWorld()
    const { pageOf, panel, shell, clock, kept } = world
    const main = await world.open(null)
    const page = pageOf(main)
    // Looking at the state opens nothing: it is still closed, with the usual shortcut.
    expect(await page.invoke('vl:floating-state')).toEqual({
      open: false,
      pinned: false,
      shortcut: 'Control+Alt+Space',
    })
    expect(await page.invoke('vl:floating-set', true)).toMatchObject({ open: true, pinned: true })
    await clock.advance(100)
    // Gives 1120 and 764: the size and a margin of 24 are taken off the right edge at 1440 and the
    // lower edge at 860. Later tests use these two numbers for the corner.
    expect(await world.place()).toEqual([1440 - 296 - 24, 860 - 72 - 24, 296, 72])
    expect([panel()!.page.url, shell.seen.look(panel()!).kind]).toEqual([
      'app://ridavuz/index.html#/floating/solid',
      'panel',
    ])
    // The main window still has the keyboard, and the wish to see the floating one is already on
    // disk.
    expect([main.window.focused, kept().shown]).toEqual([true, true])

    // A new start on the same folder. The kept wish alone opens nothing; the first main window
    // brings the floating one along.
    const next = createWorld({ root: world.root })
    expect(next.panel()).toBe(null)
    await next.open(null)
    await next.clock.advance(100)
    expect(next.panel()).not.toBe(null)

    // The answer isn't awaited, since the page that asks goes away through its own call. The clock
    // and the file show that it worked.
    void world.panelPage().invoke('vl:floating-hide')
    await clock.advance(0)
    expect([panel(), kept().shown]).toEqual([null, false])
    const last = page.pushed('vl:floating-changed').at(-1)![0] as FloatingWindowState
    expect(last).toMatchObject({ open: false, pinned: false })
  })

  test('put away by its close button, it does not come back by itself', async () => {
    const world = createWorld()
    const main = await world.open(null)
    await world.shown(main)
    await world.shell.person.closes(world.panel()!)
    // Closing counts as putting away: `pinned` falls too, otherwise the next main window would
    // bring it back.
    expect(await world.pageOf(main).invoke('vl:floating-state')).toMatchObject({ open: false, pinned: false })
  })

  test('goes with the last main window and returns with the next', async () => {
    const world = createWorld()
    const [one, two] = [await world.open(null), await world.open(null)]
    await world.shown(one)
    await one.window.destroy()
    await world.clock.advance(0)
    // One main window is left, and that is enough for it to stay.
    expect(world.panel()).not.toBe(null)
    await two.window.destroy()
    await world.clock.advance(0)
    // Gone from the screen, yet still kept as shown. This difference from putting it away is what
    // lets it return below.
    expect([world.panel(), world.kept().shown]).toEqual([null, true])
    await world.open(null)
    await world.clock.advance(100)
    expect(world.panel()).not.toBe(null)
  })

  test('there is one, or none, however fast the person changes their mind', async () => {
    const world = createWorld()
    const page = world.pageOf(await world.open(null))
    // The calls go out together, without waiting for one another, so a later wish arrives while an
    // earlier one is still being carried out.
    const set = (...shown: boolean[]) => Promise.all(shown.map((on) => page.invoke('vl:floating-set', on)))
    await set(true, false)
    await world.clock.advance(100)
    expect(world.panel()).toBe(null)
    await set(true, false, true)
    await world.clock.advance(100)
    // Two windows are the main one and a single floating one. The last wish wins, and the two
    // requests to show it don't make two.
    expect(world.shell.windows.all()).toHaveLength(2)
    await set(false, true)
    await world.clock.advance(100)
    expect([world.shell.windows.all().length, world.panel()!.closed]).toEqual([2, false])
  })
})

test('a window that fails late does not stay behind', async () => {
  const world = createWorld()
  const { shell, clock, heard } = world
  const page = world.pageOf(await world.open(null))
  const { open } = shell.windows
  // The window really opens and then the call fails, so the caller gets an error and no window to
  // close. It has to be found and removed all the same.
  shell.windows.open = async (options) => {
    await open(options)
    throw new Error('late')
  }
  await page.invoke('vl:floating-ask')
  await clock.advance(100)
  expect([world.panel(), heard.errors]).toEqual([null, [['floating window', new Error('late')]]])
  // Typing was being held for the question; after the failure it must be let go, or the keys would
  // stay caught.
  expect(shell.seen.keepsTyped).toBe(false)
  expect(await page.invoke('vl:floating-state')).toMatchObject({ open: false })
  shell.windows.open = open
  await page.invoke('vl:floating-set', true)
  await clock.advance(100)
  // The main window and the new floating one. A third would be the one that failed.
  expect(shell.windows.all()).toHaveLength(2)
})

describe('its place', () => {
  // Lies to the left of the first screen, from -1000 to 0, so its places have negative numbers.
  const left = { ...oneDisplay, id: '2', bounds: { x: -1000, y: 0, width: 1000, height: 700 }, primary: false }
  // The spread copies the work area of the first screen as well; here it is set to this screen's
  // own bounds.
  const second = { ...left, workArea: left.bounds }

  // A place on a screen is kept and at most pushed inside: 1290 + 296 goes past 1440, so x becomes
  // 1144. A place on no screen, or with one number unusable, is given up as a whole for the
  // corner.
  test.each<[string, saved: unknown, place: [number, number]]>([
    ['where it was left', { shown: true, x: 200, y: 300 }, [200, 300]],
    ['on the second screen', { shown: true, x: -900, y: 10 }, [-900, 10]],
    ['whole, though it was left half outside', { shown: true, x: 1290, y: 0 }, [1144, 0]],
    ['in the corner, when its screen is gone', { shown: true, x: 5000, y: 300 }, [1120, 764]],
    ['in the corner, when only one number is left', { shown: true, x: 200, y: 'low' }, [1120, 764]],
  ])('is %s', async (_, saved, place) => {
    const world = createWorld({ saved, displays: [oneDisplay, second] })
    await world.open(null)
    await world.clock.advance(100)
    expect(await world.place()).toEqual([...place, 296, 72])
  })

  test('follows the pointer and the arrow keys, stays on the screen, and is kept when the person lets go', async () => {
    const world = createWorld()
    await world.shown(await world.open(null))
    const move = async (step: object) => {
      await world.panelPage().send('vl:floating-move', step)
      return (await world.place()).slice(0, 2)
    }
    // A move without a start before it is passed over; the window is still in its corner.
    expect(await move({ phase: 'move', dx: -50, dy: 0 })).toEqual([1120, 764])
    await move({ phase: 'start' })
    // Counted from where the start found it: 1120 - 100 and 764 - 10.
    expect(await move({ phase: 'move', dx: -100, dy: -10 })).toEqual([1020, 754])
    // Again from the start and not from the last step: 764 - 20 is 744, while adding up would give
    // 734. To the right it stops at 1440 - 296 = 1144.
    expect(await move({ phase: 'move', dx: 5000, dy: -20 })).toEqual([1144, 744])
    // Nothing is written while the pointer is still down; the place is kept at the end.
    expect(world.kept().x).toBe(null)
    await move({ phase: 'end' })
    expect(world.kept()).toMatchObject({ x: 1144, y: 744 })
    // A nudge needs no start and counts from the present place: 1144 - 40 and 744 + 10. It is kept
    // at once.
    expect(await move({ phase: 'nudge', dx: -40, dy: 10 })).toEqual([1104, 754])
    // A step this large is refused, not cut to fit; cutting would have put the window at 1144.
    expect(await move({ phase: 'nudge', dx: 999, dy: 0 })).toEqual([1104, 754])
    expect(world.kept()).toMatchObject({ x: 1104, y: 754 })
  })

  test('is the same again after the window has grown, upwards where there is no room', async () => {
    const world = createWorld({ saved: { x: 500, y: 760 } })
    await world.shown(await world.open(null))
    const grow = async (height: number) => {
      await world.panelPage().send('vl:floating-size', height)
      return world.place()
    }
    // From 760 a height of 480 would reach 1240, below the edge at 860, so the top moves up to 860
    // - 480 = 380.
    expect(await grow(480)).toEqual([500, 380, 296, 480])
    // A height of 481 is not taken, and the window stays as it was; 480 is the most.
    expect(await grow(481)).toEqual([500, 380, 296, 480])
    // There is room again, as 760 + 90 is 850, and the window returns to 760. Growing must
    // therefore not overwrite the place that the person chose.
    expect(await grow(90)).toEqual([500, 760, 296, 90])
  })

  test('is also the person’s choice when they move it by other means', async () => {
    const world = createWorld()
    await world.shown(await world.open(null))
    await world.shell.person.moves(world.panel()!, { x: 40, y: 600 })
    expect(world.kept()).toMatchObject({ x: 40, y: 600 })
    // Growing moves it up for a while, since 600 + 480 is more than 860. Back at 72 it must stand
    // at 600 again, where the person put it.
    await world.panelPage().send('vl:floating-size', 480)
    await world.panelPage().send('vl:floating-size', 72)
    expect(await world.place()).toEqual([40, 600, 296, 72])
  })
})

describe('asking from anywhere', () => {
  const modes = (world: ReturnType<typeof createWorld>) => world.panelPage().pushed('vl:floating-mode')

  test('opens the window with the keyboard, for this one question', async () => {
    const world = createWorld()
    const { shell, clock, panel } = world
    // Without a main window the shortcut opens nothing.
    await shell.person.presses('Control+Alt+Space')
    expect(panel()).toBe(null)
    await world.open(null)
    await shell.person.focuses(null)
    await shell.person.presses('Control+Alt+Space')
    await clock.advance(100)
    // The window has the keyboard before its page listens. Until then no mode is sent, and what is
    // typed is held so that the first letters aren't lost.
    expect([panel()!.focused, modes(world), shell.seen.keepsTyped]).toEqual([true, [], true])
    await world.panelPage().send('vl:floating-ready')
    expect([modes(world), shell.seen.keepsTyped]).toEqual([[['ask']], false])
    await world.panelPage().send('vl:floating-collapse')
    // It was opened for one question and not to stay, so collapsing puts it away and the kept wish
    // was never set.
    expect([panel(), world.floating.handlers['vl:floating-prefs-get']().shown]).toEqual([null, false])
  })

  test('brings a window that was put away back as it was, within ten minutes', async () => {
    const world = createWorld()
    const { shell, clock } = world
    const main = await world.open(null)
    await world.shown(main)
    // Held on to here, because `panel()` finds no hidden window.
    const kept = world.panel()!
    const page = shell.pageOf(kept)
    await page.invoke('vl:floating-hide')
    // One millisecond short of ten minutes: the window is hidden but still there, and a snapshot
    // published now is not sent to it.
    await clock.advance(599_999)
    await world.pageOf(main).send('vl:floating-publish', snapshot('Mia'))
    expect([kept.visible, kept.closed, page.pushed('vl:floating-snapshot')]).toEqual([false, false, []])
    await shell.person.presses('Control+Alt+Space')
    await clock.advance(600_000)
    // It is the same window. A full ten minutes after its return it is still open, so coming back
    // has called off the closing.
    expect([world.panel(), kept.focused, modes(world)]).toEqual([kept, true, [['away'], ['back'], ['ask']]])
    // What was published while it was away arrives once it is back.
    expect(world.shownNames()).toEqual(['Mia'])
    await page.send('vl:floating-collapse')
    await clock.advance(600_000)
    // Put away again, it gets a new ten minutes and is closed at their end.
    expect(kept.closed).toBe(true)

    // Where the system can't hide a window, putting it away closes it at once, without the ten
    // minutes. The call may fail along with its page, hence the empty `catch`.
    const without = createWorld({ lacks: ['hide'] })
    await without.shown(await without.open(null))
    const lost = without.panel()!
    without
      .panelPage()
      .invoke('vl:floating-hide')
      .catch(() => {})
    await without.clock.advance(0)
    expect(lost.closed).toBe(true)
  })

  test('only turns to the question where the window is there to stay', async () => {
    const world = createWorld()
    const main = await world.open(null)
    await world.shown(main)
    // It stays pinned: asking here doesn't turn a lasting window into one for a single question.
    expect(await world.pageOf(main).invoke('vl:floating-ask')).toMatchObject({ open: true, pinned: true })
    await world.clock.advance(0)
    expect([world.panel()!.focused, modes(world)]).toEqual([true, [['ask']]])
    await world.panelPage().send('vl:floating-collapse')
    await world.clock.advance(0)
    // Collapsing leaves it on the screen and gives the keyboard back to the main window.
    expect([world.panel()!.visible, main.window.focused]).toEqual([true, true])
  })

  test('by other keys, once these are free', async () => {
    const world = createWorld({ taken: ['Alt+A'] })
    const set = world.floating.handlers['vl:floating-prefs-shortcut']
    const usual = {
      shown: false,
      accelerator: 'Control+Alt+Space',
      fallback: 'Control+Alt+Space',
      held: true,
      everywhere: true,
    }
    expect(await set(null!, 'alt+a')).toEqual({ prefs: usual, problem: 'taken' })
    expect(await set(null!, 'Shift+A')).toEqual({ prefs: usual, problem: 'invalid' })
    // Neither refusal has cost anything: the old shortcut is still held.
    expect(world.shell.seen.shortcuts).toEqual(['Control+Alt+Space'])

    // Other spellings are accepted and brought into one form: `option+b` becomes `Alt+B`, for the
    // system and for the file alike.
    expect(await set(null!, 'option+b')).toEqual({ prefs: { ...usual, accelerator: 'Alt+B' }, problem: null })
    expect([world.shell.seen.shortcuts, world.kept().accelerator]).toEqual([['Alt+B'], 'Alt+B'])
    // Null means the usual shortcut. It is kept as null and not as the keys themselves.
    expect((await set(null!, null)).prefs).toEqual(usual)
    expect(world.kept().accelerator).toBe(null)
    await world.shell.app.exit(0)
    expect(world.shell.seen.shortcuts).toEqual([])
  })

  test('a shortcut that another program holds is a problem; a system without any is none', async () => {
    // The kept spelling is brought into form as well, so the problem and the settings both name
    // `Alt+B`.
    const world = createWorld({ taken: ['Alt+B'], saved: { accelerator: 'alt+b' } })
    await world.clock.advance(0)
    expect(world.problems).toEqual([
      'floating shortcut: Alt+B is held by another app; Ask Vuzez stays in the menu without it.',
    ])
    expect(world.floating.handlers['vl:floating-prefs-get']()).toMatchObject({ accelerator: 'Alt+B', held: false })

    const without = createWorld({ lacks: ['shortcuts'] })
    // No problem is told, since the person can do nothing about it: the choice is kept, and `held`
    // and `everywhere` say that it has no effect.
    const { prefs, problem } = await without.floating.handlers['vl:floating-prefs-shortcut'](null!, 'Alt+C')
    expect(prefs).toMatchObject({ accelerator: 'Alt+C', held: false, everywhere: false })
    expect([problem, without.problems]).toEqual([null, []])
  })

  test('is in the menu, by the name that the Vuzez has', async () => {
    const world = createWorld()
    await world.clock.advance(0)
    const items = () =>
      world.floating
        .floatingMenuItems()
        .map((item: MenuItem) => (item.kind === 'separator' ? [] : [item.label, item.accelerator]))
    expect(items()).toEqual([
      ['Show on desktop', undefined],
      ['Ask Vuzez', 'Control+Alt+Space'],
    ])
    const main = await world.open(null)
    const before = world.changes()
    await world.pageOf(main).send('vl:floating-publish', snapshot('Mia'))
    await world.pageOf(main).send('vl:floating-publish', snapshot('Mia', { unread: 1 }))
    // Two snapshots and one change: the second differs just in `unread`, which the menu doesn't
    // show, so the menu isn't made anew.
    expect([items()[1], world.changes() - before]).toEqual([['Ask Mia', 'Control+Alt+Space'], 1])
    const [toggle] = world.floating.floatingMenuItems()
    // The label turns over at once, before the clock moves and the window is there.
    if (toggle?.kind !== 'separator') toggle?.run?.(null)
    expect(items()[0]).toEqual(['Hide from desktop', undefined])
  })
})

describe('what it shows', () => {
  test('comes from the main window that was used last, and at once from the next when that one closes', async () => {
    const world = createWorld()
    const { shell, pageOf, floating } = world
    const [one, two] = [await world.open(null), await world.open(null)]
    await shell.person.focuses(one.window)
    await pageOf(one).send('vl:floating-publish', snapshot('One'))
    await pageOf(two).send('vl:floating-publish', snapshot('Two'))
    await world.shown(one)
    expect(world.shownNames()).toEqual(['One'])
    await pageOf(two).send('vl:floating-publish', snapshot('Two again'))
    await shell.person.focuses(two.window)
    // `Two` never appears: what a window publishes while another is followed is remembered, and
    // the latest of it is shown when its turn comes.
    expect([world.shownNames(), floating.followedMainWindow()]).toEqual([['One', 'Two again'], two.window])
    // The floating window is no main window, so giving it the keyboard must not change whom it
    // follows.
    await shell.person.focuses(world.panel())
    expect(floating.followedMainWindow()).toBe(two.window)
    await two.window.destroy()
    // The last snapshot of the first window was remembered and is sent without its page publishing
    // again.
    expect(world.shownNames()).toEqual(['One', 'Two again', 'One'])
  })

  test('includes conversations that wait for approval; what is no such record changes nothing', async () => {
    const world = createWorld()
    const main = await world.open(null)
    await world.shown(main)
    const row = { id: 'x', title: 'Title', state: 'needs_you', mark: 'lantern' as const, word: 'Needs you' }
    const waiting = snapshot('Mia', { rows: [{ ...row, approvalId: 'a', subject: 'ls -l' }] })
    await world.pageOf(main).send('vl:floating-publish', waiting)
    // A record without a name doesn't pass the check. It is dropped silently, and the one before
    // stays.
    await world.pageOf(main).send('vl:floating-publish', { ...waiting, name: '' })
    expect(world.panelPage().pushed('vl:floating-snapshot')).toEqual([[waiting]])
  })
})

describe('what the person does there', () => {
  const image = { mime: 'image/png' as const, dataBase64: 'AAAA' }

  // The flag tells whether the main window has to come forward. Opening something needs it in
  // sight; an approval or a question is dealt with while it stays minimized.
  test.each<[FloatingCommand, forward: boolean]>([
    [{ kind: 'open', id: 'x' }, true],
    [{ kind: 'approve', id: 'x', approvalId: 'a', decision: 'deny' }, false],
    [{ kind: 'ask', text: 'Why?', folder: '/project', images: [image] }, false],
  ])('%j is carried out by the main window', async (command, forward) => {
    const world = createWorld()
    const [main, other] = [await world.open(null), await world.open(null)]
    await world.shown(main)
    await world.shell.person.minimizes(main.window)
    // Not awaited yet: the answer depends on the reply that the main window gives below.
    const reply = world.panelPage().invoke('vl:floating-command', command)
    await world.clock.advance(0)
    const [run] = world.pageOf(main).pushed('vl:floating-run')[0] as [{ nonce: string; command: FloatingCommand }]
    expect([run.command, main.window.minimized]).toEqual([command, !forward])
    // The right nonce from the wrong window. If it counted, the answer would be `ok: true` and not
    // the refusal that follows.
    await world.pageOf(other).send('vl:floating-reply', run.nonce, { ok: true })
    await world.pageOf(main).send('vl:floating-reply', run.nonce, { ok: false, message: 'Not now' })
    expect(await reply).toEqual({ ok: false, message: 'Not now' })
  })

  test('gets a no when nobody answers, or the window that should is gone', async () => {
    const world = createWorld()
    const [main, other] = [await world.open(null), await world.open(null)]
    await world.shown(main)
    const ask = () => {
      // A box that can be looked at while the answer is still open; null means that none has come.
      const answer = { is: null as unknown }
      void world
        .panelPage()
        .invoke('vl:floating-command', { kind: 'home' })
        .then((reply) => (answer.is = reply))
      return answer
    }
    const late = ask()
    // The limit is 20 seconds: nothing one millisecond before it, a no exactly at it.
    await world.clock.advance(19_999)
    expect(late.is).toBe(null)
    await world.clock.advance(1)
    expect(late.is).toEqual({ ok: false })
    const lost = ask()
    await world.clock.advance(0)
    await main.window.destroy()
    await world.clock.advance(0)
    // The no comes without the 20 seconds, and the command isn't handed to the other main window,
    // though that one is still open.
    expect([lost.is, other.window.closed]).toEqual([{ ok: false }, false])
  })
})

// For each channel, the page that may use it and the answer that anybody else gets.
test.each([
  ['vl:floating-state', 'main', null],
  ['vl:floating-set', 'main', null],
  ['vl:floating-ask', 'main', null],
  ['vl:floating-command', 'floating', { ok: false }],
  ['vl:floating-hide', 'floating', null],
] as const)('%s refuses a frame in the %s page, a foreign page, and values that don’t fit', async (name, who, no) => {
  const world = createWorld()
  const main = await world.open(null)
  await world.shown(main)
  const side = who === 'main' ? world.pageOf(main) : world.panelPage()
  const { page } = side
  // The frame has the same address as its page, so being a frame is the one thing that can get it
  // refused.
  const { frame } = await side.openFrame({ url: page.url })
  const values = sampleOf(name)
  const answer = world.answers.get(name)!
  // The handler is called directly, so that page, frame and address can be combined freely. The
  // values are good ones; the refusal is due to the caller.
  expect(await answer({ page, frame, url: page.url }, ...values)).toEqual(no)
  const elsewhere = page.url.replace('app://ridavuz', 'https://example.org')
  // Now the frame is right and the address is not.
  expect(await answer({ page, frame: page.mainFrame, url: elsewhere }, ...values)).toEqual(no)
  // The caller is the right one here, so a value too many rejects the call instead of getting the
  // quiet answer.
  await expect(side.invoke(name, ...values, 1)).rejects.toThrow('Too big')
  if (values.length > 0) await expect(side.invoke(name, { surprise: true })).rejects.toThrow()
  // The calls that would put the window away were among those refused, so it must still be there.
  expect(world.panel()).not.toBeNull()
})

test('nobody else can use its channels', async () => {
  const world = createWorld()
  const main = await world.open(null)
  await world.shown(main)
  // Has an address of the app but is neither a main window nor the floating page; the address
  // alone opens no channel.
  const stranger = world.shell.pageOf(await world.shell.openWindow({ url: 'app://ridavuz/index.html#/gallery' }))
  const [own, panel] = [world.pageOf(main), world.panelPage()]
  // The floating page is among them: it has no more right to the main window's channels than the
  // stranger.
  for (const page of [stranger, panel]) {
    for (const channel of ['vl:floating-state', 'vl:floating-ask']) expect(await page.invoke(channel)).toBe(null)
    expect(await page.invoke('vl:floating-set', false)).toBe(null)
    await page.send('vl:floating-publish', snapshot('Eve'))
  }
  for (const page of [stranger, own]) {
    expect(await page.invoke('vl:floating-command', { kind: 'home' })).toEqual({ ok: false })
    expect(await page.invoke('vl:floating-hide')).toBe(null)
    await page.send('vl:floating-size', 480)
    await page.send('vl:floating-move', { phase: 'nudge', dx: -10, dy: 0 })
  }
  // Still in the corner and at its first height, so neither the size nor the nudge got through.
  expect(await world.place()).toEqual([1120, 764, 296, 72])
  expect([panel.pushed('vl:floating-snapshot'), own.pushed('vl:floating-run')]).toEqual([[], []])
  // From callers that may use the channel, bad values are an error and not the quiet refusal
  // above.
  await expect(own.invoke('vl:floating-set', 'yes')).rejects.toThrow('expected boolean')
  await expect(panel.invoke('vl:floating-command', { kind: 'ask', text: ' ' })).rejects.toThrow('Too small')

  // A page that has gone elsewhere is no floating page any more.
  await panel.goTo('app://ridavuz/index.html#/settings')
  expect(await panel.invoke('vl:floating-command', { kind: 'home' })).toEqual({ ok: false })
})
