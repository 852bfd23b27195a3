/*
 * Tests of updates, run through the real `createUpdates` on real temporary folders, while the
 * shell, clock, network and quit are replaced. `createWorld` builds one running copy whose
 * behaviour a test changes through fields of the returned object, then drives with commands or
 * menu clicks. Restarts are played by a second world on the same `userData` and folder, so what
 * survives is what lies on disk. Work goes on in the background after most commands, so tests move
 * the clock and poll for a phase before they look at files, requests or dialogs.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { createFakeShell } from '#desktop/fake/fakeShell.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import type { UpdateCommand } from '#core/records/application.ts'
import { HOST_CATALOG, type HostTextKey } from '#main/texts/english.ts'
import type { ComingUpdate } from '#main/quit/quit.ts'
import type { ThisBuild } from '#main/start/settings.ts'
import { chooseUpdateChannel, readFeedUrl, readUpdateFeed } from './feed.ts'
import { cleanReleaseNotes, type Release, signedText } from './release.ts'
import { createUpdates } from './updates.ts'

/**
 * A new pair for each run. The public half reaches the code through the environment, the private
 * half signs in `release`, so a signature checks out here without a stored key.
 */
const { publicKey, privateKey } = generateKeyPairSync('ed25519')
const RIDAVUZ_UPDATE_KEY = publicKey.export({ type: 'spki', format: 'der' }).toString('base64')
const build = { packaged: false, resources: null, name: 'Ridavuz', version: '1.0.0', platform: 'linux' } as const
/**
 * 32 bytes long. The content range in `send` and the percentages below count on that: 8 bytes of
 * it are 25 percent.
 */
const fresh = Buffer.from('the new program, a little longer')

/**
 * Signs what results after `change`, so a wrong size or checksum still carries a right signature
 * and has to be caught by comparing the file itself.
 */
function release(change: Partial<Release> = {}): Release {
  const sha512 = createHash('sha512').update(fresh).digest('hex')
  const plain = {
    version: '2.0.0',
    notes: 'Faster.',
    file: 'Ridavuz 2.AppImage',
    size: fresh.length,
    sha512,
    ...change,
  }
  // Ed25519 hashes by itself, hence null for the digest. `plain` is spread last so that a
  // `signature` given in `change` replaces the one made here.
  return { signature: sign(null, Buffer.from(signedText(plain)), privateKey).toString('base64'), ...plain }
}

/** One copy of the application, a feed, and a person who asks for what it offers. */
function createWorld(userData = temporaryFolder(), folder = temporaryFolder()) {
  // A second world on the same folder must find what the first one left there, such as an
  // installed update, so the old program is written just where no file exists yet.
  const program = join(folder, 'Ridavuz.AppImage')
  if (!existsSync(program)) writeFileSync(program, 'the old program', { mode: 0o755 })
  const shell = createFakeShell({
    // The page script gets a bare document: a query finds something or null as `isDrawn` says at
    // that moment. The observer reports nothing, so a change of `isDrawn` isn't announced to the
    // page. `world` is declared further down, which works because it is read when the query runs.
    script: ({ globals }) =>
      void Object.assign(globals, {
        document: { querySelector: () => world.isDrawn || null },
        MutationObserver: class {
          observe() {}
          disconnect() {}
        },
      }),
  })
  const { clock } = shell
  const world = {
    feed: { latest: release() } as Record<string, unknown>,
    /** How the program is sent. */
    send: (from: number, _: AbortSignal): Response | Promise<Response> =>
      from > 0
        ? new Response(fresh.subarray(from), { status: 206, headers: { 'content-range': `bytes ${from}-31/32` } })
        : new Response(fresh),
    /** Time runs faster here than the disk: only where a server is silent may that be noticed. */
    isSilent: false,
    isQuiet: true,
    /** What runs when it isn't quiet, if nobody is at work. */
    commands: [] as string[],
    // The order of a quit that succeeds: prepare, then install, then end. Tests replace this to
    // answer busy, to stop between the two steps or to hold the answer back.
    shutdown: async ({ prepare, install }: ComingUpdate): Promise<'busy' | 'failed' | 'ending'> => {
      await prepare()
      install()
      return 'ending'
    },
    /** Pages show something. */
    isDrawn: true,
  }
  const asked: string[] = []
  const phases: string[] = []
  const progress: (number | null)[] = []
  // `until` moves the clock a second every 5 ms of real time, so 30 seconds would be over in about
  // 150 ms, perhaps before the disk is done. A timer of exactly 30 seconds is therefore dropped
  // and gets an empty cancel function, unless the test sets `isSilent`.
  const updates = createUpdates({
    shell,
    clock: { ...clock, after: (ms, run) => (ms === 30_000 && !world.isSilent ? () => {} : clock.after(ms, run)) },
    userData,
    build,
    environment: { APPIMAGE: program, RIDAVUZ_UPDATE_URL: 'http://127.0.0.1:1/feed', RIDAVUZ_UPDATE_KEY },
    async fetch(url, options) {
      // What remains after the feed's own path is the key for everything below: `latest.json` is
      // looked up in `world.feed` as `latest`, and a name without `.json` counts as the program
      // file.
      const name = decodeURIComponent(new URL(`${url}`).pathname).replace('/feed/', '')
      const range = new Headers(options?.headers).get('range') ?? ''
      // Kept with its range, so a test can tell a resumed request from a new one. Without a range
      // the trim removes the space left at the end.
      asked.push(`${name} ${range}`.trim())
      // The first number of the range is where to start: `bytes=8-` gives 8, no range gives 0.
      if (!name.endsWith('.json')) return world.send(Number(/\d+/.exec(range) ?? 0), options!.signal!)
      const told = world.feed[name.replace('.json', '')]
      // A channel without an entry is a 404, which the updates tell as `unpublished` and not as a
      // failed check.
      return told ? Response.json(told) : new Response(null, { status: 404 })
    },
    texts: { hostTranslate: (key: HostTextKey) => HOST_CATALOG[key] },
    quit: {
      // Null means that nothing stands in the way. Ending commands helps where there are commands
      // to end; with `isQuiet` false and an empty list somebody is at work, and the update is held
      // even when `ends` is true.
      holdsUpdate: async (ends) =>
        world.isQuiet || (ends && world.commands.length > 0) ? null : { commands: world.commands },
      shutdownForUpdate: (update) => world.shutdown(update),
    },
    broadcastHostState() {
      // Runs at each publish, after the icons' progress was set, so `phases` and `progress` grow
      // together and their entries match. A percentage of 0 is left out: such an entry reads plain
      // `downloading`.
      const { phase, percent } = updates.updateStateForPages()!
      phases.push(percent ? `${phase} ${percent}` : phase)
      progress.push(shell.seen.progress)
    },
    noteProblem() {},
    logError() {},
  })
  // Starts the ten seconds to the first check that comes by itself, so tests which let that much
  // time pass get a request they didn't ask for.
  updates.initUpdates(() => {})
  const state = () => updates.updateStateForPages()!
  /** What it is when time has gone on a little. */
  const later =
    <Value>(look: () => Value) =>
    async () => {
      // Timers run just when the clock is moved, so each look moves it first. Polling without this
      // would wait for a phase that can't come.
      await clock.advance(1000)
      return look()
    }
  const until = (phase: string) =>
    expect
      .poll(
        later(() => state().phase),
        { interval: 5 },
      )
      .toBe(phase)
  // Adds to `world` itself and returns the same object. That is why a test can set `isQuiet`,
  // `feed` or `send` later and the closures above see it; a copy would cut them off.
  return Object.assign(world, {
    ...updates,
    shell,
    clock,
    userData,
    folder,
    program: () => readFileSync(program, 'utf8'),
    files: () => readdirSync(folder).toSorted(),
    asked,
    phases,
    progress,
    state,
    until,
    async download() {
      await updates.handleUpdateCommand({ op: 'check' })
      // Returns before the download is over, so `ready` has to be waited for.
      await updates.handleUpdateCommand({ op: 'download' })
      await until('ready')
    },
    /** Until the application has ended. */
    async restart() {
      await updates.handleUpdateCommand({ op: 'restart' })
      // The fake shell notes how the application ends, and until then that note is null.
      // Installing alone doesn't satisfy this.
      await expect.poll(later(() => shell.seen.ending)).not.toBeNull()
    },
  })
}

/** It breaks off after so many bytes. */
const cutAfter = (bytes: number) =>
  new Response(
    new ReadableStream({
      // The error waits for `pull`, which comes once the first piece was taken. Raised in `start`
      // it would empty the queue, and the bytes before the cut would be lost.
      start: (stream) => stream.enqueue(fresh.subarray(0, bytes)),
      pull: (stream) => stream.error(new Error('cut')),
    }),
  )

describe('a check', () => {
  // The running version is 1.0.0. Equal and older versions are no news, while a release that is
  // malformed, points outside its folder or puts a prerelease on `latest` is an error even though
  // its signature is right.
  test.each<[what: string, feed: Record<string, unknown>, phase: string, problem: string | null]>([
    ['a newer version', { latest: release() }, 'available', null],
    ['the version that runs', { latest: release({ version: '1.0.0' }) }, 'idle', null],
    ['an older one', { latest: release({ version: '0.9.9' }) }, 'idle', null],
    ['what is no version', { latest: release({ version: '2' }) }, 'error', 'check'],
    ['a file elsewhere', { latest: release({ file: '../x' }) }, 'error', 'check'],
    ['a prerelease for all', { latest: release({ version: '2.0.0-rc.1' }) }, 'error', 'check'],
    ['nothing for this channel', { beta: release() }, 'error', 'unpublished'],
  ])('finds %s', async (_, feed, phase, problem) => {
    const world = createWorld()
    world.feed = feed
    await world.handleUpdateCommand({ op: 'check' })
    expect(world.state()).toMatchObject({ phase, problem })
  })

  test('comes by itself, and is shared with the person who asks meanwhile', async () => {
    const world = createWorld()
    // One millisecond short of the first check, to pin down that it comes at 10,000 and not
    // before.
    await world.clock.advance(9999)
    expect(world.asked).toEqual([])
    // Not awaited, so that the person's check arrives while this one is under way. Both must end
    // with a single request for `latest.json`.
    const first = world.clock.advance(1)
    await world.handleUpdateCommand({ op: 'check' })
    await first
    expect([world.asked, world.state().phase]).toEqual([['latest.json'], 'available'])
  })

  test('begins anew on another channel, which is remembered', async () => {
    const world = createWorld()
    world.feed = { latest: release(), beta: release({ version: '3.0.0-beta.1' }) }
    // Left running on purpose: its answer about 2.0.0 comes after the channel has changed and must
    // not show up as an offer on `beta`.
    const old = world.handleUpdateCommand({ op: 'check' })
    await world.handleUpdateCommand({ op: 'channel', channel: 'beta' })
    await old
    // Nobody has asked that one yet.
    expect(world.state()).toMatchObject({ phase: 'idle', channel: 'beta', latest: false })
    // Same `userData`, so the channel comes from the file that the first world wrote. The version
    // 1.0.0 by itself would lead to `latest`.
    const next = createWorld(world.userData)
    next.feed = world.feed
    await next.handleUpdateCommand({ op: 'check' })
    expect(next.state()).toMatchObject({ version: '3.0.0-beta.1', channel: 'beta' })
  })
})

describe('a download', () => {
  test('that was cut goes on where it stopped, also after a restart', async () => {
    const world = createWorld()
    const { send } = world
    // The first request brings 8 bytes and breaks; those that go on from there fail at once, until
    // the download gives up.
    world.send = (from) => (from === 0 ? cutAfter(8) : Promise.reject(new Error('offline')))
    await world.handleUpdateCommand({ op: 'check' })
    await world.handleUpdateCommand({ op: 'download' })
    await world.until('error')
    expect(world.state()).toMatchObject({ problem: 'download', version: '2.0.0' })
    expect(world.phases).toContain('downloading 25')
    // 0.01 is the least that a running download shows, 0.25 is 8 of 32 bytes, and null takes the
    // bar away when the download fails.
    expect(world.progress.slice(-3)).toEqual([0.01, 0.25, null])

    // Both folders are handed on, since the 8 bytes already there are what this copy continues
    // from. Its one request for the program starts at byte 8, and the joined file must still match
    // the checksum.
    const next = createWorld(world.userData, world.folder)
    next.send = send
    await next.download()
    expect([next.state().phase, next.asked]).toEqual(['ready', ['latest.json', 'Ridavuz 2.AppImage bytes=8-']])
  })

  test('from a server that falls silent ends', async () => {
    const world = createWorld()
    // Lets the 30 second timer run, which the other tests suppress. Without it nothing would abort
    // the request below.
    world.isSilent = true
    // Never answers and fails just when it is aborted, as a connection does that stays open
    // without sending.
    world.send = (_, signal) =>
      new Promise((_, fail) => signal.addEventListener('abort', () => fail(signal.reason as Error)))
    await world.handleUpdateCommand({ op: 'check' })
    await world.handleUpdateCommand({ op: 'download' })
    await world.until('error')
    // One request for the feed and three for the program: silence is tried again before it counts
    // as a failure.
    expect([world.state().problem, world.asked.length]).toEqual(['download', 4])
  })

  // The number of requests shows how far each got. A signature taken from another version stops it
  // after the feed; a wrong checksum or 32 bytes instead of 12 show once the program is being
  // fetched.
  test.each<[what: string, change: Partial<Release>, requests: number]>([
    ['without the right signature isn’t even begun', { signature: release({ version: '3.0.0' }).signature }, 1],
    ['with another checksum isn’t kept', { sha512: '0'.repeat(128) }, 2],
    ['that is longer than published isn’t kept', { size: 12 }, 2],
  ])('%s', async (_, change, requests) => {
    const world = createWorld()
    world.feed = { latest: release(change) }
    await world.handleUpdateCommand({ op: 'check' })
    await world.handleUpdateCommand({ op: 'download' })
    await world.until('error')
    expect(world.state().problem).toBe('mismatch')
    // The old program is the sole file left: what was fetched in vain is removed again, so a later
    // try can't continue from it.
    expect([world.asked.length, world.files()]).toEqual([requests, ['Ridavuz.AppImage']])
  })

  test('for which there is no room isn’t begun', async () => {
    const world = createWorld()
    // About nine million gigabytes, more than a disk has. The size is compared with the free room
    // before the program is requested, so the feed is all that was asked.
    world.feed = { latest: release({ size: Number.MAX_SAFE_INTEGER }) }
    await world.handleUpdateCommand({ op: 'check' })
    await world.handleUpdateCommand({ op: 'download' })
    await world.until('error')
    expect([world.state().problem, world.asked]).toEqual(['space', ['latest.json']])
  })
})

describe('the restart', () => {
  test('waits for the work to end, also for what begins at the last moment, and can be called off', async () => {
    const world = createWorld()
    const { shutdown } = world
    await world.download()
    world.isQuiet = false
    await world.handleUpdateCommand({ op: 'restart' })
    await world.until('waiting')
    await world.handleUpdateCommand({ op: 'cancel' })
    world.isQuiet = true
    // Quiet again and with time to act: had calling it off left a timer behind, the update would
    // be installed here.
    await world.clock.advance(10_000)
    expect([world.state().phase, world.program()]).toEqual(['ready', 'the old program'])

    // Busy the first time, then the usual shutdown. This is work that begins between the look and
    // the quit, and it must lead back to waiting instead of an error.
    world.shutdown = async () => {
      world.shutdown = shutdown
      return 'busy'
    }
    await world.restart()
    expect(world.program()).toBe(`${fresh}`)
    expect(world.phases.slice(-4)).toEqual(['waiting', 'installing', 'waiting', 'installing'])
    // Names are sorted by character code, and the dot that begins `.Ridavuz.AppImage.old` comes
    // before the R of the program, so the first file is the old version.
    const [old] = world.files()
    expect(world.shell.seen.ending!.relaunch).toMatchObject({
      arguments: [],
      wayBack: { old: join(world.folder, old!) },
    })
  })

  test('waits for commands by their names, and ends them only when it is told to', async () => {
    const world = createWorld()
    await world.download()
    // The token ends at character 51, 11 for the name and 40 for the value. Cutting to 60 would
    // still show it whole, so the value must be taken out as well, which the second expectation
    // checks.
    Object.assign(world, { isQuiet: false, commands: ['vite', `AUTH_TOKEN=${'a1'.repeat(20)} ${'long '.repeat(20)}`] })
    await world.handleUpdateCommand({ op: 'restart' })
    await world.clock.advance(3000)
    const { commands } = world.state()
    expect([commands![0], commands![1]!.length]).toEqual(['vite', 60])
    expect(commands![1]).not.toContain('a1a1')
    expect(world.program()).toBe('the old program')
    const { shutdown } = world
    let ended: boolean | undefined
    // Passes everything on and merely notes whether the quit was told to end commands.
    world.shutdown = (update) => {
      ended = update.endsCommands
      return shutdown(update)
    }
    await world.handleUpdateCommand({ op: 'end_commands' })
    // Polls without moving the clock: the command acts at once and doesn't wait for the next look
    // at the work.
    await expect.poll(() => world.program()).toBe(`${fresh}`)
    expect(ended).toBe(true)
  })

  test('leaves everything as it was when the download has changed since', async () => {
    const world = createWorld()
    await world.download()
    // The download lies in the program's folder under a name that sorts before it, so it is the
    // first one here.
    const [downloaded] = world.files()
    writeFileSync(join(world.folder, downloaded!), 'a program of somebody else’s')
    await world.handleUpdateCommand({ op: 'restart' })
    await world.until('error')
    expect([world.state().problem, world.program(), world.files()]).toEqual([
      'install',
      'the old program',
      ['Ridavuz.AppImage'],
    ])
    // The new version never took the program's place, so the next start must not report it as one
    // that failed.
    expect(createWorld(world.userData, world.folder).state().phase).toBe('idle')
  })

  test('leaves a version alone that the person has put there meanwhile', async () => {
    const world = createWorld()
    await world.download()
    // The program changed after the download was made. Installing would overwrite what the person
    // chose, so the update gives way and ends in an error.
    writeFileSync(join(world.folder, 'Ridavuz.AppImage'), 'an even newer program')
    await world.handleUpdateCommand({ op: 'restart' })
    await world.until('error')
    expect([world.state().problem, world.program()]).toEqual(['install', 'an even newer program'])
  })

  // Calling it off keeps the download, hence `ready`. Another channel drops it, hence `idle`.
  test.each<[op: UpdateCommand, phase: string]>([
    [{ op: 'cancel' }, 'ready'],
    [{ op: 'channel', channel: 'beta' }, 'idle'],
  ])('is called off by %o until the new version is in place', async (command, phase) => {
    const world = createWorld()
    const { shutdown } = world
    // No newer than what runs, so a check on `beta` during the ten seconds below can't move the
    // phase away from `idle`.
    world.feed['beta'] = release({ version: '1.0.0' })
    await world.download()
    let end = (_: 'busy') => {}
    let signal: AbortSignal | undefined
    // Stops in the middle of a quit: the answer is held back in `end`, and `prepare` and `install`
    // aren't called, so the command arrives while the phase is `installing`.
    world.shutdown = (update) => {
      signal = update.signal
      return new Promise((done) => (end = done))
    }
    await world.handleUpdateCommand({ op: 'restart' })
    await world.until('installing')
    await world.handleUpdateCommand(command)
    expect([signal?.aborted, world.state().phase]).toEqual([true, phase])
    // The answer comes after the update was called off. It would normally mean to wait and try
    // again, and here it must change nothing.
    end('busy')
    await world.clock.advance(10_000)
    expect([world.state().phase, world.program()]).toEqual([phase, 'the old program'])

    // After the change of channel nothing is ready to install, so the rest applies to the first
    // row.
    if (phase !== 'ready') return
    world.shutdown = shutdown
    await world.restart()
    // The new program is in place by now, and there is nothing left to call off: the phase must
    // stay as it is.
    await world.handleUpdateCommand(command)
    expect(world.state().phase).toBe('installing')
  })

  test('that was cut off before the new version was in place is no failure of that one', async () => {
    const world = createWorld()
    await world.download()
    let isPrepared = false
    // Prepares but doesn't install and never settles, like a process that is killed between the
    // two steps.
    world.shutdown = async ({ prepare }) => {
      await prepare()
      isPrepared = true
      return new Promise(() => {})
    }
    await world.handleUpdateCommand({ op: 'restart' })
    await expect.poll(() => isPrepared).toBe(true)
    // The start after it finds the preparation but the old program in place, and must begin as if
    // nothing had been tried.
    expect(createWorld(world.userData, world.folder).state().phase).toBe('idle')
  })

  test('throws the old version away once the new one has shown a page, not merely a window', async () => {
    const world = createWorld()
    await world.download()
    await world.restart()
    const next = createWorld(world.userData, world.folder)
    next.isDrawn = false
    const { page } = await next.shell.openWindow()
    await next.clock.advance(3000)
    // The window is open but its page shows nothing, so both programs are still there: the old one
    // is needed if the new one turns out not to work.
    expect(next.files().length).toBe(2)
    next.isDrawn = true
    // The page looks again when it loads, since the observer of this world reports no change.
    void page.reload()
    await next.clock.advance(3000)
    expect([next.files(), next.state().phase]).toEqual([['Ridavuz.AppImage'], 'idle'])
  })

  test('of a version that doesn’t work is told, and that one offered only to those who ask', async () => {
    const world = createWorld()
    await world.download()
    await world.restart()
    // What the small process does.
    writeFileSync(join(world.folder, 'Ridavuz.AppImage'), 'the old program')
    // Together with the write above this brings back the old program and leaves no `.old` file,
    // from which the next start learns that 2.0.0 didn't work.
    rmSync(world.shell.seen.ending!.relaunch!.wayBack!.old)

    const back = createWorld(world.userData, world.folder)
    const failed = { phase: 'error', problem: 'install', version: '2.0.0' }
    expect(back.state()).toMatchObject(failed)
    // The check that comes by itself asks the feed, but neither replaces the message about the
    // failure nor offers the same version again.
    await back.clock.advance(10_000)
    await expect.poll(() => back.asked).toEqual(['latest.json'])
    expect(back.state()).toMatchObject(failed)

    // One start later the failure is no longer told, yet 2.0.0 is still held back from the check
    // that comes by itself. When the person asks, it is offered.
    const later = createWorld(world.userData, world.folder)
    await later.clock.advance(10_000)
    await later.until('idle')
    await later.handleUpdateCommand({ op: 'check' })
    expect(later.state()).toMatchObject({ phase: 'available', version: '2.0.0' })
  })
})

describe('from the menu', () => {
  const click = async (world: ReturnType<typeof createWorld>) => {
    // The item is fetched anew for each click because its label follows the phase. The label
    // returned is the one the person clicked, not the one that comes after.
    const item = world.updateMenuItem() as { label: string; run(window: null): void }
    item.run(null)
    await world.clock.advance(0)
    return item.label
  }
  // `{version}` stays unfilled in these messages because `hostTranslate` of this world returns the
  // catalog text as it is.
  const said = ({ shell }: ReturnType<typeof createWorld>) => shell.seen.dialogs.map(({ options }) => options.message)

  test('one comes from the offer to the restart, and can wait for the work', async () => {
    const world = createWorld()
    world.isQuiet = false
    // Answers to the three dialogs in the order they appear: the offer, the finished download, the
    // work that is still going on.
    world.shell.person.willAnswer('Download', 'Restart to update', 'Update when it finishes')
    expect(await click(world)).toBe('Check for updates…')
    await world.until('waiting')
    expect(said(world)).toEqual([
      'Ridavuz {version} is available.',
      'Ridavuz {version} is ready to install.',
      'Ridavuz is still working.',
    ])
    // Clicking while it waits asks again, and this answer calls the waiting off: the download
    // stays, and the phase goes back to `ready`.
    world.shell.person.willAnswer('Not now')
    expect(await click(world)).toBe('Updating when the work finishes')
    await world.until('ready')
  })

  test('one ends the server that it would wait for', async () => {
    const world = createWorld()
    await world.download()
    // A command without anybody at work, so the dialog can offer to stop it instead of waiting.
    Object.assign(world, { isQuiet: false, commands: ['vite'] })
    world.shell.person.willAnswer('Restart to update', 'Stop and quit')
    await click(world)
    await expect.poll(() => world.program()).toBe(`${fresh}`)
    expect(world.shell.seen.dialogs.at(-1)!.options.detail).toBe(HOST_CATALOG['update.waits_for'])
  })

  test('a channel that was chosen meanwhile is asked too, before anything is said', async () => {
    const world = createWorld()
    // `latest` has nothing new. Were its answer told first, a second message would stand before
    // the offer from `beta`.
    world.feed = { latest: release({ version: '1.0.0' }), beta: release({ version: '3.0.0-beta.1' }) }
    const clicked = click(world)
    await world.handleUpdateCommand({ op: 'channel', channel: 'beta' })
    await clicked
    await expect.poll(() => said(world)).toEqual(['Ridavuz {version} is available.'])
  })

  test('what went wrong is said, and tried again', async () => {
    const world = createWorld()
    world.feed = {}
    // The first answer starts another check, which fails the same way, so the message appears
    // twice; the second answer ends the round.
    world.shell.person.willAnswer('Try again', 'Close')
    await click(world)
    const unpublished = HOST_CATALOG['update.unpublished']
    await expect.poll(() => said(world)).toEqual([unpublished, unpublished])
  })
})

test('a copy updates itself only from a safe address, and only where it is the file that runs', () => {
  // Accepted are https, and plain http to the machine itself by either loopback address; a missing
  // slash at the end is added so that file names can follow. Refused are http to another host, a
  // user name, a query and what is no address.
  const urls = [
    'https://a.example/x',
    'http://127.0.0.1:8/x/',
    'http://[::1]:8',
    'http://a.example/',
    'https://me@a.example/',
    'https://a.example/?x',
    'x',
  ]
  expect(urls.map((url) => readFeedUrl(url)?.href ?? null)).toEqual([
    'https://a.example/x/',
    'http://127.0.0.1:8/x/',
    'http://[::1]:8/',
    null,
    null,
    null,
    null,
  ])
  const installed = {
    ...build,
    packaged: true,
    resources: '/mount/us/app',
    updates: { url: 'https://a.example/', key: RIDAVUZ_UPDATE_KEY },
  }
  // The folder exists but `x` is not written into it. It is enough for the feed that the program's
  // folder is there.
  const folder = temporaryFolder()
  const isOn = (APPDIR?: string, APPIMAGE = join(folder, 'x'), updates: ThisBuild['updates'] = installed.updates) =>
    readUpdateFeed({ ...installed, updates }, { APPIMAGE, APPDIR }) !== null
  // `resources` must lie inside `APPDIR`. Where these variables come from another program, such as
  // an editor that started this one, the update would replace that program's file.
  expect([isOn('/mount/us'), isOn('/mount/editor'), isOn()]).toEqual([true, false, false])
  // Everything else is right in both: first the program's folder doesn't exist, then the key can't
  // be read as one.
  expect([
    isOn('/mount/us', join(folder, 'gone', 'x')),
    isOn('/mount/us', join(folder, 'x'), { url: 'https://a.example/', key: 'x' }),
  ]).toEqual([false, false])
})

// The person's choice comes first, then the environment, then the version itself. In the third row
// `latest` wins over `beta` from the environment; in the second `STABLE` in capitals wins over a
// beta version.
test.each([
  ['2.3.0-beta.1', undefined, undefined, 'beta'],
  ['2.3.0-beta.1', 'STABLE', undefined, 'latest'],
  ['2.3.0', 'beta', 'latest', 'latest'],
  ['2.3.0', undefined, 'stable', 'latest'],
])('version %s, environment %s and choice %s lead to the channel "%s"', (version, named, saved, channel) => {
  expect(chooseUpdateChannel(version, { RIDAVUZ_UPDATE_CHANNEL: named }, saved)).toBe(channel)
})

test('release notes become plain text that fits a message box', () => {
  // `&amp;lt;` is escaped twice and must become `<`, not `&lt;`. Tags and Markdown signs go, and a
  // run of empty lines shrinks to one.
  expect(cleanReleaseNotes('<h2>New</h2><ul><li>One &amp;lt; two</li></ul>\n\n\n\n## **Fast**er')).toBe(
    'New\nOne < two\n\nFaster',
  )
  // 2400 characters are cut at the end of a word: the ellipsis follows a whole `words`, without a
  // space between.
  expect(cleanReleaseNotes('words '.repeat(400))).toMatch(/^(words )+words…$/)
  // 700 characters and the ellipsis.
  expect(cleanReleaseNotes('words '.repeat(400)).length).toBeLessThanOrEqual(701)
})
