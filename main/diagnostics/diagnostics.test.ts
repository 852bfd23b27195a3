/*
 * Drives the diagnostics as a whole in a made-up world of shell, engines and clock, and looks at
 * what comes out: the list in memory, the files in a temporary folder, the dialogs and the log.
 * Time passes when a test advances the clock, while work that hangs on real promises or files is
 * waited for with `expect.poll`. A test that needs two runs of the application makes two worlds on
 * the same root, so the second finds what the first left on disk.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { temporaryFolder } from '#main/files/testing.ts'
import { listCrashDumps } from './reports.ts'
import { createTestDiagnostics } from './testing/world.ts'

/**
 * Reads the file and not the list in memory, so it shows what would survive if the process ended
 * now. It throws as long as nothing has been written.
 */
const saved = (folder: string) =>
  JSON.parse(readFileSync(join(folder, 'problems.json'), 'utf8')) as { detail: string }[]

describe('recent problems', () => {
  test('count what repeats, and forget the oldest', async () => {
    const { diagnostics, clock } = createTestDiagnostics()
    const { noteProblem, recentProblems } = diagnostics
    // A repeat counts only when it directly follows its like. The first three become one entry
    // that keeps the time of the first, and the "one" after "two" begins an entry of its own.
    for (const detail of ['one', 'one', 'one', 'two', 'one']) {
      noteProblem('Engine stopped', detail)
      await clock.advance(1000)
    }
    expect(recentProblems()).toEqual([
      { at: '2026-01-01T00:00:00.000Z', kind: 'Engine stopped', detail: 'one', repeats: 3 },
      { at: '2026-01-01T00:00:03.000Z', kind: 'Engine stopped', detail: 'two' },
      { at: '2026-01-01T00:00:04.000Z', kind: 'Engine stopped', detail: 'one' },
    ])
    // Three entries and 38 more make 41, one above the 40 that are kept, so the "one" with its
    // three repeats falls out and "two" comes first.
    for (let more = 0; more < 38; more++) noteProblem('Engine stopped', `more ${more}`)
    expect([recentProblems().length, recentProblems()[0]!.detail]).toEqual([40, 'two'])
  })

  test('are written at once, and then at most four times a second', async () => {
    const { diagnostics, folder, clock } = createTestDiagnostics()
    await clock.advance(1000)
    // Twenty problems 10 ms apart take 200 ms. The first is written at once, the others wait for
    // the quarter second to be over.
    for (let at = 0; at < 20; at++) {
      diagnostics.noteProblem('one', `${at}`)
      await clock.advance(10)
    }
    expect(saved(folder)).toHaveLength(1)
    // 200 ms and these 50 make 250, so the second write is due and brings the other nineteen
    // together.
    await clock.advance(50)
    expect(saved(folder)).toHaveLength(20)
    // The mask leaves the permission bits and drops the file type. Folder and file must be open to
    // their owner alone.
    expect([folder, join(folder, 'problems.json')].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600])
  })

  test('hold no secret, not even the half that a cut leaves', () => {
    const { diagnostics, secrets, root, problems } = createTestDiagnostics()
    const secret = 'quay-lantern-harbour'
    secrets.registerSecret(secret)
    // 1990 letters and a space leave 9 of the 2000 characters that a detail may have. Cutting
    // first would keep "quay-lant", which no longer matches the registered secret. Redacting first
    // leaves 9 characters of the mark instead.
    diagnostics.noteProblem('one', `${'x'.repeat(1990)} ${secret}`)
    // None of this was registered: the token and the address are known by their form, and the root
    // of the world is shortened to "~".
    diagnostics.noteProblem('two', `Bearer abcdefghijklmnopqrst of ada@example.org in ${root}/project`)
    expect(problems()).toEqual([`one: ${'x'.repeat(1990)} [redacted`, 'two: Bearer [redacted] of [email] in ~/project'])
  })

  test('include what host and pages log, which keeps its place', async () => {
    const { log, logger, problems, shell, open, happens, diagnostics } = createTestDiagnostics()
    // Lacks our prefix, so it reaches the log unchanged and is not noted.
    logger.error('somebody else')
    logger.warn('[ridavuz] low on', 7, 'things')
    // `logError` writes to the same hooked console, which is how its line gets into the list
    // without a call to `noteProblem`.
    diagnostics.logError('quit', new Error('stuck?token=abcdefgh'))
    expect(log).toEqual(['somebody else', '[ridavuz] low on 7 things', '[ridavuz] quit: Error: stuck?token=[redacted]'])
    const page = shell.pageOf((await open(null)).window)
    await page.says('error', '[ridavuz] a view failed')
    // From a page, errors with our prefix count. This one has the wrong level and the next one the
    // wrong beginning, and neither may show up below.
    await page.says('warning', '[ridavuz] no error')
    await page.says('error', 'a library')
    happens('unhandledRejection', new Error('forgotten'))
    await shell.computer.losesHelper({ name: 'GPU', reason: 'crashed', exitCode: 5 })
    // One character more than the 1000 this channel allows, so the expected detail is one shorter.
    // The handler makes no use of its context, hence the null.
    diagnostics.handlers['vl:note-failure'](null as never, 'turn', 'x'.repeat(1001))
    expect(problems()).toEqual([
      'logged warning: [ridavuz] low on 7 things',
      'logged error: [ridavuz] quit: Error: stuck?token=[redacted]',
      'logged error: [ridavuz] a view failed (app 0.10.5, development)',
      'unhandled rejection: Error: forgotten',
      'helper stopped: GPU crashed (exit code 5)',
      `turn failed: ${'x'.repeat(1000)}`,
    ])
  })
})

describe('the last run', () => {
  type World = ReturnType<typeof createTestDiagnostics>

  // `ends` is what happens to the first run after it noted a problem, and `ended` is what the
  // second run should read about it. Being killed needs no step: nothing gets the chance to mark
  // the end.
  test.each<[how: string, ends: (world: World) => unknown, ended: string | undefined]>([
    ['there was none', () => {}, undefined],
    ['was quit', ({ shell }) => shell.app.exit(0), 'normally'],
    ['was killed', () => {}, 'unexpectedly'],
    [
      'lost its browser',
      async ({ shell }) => {
        // The exit that follows is an orderly one, yet the run must not count as ended well,
        // because the lost browser took the windows with it.
        await shell.computer.losesBrowser()
        await shell.app.exit(1)
      },
      'unexpectedly',
    ],
    [
      'could not go on',
      async ({ shell, happens, clock }) => {
        shell.person.willAnswer('Quit')
        happens('uncaughtException', new Error('broken'))
        // Gives the report and the dialog their time, so that the exit comes after the error was
        // handled.
        await clock.advance(1000)
        await shell.app.exit(0)
      },
      'after an error',
    ],
  ])('%s', async (how, ends, ended) => {
    // Both worlds share this root, which makes the second one the next run of the same
    // installation.
    const root = temporaryFolder()
    if (how !== 'there was none') {
      const last = createTestDiagnostics({ root })
      last.diagnostics.noteProblem('Engine stopped', 'once')
      await last.clock.advance(250)
      await ends(last)
    }
    const { diagnostics, log } = createTestDiagnostics({ root })
    const record = diagnostics.lastRunRecord()
    // An end after an error was already explained to the person by a dialog, so it doesn't count
    // as unexpected.
    expect([record?.ended, diagnostics.lastRunUnexpected()]).toEqual([ended, ended === 'unexpectedly'])
    // What the last run noted belongs to its record and must not mix with the problems of this
    // run.
    expect(diagnostics.recentProblems()).toEqual([])
    if (ended) expect(record!.problems[0]).toMatchObject({ kind: 'Engine stopped', detail: 'once' })
    // Dismissing tells the windows as well, which is the one "host state" in the log, even when
    // there was nothing to dismiss.
    diagnostics.handlers['vl:dismiss-last-run']()
    expect([diagnostics.lastRunUnexpected(), log]).toEqual([false, ['host state']])
  })

  test('left notes of which only problems are taken', () => {
    const root = temporaryFolder()
    const folder = join(root, 'data', 'diagnostics')
    mkdirSync(folder, { recursive: true })
    // Passes as a problem, but each field needs work: the time is too long, the detail holds a
    // token and the repeats are no whole number.
    const good = { at: 'x'.repeat(50), kind: 'one', detail: 'Bearer abcdefghijklmnopqrst', repeats: 2.5 }
    const read = (text: string) => {
      writeFileSync(join(folder, 'problems.json'), text)
      return createTestDiagnostics({ root }).diagnostics.lastRunRecord()!.problems
    }
    // The null and the entry whose time is a number are dropped. The good one comes back with its
    // time cut to 40 characters and 2.5 repeats rounded down to 2, and a repeat count of 1 is left
    // out.
    const list = [null, { at: 1, kind: 'one', detail: '' }, good, { ...good, repeats: 1 }]
    const one = { at: 'x'.repeat(40), kind: 'one', detail: 'Bearer [redacted]' }
    expect(read(JSON.stringify(list))).toEqual([{ ...one, repeats: 2 }, one])
    // The last text is valid JSON, since padding with spaces doesn't harm it. It is its size that
    // makes it count as nothing.
    expect([read('{}'), read('broken'), read(JSON.stringify([good]).padEnd(600_000))]).toEqual([[], [], []])
  })
})

test('the whole text, without a secret in it', async () => {
  const world = createTestDiagnostics()
  const { shell, diagnostics, project, open, secrets, clock, folder } = world
  // The folder exists but holds no dump, which reads "0" and "none". That differs from the null
  // further down, where dumps aren't collected.
  Object.assign(shell.app, { crashDumps: folder })
  const bin = project('bin')
  writeFileSync(join(bin, 'ridavuz'), '', { mode: 0o755 })
  const { engine } = await open(project('quay'))
  await open(null)
  world.engines.of(project('quay')).becomes({
    state: 'ready',
    source: 'launched',
    version: '0.10.5',
    commit: '0123456789abcdef',
  })
  secrets.registerSecret(engine!.connection()!.token.padEnd(8, '-'))
  // Notes the problem and starts a report without waiting for it. The report turns up below among
  // the saved ones, with the key redacted in both places.
  diagnostics.reportProblem('engine', 'Engine stopped', 'exit status 3\nAPI_KEY=sk-abcdefghijklmnop')
  await clock.advance(900)
  const text = await diagnostics.buildDiagnosticsText({
    saved: true,
    models: ['  1. no Engine'],
    source: 'app',
    error: { password: 'hunter2hunter2', who: 'ada@example.org' },
  })
  // The version of Node.js depends on the machine that runs the test, so it is replaced. Further
  // lines of a detail are indented, the commit is cut to 12 digits, and 0.2 s plus the 900 ms
  // above give the 1.1 s of "Created".
  expect(text.replace(/Node\.js \S+/, 'Node.js 20')).toBe(`Ridavuz diagnostics
Created: 2026-01-01T00:00:01.100Z

App: 0.10.5 (development)
Runtime: Desktop shell 1.0.0, Chromium 156.0.0.0, Node.js 20
System: linux 6.1 x64, language en, up 1 s
Updates: not set up
Settings: usage reporting on; crash reports are kept on this computer and never sent
Account: not signed in
Engine executable: configured path, ~/bin/ridavuz
Windows: 2
  1. ~/quay — Engine launched · ready · 0.10.5 · commit 0123456789ab (visible)
  2. no folder — Engine no Engine (visible)
Model (each window's Engine; a session can choose another, shown with its failures):
  1. no Engine

Crash dumps (0, kept on this computer):
  none

Recent problems (1):
  2026-01-01T00:00:00.200Z Engine stopped: exit status 3
    API_KEY=[redacted]

Saved reports (1 newest):
  engine · 2026-01-01T00:00:00.200Z
    This problem (engine):
    Engine stopped: exit status 3
    API_KEY=[redacted]

This problem (app):
{ password:'[redacted]', who: '[email]' }
`)
  // The name is made of the time, with dashes for its colons and its dot, and of the source.
  expect(readdirSync(join(folder, 'reports'))).toEqual(['report-2026-01-01T00-00-00-200Z-engine.txt'])

  Object.assign(shell.app, { crashDumps: null })
  // Without options there are no saved reports, models or error in the text.
  const plain = await diagnostics.buildDiagnosticsText()
  expect(plain).toMatch(/^Crash dumps: not collected$/m)
  expect(plain).not.toContain('kept on this computer')
})

// In the second case the kind is "custom" but the route is "quay", so the entry with that
// `model_provider_id` counts and the "no" of the first entry must not appear.
test.each<[what: string, answer: () => Response | Promise<Response>, line: string]>([
  [
    'route and kind are one',
    () => Response.json({ current: 'tern', providers: [null, { id: 'tern', default_model: 'tern-3' }] }),
    'provider tern · default model tern-3',
  ],
  [
    'the route names another',
    () =>
      Response.json({
        current: 'custom',
        current_provider_id: 'quay',
        providers: [
          { id: 'custom', default_model: 'no' },
          { id: 'x', model_provider_id: 'quay' },
        ],
      }),
    'provider custom (quay) · default model not set',
  ],
  ['it says nothing useful', () => Response.json(null), 'provider unknown · default model not set'],
  ['it refuses', () => new Response('', { status: 503 }), 'not read (HTTP 503)'],
  ['it fails', () => Promise.reject(new TypeError('x')), 'not read (TypeError)'],
  ['it is silent', () => new Promise(() => {}), 'not read (TimeoutError)'],
])('the model of a window when %s', async (_, answer, line) => {
  const world = createTestDiagnostics()
  await world.open(world.project('quay'))
  world.engines.of(world.project('quay')).becomes({ state: 'ready' })
  // Behaves like a real fetch under an abort signal: whichever comes first wins, the answer or the
  // reason of the signal. So the silent case ends as a TimeoutError.
  world.answer = (_, options) =>
    Promise.race([
      answer(),
      new Promise<never>((_, late) =>
        options!.signal!.addEventListener('abort', () => late((options!.signal as AbortSignal).reason)),
      ),
    ])
  // Not awaited, because it doesn't settle before somebody answers the dialog. The text is read
  // from the dialog instead.
  void world.diagnostics.copyDiagnosticsText(null)
  await world.clock.advance(1500)
  await expect.poll(() => world.shell.seen.dialogs[0]?.options.detail).toContain(`  1. ${line}\n`)
})

test('the newest ten reports are kept, and a report that can’t be written is only logged', async () => {
  const { diagnostics, folder, clock, log } = createTestDiagnostics()
  // Twelve reports at the seconds 0 to 11. Ten stay, so the oldest left is the one of second 2.
  for (let at = 0; at < 12; at++) {
    await diagnostics.writeDiagnosticReport('app', `${at}`)
    await clock.advance(1000)
  }
  const names = readdirSync(join(folder, 'reports')).sort()
  expect([names.length, names[0]]).toEqual([10, 'report-2026-01-01T00-00-02-000Z-app.txt'])

  const broken = createTestDiagnostics()
  // A file where the folder should be makes each attempt to write a report fail.
  writeFileSync(join(broken.folder, 'reports'), '')
  expect(await broken.diagnostics.writeDiagnosticReport('app', 'x')).toBeNull()
  expect([log.length, broken.log[0]]).toEqual([0, expect.stringMatching(/report could not be written: Error/)])
})

test('crash dumps are found some folders down, the newest first', () => {
  const folder = temporaryFolder()
  mkdirSync(join(folder, 'a/b/c/d'), { recursive: true })
  // Three folders down is still found, four is too deep, and a file that is no dump is passed
  // over.
  const names = ['old.dmp', 'a/b/c/new.dmp', 'a/b/c/d/deep.dmp', 'a/note.txt']
  for (const [at, name] of names.entries()) {
    writeFileSync(join(folder, name), '123')
    // The place in the list serves as the time in seconds, so "new" is one second younger than
    // "old".
    utimesSync(join(folder, name), at, at)
  }
  expect(listCrashDumps(folder)).toEqual([
    { name: 'a/b/c/new.dmp', bytes: 3, time: '1970-01-01T00:00:01.000Z' },
    { name: 'old.dmp', bytes: 3, time: '1970-01-01T00:00:00.000Z' },
  ])
  expect([listCrashDumps(null), listCrashDumps(join(folder, 'none'))]).toEqual([[], []])
})

describe('conversations that can’t be read', () => {
  // Of these records two should count: the list, which is valid JSON but no record, and the half
  // one. The huge one isn't JSON either, yet it is left alone, as is the file without the "thr_"
  // prefix.
  function createRecords() {
    const folder = temporaryFolder()
    for (const name of ['threads', 'events']) mkdirSync(join(folder, name))
    const write = (name: string, text: string) => writeFileSync(join(folder, 'threads', name), text)
    write('thr_good.json', '{"id":"thr_good"}')
    write('thr_list.json', '[]')
    write('thr_half.json', '{"id":')
    write('thr_huge.json', 'x'.repeat(2 * 1024 * 1024))
    write('other.json', '')
    writeFileSync(join(folder, 'events', 'thr_half.jsonl'), '12345')
    return { folder, write }
  }

  test('are counted and noted once, until they can be', async () => {
    const { diagnostics, problems, log, clock } = createTestDiagnostics()
    const { folder, write } = createRecords()
    // Several engines can share one folder. Scanning it three times must not count or note a
    // conversation three times.
    for (let engine = 0; engine < 3; engine++) diagnostics.scanUnreadableSessions(folder)
    diagnostics.scanUnreadableSessions(join(folder, 'none'))
    // Still zero, since the scan does its work later and doesn't hold up whoever asked for it.
    expect(diagnostics.unreadableSessionCount()).toBe(0)
    await clock.advance(2000)
    await expect.poll(() => [diagnostics.unreadableSessionCount(), log]).toEqual([2, ['host state']])
    expect(problems().sort()).toEqual([
      'session unreadable: threads/thr_half.json: not valid JSON; event log kept (5 bytes)',
      'session unreadable: threads/thr_list.json: not a session record; no event log',
    ])
    // Once the record can be read the count falls to 1. The list keeps its two entries: it tells
    // what happened, and the record that is still broken isn't noted again.
    write('thr_half.json', '{"id":"thr_half"}')
    diagnostics.scanUnreadableSessions(folder)
    await clock.advance(2000)
    await expect.poll(() => [diagnostics.unreadableSessionCount(), problems().length]).toEqual([1, 2])
    diagnostics.clearUnreadableSessions()
    expect(diagnostics.unreadableSessionCount()).toBe(0)
  })
})

test('what the person may not miss is said as soon as there is a page', async () => {
  const { diagnostics, shell, open } = createTestDiagnostics()
  const said = () => shell.seen.dialogs.map(({ options }) => options.message)
  // There is no window yet, so the words wait for the first one and for its page to load.
  diagnostics.tellPerson(() => ({ message: 'early' }))
  expect(said()).toEqual([])
  await open(null)
  await expect.poll(said).toEqual(['early'])
  diagnostics.tellPerson(() => ({ message: 'late' }))
  await expect.poll(said).toEqual(['early', 'late'])
})

describe('a window whose page has crashed', () => {
  // Only prepares the window. Each test crashes the page itself, after it has set the answers or
  // the state it needs.
  async function crash() {
    const world = createTestDiagnostics()
    const { window } = await world.open(null)
    const page = world.shell.pageOf(window)
    const dialogs = () => world.shell.seen.dialogs.map(({ options }) => options.message)
    return { ...world, world, window, page, dialogs }
  }
  const gone = 'This window stopped unexpectedly.'

  test('can be reloaded, once the diagnostics are copied', async () => {
    const { shell, page, window, problems, folder, dialogs, clock } = await crash()
    // One answer for each dialog in turn. Copying leads back to the first question, which is why
    // it shows up twice.
    shell.person.willAnswer('Copy diagnostics', 'Copy', 'Close', 'Reload')
    await page.crashes()
    await expect.poll(dialogs).toEqual([gone, 'Copy diagnostics', 'Diagnostics are on your clipboard.', gone])
    await clock.advance(100)
    expect([window.page.crashed, problems()]).toEqual([false, ['window stopped: crashed (exit code 139)']])
    expect(shell.seen.clipboard).toContain('Ridavuz diagnostics\n')
    expect(shell.seen.dialogs[2]!.options.detail).toContain('support@ridavuz.invalid')
    expect(readdirSync(join(folder, 'reports'))[0]).toMatch(/-window\.txt$/)
  })

  test('is asked about again when the person doesn’t quit after all', async () => {
    const { shell, page, dialogs, log } = await crash()
    shell.person.willAnswer('Quit')
    await page.crashes()
    // In this world the request to quit is merely logged and the application goes on, so the
    // window without a page has to be asked about again.
    await expect.poll(dialogs).toEqual([gone, gone])
    expect([log, shell.seen.dialogs[1]!.open]).toEqual([['asks to quit'], true])
    await shell.person.closes(page.page.window!)
    expect(shell.seen.dialogs[1]!.open).toBe(false)
  })

  test('needs no word while the application ends', async () => {
    const { world, page, dialogs, problems } = await crash()
    // Must be set before the crash, because it is looked at first: neither a problem nor a dialog
    // may come of it.
    world.quitting = true
    await page.crashes()
    expect([dialogs(), problems()]).toEqual([[], []])
  })
})

describe('a window that doesn’t answer', () => {
  async function hang() {
    const world = createTestDiagnostics()
    const { window } = await world.open(null)
    const page = world.shell.pageOf(window)
    await page.hangs()
    await world.clock.advance(500)
    await expect.poll(() => world.shell.seen.dialogs.length).toBe(1)
    return { ...world, window, page, dialog: world.shell.seen.dialogs[0]! }
  }

  test('is waited for until it does', async () => {
    const { page, dialog, problems } = await hang()
    expect([dialog.open, dialog.options.message]).toEqual([true, 'This window isn’t responding.'])
    // The page itself ends the question by aborting its signal. The problem stays in the list.
    await page.answers()
    expect([dialog.open, problems()]).toEqual([false, ['window not responding: window 1']])
  })

  test('can be loaded anew without another question', async () => {
    const { shell, dialog, window, clock } = await hang()
    const loads: string[] = []
    window.page.onLoaded(() => loads.push('loaded'))
    // Reloading ends the page's process on purpose. That crash must be recognised as wanted, or
    // the dialog for a stopped window would follow as a second one.
    await dialog.answer('Reload')
    await clock.advance(100)
    expect([loads, window.page.crashed, shell.seen.dialogs.length]).toEqual([['loaded'], false, 1])
  })
})

describe('an error that nobody caught', () => {
  // Null is a dialog left without choosing a button, which counts as quitting.
  test.each([
    ['Restart', { relaunch: true }],
    ['Quit', { relaunch: false }],
    [null, { relaunch: false }],
  ])('%s', async (answer, { relaunch }) => {
    const { shell, happens, log, problems, open } = createTestDiagnostics()
    await open(null)
    shell.person.willAnswer(answer)
    happens('uncaughtException', new Error('first'))
    // Arrives while the first is being dealt with, so it is noted and opens no second dialog. The
    // first is not in the list, as it has a report of its own.
    happens('uncaughtException', new Error('second'))
    await expect.poll(() => log).toEqual(['quits'])
    expect([problems(), shell.seen.dialogs.length]).toEqual([['app error: second'], 1])
    // Whether to start again is decided before, but it shows when the application really exits.
    await shell.app.exit(0)
    expect(shell.seen.ending!.relaunch !== null).toBe(relaunch)
  })

  test('before there is a window leaves a report, and nothing running', async () => {
    const { happens, log, folder } = createTestDiagnostics({ ready: false })
    happens('uncaughtException', new Error('too early'))
    await expect.poll(() => log).toEqual(['exit 1'])
    const [report] = readdirSync(join(folder, 'reports'))
    expect(readFileSync(join(folder, 'reports', report!), 'utf8')).toContain('This problem (app):\nError: too early\n')
    // The mark of a running application is still there, so the next run will find that this one
    // ended unexpectedly.
    expect(existsSync(join(folder, 'running'))).toBe(true)
  })
})
