import { execFileSync } from 'node:child_process'
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import { type Browser, startBrowser } from '#desktop/chromium/browser/browser.ts'
import type { Inside } from '#desktop/chromium/inside.ts'
import { virtualDisplay } from '../../../scripts/setup/display.mjs'
import { findProgram } from '#desktop/system/programs.ts'
import { createServices, type Services } from './services.ts'

let browser: Browser
let display: { name: string; end(): void }
let services: Services
const folder = mkdtempSync(join(tmpdir(), 'services-'))
const missed: string[] = []
const events = createSignal<[string, ...unknown[]]>()

beforeAll(async () => {
  const extensionFolder = join(folder, 'extension')
  cpSync(fileURLToPath(new URL('../extension', import.meta.url)), extensionFolder, { recursive: true })
  for (const name of ['clipboard.html', 'clipboard.js'])
    cpSync(fileURLToPath(new URL(name, import.meta.url)), join(extensionFolder, name))

  const atStart: (() => Promise<void> | void)[] = []
  const inside = {
    clock: systemClock,
    atStart: (run: () => Promise<void> | void) => void atStart.push(run),
    unsupported(what: string) {
      missed.push(what)
      return 'unsupported' as const
    },
    extension: (source: string, ...values: unknown[]) => browser.extension.call(source, ...values),
    onExtension: events.on,
  } as Partial<Inside> as Inside
  services = createServices(inside)
  expect(services.displays.all()).toHaveLength(1)

  display = await virtualDisplay()
  const started = await startBrowser({
    browser: process.env.RIDAVUZ_BROWSER ?? '/usr/bin/chromium',
    system: process.platform,
    root: process.getuid?.() === 0,
    environment: { ...process.env, DISPLAY: display.name, WAYLAND_DISPLAY: undefined },
    profileFolder: join(folder, 'profile'),
    extensionFolder,
    switches: {},
    debugPort: null,
    drawCovered: false,
    clock: systemClock,
    log: () => {},
    ended: new AbortController().signal,
    connected: (_, extension) => void extension.onEvent(events.tell),
  })
  if ('kind' in started) throw new Error(started.message)
  browser = started
  for (const run of atStart) await run()
}, 60_000)

afterAll(async () => {
  await browser?.end()
  display?.end()
  rmSync(folder, { recursive: true, force: true })
})

test('the displays are known once the shell is ready', () => {
  const [first, ...others] = services.displays.all()
  expect(others).toEqual([])
  expect(first).toMatchObject({ bounds: { x: 0, y: 0, width: 1440, height: 900 }, scale: 1, primary: true })
  expect(services.displays.nearest({ x: 9_000, y: -5 })).toEqual(first)
})

test('text is copied and pasted as it is, though no page has the focus', async () => {
  const text = 'Žluťoučký\r\nkůň\n\t<b>"$x"</b>\u2028 \u{1f40e}\n'
  void services.clipboard.writeText('an older one')
  void services.clipboard.writeText(text)
  expect(await services.clipboard.readText()).toBe(text)
  await services.clipboard.writeText('')
  expect(await services.clipboard.readText()).toBe('')
})

const heard: string[] = []
function show(title: string) {
  const notice = services.notifications.show({ title, body: 'Body', silent: true })
  notice.onClick(() => heard.push(`${title} clicked`))
  notice.onClosed(() => heard.push(`${title} closed`))
  notice.onFailed((reason) => heard.push(`${title}: ${reason}`))
  return notice
}

test('a notice that the host takes back is gone, however early that was', async () => {
  const notice = show('one')
  notice.close()
  await vi.waitFor(() => expect(heard).toEqual(['one closed']), 5_000)
  notice.close()
  expect(await browser.extension.call('() => chrome.notifications.getAll()')).toEqual({})
  expect(services.notifications.setBadge(3)).toBe('unsupported')
})

test.skipIf(!findProgram('xdotool', process.env))('a person clicks one notice and closes another', async () => {
  heard.length = 0
  const environment = { ...process.env, DISPLAY: display.name }
  const press = (x: number, y: number, line: string) =>
    vi.waitFor(
      () => {
        execFileSync('xdotool', ['mousemove', `${x}`, `${y}`, 'click', '1'], { env: environment })
        expect(heard).toContain(line)
      },
      { timeout: 8_000, interval: 400 },
    )
  show('two')
  await press(1150, 865, 'two clicked')
  show('three')
  await press(1418, 812, 'three closed')
  expect(heard).toEqual(['two clicked', 'three closed'])
})
