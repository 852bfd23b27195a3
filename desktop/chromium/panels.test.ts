/*
 * Checks panels and shortcuts against a running shell on an X11 display, with keys sent by xdotool
 * and windows counted by wmctrl. The tests share one shell and one main window, so those that read
 * the main input empty it first. Every window shows the same page, whose single input takes the
 * focus by itself; where typed letters end up therefore tells which window had the keyboard. The
 * last test leaves the main window minimized, so one added after it has to bring that back.
 */
import { execFileSync } from 'node:child_process'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { events, hearing, listen, readProperty } from '#core/x11/windows.ts'
import type { ShellWindow } from '#desktop/shell.ts'
import { personsDisplay } from '#desktop/system/display.ts'
import { startTestShell, type TestShell } from './testShell.ts'

let desktop: TestShell
let main: ShellWindow

beforeAll(async () => {
  desktop = await startTestShell({ '/': '<!doctype html><title>Page</title><input autofocus>' })
  await desktop.shell.app.start()
  main = await desktop.open()
}, 60_000)
afterAll(() => desktop.end())

/**
 * Runs a program on the test's display instead of the one the tests were started from. It blocks
 * until the program has ended and throws when that fails, so the keys are sent once it returns.
 */
const person = (...command: string[]) =>
  execFileSync(command[0]!, command.slice(1), { env: { ...process.env, DISPLAY: desktop.display.name } }).toString()
const { poll } = expect

test('a panel is just as large as asked, stays above, leaves the screen with what is written in it, and comes back', async () => {
  const bounds = { x: 900, y: 500, width: 296, height: 72 }
  const panel = await desktop.open({ kind: 'panel', bounds, focus: false })
  onTestFinished(() => panel.destroy())
  // Outer and inner size are both read, because a frame drawn around the panel would make them
  // differ.
  const place = () => panel.page.call('() => [screenX, screenY, outerWidth, outerHeight, innerWidth, innerHeight]')
  const whole = [900, 500, 296, 72, 296, 72]
  await poll(place).toEqual(whole)
  // The number of windows the window manager knows: 2 with the panel, 1 while it is hidden.
  const listed = () => person('wmctrl', '-lG').trim().split('\n').length
  const text = (window: ShellWindow) => window.page.call('() => document.querySelector("input").value')
  await main.page.call('() => { document.querySelector("input").value = "" }')
  // The panel was opened without focus, so this letter has to land in the main window.
  person('xdotool', 'type', 'a')
  await poll(() => text(main)).toBe('a')
  await main.focus()
  const display = (await personsDisplay({ DISPLAY: desktop.display.name }))!
  const lines = person('wmctrl', '-lG').trim().split('\n')
  // Finds the panel by its size, as wmctrl prints no other mark of it here. The first column is a
  // hexadecimal number with 0x before it, which Number reads as it is.
  const id = Number(lines.find((line) => / 296 +72 /.test(line))!.split(' ')[0])
  const above = await display.atom('_NET_WM_STATE_ABOVE')
  const isAbove = async () => {
    const states = await readProperty(display, id, '_NET_WM_STATE')
    // The property is a list of atoms of 32 bits each, so its bytes are read again as such words.
    return states !== null && [...new Uint32Array(states.value.slice().buffer)].includes(above)
  }
  await poll(isAbove).toBe(true)

  // Only the last letter is typed in each round: b, then c. Finding bc in the second round shows
  // that the text outlived the hiding.
  for (const written of ['b', 'bc']) {
    await panel.hide()
    await poll(listed).toBe(1)
    expect([panel.visible, panel.closed]).toEqual([false, false])
    await panel.show({ focus: true })
    await poll(() => panel.focused).toBe(true)
    person('xdotool', 'type', written.at(-1)!)
    await poll(() => text(panel)).toBe(written)
    await poll(isAbove).toBe(true)
    expect(await place()).toEqual(whole)
  }

  await main.focus()
  await poll(() => main.focused).toBe(true)
  const asked: number[] = []
  const activation = await display.atom('_NET_ACTIVE_WINDOW')
  await listen(display, display.root, hearing.structureBelow)
  display.onEvent((kind, event) => {
    // In an X11 client message the window stands at byte 4, the type at 8 and the first value at
    // 12. For this type that value says who asks: 1 is a program, 2 the person.
    if (kind === events.message && event.word(8) === activation && event.word(4) === id) asked.push(event.word(12))
  })
  await panel.show({ focus: true })
  await poll(() => panel.focused).toBe(true)
  const asPerson = 2
  await poll(() => asked).toEqual([asPerson])
  await panel.returnFocus()
  await poll(() => main.focused).toBe(true)
  display.end()

  await panel.hide()
  await poll(() => main.focused).toBe(true)
  await panel.show({ focus: false })
  await poll(listed).toBe(2)
  person('xdotool', 'type', 'd')
  // The a is from the beginning of the test. The d joins it because the panel came back without
  // taking the focus.
  await poll(() => text(main)).toBe('ad')
})

test('what is typed while a panel is on its way goes there, and to nobody else', async () => {
  const text = (window: ShellWindow) => window.page.call('() => document.querySelector("input").value')
  await main.page.call('() => { document.querySelector("input").value = "" }')
  await main.focus()
  await poll(() => main.focused).toBe(true)
  const { shortcuts } = desktop.shell
  const give = shortcuts.keepTyped()
  // The display answers in order.
  await shortcuts.register('Control+Alt+K', () => {})
  // The shortcut was needed only for its answer, which shows that the display has dealt with what
  // was asked before.
  shortcuts.unregisterAll()
  // Typed before the panel exists, while the main window still has the focus. The rest follows
  // after `give`, so the panel must receive both halves in order.
  person('xdotool', 'type', 'The ')
  const panel = await desktop.open({ kind: 'panel', bounds: { x: 900, y: 500, width: 296, height: 72 } })
  onTestFinished(() => panel.destroy())
  give()
  person('xdotool', 'type', 'tide')
  await poll(() => text(panel)).toBe('The tide')
  expect(await text(main)).toBe('')
})

test('a shortcut works in every program, until it is given back', async () => {
  const { shortcuts } = desktop.shell
  let pressed = 0
  expect(await shortcuts.register('Control+Alt+Space', () => pressed++)).toBe('registered')
  expect(await shortcuts.register('Nothing', () => {})).toBe('invalid')
  // With its window minimized the shell isn't in front, so the key can only arrive through the
  // shortcut.
  await main.minimize()
  await poll(() => main.minimized).toBe(true)
  person('xdotool', 'key', 'ctrl+alt+space')
  await poll(() => pressed).toBe(1)
  shortcuts.unregisterAll()
  // Taken back before its registration is answered, so the next press must add nothing. The count
  // goes from 1 to 101 through the other shortcut, whose key is pressed later; 111 would mean that
  // the withdrawn one still worked.
  const again = shortcuts.register('Control+Alt+Space', () => (pressed += 10))
  shortcuts.unregister('Control+Alt+Space')
  await again
  person('xdotool', 'key', 'ctrl+alt+space')
  expect(await shortcuts.register('Control+Alt+K', () => (pressed += 100))).toBe('registered')
  person('xdotool', 'key', 'ctrl+alt+k')
  await poll(() => pressed).toBe(101)
})
