import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startAfter } from './relaunch.ts'

test('starts a program when the one before has ended, no sooner', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-relaunch-'))
  const seen = join(folder, 'seen')
  const before = spawn('sleep', ['0.6'])
  const ended = new Promise<number>((done) => void before.once('exit', () => done(Date.now())))
  const write = "require('node:fs').writeFileSync(process.argv[1], Date.now() + ' ' + process.argv[2])"
  startAfter(before.pid!, [process.execPath, '-e', write, '--', seen, '--a word'])
  const end = await ended
  await expect.poll(() => readFileSync(seen, 'utf8'), { timeout: 5_000 }).toMatch(/--a word$/)
  expect(Number.parseInt(readFileSync(seen, 'utf8'), 10)).toBeGreaterThanOrEqual(end)
  rmSync(folder, { recursive: true })
})
