import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startAfter, tryAfter } from './relaunch.ts'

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

test.each<[what: string, program: string, left: string[], ran: string]>([
  ['that works stays', 'echo new >>seen; rm old; sleep 1', ['program', 'seen'], 'new\n'],
  ['that ends at once makes room for the old one', 'echo new >>seen', ['program', 'seen'], 'new\nold\n'],
  ['that hangs is ended first', 'echo new >>seen; sleep 600; echo late >>seen', ['program', 'seen'], 'new\nold\n'],
])('a new program %s', async (_, program, left, ran) => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-relaunch-'))
  const at = (name: string) => join(folder, name)
  const write = (name: string, script: string) =>
    writeFileSync(at(name), `#!/bin/sh\ncd ${folder}\n${script}\n`, { mode: 0o755 })
  write('program', program)
  write('old', 'echo old >>seen')
  const before = spawn('cat')
  tryAfter(before.pid!, [at('program')], { old: at('old'), limitMs: 1000 })
  before.stdin.end()
  const now = () => [readdirSync(folder), existsSync(at('seen')) && readFileSync(at('seen'), 'utf8')]
  await expect.poll(now, { timeout: 20_000 }).toEqual([left, ran])
  rmSync(folder, { recursive: true })
})
