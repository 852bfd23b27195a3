import { afterEach, describe, expect, test, vi } from 'vitest'
import { createSignal } from '#core/signal.ts'
import { actionBindings } from './bindings.ts'
import { checkShortcut, withShortcutAdded, withShortcutRemoved, withShortcutReset } from './edits.ts'
import {
  getShortcutOverrides,
  type ShortcutOverrides,
  saveShortcutOverrides,
  setShortcutOverrides,
  syncShortcutOverrides,
} from './overrides.ts'

const storageKey = 'ridavuz.shortcut-overrides'
const only = (chord: string) => ({ 'app.new': [chord] })

afterEach(() => void setShortcutOverrides({}))

test('only what is sound is kept, and nothing at all when nothing is left', () => {
  const kept = setShortcutOverrides({
    'app.new': ['cmd + shift + k', 'Shift+Mod+K', 'Hyper+K', 7, 'F1', 'F2', 'F3', 'F4'],
    'app.sidebar': [],
    'Not an id': ['F5'],
    'app.panel': 'F6',
  })
  expect(kept).toEqual({ 'app.new': ['Shift+Mod+K', 'F1', 'F2', 'F3'], 'app.sidebar': [] })
  expect(JSON.parse(localStorage.getItem(storageKey)!)).toEqual(kept)
  expect([actionBindings('app.new')[0], actionBindings('app.sidebar')]).toEqual([
    { mac: 'Shift+Mod+K', other: 'Shift+Ctrl+K' },
    [],
  ])
  setShortcutOverrides(['a list'])
  expect(localStorage.getItem(storageKey)).toBeNull()
})

test('what another window writes holds here too, and what is unreadable counts as nothing', () => {
  getShortcutOverrides()
  const elsewhere = (text: string) => {
    localStorage.setItem(storageKey, text)
    dispatchEvent(new StorageEvent('storage', { key: storageKey }))
    return getShortcutOverrides()
  }
  expect([elsewhere('{"app.new":["f2"]}'), elsewhere('{')]).toEqual([only('F2'), {}])
})

describe('with the host', () => {
  function createHost() {
    const waiting: { resolve(stored: ShortcutOverrides): void; reject(error: Error): void }[] = []
    const answer = () => new Promise<ShortcutOverrides>((resolve, reject) => waiting.push({ resolve, reject }))
    const pushes = createSignal<[ShortcutOverrides]>()
    return { api: { shortcuts: { get: answer, set: answer, onChange: pushes.on } }, waiting, push: pushes.tell }
  }

  test('the last save stays, in whatever order the answers come', async () => {
    const { api, waiting } = createHost()
    const stop = syncShortcutOverrides(api)
    const saves = ['F1', 'F2'].map((chord) => saveShortcutOverrides(only(chord), api))
    for (const [at, chord] of ['F2', 'F1', 'F9'].entries()) waiting[2 - at]!.resolve(only(chord))
    await Promise.all(saves)
    expect(getShortcutOverrides()).toEqual(only('F2'))
    stop()
  })

  test('a refused save is taken back, and fails', async () => {
    const { api, waiting } = createHost()
    setShortcutOverrides(only('F1'))
    const save = saveShortcutOverrides(only('F2'), api)
    expect(getShortcutOverrides()).toEqual(only('F2'))
    waiting[0]!.reject(new Error('Duplicate'))
    await expect(save).rejects.toThrow('Duplicate')
    expect(getShortcutOverrides()).toEqual(only('F1'))
  })

  test('a host that has lost its file gets the keys back', async () => {
    const { api, waiting } = createHost()
    const set = vi.spyOn(api.shortcuts, 'set')
    setShortcutOverrides(only('F1'))
    const stop = syncShortcutOverrides(api)
    waiting[0]!.resolve({})
    await expect.poll(() => set).toHaveBeenCalledWith(only('F1'))
    expect(getShortcutOverrides()).toEqual(only('F1'))
    stop()
  })

  test('its keys are taken over, until that is stopped', async () => {
    const { api, waiting, push } = createHost()
    const stop = syncShortcutOverrides(api)
    waiting[0]!.resolve(only('F1'))
    await expect.poll(getShortcutOverrides).toEqual(only('F1'))
    push(only('F2'))
    stop()
    push(only('F3'))
    expect(getShortcutOverrides()).toEqual(only('F2'))
  })
})

test.for<[string, string, 'mac' | 'other', object]>([
  ['app.new', 'F5', 'other', { reason: 'limit' }],
  ['app.palette', 'Hyper+K', 'other', { reason: 'invalid' }],
  ['app.palette', 'Ctrl+C', 'other', { reason: 'reserved' }],
  ['app.palette', 'Shift+K', 'other', { reason: 'needs_modifier' }],
  ['app.palette', 'Mod+W', 'mac', { reason: 'os_reserved' }],
  ['app.palette', 'Mod+W', 'other', { ok: true, warnBrowser: true }],
  ['app.palette', 'Mod+-', 'mac', { reason: 'zoom' }],
  ['app.palette', 'alt+ctrl+space', 'other', { reason: 'floating_conflict' }],
  ['app.palette', 'Ctrl+K', 'other', { reason: 'duplicate' }],
  ['app.palette', 'control+k', 'mac', { ok: true, chord: 'Ctrl+K', warnBrowser: false }],
  ['app.palette', 'F2', 'mac', { reason: 'conflict', conflictActionId: 'app.new' }],
  ['app.palette', 'Mod+N', 'mac', { ok: true }],
  ['app.panel', 'Mod+Alt+P', 'mac', { reason: 'conflict', conflictLabel: 'actions.pin_conversation' }],
])('%s gets %s on %s', ([id, chord, system, outcome]) => {
  const overrides = { 'app.new': ['F1', 'F2', 'F3', 'F4'] }
  expect(checkShortcut(id, chord, system === 'mac', overrides, 'Control+Alt+Space', false)).toMatchObject(outcome)
})

test('taking a key from another action, giving one up, and going back', () => {
  const taken = withShortcutAdded('app.panel', 'mod+b', true, {}, 'app.sidebar')
  expect(taken).toEqual({ 'app.sidebar': [], 'app.panel': ['Alt+Mod+B', 'Mod+B'] })
  expect(withShortcutRemoved('app.panel', 0, taken)['app.panel']).toEqual(['Mod+B'])
  expect([0, 1, -1].map((at) => withShortcutRemoved('app.palette', at, {}))).toEqual([{ 'app.palette': [] }, {}, {}])
  expect(withShortcutReset('app.panel', taken)).toEqual({ 'app.sidebar': [] })
})
