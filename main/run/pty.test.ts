/*
 * Runs real shells in terminals from `loadPty` and checks that output is complete, that typing
 * never blocks, and that terminal handles stay with the host. Each test goes through `start`,
 * which gathers the output as text and leaves the program in `started`, to be killed after the
 * test.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { loadPty } from './pty.ts'
import type { PtyProgram } from './ptyProgram.ts'
import { runToEnd } from './run.ts'

const environment = { PATH: process.env.PATH }
const started: PtyProgram[] = []
afterEach(() => {
  for (const program of started.splice(0)) program.kill()
})

async function start(line: string) {
  const startInPty = await loadPty()
  const program = startInPty('/bin/sh', ['-c', line], {
    ...{ folder: tmpdir(), environment },
    size: { cols: 80, rows: 24 },
  })
  started.push(program)
  let text = ''
  // Listens in the same turn as the start, because output that comes before a listener is set is
  // dropped.
  program.onOutput((more) => {
    text += more
  })
  const ended = new Promise<number>((done) => program.onExit(done))
  return {
    program,
    ended,
    text: () => text,
    says: (what: string) => expect.poll(() => text).toContain(what),
  }
}

test('all that a program writes arrives, also when nobody reads as it ends', async () => {
  for (let n = 0; n < 15; n++) {
    const { program, ended, text } = await start('seq 20000; printf "the €nd"; exit 3')
    if (n % 5 === 0) {
      program.pause()
      setTimeout(program.resume, 300)
    }
    expect(await ended).toBe(3)
    // The terminal turns "\n" into "\r\n". The `$` also proves that the mark `unixPty.ts` writes
    // last to find the end is never heard as output.
    expect(text()).toMatch(/\n20000\r\nthe €nd$/)
  }
})

test('typing into a program that doesn’t read holds nothing up, and arrives once it does', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'pty-'))
  const wait = `until [ -e ${folder}/go ]; do sleep 0.1; done`
  // Without `raw` the terminal would hold the input back until a line ends, and none does. `head`
  // stops by count: 10 writes of 20,000 make its 200,000.
  const { program, ended, text, says } = await start(`stty raw -echo; echo up; ${wait}; head -c 200000 | wc -c`)
  await says('up')
  for (let n = 0; n < 10; n++) program.write('x'.repeat(20_000))
  await new Promise((done) => setTimeout(done, 50))
  writeFileSync(join(folder, 'go'), '')
  await ended
  rmSync(folder, { recursive: true })
  expect(text()).toContain('200000')
})

test.runIf(process.platform === 'linux')('no other program gets hold of a terminal', async () => {
  const first = await start('echo up; sleep 60')
  await first.says('up')
  const list = 'ls -l /proc/self/fd; echo done'
  const second = await start(list)
  await second.ended
  const { output } = await runToEnd('/bin/sh', ['-c', list], { environment, limitMs: 8000 })
  // Both lists must have run to their "done", or the missing `ptmx` would prove nothing.
  expect(second.text() + output).toMatch(/done.*done/s)
  expect(second.text() + output).not.toContain('ptmx')
})
