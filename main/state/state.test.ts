/*
 * Checks the state that the host tells its pages: who is signed in, how states are numbered, and
 * how much disk space is left. Real host states run on test windows, while the account is a map
 * from Engine to person that each test fills or empties by hand. That map tells three cases apart:
 * a person, null for nobody signed in, and no entry while the Engine hasn't read it yet. Starting
 * again is played by making new states on the root of earlier ones, so that only files carry over.
 */
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import type { AccountPerson } from '#core/records/hostState.ts'
import type { FakeShellOptions } from '#desktop/fake/fakeShell.ts'
import type { EngineSupervisor } from '#main/engine/supervisor.ts'
import type { Environment } from '#main/run/run.ts'
import { createTestWindows } from '#main/windows/testing/windows.ts'
import { createHostStates } from './state.ts'

const ada: AccountPerson = { id: 'ada', name: 'Ada', initials: 'A' }
const bob: AccountPerson = { id: 'bob', name: 'Bob', initials: 'B' }

interface TestOptions extends FakeShellOptions {
  root?: string
  environment?: Environment
}

/** Windows with their states, and an account that every Engine reads for itself. */
function createTestStates({ environment = {}, ...options }: TestOptions = {}) {
  const all = createTestWindows(options)
  /** What each Engine has read; undefined while it hasn't. */
  const read = new Map<EngineSupervisor | null, AccountPerson | null>()
  // Counted in blocks of 100 MiB, the size of one step, so 500 here is 500 steps.
  const free = { folder: 500, userData: 500 }
  // Part of what the fence compares, so that the same person signing in again counts as another
  // sign-in.
  let signIns = 0
  let ids = 0
  const states = createHostStates({
    ...all,
    environment,
    uuid: () => `id-${++ids}`,
    statfs: async (path) => ({ bavail: path === all.userData ? free.userData : free.folder, bsize: 100 * 1024 * 1024 }),
    account: {
      platformBaseUrl: () => null,
      accountView: (engine) => ({ signedIn: !!read.get(engine), person: read.get(engine) ?? null }),
      accountIdOf: (engine) => read.get(engine)?.id ?? null,
      // Compares the person and the count of sign-ins but not the Engine, so a fence made at one
      // Engine also holds at another that has read the same person.
      captureAccountFence(engine) {
        const signInAt = (at: EngineSupervisor | null) => `${read.get(at)?.id} ${signIns}`
        const before = signInAt(engine)
        return (now) => signInAt(now) === before
      },
      // Asks for the entry and not for its value: a stored null is a known answer, that nobody is
      // signed in.
      isAccountKnown: (engine) => read.has(engine),
    },
    services: {
      updateStateForPages: () => null,
      lastRunUnexpected: () => false,
      unreadableSessionCount: () => 0,
      hasCompanion: () => false,
      retireInactiveGrants() {},
    },
  })
  return {
    ...all,
    states,
    free,
    signsInAgain: () => void signIns++,
    /** An Engine is ready, and later has read who is signed in. */
    ready: (folder: string) => all.engines.of(folder).becomes({ state: 'ready', source: 'launched' }),
    reads: (folder: string, person: AccountPerson | null) => void read.set(all.engines.of(folder), person),
    forgets: (folder: string) => void read.delete(all.engines.of(folder)),
  }
}

describe('the person', () => {
  test('stays through whatever keeps the account from being read, until somebody signs out', async () => {
    const all = createTestStates()
    const [one, two] = [all.folder('one'), all.folder('two')]
    const window = await all.open(one)
    const account = (of = window) => all.states.hostStateFor(of).account
    // What pages get while no Engine can tell: the person last known, but neither signed in nor
    // with an incarnation.
    const uncertain = { signedIn: false, person: ada, incarnation: null }
    expect(account()).toEqual({ signedIn: false, person: null, incarnation: null })
    all.ready(one)
    all.reads(one, ada)
    expect(account()).toMatchObject({ signedIn: true, person: ada })

    all.engines.of(one).becomes({ state: 'reconnecting', source: null })
    // Takes the entry away, which is not the same as reading null: the first leaves the question
    // open, the second is a sign-out.
    all.forgets(one)
    expect(account(), 'while the Engine starts again').toEqual(uncertain)
    all.ready(one)
    expect(account(), 'before it has read the account').toEqual(uncertain)
    all.windows.switchWindowFolder(window, two)
    expect(account(), 'in another folder').toEqual(uncertain)
    expect(account(await all.open(all.folder('three'))), 'in another window').toEqual(uncertain)
    // Nothing in memory is shared with the first states, so Ada can only come from the file in the
    // data folder.
    const next = createTestStates({ root: all.root })
    expect(next.states.hostStateFor(await next.open(null)).account, 'after a new start').toEqual(uncertain)
    // The plain name belongs to the default profile without a platform address. Only the owner may
    // read or write the file.
    expect(statSync(join(all.userData, 'account', 'person.json')).mode & 0o777).toBe(0o600)

    all.ready(two)
    all.reads(two, null)
    expect(account().person, 'after signing out').toBeNull()
    // The sign-out must have replaced Ada as the last known person, or she would come back as soon
    // as the Engine can't tell, or after the new start below.
    all.forgets(two)
    expect(account().person).toBeNull()
    const last = createTestStates({ root: all.root })
    expect(last.states.hostStateFor(await last.open(null)).account.person).toBeNull()
  })

  // Either variable leads to another file name for the last person, so the two kinds of run don't
  // see each other's.
  test.each([{ RIDAVUZ_PROFILE: 'work' }, { RIDAVUZ_PLATFORM_URL: 'https://other.test' }])(
    'is another one with %j, whatever is known there',
    async (environment) => {
      async function start(options: TestOptions) {
        const all = createTestStates(options)
        const folder = all.folder('one')
        const window = await all.open(folder)
        const person = () => all.states.hostStateFor(window).account.person
        const readsNow = (who: AccountPerson | null) => {
          all.ready(folder)
          all.reads(folder, who)
        }
        return { root: all.root, person, readsNow }
      }
      const usual = await start({})
      usual.readsNow(ada)
      expect(usual.person()).toEqual(ada)

      const other = await start({ root: usual.root, environment })
      // Ada is stored under the same root, but for the usual environment, so she must not show up
      // here.
      expect(other.person(), 'before its Engine can tell').toBeNull()
      other.readsNow(null)
      expect(other.person()).toBeNull()
      // The sign-out in the other environment has left the usual one's file alone.
      expect((await start({ root: usual.root })).person()).toEqual(ada)
    },
  )

  test('has another incarnation with each sign-in, and the same one until then', async () => {
    const all = createTestStates()
    const [folder, other] = [all.folder('one'), all.folder('two')]
    const window = await all.open(folder)
    all.ready(folder)
    const incarnation = () => all.states.hostStateFor(window).account.incarnation
    all.reads(folder, ada)
    const first = incarnation()
    expect([incarnation(), all.states.accountIncarnation(window)]).toEqual([first, first])
    // Whoever asks while nobody can tell (a hidden window tells of its work, say) must not end it.
    all.forgets(folder)
    // Without an account id the answer is null at once, and the stored name stays untouched. That
    // is why the first one is back after the next read.
    expect([all.states.accountIncarnation(window), incarnation()]).toEqual([null, null])
    all.reads(folder, ada)
    expect(incarnation()).toBe(first)
    all.windows.switchWindowFolder(window, other)
    all.ready(other)
    all.reads(other, ada)
    expect(incarnation(), 'at another Engine').toBe(first)

    // Bob fails the fence made for Ada. Signing in again then fails Bob's own, though the person
    // is the same, so each step gets a new name.
    all.reads(other, bob)
    const second = incarnation()
    all.signsInAgain()
    const third = incarnation()
    all.reads(other, null)
    expect(incarnation()).toBeNull()
    // Three different names and the null of the sign-out make four.
    expect(new Set([first, second, third, null]).size).toBe(4)
  })
})

test('each state has the next number, and says only what there is to say', async () => {
  const all = createTestStates({ lacks: ['assistiveTech'] })
  const scratch = all.folders.scratchFolder()!
  const [window, home] = [await all.open(null), await all.open(scratch)]
  const state = all.states.hostStateFor(window)
  expect(state).toEqual({
    replay: false,
    engine: { state: 'stopped', source: null, commit: null, version: null, message: null },
    account: { signedIn: false, person: null, incarnation: null },
    stateRevision: 1,
    workspace: null,
    scratchFolder: scratch,
    homeDir: all.root,
    updatedEngine: false,
    update: null,
    lastRun: null,
  })
  // toEqual takes a property that is undefined for a missing one, so the absence of this key needs
  // a check of its own.
  expect('homeFolder' in state).toBe(false)
  expect(all.states.hostStateFor(window).stateRevision).toBe(2)
  // Each window counts for itself: this one begins at 1 although the other has reached 2.
  expect(all.states.hostStateFor(home)).toMatchObject({ stateRevision: 1, homeFolder: true, workspace: scratch })
})

describe('free space', () => {
  test('is that of the fuller disk, in steps, and only another step is told', async () => {
    const all = createTestStates()
    const folder = all.folder('one')
    const { window } = await all.open(folder)
    const other = await all.open(all.folder('other'))
    const told = () =>
      all.shell
        .pageOf(window)
        .pushed('vl:state-changed')
        .map(([state]) => (state as { disk?: { freeBytes: number } }).disk?.freeBytes)
    const step = 100 * 1024 * 1024
    await all.states.refreshDiskSpace(folder)
    // The clock hasn't moved since the last look, so the plain refresh below doesn't read the
    // disk. The forced one does, and 300.7 is rounded down to 300 steps.
    all.free.folder = 300.7
    await all.states.refreshDiskSpace(folder)
    expect(told(), 'too soon to look again').toEqual([500 * step])
    await all.states.refreshDiskSpaceNow(all.contextOf(window))
    // Still 300 steps after rounding, so this look tells the window nothing.
    all.free.folder = 300.2
    await all.states.refreshDiskSpaceNow(all.contextOf(window))
    // The data folder's disk is now the fuller one, and the smaller number counts: 2 and not 300.
    all.free.userData = 2
    // A change is told only to windows of the folder that was looked at.
    expect(all.shell.pageOf(other.window).pushed('vl:state-changed')).toEqual([])
    await all.shell.computer.sleeps(1_000)
    expect(told(), 'after the computer has slept too').toEqual([500 * step, 300 * step, 2 * step])
  })

  test('is looked at as long as there are windows', async () => {
    const all = createTestStates()
    const { window } = await all.open(all.folder('one'))
    all.states.startDiskSpaceTimer()
    // The second call finds the timer running and adds none.
    all.states.startDiskSpaceTimer()
    await all.clock.advance(30_000)
    expect(all.shell.pageOf(window).pushed('vl:state-changed')).toHaveLength(1)
    await all.shell.person.closes(window)
    await all.clock.advance(60_000)
    // The first tick after the window has closed finds no folder and arranges no other.
    expect(all.clock.waiting).toBe(0)
  })
})
