/*
 * Runs the shell through its whole life with a real browser: failed starts, a second start on the
 * same folder, an exit in the middle of starting, lost processes and displays, crashed or hung
 * pages, and quitting. Each test makes its own shells with `make`, which only prepares them; the
 * browser runs once `app.start()` is called. Where nothing may remain, `left` looks for the
 * browser's processes by the data folder in their command line. Whatever a test leaves running is
 * ended after it.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs'
import { afterEach, expect, test } from 'vitest'
import type { ChromiumShellOptions } from './shell.ts'
import { startTestShell, type TestShell } from './testShell.ts'

const running: TestShell[] = []
// `splice(0)` clears the list before the first wait, so a shell whose end fails isn't ended again
// after the next test.
afterEach(async () => {
  for (const desktop of running.splice(0)) await desktop.end()
})

async function make(options: Partial<ChromiumShellOptions> = {}) {
  const desktop = await startTestShell({ '/': '<!doctype html><title>Page</title>Hello' }, options)
  running.push(desktop)
  return desktop
}

/** Processes of this browser that still run. */
function left({ folder }: TestShell) {
  // The state comes first on each line, so a leading Z marks a process that has ended and only
  // waits to be collected; it doesn't count as running.
  const all = execFileSync('ps', ['-eo', 'stat=,args=']).toString().split('\n')
  return all.filter((line) => line.includes(`${folder}/browser`) && !line.startsWith('Z'))
}

/**
 * Wayland is unset as well, so that the computer running the tests can't offer another display
 * than the one given.
 */
const withDisplay = (DISPLAY: string | undefined) => ({ ...process.env, DISPLAY, WAYLAND_DISPLAY: undefined })

test.each<[reason: string, options: Partial<ChromiumShellOptions>, advice: RegExp]>([
  ['no_browser', { browser: '/nowhere/chromium' }, /Install Chromium/],
  ['no_display', { environment: withDisplay(undefined) }, /DISPLAY/],
  ['no_display', { environment: withDisplay(':9876') }, /DISPLAY/],
  ['died', { browser: '/bin/false' }, /ended while starting/],
])('says %s, what to do, and leaves nothing behind', async (reason, options, advice) => {
  const desktop = await make(options)
  expect(await desktop.shell.app.start()).toEqual({ kind: 'failed', reason, message: expect.stringMatching(advice) })
  expect(left(desktop)).toEqual([])
  // A failed start must leave the shell in a state where opening a window rejects instead of
  // waiting for a browser.
  await expect(desktop.open()).rejects.toThrow('The browser is not running.')
})

// Each row prepares the data folder before the start: untouched, with a link to /dev/full, where
// every write fails for lack of space, or with a plain file where the browser wants its profile
// folder.
test.each<[reason: string, folder: (path: string) => void]>([
  ['refused_control', () => {}],
  ['disk_full', (path) => symlinkSync('/dev/full', `${path}/browser/room`)],
  ['not_writable', (path) => writeFileSync(`${path}/browser/Default`, '')],
])('of a browser that takes no orders it says %s', async (reason, prepare) => {
  const desktop = await make()
  const browser = `${desktop.folder}/refuses`
  // This script plays the browser. It writes an error for command 1 to file descriptor 4, where
  // Chromium's debugging pipe answers, ends it with the zero byte that closes a message, and then
  // stays alive, so the failure is a refusal and not an early death.
  writeFileSync(browser, `#!/bin/sh\nprintf '{"id":1,"error":{"message":"No"}}\\0' >&4\nsleep 60\n`, { mode: 0o755 })
  // The first shell is never started and only lends its folder. The subfolder must exist before
  // `prepare` puts something into it.
  mkdirSync(`${desktop.folder}/browser`)
  prepare(desktop.folder)
  const { app } = (await make({ dataFolder: desktop.folder, browser })).shell
  expect(await app.start()).toMatchObject({ kind: 'failed', reason })
})

test('two on one folder: the second says so, the first goes on', async () => {
  const first = await make()
  await first.shell.app.start()
  const window = await first.open()
  // The second shell gets the first one's display too, so the shared folder is all that can stop
  // it.
  const second = await make({ dataFolder: first.folder, environment: withDisplay(first.display.name) })
  expect(await second.shell.app.start()).toMatchObject({ kind: 'failed', reason: 'profile_in_use' })
  expect(first.shell.windows.all()).toEqual([window])
  expect(await window.page.call('() => document.title')).toBe('Page')
})

test('knows light or dark before its first window, from the last run', async () => {
  const first = await make()
  expect(first.shell.app.dark).toBe('unsupported')
  await first.shell.app.start()
  const window = await first.open()
  // The page is asked what the system prefers, so the test holds on a light and on a dark one.
  const dark = await window.page.call('() => matchMedia("(prefers-color-scheme: dark)").matches')
  await expect.poll(() => first.shell.app.dark).toBe(dark)
  await first.shell.app.exit(0)

  const next = await make({ dataFolder: first.folder })
  // Read without a start, so the value can only come from what the first run left in the folder.
  expect(next.shell.app.dark).toBe(dark)
})

// The delays let the exit fall into different stages of starting, from before anything has
// happened to well into it.
test.each([0, 150, 600])('ends while it starts, after %i ms', async (ms) => {
  const desktop = await make()
  const started = desktop.shell.app.start()
  await new Promise((done) => setTimeout(done, ms))
  await desktop.shell.app.exit(4)
  expect(left(desktop)).toEqual([])
  expect(desktop.ending.code).toBe(4)
  // The start that was cut short must still settle; if it hung, the test would run out of time
  // here.
  await started
})

test('tells that the browser died, and starts it anew', async () => {
  const desktop = await make()
  const { app, windows } = desktop.shell
  await app.start()
  const window = await desktop.open()
  const gone = new Promise((done) => void app.onGone(done))
  // The lock is a symbolic link whose target is the host name and the process id, joined by a
  // dash. The name may hold dashes itself, so the last piece is taken: 'my-pc-4321' gives 4321.
  const lock = readlinkSync(`${desktop.folder}/browser/SingletonLock`)
  process.kill(Number(lock.split('-').at(-1)), 'SIGKILL')
  expect(await gone).toBe('crashed')
  // Checked at once and not polled: by the time `onGone` tells, the windows must be closed and the
  // processes gone.
  expect([window.closed, windows.all(), app.ready, left(desktop)]).toEqual([true, [], false, []])
  expect(await app.start()).toEqual({ kind: 'ready' })
  expect(await (await desktop.open()).page.call('() => document.title')).toBe('Page')
})

test('goes on when a helper of the browser is lost, and tells of it', async () => {
  const desktop = await make()
  await desktop.shell.app.start()
  const window = await desktop.open()
  const lost = new Promise((done) => void desktop.shell.app.onHelperLost(done))
  const helper = execFileSync('pgrep', ['-f', `type=gpu-process.*${desktop.folder}`]).toString()
  // `Number` ignores the line break after the id but gives NaN for several lines, so exactly one
  // process may match. `pgrep` fails by itself when there is none.
  process.kill(Number(helper), 'SIGKILL')
  // The 9 is the number of SIGKILL, the signal sent above.
  expect(await lost).toEqual({ name: 'gpu', reason: 'exited unexpectedly', exitCode: 9 })
  expect(await window.page.call("() => fetch('/').then(({ status }) => status)")).toBe(200)
})

test('tells that the display is gone', async () => {
  const desktop = await make()
  await desktop.shell.app.start()
  await desktop.open()
  const gone = new Promise((done) => void desktop.shell.app.onGone(done))
  desktop.display.end()
  expect(await gone).toBe('display_gone')
  expect(left(desktop)).toEqual([])
})

test('a crashed page comes back, a hung one can be crashed or closed', async () => {
  const desktop = await make()
  await desktop.shell.app.start()
  const { page } = await desktop.open()
  desktop.shell.bridge.handle('here', () => true)
  const crashes: string[] = []
  page.onCrashed(({ reason }) => void crashes.push(reason))
  // The call can't return while the loop runs, so nobody waits for it; its rejection, once the
  // page is crashed or closed, is swallowed.
  const hang = () => void page.call('() => { for (;;); }').catch(() => {})

  await page.crash()
  await expect.poll(() => [page.crashed, page.closed, crashes]).toEqual([true, false, ['crashed']])
  await page.reload()
  // The handler was registered once, before the crash, so this also shows that the reloaded page
  // is connected to the host again.
  expect([page.crashed, await page.call("() => port.invoke('here')")]).toEqual([false, true])
  // What is left of it stays on this computer, apart from the person's own browser.
  const dumps = () => readdirSync(desktop.shell.app.crashDumps!, { recursive: true }).map(String)
  await expect.poll(dumps).toContainEqual(expect.stringMatching(/\.dmp$/))

  hang()
  // The answer has to come although the page's script is stuck in its loop.
  expect(await page.hasGesture()).toBe(false)
  await page.crash()
  await expect.poll(() => page.crashed).toBe(true)
  await page.reload()
  hang()
  await page.window!.destroy()
  expect(page.closed).toBe(true)
})

test('quits unless somebody refuses', async () => {
  const desktop = await make()
  const { app } = desktop.shell
  await app.start()
  await desktop.open()
  const heard: string[] = []
  const off = app.onQuitRequest((request) => {
    heard.push('asked')
    request.refuse()
  })
  app.onWillQuit(() => void heard.push('will'))
  app.quit()
  off()
  // Checked right after `quit`, without waiting: the refusal takes effect within the call, so
  // 'will' isn't heard and there is no exit code.
  expect([heard, desktop.ending.code]).toEqual([['asked'], null])
  app.quit()
  await expect.poll(() => desktop.ending.code).toBe(0)
  // The refusing listener was removed before the second `quit`, so 'asked' stays single and only
  // 'will' is added.
  expect([heard, left(desktop)]).toEqual([['asked', 'will'], []])
})
