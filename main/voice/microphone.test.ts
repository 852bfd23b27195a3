/*
 * Runs the microphone loan against a fake shell, whose own clock lets the deadline pass without
 * real waiting. A page is pressed, asks through the start handler, and the shell then tries to
 * record, which puts the request to the judge that createMicrophone registered. The order matters:
 * asking without a fresh press, or recording without a grant, is refused.
 */
import { expect, it } from 'vitest'
import { createFakeShell } from '#desktop/fake/fakeShell.ts'
import type { ShellWindow } from '#desktop/shell.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createMicrophone } from './microphone.ts'

async function start() {
  const shell = createFakeShell()
  const microphone = createMicrophone({ shell, clock: shell.clock, isAppUrl: (url) => url.startsWith('app://') })
  const window = await shell.openWindow()
  const { 'vl:voice-start': begin, 'vl:voice-stop': stop } = microphone.handlers
  const context = (window: ShellWindow) => ({ window }) as WindowContext
  return {
    ...{ shell, microphone, window },
    press: (of = window) => shell.pageOf(of).pressed(),
    begin: (of = window) => begin(context(of)),
    stop: (of = window) => stop(context(of)),
  }
}

it('lends the microphone for one recording of sound, soon after a press', async () => {
  const { shell, window, press, begin, stop, microphone } = await start()
  expect([await begin(), shell.records(window)]).toEqual([false, false])
  press()
  // Wanting video too is refused without using up the grant, so the next line can still record
  // once.
  expect([await begin(), shell.records(window, { audio: true, video: true })]).toEqual([true, false])
  expect([shell.records(window), shell.records(window)]).toEqual([true, false])
  expect(microphone.isLive(window.page)).toBe(true)
  stop()
  expect([shell.seen.recordingsEnded, shell.records(window), microphone.isLive(window.page)]).toEqual([1, false, false])

  press()
  expect(await begin()).toBe(true)
  // The grant lasts through 5000 ms, so 5001 is just too late.
  await shell.clock.advance(5001)
  expect(shell.records(window)).toBe(false)
})

it('leaves another window its own recording', async () => {
  const { shell, window, press, begin, stop } = await start()
  press()
  await begin()
  expect(shell.records(window)).toBe(true)
  const other = await shell.openWindow()
  expect([await begin(other), shell.records(other)]).toEqual([false, false])
  press(other)
  // The person is at the other one.
  expect(await begin()).toBe(false)
  expect([await begin(other), shell.records(other)]).toEqual([true, true])
  // The first window still records, so the shell isn't told to end recording yet.
  stop(other)
  expect(shell.seen.recordingsEnded).toBe(0)
  // A reload is a navigation to a new document, which revokes the last live grant.
  void window.page.reload()
  await shell.clock.advance(100)
  expect([shell.seen.recordingsEnded, shell.records(window)]).toEqual([1, false])
})
