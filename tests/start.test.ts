/*
 * Starts the program the way a person does, from a terminal, and checks what it leaves behind
 * where no display or no writable disk is found. `npmStart` gathers the output of npm until the
 * path of a picture appears in it, and its `end` signals npm alone and waits until no process of
 * the place is left. The last test goes around npm: it runs the host in a sandbox on a virtual
 * display and reaches the window through its debugging port. Both ways read from `/proc` or use
 * `bwrap`, so the tests belong on Linux.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { virtualDisplay } from '../scripts/setup/display.mjs'
import { hostProgram } from './helpers/application.ts'
import { pictureFile, placeForTest } from './helpers/forTest.ts'
import type { Place } from './helpers/place.ts'
import { commandOf, until } from './helpers/processes.ts'

/** Runs "npm start" without a display, until it says where the picture of its window lies. */
async function npmStart(place: Place) {
  // The bare `--` makes npm hand the folder to the script instead of reading it as its own
  // argument.
  const npm = spawn('npm', ['start', '--', place.folder], {
    cwd: fileURLToPath(new URL('..', import.meta.url)),
    env: place.environment,
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  // Both streams go into one text. Decoding in the stream keeps a character whole when its bytes
  // arrive in two pieces.
  for (const stream of [npm.stdout, npm.stderr]) stream.setEncoding('utf8').on('data', (text) => (output += text))

  // Waits up to a minute. When that fails, the error carries all that was printed, which is
  // usually where the cause stands.
  const picture = await until('the picture', () => /first window: (.+\.png)$/m.exec(output)?.[1], 60_000).catch(
    (error) => {
      throw new Error(`${error.message}\n${output}`)
    },
  )
  async function end() {
    npm.kill('SIGTERM')
    await until('everything has ended', () => place.processes().length === 0)
  }
  // `output` is the text as it is now; what is printed later does not reach the caller.
  return { picture, output, end }
}

test('without a display, "npm start" leaves a picture of its window, and a signal to npm ends it all', async () => {
  const { picture, output, end } = await npmStart(placeForTest())
  expect(output).toContain('There is no display here.')
  const png = readFileSync(picture)
  // A PNG file names itself in its bytes 1 to 3 and holds its width as a big-endian number at byte
  // 16.
  expect(png.subarray(1, 4).toString()).toBe('PNG')
  expect(png.readUInt32BE(16), 'its width').toBeGreaterThan(600)
  await end()
})

test('the next "npm start" installs and builds nothing, and gives the host a platform to sign in at', async () => {
  const place = placeForTest()
  const { output, end } = await npmStart(place)
  expect(output).not.toMatch(/Installing|Building/)

  const host = place.processes().find((pid) => commandOf(pid).includes('dist/host/main.js'))
  // Entries in `environ` are separated by zero bytes, so the one in front makes the name match as
  // a whole. Without a match `platform` is undefined and the `URL` below throws.
  const [, platform] = /\0RIDAVUZ_PLATFORM_URL=([^\0]+)/.exec(readFileSync(`/proc/${host}/environ`, 'utf8')) ?? []
  expect(await (await fetch(new URL('/health', platform))).json()).toMatchObject({ service: 'ridavuz-platform' })
  await end()
})

test('a disk that can only be read is named in a window, for whoever reads no terminal', async () => {
  const { root, userData, environment } = placeForTest()
  const display = await virtualDisplay()
  onTestFinished(display.end)
  // The whole disk is bound first, then the two folders over it as read-only. In the other order
  // the wide binding would cover them.
  const readOnly = [
    '--dev-bind',
    '/',
    '/',
    ...[userData, environment['RIDAVUZ_HOME']!].flatMap((at) => ['--ro-bind', at, at]),
  ]
  const host = spawn('bwrap', [...readOnly, '--die-with-parent', process.execPath, hostProgram], {
    env: { ...environment, DISPLAY: display.name, RIDAVUZ_DEBUG_PORT: '0' },
    stdio: 'ignore',
  })
  // Listened for from the start, because the host may be gone before the test comes to wait for
  // it.
  const exit = once(host, 'exit')

  const run = join(root, 'run')
  // The browser writes its chosen port into the first line of this file. Until the folder and the
  // file exist, the result is falsy and the search goes on.
  const port = await until('the window', () => {
    const question = readdirSync(run).find((name) => name.startsWith('ridavuz-question-'))
    const file = join(run, question ?? '', 'browser/DevToolsActivePort')
    return existsSync(file) && readFileSync(file, 'utf8').split('\n')[0]
  })
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const pages = browser.contexts()[0]!
  const window = await until('its page', () => pages.pages().find((page) => page.url().includes('/message.html')))
  await window.getByText('The disk with the files of Ridavuz can only be read.').waitFor()
  await window.screenshot({ path: pictureFile('read-only disk') })
  // The page goes with it.
  const quit = window.getByRole('button', { name: 'Quit' }).click()
  // The click can fail because the window closes under it. Whether it worked is judged by the exit
  // below.
  await quit.catch(() => {})
  // Code 1 and no signal: the host ended by itself and reported a failure.
  expect(await exit).toEqual([1, null])
})
