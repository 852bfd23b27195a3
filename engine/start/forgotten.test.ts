import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { endWhenForgotten, isForgotten } from './forgotten.ts'

test('an Engine is forgotten when its host is gone and no record names it', () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-record-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const record = join(folder, 'record')
  const gone = 2 ** 22 + 1
  const ask = (host = gone) => isForgotten(`${host} ${record}`, 'mine')
  expect([ask(), ask(process.pid), isForgotten(undefined, 'mine')]).toEqual([true, false, false])
  writeFileSync(record, '{"token":"mine"}')
  expect(ask()).toBe(false)
  writeFileSync(record, '{"token":"other"}')
  expect(ask()).toBe(true)
  rmSync(record)
  // It can't be read, which says nothing about it.
  mkdirSync(record)
  expect(ask()).toBe(false)
})

test('it works on without its host, and ends when it is through', async () => {
  const clock = createTestClock()
  const now = { idle: true, forgotten: false, ended: 0 }
  endWhenForgotten({
    clock,
    isForgotten: () => now.forgotten,
    isIdle: async () => now.idle,
    end: () => now.ended++,
  })
  for (const next of [{}, { idle: false, forgotten: true }, { idle: true }]) {
    expect(now.ended).toBe(0)
    Object.assign(now, next)
    await clock.advance(60_000)
  }
  expect([now.ended, clock.waiting]).toEqual([1, 0])
})
