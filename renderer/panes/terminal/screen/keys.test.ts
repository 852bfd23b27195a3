/*
 * Checks where routeTerminalKey sends a press, each time for macOS and for other systems. The
 * table passes its own test for actions, so its results don't hang on which actions are
 * registered. The second test leaves that argument out and looks at what a selection changes.
 */
import { expect, it } from 'vitest'
import type { KeyPress } from '#core/keys/press.ts'
import { type KeyRoute, routeTerminalKey } from './keys.ts'

/** What the window would do with "Ctrl+K" and the like. */
const isActionOn = (mac: boolean) => (press: KeyPress) =>
  /^[kpb;.]$/i.test(press.key) && !press.shiftKey && (mac ? press.metaKey : press.ctrlKey)

// For "Ctrl Shift K" the action test refuses Shift, so "window" in the first column shows that the
// route is tried again without it. On macOS that second try isn't made.
it.each<[keys: string, elsewhere: KeyRoute, mac: KeyRoute]>([
  ['a', 'shell', 'shell'],
  ['F6', 'window', 'window'],
  ['Shift Tab', 'window', 'window'],
  ['Ctrl `', 'window', 'window'],
  ['Ctrl k', 'shell', 'shell'],
  ['Ctrl Shift K', 'window', 'shell'],
  ['Meta k', 'shell', 'window'],
  ['Ctrl ;', 'window', 'shell'],
  ['Ctrl f', 'shell', 'shell'],
  ['Meta f', 'shell', 'find'],
  ['Ctrl v', 'shell', 'shell'],
  ['Ctrl Shift V', 'window', 'shell'],
  ['Ctrl -', 'window', 'shell'],
  ['Ctrl c', 'shell', 'shell'],
])('%s goes to the %s, on macOS to the %s', (keys, elsewhere, mac) => {
  const held = keys.split(' ')
  // The last word is the key and those before it are held: "Ctrl Shift K" leaves Ctrl and Shift,
  // with the code KeyK.
  const key = held.pop()!
  const press = {
    ...{ key, code: /^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : '' },
    ...{
      ctrlKey: held.includes('Ctrl'),
      metaKey: held.includes('Meta'),
      shiftKey: held.includes('Shift'),
      altKey: false,
    },
  }
  expect(routeTerminalKey(press, false, false, isActionOn(false))).toBe(elsewhere)
  expect(routeTerminalKey(press, true, false, isActionOn(true))).toBe(mac)
})

it('with selected text the key that interrupts copies', () => {
  const press = { key: 'c', code: 'KeyC', ctrlKey: true, metaKey: false, shiftKey: false, altKey: false }
  expect(routeTerminalKey(press, false, true)).toBe('copy')
  expect(routeTerminalKey(press, true, true)).toBe('shell')
})
