/*
 * Exercises the state layer through real stores: which writes are announced, when two values count
 * as equal, who is named as the source of a change, and how derived keys and actions come out. The
 * tests of changes and derivations share `context`, which joins a store to page options and lets a
 * test play the page's answer through `sync`. The change source and `PrimitiveObserver` live at
 * module level, so whatever a test sets there has to be undone before the next one.
 */
import { describe, expect, it, vi } from 'vitest'
import type { ChangeDetails, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { markHandledPromise, runAction } from './action.ts'
import { createCommitReporter, createControlledSetter, PrimitiveObserver } from './change.ts'
import { applyDerivations, deriveStateFromOptions, deriveStateFromState } from './derivations.ts'
import { deepEqual, sameValue } from './equality.ts'
import { changeSourceOf, runWithSource } from './source.ts'
import { createPrimitiveStore, rawState, storeRenderVersion, subscribeSkipping, touchStore } from './store.ts'

describe('the store', () => {
  it('tells what changed, and nobody when nothing did', () => {
    const store = createPrimitiveStore({ open: false, keys: ['a'], at: Number.NaN, hover: 0 }, ['hover'])
    const heard = vi.fn()
    store.subscribe(heard)
    // Nothing counts as changed here: `keys` is a new array with the same items, and NaN equals
    // itself under `Object.is`.
    store.set({ open: false, keys: ['a'], at: Number.NaN })
    expect([heard.mock.calls.length, storeRenderVersion(store)]).toEqual([0, 0])
    const before = store.get()
    store.set({ hover: 1 })
    // `hover` was declared live, so listeners get true as their first argument and the render
    // version stays at 0.
    expect(heard).toHaveBeenLastCalledWith(true, false, ['hover'])
    expect(storeRenderVersion(store)).toBe(0)
    // One key that isn't live is enough to make the first argument false. `keys` is missing from
    // the reported list because its items are the same.
    store.set({ hover: 2, open: true, keys: ['a'] }, true)
    expect(heard).toHaveBeenLastCalledWith(false, true, ['hover', 'open'])
    touchStore(store)
    expect(heard).toHaveBeenLastCalledWith(false, false, [])
    // One step comes from the write that included `open`, one from `touchStore`, which raises the
    // version without any changed key.
    expect(storeRenderVersion(store)).toBe(2)
    // A state once read is a snapshot: later writes must not alter that object.
    expect(before).toEqual({ open: false, keys: ['a'], at: Number.NaN, hover: 0 })
  })

  it('passes over those who skip every changed key', () => {
    const store = createPrimitiveStore({ a: 0, b: 0 })
    const heard = vi.fn()
    const stop = subscribeSkipping(store, { a: [] }, heard)
    store.set({ a: 1 })
    expect(heard).not.toHaveBeenCalled()
    store.set({ a: 2, b: 1 })
    // A touch names no changed key, yet it must reach this listener. With the write of `a` and `b`
    // that makes two calls.
    touchStore(store)
    expect(heard).toHaveBeenCalledTimes(2)
    stop()
    store.set({ b: 2 })
    expect(heard).toHaveBeenCalledTimes(2)
  })

  it('survives listeners that write, leave and come back while they are told', () => {
    const store = createPrimitiveStore({ a: 0, b: 0 })
    const order: string[] = []
    const leaving = vi.fn()
    const again = () => {
      order.push('again')
      stop()
      stop = store.subscribe(again)
      stopLeaving()
      // The condition ends the recursion: the nested write sets `b` to 1, so the second run of
      // `again` writes nothing.
      if (store.get().b === 0) store.set({ b: 1 })
    }
    let stop = store.subscribe(again)
    const stopLeaving = store.subscribe(leaving)
    store.subscribe((_live, _internal, keys) => order.push(keys.join()))
    store.set({ a: 1 })
    // The nested write of `b` is told in full before the outer round goes on to `a`. By then
    // `again` has subscribed anew behind the last listener, hence "b" before the second "again",
    // and the outer round doesn't call it once more.
    expect(order).toEqual(['again', 'b', 'again', 'a'])
    expect(leaving).not.toHaveBeenCalled()
  })

  it('shows other states for a while, one inside the other', () => {
    const store = createPrimitiveStore({ a: 0 })
    store.view({ a: 1 }, () => {
      expect(() =>
        store.view({ a: 2 }, () => {
          expect(store.get().a).toBe(2)
          throw new Error('inside')
        }),
      ).toThrow('inside')
      // The inner view ended by throwing, and still the outer view's 1 is back, not the store's 0.
      expect(store.get().a).toBe(1)
    })
    expect(store.get().a).toBe(0)
  })

  it('lays an overlay over the state, which becomes true before the next write', () => {
    const store = createPrimitiveStore({ open: false, value: 'a', other: 0 })
    let overlay: { open: boolean } | undefined = { open: false }
    store.follow(() => overlay)
    // An overlay that changes nothing must give back the raw state object itself, not a copy.
    expect(store.get()).toBe(rawState(store))
    overlay = { open: true }
    // Compared by identity: repeated reads under the same overlay must return one object.
    expect(store.get()).toBe(store.get())
    expect([store.get().open, rawState(store).open]).toEqual([true, false])
    store.set({ value: 'b' })
    // The write named only `value`, but `open` is now true in the raw state as well, because the
    // overlay was taken in first.
    expect(rawState(store)).toEqual({ open: true, value: 'b', other: 0 })
  })
})

// The columns are both values, then the answers of `sameValue` and `deepEqual`. `sameValue` looks
// one list deep and compares items by identity, so `[[1]]` fails there. Two dates are not plain
// objects, so even `deepEqual` compares them by identity.
it.each<[unknown, unknown, boolean, boolean]>([
  [0, -0, false, false],
  [[1, 2], [1, 2], true, true],
  [[[1]], [[1]], false, true],
  [{ a: 1 }, { a: 1 }, false, true],
  [{ a: undefined }, { b: undefined }, false, false],
  [new Date(0), new Date(0), false, false],
  [['a'], { 0: 'a' }, false, false],
])('%o and %o: the same %s, alike %s', (a, b, same, alike) => {
  expect([sameValue(a, b), deepEqual(a, b)]).toEqual([same, alike])
})

it('compares what contains itself', () => {
  const loop = (end: number) => {
    const made: Record<string, unknown> = { end }
    made.self = made
    return made
  }
  // On the way down `self` leads back to a pair already being compared, which counts as equal and
  // ends the recursion. So `end` alone decides.
  expect([deepEqual(loop(1), loop(1)), deepEqual(loop(1), loop(2))]).toEqual([true, false])
})

interface Options {
  value?: string
  onValueChange?(value: string, details: ChangeDetails): void
  onValueCommit?(value: string, details: ChangeDetails): void
}

function context(options: Options = {}) {
  const store = createPrimitiveStore({ value: options.value ?? 'a', length: 1, label: '' })
  const listeners: Parameters<PrimitiveContext<Options, ReturnType<typeof store.get>>['onOptions']>[0][] = []
  const ctx = {
    id: 'x',
    store,
    options: () => options,
    onOptions: (listener: (typeof listeners)[0]) => void listeners.push(listener),
  } as unknown as PrimitiveContext<Options, ReturnType<typeof store.get>>
  return {
    store,
    ctx,
    // Plays an update of the options and returns the last listener's answer, which for a
    // controlled setter is the source of the change being answered.
    sync: (patch: { value: string }) => listeners.map((listener) => listener(options, patch)).at(-1),
  }
}

const because = { reason: 'press' }

describe('a change', () => {
  it('is written, unless the page cancels it', () => {
    const observed = vi.fn()
    PrimitiveObserver.change = observed
    const { store, ctx } = context({
      onValueChange: (value, details) => value === 'no' && details.cancel(),
    })
    const set = createControlledSetter(ctx)
    // The second call stops before the callback, as the store already holds "b". The third reaches
    // the callback, which cancels it, so neither the store nor the observer gets "no".
    expect([set('value', 'b', because), set('value', 'b', because), set('value', 'no', because)]).toEqual([
      true,
      false,
      false,
    ])
    expect(store.get().value).toBe('b')
    expect(observed.mock.calls.map(([id, key, value, , previous]) => [id, key, value, previous])).toEqual([
      ['x', 'value', 'b', 'a'],
    ])
    delete PrimitiveObserver.change
  })

  it('of a controlled value waits for the page, and keeps its source', () => {
    const heard = vi.fn()
    const { store, ctx, sync } = context({ value: 'a', onValueChange: heard })
    const set = createControlledSetter(ctx)
    expect(set('value', 'b', { ...because, source: 'touch' })).toBe(true)
    expect([heard.mock.calls.length, store.get().value]).toEqual([1, 'a'])
    // The page gives back the value it was handed, so its update keeps the source "touch". That
    // clears the handed value, and the same update again has no source.
    expect(sync({ value: 'b' })).toBe('touch')
    expect(sync({ value: 'b' })).toBe(undefined)
  })

  it('made inside its own callback: the same one is no change, another one stays', () => {
    const answers: boolean[] = []
    const { store, ctx } = context({
      onValueChange(value) {
        if (value !== 'b') return
        // "b" is still in flight, so setting it again is refused. "c" raises the call count from 1
        // to 2, and the outer call, finding itself overtaken, doesn't write "b" over it.
        answers.push(set('value', 'b', because), set('value', 'c', because))
      },
    })
    const set = createControlledSetter(ctx)
    set('value', 'b', because)
    expect([...answers, store.get().value]).toEqual([false, true, 'c'])
  })

  // Each row holds reason, event, scope and expected source. A scope of "agent" wins over
  // everything, then a programmatic reason over the scope, and "keyboard" counts only where the
  // event itself names nobody.
  it.each([
    ['press', undefined, undefined, 'programmatic'],
    ['press', new MouseEvent('click'), undefined, 'programmatic'],
    ['press', new MouseEvent('click'), 'keyboard', 'keyboard'],
    ['imperative', new MouseEvent('click'), 'keyboard', 'programmatic'],
    ['imperative', undefined, 'agent', 'agent'],
  ] as const)('for "%s" with %o in the scope of %s is by %s', (reason, event, scope, source) => {
    expect(runWithSource(scope, () => changeSourceOf(reason, event))).toBe(source)
    expect(changeSourceOf('press')).toBe('programmatic')
  })

  it('that is settled is reported without a way back', () => {
    const heard = vi.fn()
    createCommitReporter(context({ onValueCommit: heard }).ctx)('value', 'b', { ...because, thumb: 1 })
    // The details carry no `cancel`, and extra fields such as `thumb` pass through.
    expect(heard.mock.calls[0]).toEqual(['b', { reason: 'press', thumb: 1, source: 'programmatic' }])
  })
})

describe('what follows from other keys', () => {
  it('is worked out with the options, in one step', () => {
    const { store, ctx } = context()
    deriveStateFromState(ctx, ['length'], ({ value }) => ({ length: value.length }))
    deriveStateFromOptions(ctx, ['label'], (patch) => (patch.value ? { label: `<${patch.value}>` } : undefined))
    // `length` is worked out from a view that already contains the new value, so it is 4 while the
    // store still holds "a". The result is only a patch; nothing is written.
    expect(applyDerivations(store, {}, { value: 'four' }, store.get())).toEqual({
      value: 'four',
      length: 4,
      label: '<four>',
    })
    expect(applyDerivations(store, {}, undefined, store.get())).toBe(undefined)
    // A direct write takes the other path: the subscription made by `deriveStateFromState` sets
    // `length` afterwards.
    store.set({ value: 'abc' })
    expect(store.get().length).toBe(3)
  })
})

describe('an action', () => {
  const run = (handler: () => unknown) => {
    const heard: unknown[] = []
    runAction(handler, 'keyboard', {
      pending: (on) => heard.push(on),
      // Without an event, "press" resolves to the surrounding scope, so this records whether
      // `done` ran under the action's source, even after a wait.
      done: () => heard.push(changeSourceOf('press')),
      failed: (reason) => heard.push(reason),
    })
    return heard
  }
  // A handler that throws at once fails without ever being pending. The handled promise never
  // settles, yet its action is done immediately.
  it.each([
    ['answers', () => 1, ['keyboard']],
    ['throws', () => Promise.prototype.then.call(null), [expect.any(TypeError)]],
    ['takes a while', () => Promise.resolve(), [true, false, 'keyboard']],
    ['fails later', () => Promise.reject('no'), [true, false, 'no']],
    ['has somebody who looks after it', () => markHandledPromise(new Promise(() => {})), ['keyboard']],
  ])('that %s', async (_, handler, expected) => {
    const heard = run(handler)
    // A timer runs after the promise callbacks already queued, so `heard` is complete by then.
    await new Promise((done) => setTimeout(done))
    expect(heard).toEqual(expected)
  })
})
