import { readFileSync } from 'node:fs'
import { build } from 'esbuild'
import { expect, test } from 'vitest'
import { createTestClock, systemClock } from '#core/clock.ts'
import { createProcesses } from './processes.ts'
import { runToEnd, startProgram } from './run.ts'

const environment = { PATH: process.env.PATH }
/**
 * A group of its own makes the shell the leader, so that a signal to the negative pid also reaches
 * what it left in the background.
 */
const shell = (script: string) => startProgram('/bin/sh', ['-c', script], { environment, group: true })
const { isProcessAlive, killEngineChild, readProcessCommandLine } = createProcesses({ clock: systemClock })

test('a program that won’t end is ended with all that it started', async () => {
  // An ignored TERM is inherited by whatever the shell starts, so both sleeps ignore it too. Only
  // the SIGKILL that `stopProcessGroup` sends after its 2000 ms of grace can end them.
  const program = shell('trap "" TERM; sleep 600 & echo $!; while :; do sleep 1; done')
  const helper = await new Promise<number>((told) => program.onOutput((chunk) => told(Number(Buffer.from(chunk)))))
  // The shell tells the number as soon as it has forked: for a moment the helper is still a copy of the shell.
  await expect.poll(() => readProcessCommandLine(helper, '')).toMatchObject({ argv: ['sleep', '600'] })
  await killEngineChild(program)
  expect(program.exit).toEqual({ code: null, signal: 'SIGKILL' })
  expect(isProcessAlive(helper)).toBe(false)
})

test('a process that ended unnoticed is not alive', async () => {
  // After `exec` the same pid is a `sleep`, which is still the helper's parent but never waits for
  // its children.
  const program = shell('sleep 600 & echo $!; exec sleep 60')
  const helper = await new Promise<number>((told) => program.onOutput((chunk) => told(Number(Buffer.from(chunk)))))
  // A shell would notice; what it becomes never does.
  await expect.poll(() => readProcessCommandLine(program.pid!, '')).toMatchObject({ argv: ['sleep', '60'] })
  process.kill(helper, 'SIGKILL')
  // State Z still answers signal 0, so it is only the look into `/proc` that makes
  // `isProcessAlive` say false.
  await expect.poll(() => readFileSync(`/proc/${helper}/stat`, 'utf8')).toContain(' Z ')
  expect(isProcessAlive(helper)).toBe(false)
  await killEngineChild(program)
})

test('a program is told by its whole path, has a time limit, and may not be there', async () => {
  expect(() => startProgram('sh', [], { environment })).toThrow('Not a whole path')
  const run = (script: string, limitMs = 5000) => runToEnd('/bin/sh', ['-c', script], { environment, limitMs })
  expect(await run('echo out; echo err >&2; exit 3')).toEqual({ code: 3, output: 'out\n' })
  // `runToEnd` kills the program alone. With `exec` that is the sleep itself, and no child of a
  // shell stays behind.
  expect(await run('exec sleep 60', 50)).toEqual({ code: null, output: '' })
  expect(await runToEnd('/none', [], { environment, limitMs: 5000 })).toEqual({ code: null, output: '' })
})

test('what the system can’t start has failed, and says why', async () => {
  // One argument of 4 MB is more than Linux accepts. Node throws this refusal from `spawn`, so it
  // takes the `catch` in `startProgram` and not the error event.
  const tooLong = startProgram('/bin/true', ['x'.repeat(4_000_000)], { environment })
  await tooLong.closed
  expect(tooLong).toMatchObject({ pid: null, exit: null, failure: { code: 'E2BIG' } })

  // Without a free file there isn't even output to listen to. Tried in a process that may have few.
  const contents = `
    import { openSync } from 'node:fs'
    import { startProgram } from './run.ts'
    try { for (;;) openSync('/dev/null') } catch {}
    const program = startProgram('/bin/true', [], { environment: {} })
    program.closed.then(() => console.log(program.pid, program.failure.code))`
  const bundled = await build({
    stdin: { contents, resolveDir: import.meta.dirname },
    bundle: true,
    platform: 'node',
    format: 'esm',
    write: false,
  })
  // What follows the script of `-c` becomes `$0` and `$1`: here Node and the bundled code. The
  // limit of 64 files survives the `exec`.
  const limited = ['-c', 'ulimit -n 64; exec "$0" --input-type=module -e "$1"', process.execPath]
  const { output } = await runToEnd('/bin/sh', [...limited, bundled.outputFiles[0]!.text], {
    environment,
    limitMs: 10_000,
  })
  expect(output).toBe('null EMFILE\n')
})

test('numbers that are the system’s or our own are never touched', async () => {
  const sent: unknown[] = []
  const clock = createTestClock()
  const { stopProcess, killNow } = createProcesses({ clock, send: (...signal) => void sent.push(signal) })
  // None may pass `mayTouch`: null and 1.5 are no integers, 0, 1 and -5 aren't above 1, and the
  // last is the host. Negated for a group, 1 would address every process that we may signal.
  for (const pid of [null, 0, 1, -5, 1.5, process.pid]) {
    await stopProcess(pid)
    killNow(pid)
  }
  expect(sent).toEqual([])
})

test('Windows: a process that stays is ended with its tree', async () => {
  const done: unknown[] = []
  const clock = createTestClock()
  let alive = true
  const { stopProcess } = createProcesses({
    clock,
    system: 'win32',
    send(pid, signal) {
      // ESRCH is the one code that `answers` takes for gone; with another the process would count
      // as alive.
      if (!alive) throw Object.assign(new Error(), { code: 'ESRCH' })
      if (signal) done.push([pid, signal])
    },
    async ask(path, args) {
      done.push([path.split('\\').at(-1), ...args])
      alive = false
      return { code: 0, output: '' }
    },
  })
  const stopped = stopProcess(900)
  // The first wait gives up after 40 pauses of 50 ms, at 2000. Then `ask` runs and clears `alive`,
  // so the second wait ends at its first look.
  await clock.advance(2100)
  await stopped
  expect(done).toEqual([
    [900, 'SIGKILL'],
    ['taskkill.exe', '/pid', '900', '/t', '/f'],
  ])
})

// In the second row the known path is found at 5, so "node " before it and " app-server" after it
// are split at blanks, while the path stays whole. The third row doesn't contain it and is split
// throughout.
test.each([
  ['/opt/My App/ridavuz app-server --http', ['/opt/My App/ridavuz', 'app-server', '--http']],
  ['node /opt/My App/ridavuz app-server', ['node', '/opt/My App/ridavuz', 'app-server']],
  ['/bin/other -x', ['/bin/other', '-x']],
  ['', null],
])('macOS: “%s” is read as %j', async (output, argv) => {
  const { readProcessCommandLine } = createProcesses({
    clock: systemClock,
    system: 'darwin',
    ask: async () => ({ code: 0, output: `${output}\n` }),
  })
  expect(await readProcessCommandLine(900, '/opt/My App/ridavuz')).toEqual(argv && { exe: null, argv })
})
