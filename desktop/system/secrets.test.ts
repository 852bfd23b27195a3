/*
 * Tries secrets with keys made by the test, with a bus that is missing or silent, and with a real
 * keyring daemon. Where waiting matters a test clock replaces time, so five or ten seconds pass at
 * once. The last test runs a bundled program in separate sessions that share one data folder, so
 * each run is a new process that must fetch the key again.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'esbuild'
import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createKeyReader } from './keyring.ts'
import { findProgram } from './programs.ts'
import { createSecrets } from './secrets.ts'

test('only the same key opens what nobody has touched', async () => {
  const key = randomBytes(32)
  const secrets = createSecrets({ system: 'linux', readKey: async () => key })
  const kept = (await secrets.encrypt('Žluťoučký kůň')) as Uint8Array
  expect(secrets.backend).toBe('secret_service')
  // These two letters are plain ASCII and stand side by side in the text, so unencrypted bytes
  // would show them.
  expect(Buffer.from(kept).toString('latin1')).not.toContain('ou')
  expect(await secrets.encrypt('Žluťoučký kůň')).not.toEqual(kept)
  expect(await secrets.decrypt(kept)).toBe('Žluťoučký kůň')

  // Flips one bit in each part of the layout: byte 0 is the version, 5 lies in the 12 random
  // bytes, 20 in the seal, 30 in the encrypted text. The slices are too short instead: 28 bytes is
  // one less than the head.
  const touched = (at: number) => kept.map((byte, index) => (index === at ? byte ^ 1 : byte))
  for (const data of [
    touched(0),
    touched(5),
    touched(20),
    touched(30),
    kept.slice(0, 28),
    kept.slice(0, 20),
    new Uint8Array(),
  ])
    expect(await secrets.decrypt(data)).toBe('unreadable')
  const other = createSecrets({ readKey: async () => randomBytes(32) })
  expect(await other.decrypt(kept)).toBe('unreadable')
  // An empty text leaves just the 29 bytes of the head, which still counts as whole.
  expect(await secrets.decrypt((await secrets.encrypt('')) as Uint8Array)).toBe('')
})

test('a keyring that is away is asked again later, and only one question is open at a time', async () => {
  const clock = createTestClock()
  const log: string[] = []
  // A question stays open until the test settles it, and the length of the list tells how often
  // the keyring was asked.
  const questions: { open(key: Uint8Array): void; fail(error: Error): void }[] = []
  const readKey = () => new Promise<Uint8Array>((open, fail) => void questions.push({ open, fail }))
  const secrets = createSecrets({ clock, readKey, log: (line) => log.push(line) })

  const first = secrets.available()
  const second = secrets.encrypt('text')
  await clock.advance(5_000)
  expect([await first, await second, questions.length]).toEqual([false, 'unavailable', 1])
  // The failure comes at 5 seconds and the 10 seconds of rest count from there: at 14 nothing is
  // asked, at 15 the second question goes out.
  questions[0]?.fail(new Error('locked'))
  await clock.advance(9_000)
  expect([await secrets.available(), questions.length]).toEqual([false, 1])
  await clock.advance(1_000)
  const third = secrets.available()
  questions[1]?.open(randomBytes(32))
  expect(await third).toBe(true)
  expect(log).toEqual(['No keyring, so no secrets are kept: locked'])
})

test('without a bus there is no keyring, and one that never answers holds nobody up', async () => {
  const without = createKeyReader('Ridavuz test', { PATH: process.env.PATH })
  await expect(without()).rejects.toThrow('DBus')

  const folder = mkdtempSync(join(tmpdir(), 'silent-bus-'))
  const visitors = new Set<Socket>()
  // Accepts and reads, but never answers. The sockets are remembered because closing the server
  // does not end open connections.
  const bus = createServer((visitor) => visitors.add(visitor.on('error', () => {}).resume()))
  await new Promise<void>((ready) => bus.listen(join(folder, 'bus'), ready))
  const visited = new Promise((done) => bus.once('connection', done))
  const silent = createKeyReader('Ridavuz test', { DBUS_SESSION_BUS_ADDRESS: `unix:path=${folder}/bus` })
  const clock = createTestClock()
  const secrets = createSecrets({ clock, readKey: silent })
  const available = secrets.available()
  // The connection is made in real time, so the test waits for it before moving its own clock;
  // else the bus might not have been reached yet.
  await visited
  await clock.advance(5_000)
  expect(await available).toBe(false)
  bus.close()
  for (const visitor of visitors) visitor.destroy()
  rmSync(folder, { recursive: true })
})

const program = `
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createSecrets } from '#desktop/system/secrets.ts'
const file = process.argv[2]
const secrets = createSecrets()
if (!existsSync(file)) {
  const kept = await secrets.encrypt('kept')
  if (kept !== 'unavailable') writeFileSync(file, kept)
}
const text = await secrets.decrypt(readFileSync(file))
console.log(secrets.backend, text)
`

test.skipIf(!findProgram('gnome-keyring-daemon', process.env))(
  'a secret outlives a restart of the keyring, and a locked one gives nothing',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'keyring-'))
    await build({
      stdin: { contents: program, resolveDir: process.cwd(), loader: 'ts' },
      bundle: true,
      platform: 'node',
      format: 'esm',
      packages: 'external',
      // Beside the packages, as the host is.
      outfile: join(process.cwd(), '.build/tests/secrets.mjs'),
    })
    const runtime = join(folder, 'runtime')
    mkdirSync(runtime, { mode: 0o700 })
    // The shell gets the path of Node as `$0` and the rest as `$@`, so it brings the keyring up
    // first and then runs the program in the same session. Errors of the program join its output
    // and show in the comparison.
    const session = (open: string) =>
      execFileSync(
        'dbus-run-session',
        [
          '--',
          'sh',
          '-c',
          `${open} >/dev/null 2>&1; "$0" "$@" 2>&1`,
          process.execPath,
          join(process.cwd(), '.build/tests/secrets.mjs'),
          join(folder, 'kept'),
        ],
        {
          encoding: 'utf8',
          stdio: ['ignore', 'pipe', 'ignore'],
          timeout: 15_000,
          env: { PATH: process.env.PATH, HOME: folder, XDG_DATA_HOME: join(folder, 'data'), XDG_RUNTIME_DIR: runtime },
        },
      ).trim()
    const open = 'printf test | gnome-keyring-daemon --unlock --components=secrets'
    expect(session(open)).toBe('secret_service kept')
    // The file exists by now, so this run only decrypts, with a key that had to survive the first
    // daemon.
    expect(session(open)).toBe('secret_service kept')
    // Started without a password the keyring stays locked, so no key arrives.
    expect(session('gnome-keyring-daemon --start --components=secrets')).toBe('none unavailable')
    rmSync(folder, { recursive: true, force: true })
  },
)
