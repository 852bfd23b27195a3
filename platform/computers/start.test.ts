/*
 * Holds a computer's launch open with a promise that the test resolves itself, while the
 * platform's time moves by a test clock. The start request gets a 429 that asks for a retry before
 * any machine exists. A pause sent in that state then meets the machine as it arrives, which has
 * to end up stopped, with its computer listed as suspended.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { startPlatform } from '#platform/platform.ts'
import { callerFor } from '#platform/testing/person.ts'
import type { Machine } from './machine.ts'

test('a start that takes long is answered in time, and goes on until somebody stops it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'platform-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const clock = createTestClock(Date.now())
  let isStopped = false
  const stop = async () => void (isStopped = true)
  const nowhere = { url: 'http://127.0.0.1:9', token: '', project: '/', files: '/', ended: new Promise<void>(() => {}) }
  let arrive = (_: Machine) => {}
  const launch = () => new Promise<Machine>((done) => (arrive = done))
  const platform = await startPlatform({ folder, clock, launch, log() {} })
  onTestFinished(() => platform.stop())
  const ada = await callerFor('Ada', platform.url)
  const { computerId } = await ada('POST', '/v1/threads', {})
  const computer = `/api/computers/${computerId}`
  const asked = ada('POST', `${computer}/start`, {})
  const answered = { late: false }
  void asked.then(() => (answered.late = true))
  // Each round moves the clock 10 seconds, so the test needn't know after how many the answer is
  // due.
  await expect.poll(() => clock.advance(10_000).then(() => answered.late)).toBe(true)
  expect(await asked).toMatchObject({ status: 429, details: { autoRetry: true, retryAfterSeconds: 1 } })

  // Not awaited yet, because the machine is to arrive after the pause was asked for.
  const paused = ada('POST', `${computer}/pause`, {})
  arrive({ ...nowhere, stop, sleep() {}, wake() {} })
  expect([await paused, isStopped]).toEqual([{ status: 200, computer: { id: computerId, status: 'suspended' } }, true])
  expect((await ada('GET', '/api/computers')).computers[0].status).toBe('suspended')
})
