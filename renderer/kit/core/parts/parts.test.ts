/*
 * Checks the order in which components and their parts start, wake, bind, stop and end, and what
 * ends up on their elements. Most tests build a small component whose hooks write words to a log,
 * drive it by hand and compare the log or the attributes with what is expected. Elements are real
 * ones in the document, since id watching and event listening depend on them, and they are removed
 * after each test. Work that is put off to a microtask or a timer is awaited or run with fake
 * timers. The last groups test the attribute writer and the busy announcement directly.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { notePageId } from '#renderer/kit/core/react/partRendering.ts'
import { createCommitReporter, PrimitiveObserver } from '#renderer/kit/core/state/change.ts'
import type { PartRecord, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { attachPartElement, partRef, slotHandlers } from './attach.ts'
import { computePartAttributes, dropPageOverrides } from './attributes.ts'
import { definePrimitive } from './definition.ts'
import { startInstance, stopInstance } from './instance.ts'
import { onStart, withoutAutoStart } from './lifecycle.ts'
import { directAttrs, liveAttrs } from './liveAttributes.ts'
import { announceWhilePending } from './pending.ts'
import { isPartLeased, leasePart, type Part } from './registry.ts'
import { writeAttributes } from './writeAttributes.ts'

/**
 * Enough for work that was already queued as a microtask, such as the reading of ids after an
 * attach.
 */
const microtask = () => Promise.resolve()
/**
 * Needed when an id changes on the page: the mutation observer runs in one microtask and queues
 * the reading in another, which would come after a single awaited promise.
 */
const task = () => new Promise((done) => setTimeout(done))

interface Options {
  id?: string
  value?: string
  sleepy?: boolean
  controller?: object
  pendingAnnouncement?: string
}

/** A component that writes down what happens to it. */
function diary() {
  const log: string[] = []
  const define = definePrimitive({
    name: 'note',
    options: { value: 'string', sleepy: 'boolean' },
    state: (options: Options) => ({ value: options.value ?? 'a', busy: false, at: 0 }),
    // Without a value this must be an empty object. The constructor spreads it over the start
    // state, where `{ value: undefined }` would wipe out the default 'a'.
    sync: ({ value }) => (value === undefined ? {} : { value }),
    live: ['at'],
    // A controller keeps the instance awake, as it is to be handed a built api.
    asleep: ({ sleepy, controller }) => Boolean(sleepy && !controller),
    api(ctx) {
      log.push('api')
      onStart(() => {
        log.push('start')
        return () => log.push('stop')
      })
      ctx.onDestroy(() => {
        log.push('destroy')
        // Reports a commit in the middle of destruction, so that the first test can show that it
        // stays unheard.
        createCommitReporter(ctx)('value', 'x', { reason: 'unmount' })
      })
      return { ctx, hello: () => log.push('hello') }
    },
    slots: (slot) => ({
      root: slot({ role: 'group', attrs: (state) => ({ role: 'none', 'data-value': state.value }) }),
      title: slot({ attrs: (_, { id }) => ({ id: `${id}-title` }), role: () => null }),
      item: slot({
        props: { value: 'key' },
        // Two references, of which only the first is a kit id: 'other' shows that rewriting leaves
        // the rest of the list alone.
        attrs: (state, { id, props }) => ({
          'aria-labelledby': `${id}-title other`,
          'aria-selected': String(state.value === props.value),
        }),
        direct: directAttrs(['aria-selected']),
        live: liveAttrs((state: { at: number }) => ({ style: `--at: ${state.at}` })),
        // Runs at each attach, without waiting for the api as `bind` does. `void` drops the number
        // that `push` returns, which would otherwise be called as a cleanup.
        asleep: () => void log.push('asleep'),
        bind(_, { key }) {
          log.push(`bind ${key}`)
          return () => log.push(`unbind ${key}`)
        },
        on: {
          // The binding is put together before the handler is called and reads `api`, so a
          // sleeping instance is awake by the time this runs.
          keydown: ({ key }, { api, key: of }) => {
            api.hello()
            log.push(`${of} heard ${key}`)
          },
          // Not among the events that React delivers here, so it is heard on the element itself;
          // the others are reached through `slotHandlers`.
          pointerenter: () => log.push('enter'),
        },
        // Becomes the click handler, because `on` has no click of its own.
        press: ({ key }) => log.push(`pressed ${key}`),
      }),
    }),
  })
  return { define, log }
}

const element = (tag = 'div') => document.body.appendChild(document.createElement(tag))
afterEach(() => document.body.replaceChildren())

describe('an instance', () => {
  it('starts by itself, can stop and start again, and ends once', () => {
    const { define, log } = diary()
    const committed = vi.fn()
    PrimitiveObserver.commit = committed
    PrimitiveObserver.add = () => {
      log.push('seen')
      return () => log.push('unseen')
    }
    const note = define({ id: 'n' })
    stopInstance(note)
    startInstance(note)
    startInstance(note)
    note.destroy()
    note.destroy()
    // The second start adds nothing, as the instance is already running, and neither does the
    // second destroy. The observer is told after the starts, and its cleanup runs after the
    // component's own.
    expect(log.join(' ')).toBe('api start seen stop unseen start seen stop unseen destroy')
    expect(committed).not.toHaveBeenCalled()
    // The observer is shared by the whole module, so these hooks would reach the instances of
    // later tests.
    delete PrimitiveObserver.commit
    delete PrimitiveObserver.add
  })

  it('made inside another starts and stops with that one', () => {
    const inner = diary()
    const outer = definePrimitive({
      name: 'outer',
      options: {},
      state: () => ({}),
      api: () => ({ inner: inner.define() }),
      slots: () => ({}),
    })
    // Only the outer one is held back by this. The inner one is made while the outer api is being
    // built, so it registers its start there instead of starting.
    const made = withoutAutoStart(() => outer())
    expect(inner.log).toEqual(['api'])
    startInstance(made)
    made.destroy()
    // No 'destroy': the outer instance stops the inner one but doesn't end it.
    expect(inner.log).toEqual(['api', 'start', 'stop'])
  })

  it('sleeps until somebody needs it; its bindings wait in order', () => {
    const { define, log } = diary()
    const note = define({ sleepy: true })
    // Attached and detached at once while asleep, so their bindings must not run later.
    for (const value of ['x', 'y', 'z']) attachPartElement(note.part('item', { value }), element())()
    const detach = attachPartElement(note.part('item', { value: 'gone' }), element())
    attachPartElement(note.part('item', { value: 'b' }), element())
    attachPartElement(note.part('item', { value: 'c' }), element())
    // Leaves while others wait behind it, which must keep their order.
    detach()
    log.length = 0
    note.api.hello()
    // Waking runs the starts before the waiting bindings, and `hello` is called only once the
    // getter has returned.
    expect(log).toEqual(['api', 'start', 'bind b', 'bind c', 'hello'])
  })

  it('wakes for an event, and before options that want it awake', () => {
    const { define, log } = diary()
    const note = define({ sleepy: true })
    const el = element()
    attachPartElement(note.part('item', { value: 'x' }), el)
    const handlers = slotHandlers(note.part('item', { value: 'x' }))
    handlers.keydown!(new KeyboardEvent('keydown', { key: 'a' }))
    // 'asleep' comes from the attach. The rest follows from the event: gathering the binding wakes
    // the instance before the handler says anything.
    expect(log).toEqual(['asleep', 'api', 'start', 'bind x', 'hello', 'x heard a'])

    const other = diary()
    const late = other.define({ sleepy: true })
    late.setOptions({ sleepy: true })
    expect(other.log).toEqual([])
    late.setOptions({ sleepy: false })
    // It was already running, though without an api, so waking runs the start at once.
    expect(other.log).toEqual(['api', 'start'])
  })

  it('follows its options, but keeps its id, and shows beforehand what they would give', () => {
    const note = diary().define({ id: 'n', value: 'a' })
    expect(note.preview({ value: 'a' })).toBe(undefined)
    expect(note.preview({ value: 'b' })).toMatchObject({ value: 'b' })
    expect(note.get().value).toBe('a')
    note.setOptions({ id: 'other', value: 'b' })
    // The id 'other' is ignored, also in the options that the component reads, while the value is
    // taken over.
    expect([note.id, note.api.ctx.options().id, note.get().value]).toEqual(['n', 'n', 'b'])
  })

  it('follows options that are read on demand, until it ends', () => {
    const note = diary().define({ value: 'a' })
    let options: Options = { value: 'b' }
    const read = note.follow(() => options)
    // No `setOptions` was needed: the store asks the reader whenever its state is read.
    expect(note.get().value).toBe('b')
    options = { value: 'c' }
    note.destroy()
    // The options now say 'c', but an ended instance repeats its last patch, 'b'. Explicit options
    // are still derived.
    expect([read()?.value, read(undefined, { value: 'd' })?.value]).toEqual(['b', 'd'])
  })

  it('changes hands while it runs', () => {
    const controller = (name: string, log: string[]) => ({
      [Symbol.for('ui-sdk.controller.attach')]: () => log.push(`+${name}`),
      [Symbol.for('ui-sdk.controller.detach')]: () => log.push(`-${name}`),
    })
    const log: string[] = []
    const [a, b, c] = ['a', 'b', 'c'].map((name) => controller(name, log))
    const note = diary().define({ controller: a })
    note.setOptions({ controller: b })
    stopInstance(note)
    note.setOptions({ controller: c })
    startInstance(note)
    // Taking b gives -a +b, and stopping gives -b. Changing to c while stopped detaches b once
    // more but attaches nothing; +c waits for the start.
    expect(log.join(' ')).toBe('+a -a +b -b -b +c')
  })
})

describe('parts', () => {
  it('of one slot and key are one; an empty key is a key', () => {
    const note = diary().define()
    const first = note.part('item', { value: 'x' })
    // An `id` of 'x' finds the same part when `value` is missing. The newer props replace the old
    // ones whole, so `value` is gone.
    expect(note.part('item', { id: 'x', more: 1 })).toBe(first)
    expect(first.props).toEqual({ id: 'x', more: 1 })
    expect(note.part('item', { value: '' })).toBe(note.part('item'))
    // Zero is a key of its own, not a missing one.
    expect(note.part('item', { value: 0 }).key).toBe('0')
  })

  it('that only a render made are forgotten, unless somebody leases them', async () => {
    const note = diary().define()
    const [gone, kept] = ['a', 'b'].map((value) => note.part('item', { value }, true))
    const release = leasePart(kept!)
    await microtask()
    expect(note.part('item', { value: 'b' }, true)).toBe(kept)
    expect(note.part('item', { value: 'a' }, true)).not.toBe(gone)
    release()
    const again = leasePart(kept!)
    // The first lease's release is called a second time; it must not count against the newer
    // lease, which still keeps the part.
    release()
    await microtask()
    expect([isPartLeased(kept!), note.part('item', { value: 'b' }, true) === kept]).toEqual([true, true])
    again()
    await microtask()
    expect(note.part('item', { value: 'b' }, true)).not.toBe(kept)
  })

  it('carry their names and roles, which attributes can not replace', () => {
    const note = diary().define({ id: 'n' })
    // The slot's `role` is applied after its `attrs`, so 'group' replaces 'none'. In the title
    // below, a role function that answers null leaves null there.
    expect(computePartAttributes(note.part('root'))).toEqual({ 'data-slot': 'note', role: 'group', 'data-value': 'a' })
    expect(computePartAttributes(note.part('title'))).toEqual({ 'data-slot': 'note-title', role: null, id: 'n-title' })
  })

  it('hear no event that is prevented or that an input method uses', () => {
    const { define, log } = diary()
    const note = define()
    const el = element()
    const part = note.part('item', { value: 'x' })
    attachPartElement(part, el)
    // Clears what the attach wrote ('asleep' and the binding), so that only the events remain.
    log.length = 0
    const { keydown, click } = slotHandlers(part)
    keydown!(new KeyboardEvent('keydown', { key: 'a', isComposing: true }))
    // Without `cancelable`, `preventDefault` would have no effect.
    const prevented = new MouseEvent('click', { cancelable: true })
    prevented.preventDefault()
    click!(prevented)
    click!(new MouseEvent('click'))
    el.dispatchEvent(new PointerEvent('pointerenter'))
    expect(log).toEqual(['pressed x', 'enter'])
  })

  it('leave and come back in one commit without losing the newer element', () => {
    const note = diary().define()
    const part = note.part('item', { value: 'x' })
    const [old, next] = [element(), element()]
    const detachOld = attachPartElement(part, old)
    attachPartElement(part, next)
    // The old cleanup finds a newer binding on the part and therefore leaves its element alone.
    detachOld()
    expect(part.el).toBe(next)
    // React detaches and attaches again when a ref callback changes its identity, so it must stay
    // the same function.
    expect(partRef(part)).toBe(partRef(part))
  })

  it('know the id that the page gave another part, now and later', async () => {
    const note = diary().define({ id: 'ui-sdk-n' })
    const title = element('h2')
    title.id = 'mine'
    const item = note.part('item', { value: 'a' })
    const labelledBy = () => computePartAttributes(item)['aria-labelledby']
    const changed = vi.fn()
    note.subscribe(changed)
    // Nothing has rendered the title, but the first attach of a slot computes its attributes and
    // so records the kit's id. Without one, the page's id would not be watched.
    const detach = attachPartElement(note.part('title'), title)
    await microtask()
    // Only the kit id 'ui-sdk-n-title' becomes 'mine'. Subscribers hear of it once, so that those
    // who refer to the title can render again.
    expect([labelledBy(), changed.mock.calls.length]).toEqual(['mine other', 1])
    title.removeAttribute('id')
    await task()
    expect([labelledBy(), changed.mock.calls.length]).toEqual(['ui-sdk-n-title other', 2])
    title.id = 'again'
    await task()
    expect(labelledBy()).toBe('again other')
    detach()
    await microtask()
    // With the element gone there is no page id left to read, so the reference returns to the
    // kit's.
    expect(labelledBy()).toBe('ui-sdk-n-title other')
    // Rendered where React keeps it hidden, it never comes to the page. Each further render there makes another one.
    notePageId(note.part('title', {}, true) as Part, 'hidden')
    // Holds at once, without a queued read, as whoever refers to the part may render next.
    expect(labelledBy()).toBe('hidden other')
    await microtask()
    // No element came, so the alias did not outlast the microtask.
    expect(labelledBy()).toBe('ui-sdk-n-title other')
  })
})

describe('attributes without a render', () => {
  const attach = (part: PartRecord) => {
    const el = element()
    // Stands in for the render, whose values `directAttrs` takes as its starting point. Null and
    // empty ones are left out.
    for (const [name, value] of Object.entries(computePartAttributes(part))) if (value) el.setAttribute(name, value)
    return { el, detach: attachPartElement(part, el) }
  }

  it('stay current, and go with the part', () => {
    const note = diary().define({ value: 'x' })
    const { el, detach } = attach(note.part('item', { value: 'x' }))
    const { store } = note.api.ctx as PrimitiveContext
    store.set({ at: 5, value: 'y' })
    // The live style and the direct `aria-selected` both follow without a render; the latter was
    // 'true' while the state's value was still 'x'.
    expect([el.style.getPropertyValue('--at'), el.getAttribute('aria-selected')]).toEqual(['5', 'false'])
    detach()
    expect(el.style.getPropertyValue('--at')).toBe('')
  })
})

describe('writing beside others', () => {
  it('changes and removes only its own', () => {
    const el = element('p')
    el.setAttribute('aria-label', "page's")
    el.id = 'page'
    writeAttributes(
      el,
      { id: 'ui-sdk-1', 'aria-label': 'kit', title: 'kit', role: 'note', style: 'color: red; top: 1px' },
      'a',
    )
    writeAttributes(el, { 'data-b': '' }, 'b')
    // The id and label that were there first stay the page's; the rest is written, with the style
    // set property by property.
    expect([el.id, el.ariaLabel, el.title, el.role, el.style.color]).toEqual(['page', "page's", 'kit', 'note', 'red'])
    // The page takes over a title that the writer had set, so from here on 'newer' must not
    // replace it.
    el.title = "page's"
    writeAttributes(el, { title: 'newer', style: 'color: red' }, 'a')
    // The second call leaves out `role` and `top`, which removes them.
    expect([el.id, el.ariaLabel, el.title, el.role, el.style.top]).toEqual(['page', "page's", "page's", null, ''])
    writeAttributes(el, {}, 'a')
    // An empty set clears what is left of writer 'a', but not the attribute of writer 'b'.
    expect([el.title, el.style.color, el.hasAttribute('data-b')]).toEqual(["page's", '', true])
  })

  it('replaces a name made of kit ids, and what a person typed', () => {
    const el = element('input') as HTMLInputElement
    el.setAttribute('aria-labelledby', 'ui-sdk-1-title')
    // After this, changing the `value` attribute would no longer change what the field shows; the
    // writer has to set the property.
    el.value = 'typed'
    writeAttributes(el, { 'aria-labelledby': 'ui-sdk-2-title', value: 'set' }, 'a')
    expect([el.getAttribute('aria-labelledby'), el.value]).toEqual(['ui-sdk-2-title', 'set'])
  })

  it("drops the kit's names where the page has one", () => {
    const attrs = { 'aria-labelledby': 'x', title: 'y', role: 'z' }
    // With nothing to drop, the same object comes back, not a copy.
    expect(dropPageOverrides(attrs, () => false)).toBe(attrs)
    // The page's role doesn't count, as `role` isn't among the attributes that a page may
    // override.
    expect(dropPageOverrides(attrs, (name) => name === 'role' || name === 'title')).toEqual({
      ...attrs,
      title: undefined,
    })
    // A page's `aria-label` also drops the kit's `aria-labelledby`, which would be read in its
    // place.
    expect(dropPageOverrides(attrs, (name) => name === 'aria-label')['aria-labelledby']).toBe(undefined)
  })
})

it('says that it is busy after a second, once', () => {
  vi.useFakeTimers()
  const note = diary().define({ pendingAnnouncement: 'Saving' })
  const ctx = note.api.ctx as PrimitiveContext
  announceWhilePending(ctx, () => ctx.store.get().busy)
  const said = () => document.querySelector('[role="status"]')?.textContent
  ctx.store.set({ busy: true })
  // One millisecond short of the second. The busy state then ends, and the further 1000 ms show
  // that no announcement is still pending.
  vi.advanceTimersByTime(999)
  ctx.store.set({ busy: false })
  vi.advanceTimersByTime(1000)
  expect(said()).toBeFalsy()
  ctx.store.set({ busy: true })
  // An unrelated change while busy must neither begin the wait anew nor prevent the announcement.
  ctx.store.set({ at: 1 })
  vi.advanceTimersByTime(1100)
  expect(said()).toBe('Saving')
  vi.useRealTimers()
})
