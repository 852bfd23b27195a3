/*
 * Claims a temporary folder under the conditions that decide who holds it: a living first
 * instance, links that somebody left behind, a pipe name as the lock, and twelve processes at
 * once. Each test gets a fresh folder that is deleted afterwards. Claims within this one process
 * still compete, because each opens a socket of its own. A granted claim has to be released, since
 * its door stays open until then.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, readlinkSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'esbuild'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { systemClock } from '#core/clock.ts'
import type { Start } from './instanceDoor.ts'
import { claimPipe, claimSingleInstance } from './singleInstance.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'one-instance-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

const start = (...given: string[]): Start => ({ arguments: given, folder: '/somewhere' })
const claim = (given: Start, heard: (start: Start) => void = () => {}) =>
  claimSingleInstance({ folder, start: given, heard })

test('the second start hands over what it was asked for, and the folder is free after the first', async () => {
  const heard: Start[] = []
  const first = await claim(start('one'), (given) => heard.push(given))
  expect(first.kind).toBe('granted')
  expect(readlinkSync(join(folder, 'SingletonLock'))).toBe(`${hostname()}-${process.pid}`)
  expect(existsSync(join(folder, 'SingletonSocket'))).toBe(true)

  // An empty argument, a line break and a letter beyond ASCII must all arrive as they were given.
  expect(await claim(start('ridavuz://open?folder=ž', '', 'a\nb'))).toEqual({ kind: 'refused' })
  expect(heard).toEqual([start('ridavuz://open?folder=ž', '', 'a\nb')])

  if (first.kind === 'granted') first.release()
  // Empty means that the lock, the link to the socket and the claim are all gone.
  expect(readdirSync(folder)).toEqual([])
  const third = await claim(start())
  expect(third.kind).toBe('granted')
  if (third.kind === 'granted') third.release()
})

const free = 'granted'
const taken = 'refused'
// Each row gives the lock, what `SingletonSocket` leads to, and the outcome. The parent of this
// process serves as a living process that is not ours. With its number in the lock, a socket path
// that doesn't exist leaves the lock valid, while one that exists but refuses voids it. A number
// of 0 fails the pattern, which wants a first digit from 1 to 9, so such a lock names nobody.
test.each([
  ['of a process that ended', `${hostname()}-999999999`, null, free],
  ['of another computer', 'elsewhere-1', null, taken],
  ['of a living process whose socket was cleaned away', `${hostname()}-${process.ppid}`, '/nowhere/socket', taken],
  ['of a dead process whose number another has now', `${hostname()}-${process.ppid}`, 'refusing', free],
  ['that names nobody', 'x', null, free],
  ['that names no process', `${hostname()}-0`, null, free],
])('a lock %s', async (_what, lock, socket, outcome) => {
  // Links may lead to nothing: the lock is only text kept as the target of a link.
  symlinkSync(lock, join(folder, 'SingletonLock'))
  if (socket === 'refusing') writeFileSync(join(folder, 'old'), '')
  if (socket) symlinkSync(socket === 'refusing' ? join(folder, 'old') : socket, join(folder, 'SingletonSocket'))
  // Whoever is refused must leave the lock as it was; the check below reads it again.
  const claimed = await claim(start())
  expect(claimed.kind).toBe(outcome)
  if (claimed.kind === 'granted') claimed.release()
  else expect(readlinkSync(join(folder, 'SingletonLock'))).toBe(lock)
})

test('where the name of a pipe is the lock, the second start finds the first too', async () => {
  const heard: Start[] = []
  // Outside Windows, Node takes a path as the name of a Unix socket, so the same loop can be
  // tested there.
  const pipe = join(folder, 'pipe')
  const first = await claimPipe(pipe, start('one'), (given) => heard.push(given), systemClock)
  expect(await claimPipe(pipe, start('two'), () => {}, systemClock)).toEqual({ kind: 'refused' })
  expect(heard).toEqual([start('two')])
  if (first.kind === 'granted') first.release()
  const third = await claimPipe(pipe, start(), () => {}, systemClock)
  expect(third.kind).toBe('granted')
  if (third.kind === 'granted') third.release()
})

/**
 * Claims again and again beside others that do the same. Whoever holds the folder makes a file that must not be there,
 * and then lets go or is killed on the spot.
 */
const rival = `
import { rmSync, writeFileSync } from 'node:fs'
import { claimSingleInstance } from '#desktop/system/singleInstance.ts'
const [folder, deadly] = process.argv.slice(2)
const rest = (ms) => new Promise((done) => setTimeout(done, ms))
for (let held = 0; held < 5; ) {
  const claim = await claimSingleInstance({ folder, start: { arguments: [], folder: '' }, heard() {} })
  if (claim.kind === 'refused') {
    await rest(Math.random() * 10)
    continue
  }
  held++
  writeFileSync(folder + '/../held', String(process.pid), { flag: 'wx' })
  await rest(Math.random() * 3)
  rmSync(folder + '/../held')
  if (deadly && held === 3) process.kill(process.pid, 'SIGKILL')
  claim.release()
}
`

test('of many that start at once never two hold the folder, also after some were killed', async () => {
  const program = join(folder, 'rival.mjs')
  await build({
    stdin: { contents: rival, resolveDir: process.cwd(), loader: 'ts' },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: program,
  })
  // The rivals write `held` to the parent of this folder, so that file never lies among the links
  // of the claims.
  const data = join(folder, 'data')
  // Even places get an empty second argument and finish all five rounds; odd ones are killed in
  // their third. They remove `held` before that, so a killed rival leaves no file that would trip
  // the others.
  const rivals: ChildProcess[] = Array.from({ length: 12 }, (_, at) =>
    spawn(process.execPath, [program, data, at % 2 ? 'deadly' : ''], { stdio: ['ignore', 'ignore', 'pipe'] }),
  )
  const ends = await Promise.all(
    rivals.map(async (child) => {
      let words = ''
      child.stderr?.on('data', (text) => {
        words += text
      })
      // Words on the error stream win over signal and exit code. If two held the folder at once,
      // the flag `wx` would make the second write throw, and its message would stand here instead
      // of 0 or 'SIGKILL'.
      return new Promise((done) => child.on('close', (code, signal) => done(words || (signal ?? code))))
    }),
  )
  expect(ends).toEqual(rivals.map((_, at) => (at % 2 ? 'SIGKILL' : 0)))
  const last = await claimSingleInstance({ folder: data, start: start(), heard: () => {} })
  expect(last.kind).toBe('granted')
  // The killed rivals could not take back their claims. Whoever is granted the folder clears the
  // dead ones away, so only the claim of `last` remains.
  expect(readdirSync(data).filter((name) => name.startsWith('SingletonClaim'))).toHaveLength(1)
  if (last.kind === 'granted') last.release()
}, 60_000)
