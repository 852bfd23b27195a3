/*
 * Runs a small shell script as a tool through `createTools` and checks the result for each way a
 * run can end: by itself, by a signal, at a limit, by an abort, or without having started. The
 * processes and the clock are real, so the time limit really passes.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { systemClock as clock } from '#core/clock.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import { createProcesses } from './processes.ts'
import { createTools, type ToolStart } from './tool.ts'

test('a tool’s run says how it ended, and a tool that must end may tidy up first', async () => {
  const folder = temporaryFolder()
  writeFileSync(join(folder, 'tool'), '#!/bin/sh\ntrap "echo tidy; exit" TERM\neval "$1"\n', { mode: 0o755 })
  // The relative entry is skipped by `findOn`, and the `RIDAVUZ_` name is filtered out, so the
  // first run prints only "more" from its third `echo`.
  const environment = { PATH: `relative:${folder}:${process.env.PATH}`, RIDAVUZ_ENGINE_TOKEN: 'secret' }
  const tools = createTools({ environment, clock, processes: createProcesses({ clock }) })
  const run = (script: string, more: Partial<ToolStart> = {}) => tools.run('tool', [script], { folder, ...more })

  expect(
    await run('echo one; echo two >&2; echo "$RIDAVUZ_ENGINE_TOKEN$MORE"', { environment: { MORE: 'more' } }),
  ).toEqual({
    ...{ ok: true, exitCode: 0, stdout: 'one\nmore\n', stderr: 'two\n', timedOut: false, tooLong: false },
  })
  expect(await run('exit 3')).toMatchObject({ ok: false, exitCode: 3 })
  expect(await run('kill -9 $$')).toMatchObject({ ok: false, exitCode: 1, timedOut: false })
  const forever = 'while :; do sleep 0.05; done'
  // "tidy" is there because `run` waits for `closed` and goes on collecting after the TERM. The
  // code is 1 whatever the trap exits with.
  expect(await run(`echo begun; ${forever}`, { limitMs: 500 })).toMatchObject({
    ...{ ok: false, exitCode: 1, timedOut: true, stdout: 'begun\ntidy\n' },
  })
  expect(await run('yes', { outputLimit: 1000 })).toMatchObject({ ok: false, tooLong: true, timedOut: false })
  const stop = new AbortController()
  // `run` goes as far as waiting for the end before it returns, so the abort below already finds
  // its listener.
  const stopped = run(forever, { signal: stop.signal })
  stop.abort()
  expect(await stopped).toMatchObject({ ok: false, exitCode: 1, timedOut: false })
  // A missing folder fails with ENOENT just as a missing program does, hence 127.
  expect(await run('', { folder: join(folder, 'none') })).toMatchObject({ exitCode: 127 })
  expect(await tools.run('no-such-tool', [], { folder })).toMatchObject({
    exitCode: 127,
    stderr: expect.stringContaining('not found'),
  })
})
