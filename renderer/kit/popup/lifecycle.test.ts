/*
 * Drives a popover through its `api` and checks when it opens, what its promise resolves to and
 * which changes the page can refuse or hold back. Every test builds its own instance with `make`,
 * which also queues its destruction for `afterEach`. Results are read from the promise, from the
 * `api` and from the instance's state. Where a test calls `setOptions`, the new options replace
 * the earlier ones as a whole, so handlers that are still needed are passed again.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { attachPartElement } from '#renderer/kit/core/parts/attach.ts'
import type { ChangeDetails, CloseResult } from '#renderer/kit/core/types.ts'
import { popover } from '#renderer/kit/popover/definition.ts'
import type { PopupOptions } from './types.ts'

const ends: (() => void)[] = []
afterEach(() => {
  // Taking the entries out of the list keeps the next test from destroying these instances again.
  for (const end of ends.splice(0)) end()
  document.body.replaceChildren()
})

function make(options: PopupOptions = {}) {
  const instance = popover(options)
  ends.push(() => instance.destroy())
  const { api } = instance
  const addTrigger = (id: string) =>
    attachPartElement(instance.part('trigger', { id }), document.body.appendChild(document.createElement('button')))
  return { instance, api, addTrigger, state: () => instance.get() }
}

const reasonOf = async (result: Promise<CloseResult>) => (await result).reason

it('has one promise for each time that it is open', async () => {
  const { api } = make()
  const first = api.open()
  // Asking again while it is open gives the very same promise, not just an equal one.
  expect(api.open()).toBe(first)
  expect(api.close({ reason: 'done', returnValue: 'yes' })).toBe(true)
  expect(await first).toEqual({ reason: 'done', source: 'programmatic', returnValue: 'yes' })
  expect(api.close()).toBe(false)
  expect(api.open()).not.toBe(first)
})

it('opens for a signal only as long as that stands', async () => {
  const { api } = make()
  // A signal that is aborted beforehand opens nothing, yet the promise still resolves, so a caller
  // never hangs on it.
  expect(await reasonOf(api.open({ signal: AbortSignal.abort() }))).toBe('imperative')
  expect(api.isOpen()).toBe(false)
  const control = new AbortController()
  const result = api.open({ signal: control.signal })
  expect(api.isOpen()).toBe(true)
  control.abort()
  expect([await reasonOf(result), api.isOpen()]).toEqual(['imperative', false])
})

it('stays open when the signal of an earlier opening is aborted', () => {
  const { api } = make()
  const earlier = new AbortController()
  api.open({ signal: earlier.signal })
  api.close()
  api.open()
  // Nothing is awaited before this, so the first opening's listener is still attached. What keeps
  // the popup open is that the listener compares its own promise with the current one.
  earlier.abort()
  expect(api.isOpen()).toBe(true)
})

it('refused by the page, it is as it was', async () => {
  let refuses = true
  const { api, state } = make({ onOpenChange: (_, details: ChangeDetails) => refuses && details.cancel() })
  const before = state()
  const refused = api.open({ trigger: 'second', payload: 2, reason: 'trigger-press' })
  // The trigger and the payload are set before the page is asked, so a refusal has to put both
  // back.
  expect([api.isOpen(), state().trigger, state().payload]).toEqual([false, before.trigger, before.payload])
  expect(await reasonOf(refused)).toBe('trigger-press')

  refuses = false
  const result = api.open()
  refuses = true
  // A refused close leaves the promise waiting and its reason forgotten: it resolves with `later`
  // below, not with `escape-key`.
  expect(api.close({ reason: 'escape-key' })).toBe(false)
  expect(api.isOpen()).toBe(true)
  refuses = false
  api.close({ reason: 'later' })
  expect(await reasonOf(result)).toBe('later')
})

it('opened once more while the page hears of it, it ends for both with its close', async () => {
  let again: Promise<CloseResult> | undefined
  const { api } = make({ onOpenChange: (open: boolean) => void (open && (again = api.open())) })
  const first = api.open({ payload: 1 })
  // The second call comes from inside the first and brings no payload, so the 1 of the first must
  // survive it.
  expect([api.isOpen(), api.getPayload()]).toEqual([true, 1])
  api.close({ reason: 'done' })
  expect([await reasonOf(first), await reasonOf(again!)]).toEqual(['done', 'done'])
})

it('held by the page, it waits for the page', async () => {
  const heard = vi.fn()
  // With `open` given, the popup only asks: the handler hears of it once, and the state waits for
  // `setOptions`.
  const { instance, api } = make({ open: false, onOpenChange: heard })
  const result = api.open()
  expect([heard.mock.calls.length, api.isOpen()]).toEqual([1, false])
  instance.setOptions({ open: true, onOpenChange: heard })
  expect(api.isOpen()).toBe(true)
  api.close({ reason: 'close-press' })
  expect(api.isOpen()).toBe(true)
  // The reason of the earlier request is kept until the page follows it, so the result says
  // `close-press`.
  instance.setOptions({ open: false, onOpenChange: heard })
  expect(await reasonOf(result)).toBe('close-press')

  instance.setOptions({ open: true })
  const again = api.open()
  // Here the page closes it without any request before, so the result falls back to `imperative`.
  instance.setOptions({ open: false })
  expect(await again).toEqual({ reason: 'imperative', source: 'programmatic' })
})

it('ends with its component', async () => {
  const { instance, api } = make()
  const result = api.open()
  instance.destroy()
  expect(await reasonOf(result)).toBe('unmount')
})

it('refuses the person where the page says so, and tells of each try', () => {
  const tries: string[] = []
  const { api } = make({ defaultOpen: true, dismissible: false, onDismissAttempt: ({ reason }) => tries.push(reason) })
  for (const reason of ['escape-key', 'outside-press', 'focus-out', 'window-blur']) {
    expect(api.close({ reason }), reason).toBe(false)
  }
  // All four are refused, but only these two are reported as tries. A close without a reason is
  // the program's own and goes through.
  expect(tries).toEqual(['escape-key', 'outside-press'])
  expect(api.close()).toBe(true)
})

it('goes to another trigger without closing, with what that one brings', () => {
  const heard = vi.fn()
  const { api, addTrigger, state } = make({ onOpenChange: heard })
  addTrigger('a')
  addTrigger('b')
  // Before any opening, the state already names the trigger that was added first.
  expect(state().trigger).toBe('a')
  api.open({ trigger: 'a', payload: 1 })
  api.open({ trigger: 'b', payload: 2 })
  // Moving from `a` to `b` is no change of `open`, so the handler has heard only the first
  // opening.
  expect([state().trigger, api.getPayload(), heard.mock.calls.length]).toEqual(['b', 2, 1])
  api.open({ payload: 3 })
  expect([state().trigger, api.getPayload()]).toEqual(['b', 3])
})

it('answers whether it has changed', () => {
  const { api } = make()
  // The second call finds it open already and the fourth finds it closed, so both answer false.
  expect([api.toggle(), api.setOpen(true), api.toggle(), api.setOpen(false)]).toEqual([true, false, true, false])
})

it('is modal as its options say, at any time', () => {
  const { instance, state } = make()
  expect(state().modal).toBe(false)
  instance.setOptions({ modal: 'pointer' })
  expect(state().modal).toBe('pointer')
  instance.setOptions({})
  expect(state().modal).toBe(false)
})
