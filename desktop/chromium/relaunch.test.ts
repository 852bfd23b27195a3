import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startAfter } from './relaunch.ts'

test('starts a program when the one before has ended, no sooner', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-relaunch-'))
  const seen = join(folder, 'seen')
  const before = spawn('cat')
  const write = "require('node:fs').writeFileSync(process.argv[1], Date.now() + ' ' + process.argv[2])"
  startAfter(before.pid!, [process.execPath, '-e', write, '--', seen, '--a word'])
  // Time enough to come too soon.
  await new Promise((later) => setTimeout(later, 600))
  const end = Date.now()
  before.stdin.end()
  await expect.poll(() => readFileSync(seen, 'utf8')).toMatch(/--a word$/)
  expect(Number.parseInt(readFileSync(seen, 'utf8'), 10)).toBeGreaterThanOrEqual(end)
  rmSync(folder, { recursive: true })
})
