/*
 * Tries displays, clipboard and notices against one running shell, started before the tests and
 * shared by them. The two tests for notices also share the list `heard`, which each empties first.
 * What happens to a notice is told some time later, so they wait until its line stands there.
 */
import { execFileSync } from 'node:child_process'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startTestShell, type TestShell } from '#desktop/chromium/testShell.ts'
import type { Shell } from '#desktop/shell.ts'
import { findProgram } from '#desktop/system/programs.ts'

let desktop: TestShell
let shell: Shell

beforeAll(async () => {
  desktop = await startTestShell({})
  shell = desktop.shell
  // Before the start there is already one display, the assumed one of 1280 by 800; the first test
  // sees it replaced.
  expect(shell.displays.all()).toHaveLength(1)
  expect(await shell.app.start()).toEqual({ kind: 'ready' })
}, 60_000)
afterAll(() => desktop?.end())

test('the displays are known once the shell is ready', () => {
  const [first, ...others] = shell.displays.all()
  expect(others).toEqual([])
  expect(first).toMatchObject({ bounds: { x: 0, y: 0, width: 1440, height: 900 }, scale: 1, primary: true })
  expect(shell.displays.nearest({ x: 9_000, y: -5 })).toEqual(first)
})

test('text is copied and pasted as it is, though no page has the focus', async () => {
  const text = 'Žluťoučký\r\nkůň\n\t<b>"$x"</b>\u2028 \u{1f40e}\n'
  // Neither write is awaited: the orders stand in a line, so the reading comes after both and gets
  // the later text.
  void shell.clipboard.writeText('an older one')
  void shell.clipboard.writeText(text)
  expect(await shell.clipboard.readText()).toBe(text)
  await shell.clipboard.writeText('')
  expect(await shell.clipboard.readText()).toBe('')
})

const heard: string[] = []
function show(title: string) {
  const notice = shell.notifications.show({ title, body: 'Body', silent: true })
  notice.onClick(() => heard.push(`${title} clicked`))
  notice.onClosed(() => heard.push(`${title} closed`))
  notice.onFailed((reason) => heard.push(`${title}: ${reason}`))
  return notice
}

test('a notice that the host takes back is gone, however early that was', async () => {
  heard.length = 0
  const notice = show('one')
  // The browser may not have made the notice yet; clearing waits for that.
  notice.close()
  await vi.waitFor(() => expect(heard).toEqual(['one closed']))
  notice.close()
  expect(shell.notifications.setBadge(3)).toBe('unsupported')
})

test.skipIf(!findProgram('xdotool', process.env))('a person clicks one notice and closes another', async () => {
  heard.length = 0
  const environment = { ...process.env, DISPLAY: desktop.display.name }
  const press = (x: number, y: number, line: string) =>
    vi.waitFor(
      () => {
        execFileSync('xdotool', ['mousemove', `${x}`, `${y}`, 'click', '1'], { env: environment })
        expect(heard).toContain(line)
      },
      { interval: 400 },
    )
  show('two')
  await press(1150, 865, 'two clicked')
  show('three')
  await press(1418, 812, 'three closed')
  // No "two closed" stands between them, since a click takes the entry away before the notice is
  // cleared.
  expect(heard).toEqual(['two clicked', 'three closed'])
})
