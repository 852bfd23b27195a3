/*
 * Drives the real quit flow on a fake shell whose clock moves only by hand, with Engines that the
 * tests move themselves. Each test builds a world, opens its windows, changes what pages, Engines
 * or terminals answer, and then starts a quit, a signal, an update or a reload. The answers are
 * looked up on the shared world object when the flow asks, so a test can change them halfway. What
 * happened is read back from the log, the dialogs, the Engines' own logs and the shell's ending,
 * usually after the clock has moved so that due timers have run.
 */
import { EventEmitter } from 'node:events'
import { describe, expect, test } from 'vitest'
import type { DraftsStatus } from '#core/records/application.ts'
import { createFakeShell, type FakePage, type FakeShellOptions } from '#desktop/fake/fakeShell.ts'
import { HOST_CATALOG, type HostTextKey } from '#main/texts/english.ts'
import type { WindowContext, WindowContexts } from '#main/windows/context.ts'
import { createHandMovedEngine, type HandMovedEngine } from '#main/windows/testing/engines.ts'
import { createQuit, type OwnProcess } from './quit.ts'

const saved: DraftsStatus = { saved: true, active: false }
/**
 * Not saved is enough to bring up the warning of `confirmDraftsSaved`, even though nothing is
 * active.
 */
const lost: DraftsStatus = { saved: false, active: false }

/** Windows whose pages answer `world.drafts`, each with an Engine, around the real flow. */
function createWorld(options: FakeShellOptions = {}) {
  const windowContexts: WindowContexts = new Map()
  const log: string[] = []
  const world = {
    /** What a page answers; null: nothing at all. */
    drafts: (_: FakePage): DraftsStatus | null => saved,
    works: async () => false,
    /** An Engine is just starting. */
    starts: false,
    /** The agent has started a server. */
    serves: false,
    automations: [] as string[],
    /** How stopping the terminals goes. */
    terminals: async () => {},
    runsInTerminal: false,
  }
  const shell = createFakeShell({
    ...options,
    script(page) {
      // The page sends back the word it was asked with, since the host finds the open question by
      // it. With null it stays silent, and only the time limit, a crash or a closed window settles
      // the question.
      page.listen('vl:check-drafts', (check) => {
        const status = world.drafts(page)
        if (status) void page.invoke('vl:drafts-checked', check, status)
      })
    },
  })
  // Emitting a signal's name here reaches the handlers that `installQuitHandlers` puts on it.
  // `exit` only writes to the log, so the test run itself goes on.
  const own = Object.assign(new EventEmitter(), { pid: 1, exit: (code: number) => void log.push(`exit ${code}`) })
  const engines: HandMovedEngine[] = []
  let checks = 0
  const quit = createQuit({
    shell,
    clock: shell.clock,
    // Counted words make the questions predictable: the first three are check-1 to check-3, which
    // lets a page try to answer a question that isn't its own.
    uuid: () => `check-${++checks}`,
    windowContexts,
    texts: {
      hostTranslate: (key: HostTextKey) => HOST_CATALOG[key],
      hostTranslatePlural: (key, count) => `${key} ${count}`,
    },
    process: own as unknown as OwnProcess,
    engines: () => ({
      allEngines: () => engines,
      anyRunningWork: () => world.works(),
      whatRuns: async () => ({
        starts: world.starts,
        works: await world.works(),
        commands: world.serves ? ['server --port 1'] : [],
      }),
      resetEngines: () => void log.push('new Engines'),
      releaseChromeTarget: async () => {},
    }),
    services: {
      abandonSignIn: async () => void log.push('sign-in abandoned'),
      stopComputerUse: async () => {},
      stopAllTerminals: () => world.terminals(),
      programsInTerminals: () => (world.runsInTerminal ? ['vite'] : []),
      destroyTray: () => void log.push('tray gone'),
      noteProblem: (kind, detail) => void log.push(`${kind}: ${detail}`),
      logError: (context, error) => void log.push(`${context}: ${error}`),
    },
  })
  // Must run before a test sends a signal or a quit request, because the flow hears of neither
  // without it.
  quit.installQuitHandlers()
  // The context comes from the page that sent the answer, not from what it says.
  // `receiveDraftsChecked` compares that page with the one it asked.
  shell.bridge.handle('vl:drafts-checked', ({ page }, check, status) =>
    quit.receiveDraftsChecked(windowContexts.get(page.id)!, check as string, status as DraftsStatus),
  )

  async function open() {
    const engine = createHandMovedEngine(`/project/${engines.length}`)
    // `activeAutomationCount` passes over Engines that aren't launched, so the routines of an
    // Engine left out of this state might not be counted.
    engine.becomes({ state: 'ready', source: 'launched' })
    // Every Engine gives the same list. Two windows with routines a and b still count as 2, not 4,
    // because the ids go through a set.
    engine.activeAutomationIds = async () => world.automations
    engines.push(engine)
    const window = await shell.openWindow()
    const context: WindowContext = {
      window,
      slot: '',
      folder: null,
      engine,
      unwatch() {},
      startCommit: undefined,
      updated: false,
      subscriptions: new Map(),
    }
    // Keyed by the page's id, because the handler for answers looks the context up by it. A window
    // that isn't in the map would not be asked either.
    windowContexts.set(window.page.id, context)
    return context
  }
  // This adds to `world` and returns the same object, so a test that sets `world.drafts` on the
  // result changes what the pages answer.
  return Object.assign(world, {
    shell,
    quit,
    log,
    open,
    signal: (name: string) => own.emit(name),
    stopped: () => engines.map((engine) => engine.log.includes('stop')),
    /** The dialogs so far: what they say, and whether they still stand. */
    asked: () => shell.seen.dialogs.map(({ options: { message }, open: stands }) => (stands ? [message] : message)),
  })
}

const unsaved = HOST_CATALOG['composer.save_failed']
const running = HOST_CATALOG['workspace.stop_running_tasks_and_quit']

test('all pages are asked at once, and each speaks for itself', async () => {
  const world = createWorld()
  const [one, two, three] = [await world.open(), await world.open(), await world.open()]
  const answers = new Map([
    [one.window.page, saved],
    [two.window.page, lost],
    [three.window.page, { saved: true, active: true }],
  ])
  world.drafts = ({ page, invoke }) => {
    // It tries to speak for the others, which changes nothing.
    if (page === one.window.page) for (const other of [2, 3]) void invoke('vl:drafts-checked', `check-${other}`, saved)
    return answers.get(page)!
  }
  // Saved needs all pages and active needs just one: the second page makes saved false, the third
  // makes active true. Had the first page's answers for check-2 and check-3 counted, saved would
  // be true.
  expect(await world.quit.checkDraftsSaved(null)).toEqual({ saved: false, active: true })
  expect(await world.quit.checkDraftsSaved(one)).toEqual(saved)
})

// With `afterMs` 0 the thing happens before the question, otherwise while it stands. The number is
// also the time by which the status must be there.
test.each<[page: string, happens: (page: FakePage) => unknown, status: DraftsStatus, afterMs: number]>([
  ['that says nothing', () => {}, { saved: false, active: true }, 5000],
  ['that has crashed', (page) => page.crashes(), saved, 0],
  ['that crashes over the question', (page) => page.page.crash(), saved, 10],
  ['that is closed over the question', (page) => page.page.window!.destroy(), saved, 10],
])('a page %s', async (_, happens, status, afterMs) => {
  const world = createWorld()
  const { window } = await world.open()
  world.drafts = () => null
  const page = world.shell.pageOf(window)
  if (afterMs === 0) await happens(page)
  let answer: DraftsStatus | undefined
  // Not awaited, since a silent page is settled only by the clock, which moves further down.
  void world.quit.checkDraftsSaved(null).then((given) => (answer = given))
  if (afterMs > 0) void happens(page)
  // For the silent page this stops at 4999 ms, where no answer may exist yet; the one millisecond
  // after it reaches the limit of 5000.
  await world.shell.clock.advance(Math.max(0, afterMs - 1))
  if (afterMs === 5000) expect(answer).toBeUndefined()
  await world.shell.clock.advance(1)
  expect(answer).toEqual(status)
})

test('a page that was just loading hears the question when it is there', async () => {
  const world = createWorld()
  const { window } = await world.open()
  void window.page.reload()
  world.drafts = () => null
  // Left open so that the answer can change and the clock can move while the question stands. When
  // the page has loaded, the same question is pushed again; without that, 100 ms would bring no
  // answer and the test would hang.
  const answer = world.quit.checkDraftsSaved(null)
  world.drafts = () => lost
  await world.shell.clock.advance(100)
  expect(await answer).toEqual(lost)
})

describe('quitting', () => {
  test('stops everything and ends, without a question when there is none to ask', async () => {
    const { shell, open, stopped, asked, log } = createWorld()
    await open()
    await open()
    await shell.person.quits()
    // The first request is refused, and the shell is told to quit by a timer of 0 ms once all is
    // stopped. The ending shows only after the clock has run it.
    await shell.clock.advance(0)
    expect([stopped(), asked(), shell.seen.ending]).toEqual([[true, true], [], { code: 0, relaunch: null }])
    expect(log).toEqual(['sign-in abandoned', 'tray gone'])
  })

  test.each<[reason: string, change: (world: ReturnType<typeof createWorld>) => void, message: string, button: string]>(
    [
      ['a message waits', (world) => (world.drafts = () => ({ saved: true, active: true })), running, 'Stop and quit'],
      ['an Engine works', (world) => (world.works = async () => true), running, 'Stop and quit'],
      ['a program runs in a terminal', (world) => (world.runsInTerminal = true), running, 'Stop and quit'],
      ['an Engine says nothing', (world) => (world.works = () => new Promise(() => {})), running, 'Stop and quit'],
      ['routines run', (world) => (world.automations = ['a', 'b']), 'workspace.automations_wont_run 2', 'Quit'],
    ],
  )('asks first when %s', async (_, change, message, button) => {
    const world = createWorld()
    const { shell, stopped, asked } = world
    await world.open()
    await world.open()
    change(world)
    await shell.person.quits()
    // The second request finds a quit under way and returns at once, so one dialog stands, not
    // two.
    await shell.person.quits()
    // An Engine that says nothing counts as busy only after 2000 ms, and the question waits for
    // that.
    await shell.clock.advance(2000)
    expect(asked()).toEqual([[message]])
    // Any answer but the first button ends the attempt before a single stop is called, and frees
    // the flow for the next quit.
    await shell.seen.dialogs[0]!.answer(null)
    await shell.clock.advance(0)
    expect([stopped(), shell.seen.ending]).toEqual([[false, false], null])

    shell.person.willAnswer(button)
    await shell.person.quits()
    await shell.clock.advance(2100)
    expect([stopped(), shell.seen.ending?.code]).toEqual([[true, true], 0])
  })

  test('asks where the person can see it', async () => {
    const world = createWorld()
    const { shell } = world
    const [hidden, shown] = [await world.open(), await world.open()]
    world.works = async () => true
    await hidden.window.hide()
    // With no window in focus, the choice falls to the first one in the list that is visible and
    // not minimized, here the second.
    await shell.person.focuses(null)
    void world.quit.quitWithConfirmation()
    await shell.clock.advance(0)
    // The question has to be answered first: while it stands, a second `quitWithConfirmation`
    // would return without asking.
    await shell.seen.dialogs[0]!.answer(null)
    await shown.window.hide()
    await shell.clock.advance(0)
    void world.quit.quitWithConfirmation()
    await shell.clock.advance(0)
    expect(shell.seen.dialogs.map(({ on }) => on)).toEqual([shown.window, null])
  })

  test('goes on after a page has crashed', async () => {
    const { shell, open } = createWorld()
    const { window } = await open()
    await open()
    await shell.pageOf(window).crashes()
    await shell.person.quits()
    // No time needs to pass, because a crashed page counts as having nothing left. If it were
    // waited for, it would take 5000 ms and then bring up the warning.
    await shell.clock.advance(0)
    expect(shell.seen.ending?.code).toBe(0)
  })

  test('can be called off when the Engines have stopped: every window gets one again', async () => {
    const world = createWorld()
    const { shell, quit, log } = world
    await world.open()
    // What the person writes while the Engines stop finds no room on the disk.
    world.terminals = async () => void (world.drafts = () => lost)
    // The first answer makes the check run again, which fails again and brings the second dialog;
    // the second answer calls the quit off.
    shell.person.willAnswer('Try again', 'Cancel')
    await shell.person.quits()
    await shell.clock.advance(0)
    expect([world.asked(), log.at(-1)]).toEqual([[unsaved, unsaved], 'new Engines'])
    // All three must be back to rest, or the quit below would be ignored.
    expect([shell.seen.ending, quit.isQuitting(), quit.isStopping()]).toEqual([null, false, false])

    world.drafts = () => saved
    world.terminals = async () => {}
    await shell.person.quits()
    await shell.clock.advance(0)
    expect(shell.seen.ending?.code).toBe(0)
  })

  test('is not held up by something that never stops', async () => {
    const world = createWorld()
    await world.open()
    world.terminals = () => new Promise(() => {})
    await world.shell.person.quits()
    expect(world.quit.isStopping()).toBe(true)
    // Exactly the limit for stops in a quit. The overrun is logged as a failure and does not keep
    // the application from ending.
    await world.shell.clock.advance(15_000)
    expect(world.shell.seen.ending?.code).toBe(0)
  })
})

describe('a signal', () => {
  test('ends everything within 14 s, whatever hangs and whatever is being asked', async () => {
    const world = createWorld()
    const { shell, log } = world
    await world.open()
    world.works = async () => true
    void world.quit.quitWithConfirmation()
    await shell.clock.advance(0)
    expect(world.asked()).toEqual([[running]])

    world.drafts = () => null
    world.terminals = () => new Promise(() => {})
    // Asking the shell to quit now does nothing, so the end has to come from the last step, the
    // exit of the process.
    shell.app.quit = () => {}
    world.signal('SIGTERM')
    // A second signal joins the forced quit that already runs. Otherwise the sign-in would be
    // abandoned twice in the log.
    world.signal('SIGHUP')
    // The silent page uses up its 3000 ms and the terminals their 5000 ms. At 8000 the tray goes,
    // but the windows get another 3000 ms to close by themselves.
    await shell.clock.advance(8000)
    expect([world.stopped(), log]).toEqual([[true], ['sign-in abandoned', 'tray gone']])
    expect(shell.windows.all()).toHaveLength(1)
    await shell.clock.advance(3000)
    expect(shell.windows.all()).toEqual([])
    // Windows were destroyed at 11000 ms; the exit follows 3000 ms later, at 14000.
    await shell.clock.advance(3000)
    expect(log.at(-1)).toBe('exit 0')
  })

  test('waits for an Engine that a quit is just stopping', async () => {
    const world = createWorld()
    const { shell } = world
    const { engine } = await world.open()
    let ended = () => {}
    const end = new Promise<void>((done) => (ended = done))
    let calls = 0
    // Only the first stop hangs. The second, from the signal, is done at once, so whatever still
    // holds the end back is the wait for the stops begun earlier.
    engine!.stop = () => (calls++ === 0 ? end : Promise.resolve())
    await shell.person.quits()
    world.signal('SIGTERM')
    await shell.clock.advance(2000)
    // After 2000 ms the forced quit is still within its 5000 ms for stops, so it waits for the
    // first stop instead of giving up on it.
    expect([calls, shell.seen.ending]).toEqual([2, null])
    ended()
    await shell.clock.advance(0)
    // The quit that was interrupted must not give the windows new Engines, since the forced one is
    // already ending the application.
    expect([shell.seen.ending?.code, world.log.includes('new Engines')]).toEqual([0, false])
  })

  test('before there is a browser ends at once', async () => {
    const { shell, signal } = createWorld({ ready: false })
    // Without a ready shell the signal takes the short way: no page is asked, and the shell exits
    // directly.
    signal('SIGINT')
    await shell.clock.advance(0)
    expect(shell.seen.ending?.code).toBe(0)
  })
})

describe('making way for an update', () => {
  async function start() {
    const world = createWorld()
    await world.open()
    const steps: string[] = []
    const over = new AbortController()
    const update = {
      endsCommands: false,
      signal: over.signal,
      prepare: async () => void steps.push('prepare'),
      install: () => void steps.push('install'),
    }
    // The spread copies the members of `world`, so changes to what pages or Engines answer must be
    // made on `world` itself to reach the flow.
    return { ...world, world, steps, update, callOff: () => over.abort() }
  }

  test('stops, installs and ends', async () => {
    const { world, steps, update, stopped, quit } = await start()
    expect(await quit.shutdownForUpdate(update)).toBe('ending')
    expect([steps, stopped(), quit.isQuitting(), world.asked()]).toEqual([['prepare', 'install'], [true], true, []])
  })

  test.each<[who: string, change: (world: ReturnType<typeof createWorld>) => void]>([
    ['somebody is at work', (world) => (world.works = async () => true)],
    ['an Engine is starting', (world) => (world.starts = true)],
  ])('asks nobody, and stops nothing while %s', async (_, change) => {
    const { world, steps, update, quit } = await start()
    change(world)
    expect(await quit.shutdownForUpdate(update)).toBe('busy')
    // An empty log shows that it turned back before the first step: not even the sign-in was given
    // up, and no Engine had to be replaced.
    expect([steps, world.stopped(), world.log, world.asked()]).toEqual([[], [false], [], []])
  })

  test('tells which commands it has to wait for, and ends them if it may', async () => {
    const { world, update, stopped, quit } = await start()
    Object.assign(world, { runsInTerminal: true, serves: true })
    expect(await quit.holdsUpdate(false)).toEqual({ commands: ['vite', 'server --port 1'] })
    expect([await quit.shutdownForUpdate(update), stopped()]).toEqual(['busy', [false]])
    // Whoever waits for an answer goes first.
    world.works = async () => true
    // Leave to end commands doesn't cover work: the hold remains, and its empty list says that
    // more than commands is in the way.
    expect(await quit.holdsUpdate(true)).toEqual({ commands: [] })
    void quit.quitWithConfirmation()
    await world.shell.clock.advance(0)
    Object.assign(world, { works: async () => false, runsInTerminal: false, serves: false })
    // Nothing runs any more, yet the open question about quitting holds the update by itself. It
    // is free once that is answered.
    expect(await quit.holdsUpdate(false)).toEqual({ commands: [] })
    await world.shell.seen.dialogs[0]!.answer(null)
    await world.shell.clock.advance(0)
    expect(await quit.holdsUpdate(false)).toBeNull()
    world.serves = true
    expect([await quit.shutdownForUpdate({ ...update, endsCommands: true }), stopped()]).toEqual(['ending', [true]])
  })

  test('comes back when the installer fails, and can be quit then', async () => {
    const { shell, quit, log, update } = await start()
    // `prepare` runs after the stops, so its failure leaves stopped Engines behind. They are
    // replaced before the error reaches the caller.
    const prepare = () => Promise.reject(new Error('no room'))
    await expect(quit.shutdownForUpdate({ ...update, prepare })).rejects.toThrow('no room')
    expect(log.at(-1)).toBe('new Engines')
    await shell.person.quits()
    await shell.clock.advance(0)
    expect(shell.seen.ending?.code).toBe(0)
  })

  test.each<[what: string, happens: (world: Awaited<ReturnType<typeof start>>) => void]>([
    ['is called off', ({ callOff }) => callOff()],
    ['is overtaken by a message', ({ world }) => void (world.drafts = () => ({ saved: true, active: true }))],
  ])('installs nothing when it %s while the Engines stop', async (_, happens) => {
    const started = await start()
    const { world, steps, update, quit, log } = started
    // Runs in the middle of the stops, after the first look for a hold has found nothing.
    world.terminals = async () => happens(started)
    expect(await quit.shutdownForUpdate(update)).toBe('busy')
    // Only `install` is ruled out: an update called off skips `prepare`, while one overtaken by a
    // message has already run it.
    expect([steps.includes('install'), log.at(-1), quit.isStopping()]).toEqual([false, 'new Engines', false])
  })
})

test('a page is loaded anew once it has stored what it has', async () => {
  const world = createWorld()
  const context = await world.open()
  const { shell, quit } = world
  const loads: string[] = []
  context.window.page.onLoaded(() => loads.push('loaded'))
  world.drafts = () => lost
  shell.person.willAnswer('Cancel')
  await quit.reloadWindow(context)
  expect(loads).toEqual([])
  world.drafts = () => saved
  void quit.reloadWindow(context)
  await shell.clock.advance(100)
  // A single retry shows that the cancelled attempt left the Engine alone as well as the page.
  expect([loads, (context.engine as HandMovedEngine).log]).toEqual([['loaded'], ['retry']])
})
