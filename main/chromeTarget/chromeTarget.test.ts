import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { systemClock } from '#core/clock.ts'
import type { ChromeTargetDescription } from '#core/records/chromeTarget.ts'
import type { ChromeSource, EngineSupervisor } from '#main/engine/supervisor.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import { startProgram } from '#main/run/run.ts'
import { describeChromeTarget } from './describe.ts'
import { createChromeTargetSelector } from './selector.ts'

/**
 * A source that is valid unless the test says otherwise; what is in more wins over the defaults.
 */
const source = (workspace: string, more: Partial<ChromeSource> = {}): ChromeSource => ({
  ...{ executable: '/bin/ridavuz', workspace, pid: 4711, dataDir: '/data', env: {}, valid: () => true },
  ...more,
})

/**
 * Repeats the workspace, pid and data folder of the source, the three facts that
 * describeChromeTarget compares.
 */
const descriptionOf = ({ workspace, pid, dataDir }: ChromeSource): ChromeTargetDescription => ({
  contract_version: 1,
  workspace,
  expect_owner: {
    ...{ version: 1, data_dir: dataDir, execution_scope: 'local', lease_generation: 'eng_1', process_start: 'noon' },
    ...{ principal: 'uid:1', socket_path: '/data/socket', pid, config_path: null },
  },
  capabilities: ['native_runtime_v1'],
})

/**
 * The companion folder is only named here, not made, so tests can see whether a selection creates
 * it.
 */
function createWorld() {
  const root = temporaryFolder()
  const folder = join(root, 'companion')
  const path = join(folder, 'chrome-target.json')
  const waiting: (() => void)[] = []
  const world = {
    ...{ folder, path, root },
    /** As another program reads it. */
    published: () => (existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : null),
    slow: false,
    /** Lets all go on that were asked while it was slow. */
    goOn() {
      // The list is emptied before anyone goes on, so a second call doesn't meet the same ones
      // again.
      for (const go of waiting.splice(0)) go()
    },
  }
  const selector = createChromeTargetSelector({
    folder,
    async describe(given) {
      // Looked at when the description is asked for. As goOn doesn't end the slowness, later
      // selections wait as well.
      if (world.slow) await new Promise<void>((go) => waiting.push(go))
      return descriptionOf(given)
    },
  })
  const [one, other] = ['one', 'other'].map((name) => ({ name }) as unknown as EngineSupervisor) as [
    EngineSupervisor,
    EngineSupervisor,
  ]
  return { world, ...selector, one, other }
}

const always = () => true

test('the last Engine that was chosen is published, until it is withdrawn', async () => {
  const { world, select, release, one, other } = createWorld()
  expect(await select(one, source('/one'), always)).toBe('selected')
  expect(world.published()).toMatchObject({ workspace: '/one', selection_revision: 1, executable: '/bin/ridavuz' })
  // Neither a lock nor any other file may stay beside the record.
  expect(readdirSync(world.folder)).toEqual(['chrome-target.json'])

  world.slow = true
  const early = select(one, source('/early'), always)
  const late = select(other, source('/late'), always)
  // Frees only those who wait by now, so both selections must have asked for their description
  // without a pause before it.
  world.goOn()
  expect(await Promise.all([early, late])).toEqual(['changed', 'selected'])
  // Revision 2 directly follows 1: the selection that was overtaken has used up no number.
  expect(world.published()).toMatchObject({ workspace: '/late', selection_revision: 2 })

  // The other Engine is published now, so releasing this one must leave the record alone.
  expect(release(one)).toBe('disconnected')
  expect(world.published()).toMatchObject({ workspace: '/late' })
  const overtaken = select(one, source('/one'), always)
  // Null withdraws whichever is published and also overtakes the selection that still waits.
  expect(release(null)).toBe('disconnected')
  world.goOn()
  expect(await overtaken).toBe('changed')
  expect(readdirSync(world.folder)).toEqual([])
})

test('an Engine or window that has changed meanwhile is not published', async () => {
  const { world, select, one } = createWorld()
  world.slow = true
  let shown = true
  const asked = select(one, source('/one'), () => shown)
  // Shown when asked but no longer when the description arrives, so the answer has to be looked at
  // again after the wait.
  shown = false
  world.goOn()
  expect(await asked).toBe('changed')
  // It is still slow and nobody calls goOn, so this ends only if an invalid source is refused
  // before its description is awaited.
  expect(await select(one, source('/one', { valid: () => false }), always)).toBe('unavailable')
  expect(existsSync(world.folder)).toBe(false)
})

test('what another program has published counts on, and stays', async () => {
  const { world, select, release, one } = createWorld()
  await select(one, source('/one'), always)
  // Writing over the file keeps its private mode, so just the content differs from what this
  // selector has published.
  writeFileSync(world.path, `${JSON.stringify({ ...world.published(), selection_revision: 41 })}\n`)
  expect(release(one)).toBe('disconnected')
  expect(world.published().selection_revision).toBe(41)
  expect(await select(one, source('/one'), always)).toBe('selected')
  // Counted on from the number found on the disk: 41 becomes 42, not 2.
  expect(world.published().selection_revision).toBe(42)
})

const hour = 3600
/**
 * The modes meet the masks in privateFolder.ts: 0o750 leaves 0o050 under 0o077, and 0o770 leaves
 * 0o020 under 0o022. With 0o1777 others can write too, but the sticky bit keeps them from
 * replacing what isn't theirs.
 */
const unsafe: [string, 'selected' | 'unavailable', (place: { root: string; folder: string; path: string }) => void][] =
  [
    ['a folder that others can read', 'unavailable', ({ folder }) => chmodSync(folder, 0o750)],
    ['a way that others can write to', 'unavailable', ({ root }) => chmodSync(root, 0o770)],
    ['such a way where each keeps his own', 'selected', ({ root }) => chmodSync(root, 0o1777)],
    ['another record that can’t be read', 'unavailable', ({ path }) => writeFileSync(path, '{}', { mode: 0o600 })],
    ['a record that others can read', 'unavailable', ({ path }) => writeFileSync(path, '{}', { mode: 0o644 })],
    ['a program at work there', 'unavailable', ({ folder }) => lock(folder, 0)],
    ['a lock that a kill has left', 'selected', ({ folder }) => lock(folder, hour)],
  ]
/**
 * The age is in seconds, as utimesSync expects. At 0 the lock counts as held; at 3600 it is past
 * the limit of 60 seconds and gets removed.
 */
function lock(folder: string, age: number) {
  const path = join(folder, '.chrome-target.lock')
  writeFileSync(path, '', { mode: 0o600 })
  const then = Date.now() / 1000 - age
  utimesSync(path, then, then)
}

test.each(unsafe)('with %s it is %s', async (_, outcome, prepare) => {
  const { world, select, one } = createWorld()
  mkdirSync(world.folder, { mode: 0o700 })
  prepare(world)
  // Taken after the preparation, so a refusal must leave even a foreign lock or record where it
  // was.
  const before = readdirSync(world.folder)
  expect(await select(one, source('/one'), always)).toBe(outcome)
  expect(readdirSync(world.folder)).toEqual(outcome === 'selected' ? ['chrome-target.json'] : before)
})

test('no link is followed, be it on the way or in the place of the record', async () => {
  const { world, select, one } = createWorld()
  const elsewhere = join(world.root, 'elsewhere')
  mkdirSync(elsewhere, { mode: 0o700 })
  // The target is a private folder of the same person, so the link alone is the reason to refuse.
  symlinkSync(elsewhere, world.folder)
  expect(await select(one, source('/one'), always)).toBe('unavailable')
  expect(readdirSync(elsewhere)).toEqual([])

  const second = createWorld()
  const precious = join(second.world.root, 'precious')
  writeFileSync(precious, 'mine', { mode: 0o600 })
  mkdirSync(second.world.folder, { mode: 0o700 })
  symlinkSync(precious, second.world.path)
  expect(await second.select(one, source('/one'), always)).toBe('unavailable')
  expect(readFileSync(precious, 'utf8')).toBe('mine')
})

test('an Engine’s program is believed only when it says exactly who was meant', async () => {
  const root = temporaryFolder()
  const executable = join(root, 'ridavuz')
  // PATH lets the script find its commands. The token is there to be taken away: the first script
  // fails if it still sees it.
  const given = source(root, { executable, dataDir: root, env: { PATH: process.env.PATH, RIDAVUZ_RUNTIME_TOKEN: 'x' } })
  const describe = (script: string, signal = new AbortController().signal) => {
    writeFileSync(executable, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
    // Far above the usual 5 seconds, so a slow start of the shell isn't taken for a refusal.
    return describeChromeTarget(given, signal, { clock: systemClock, startProgram }, 20_000)
  }
  const result = descriptionOf(given)
  // Keeps the question in a file in the workspace, where the script runs, and prints the answer as
  // one line.
  const say = (more: object) =>
    `cat > asked; printf '%s\\n' '${JSON.stringify({ jsonrpc: '2.0', id: 'chrome-describe-1', result: { ...result, ...more } })}'`

  expect(await describe(`test -z "$RIDAVUZ_RUNTIME_TOKEN" && ${say({})}`)).toEqual(result)
  expect(JSON.parse(readFileSync(join(root, 'asked'), 'utf8')).params).toMatchObject({ expected_pid: 4711 })
  // In turn: one capability too many, another data folder, a second line end, a failing exit, and
  // a flood from a program that then stays open.
  const wrong = [
    say({ capabilities: ['native_runtime_v1', 'more'] }),
    say({ expect_owner: { ...result.expect_owner, data_dir: '/other' } }),
    `${say({})}; echo`,
    `${say({})}; exit 1`,
    'head -c 20000 /dev/zero; exec sleep 60',
  ]
  for (const script of wrong) await expect(describe(script), script).rejects.toThrow()
  const stop = new AbortController()
  const hanging = describe('exec sleep 60', stop.signal)
  // The program has been started and the signal is listened to by now, so this tests the kill, not
  // the check before the start.
  stop.abort()
  await expect(hanging).rejects.toThrow('unavailable')
})
