/*
 * Tries the handover from one program to the next with real processes. A `cat` plays a program
 * that runs until its input is ended, and small shell scripts play the new and the old program.
 * Each script adds a line to the file `seen`, so its content tells who ran and in which order.
 * `tryOut` returns a process of its own, and the tests wait for its exit before they judge the
 * final result.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Attempt, startAfter, tryOut } from './relaunch.ts'

const patient = { timeout: 20_000 }

function isThere(pid: number) {
  // Signal 0 reaches nobody; it only asks whether the process exists, and throws when it doesn't.
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

test('starts a program when the one before has ended, no sooner', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-relaunch-'))
  const seen = join(folder, 'seen')
  const before = spawn('cat')
  const write = "require('node:fs').writeFileSync(process.argv[1], Date.now() + ' ' + process.argv[2])"
  // The last argument has dashes and a space, to show that it arrives whole and isn't taken for an
  // option.
  startAfter(before.pid!, [process.execPath, '-e', write, '--', seen, '--a word'])
  // Time enough to come too soon.
  await new Promise((later) => setTimeout(later, 600))
  // Taken before the old program is let go. A start during the 600 ms above would have written an
  // earlier time.
  const end = Date.now()
  before.stdin.end()
  await expect.poll(() => readFileSync(seen, 'utf8')).toMatch(/--a word$/)
  expect(Number.parseInt(readFileSync(seen, 'utf8'), 10)).toBeGreaterThanOrEqual(end)
  rmSync(folder, { recursive: true })
})

/** A folder with a new program and the old one beside it, which notes that it was started. */
function createTrial(program: string) {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-relaunch-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const at = (name: string) => join(folder, name)
  // Each script enters the folder first, so plain names such as `seen` mean the same file wherever
  // it is started.
  const write = (name: string, script: string) =>
    writeFileSync(at(name), `#!/bin/sh\ncd ${folder}\n${script}\n`, { mode: 0o755 })
  write('program', program)
  write('old', 'echo old >>seen')
  return {
    at,
    write,
    files: () => readdirSync(folder),
    seen: () => (existsSync(at('seen')) ? readFileSync(at('seen'), 'utf8') : ''),
    begin: (how: Attempt['how'], { pid }: ChildProcess, limitMs = 60_000) =>
      tryOut({ how, pid: pid!, command: [at('program')], wayBack: { old: at('old'), limitMs }, dataFolder: folder }),
    /** Every wait between two looks goes through this. */
    waits(script: string) {
      // Found before the system's own `sleep`, it runs the script and then really sleeps. The test
      // programs name /bin/sleep in full and so pass it by. It has to be in place before `begin`,
      // as a process takes its PATH along when it starts.
      write('sleep', `${script}\nexec /bin/sleep "$@"`)
      vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`)
      onTestFinished(() => void vi.unstubAllEnvs())
    },
    /** This process holds the application's folder. */
    holds: ({ pid }: ChildProcess) => symlinkSync(`${hostname()}-${pid}`, at('SingletonLock')),
  }
}

test.each<[what: string, program: string, limitMs: number, ran: string]>([
  ['that works stays', 'echo new >>seen; rm old; /bin/sleep 1', 60_000, 'new\n'],
  ['that ends at once makes room for the old one', 'echo new >>seen', 60_000, 'new\nold\n'],
  ['that hangs is ended first', 'echo new >>seen; /bin/sleep 600; echo late >>seen', 500, 'new\nold\n'],
])('a new program %s', async (_, program, limitMs, ran) => {
  const trial = createTrial(program)
  // Its time begins with its first word, however long the computer needs to get there.
  trial.waits('[ "$1" = 0.05 ] || until [ -e seen ]; do /bin/sleep 0.01; done')
  const before = spawn('cat')
  const shell = trial.begin('start', before, limitMs)
  before.stdin.end()
  await once(shell, 'exit')
  // In all three rows `old` is gone at the end: the program that works removes it itself, and in
  // the others it has run.
  expect([trial.files(), trial.seen()]).toEqual([['program', 'seen', 'sleep'], ran])
})

test('a start of the person’s that was faster is the one that has to work', async () => {
  const trial = createTrial('echo $$ >>seen')
  trial.waits('echo look >>looks')
  // Makes the file exist before it is first read. Only its growth counts, by five characters for
  // each look.
  trial.write('looks', '')
  const [before, faster] = [spawn('cat'), spawn('cat')]
  // The lock names `faster`, not the program that `tryOut` starts, which writes its own number and
  // ends.
  trial.holds(faster)
  const shell = trial.begin('start', before)
  before.stdin.end()
  await expect.poll(trial.seen, patient).toMatch(/^\d+\n$/)
  const own = Number(trial.seen())
  await expect.poll(() => isThere(own), patient).toBe(false)
  const looks = () => readFileSync(trial.at('looks'), 'utf8').length
  const sofar = looks()
  // The started program is gone, yet the looking goes on, because the holder of the folder still
  // runs.
  await expect.poll(looks, patient).toBeGreaterThan(sofar)
  expect(trial.files()).toContain('old')

  faster.stdin.end()
  await once(shell, 'exit')
  expect(trial.seen()).toBe(`${own}\nold\n`)
})

test('a program that runs already is looked after by one at a time, and goes back once', async () => {
  const trial = createTrial('')
  const running = spawn('cat')
  const shells = [1, 2, 3].map(() => trial.begin('watch', running))
  const ends = shells.map((shell) => once(shell, 'exit'))
  // A negative number ends the whole process group, so whatever the first shell had started in it
  // goes too. Its end alone must not bring the old program back.
  process.kill(-shells[0]!.pid!)
  await ends[0]
  expect(trial.seen()).toBe('')
  running.stdin.end()
  await Promise.all(ends)
  // Two watchers were left when the program ended, but a single line shows that only one of them
  // acted.
  expect(trial.seen()).toBe('old\n')
})
