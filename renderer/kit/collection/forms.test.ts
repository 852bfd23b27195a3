/*
 * Checks, in a real browser, how form controls, text inputs and row icons behave in a document. A
 * test puts its markup into the body, binds a helper to elements there, and compares what was
 * heard or marked with what is expected. Much of that is put off to microtasks, observers or later
 * tasks, so many tests wait for `task` before they look. The body is emptied after each test.
 */
import { page, userEvent } from 'vitest/browser'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { createPrimitiveStore } from '#renderer/kit/core/state/store.ts'
import {
  dispatchInputAndChange,
  focusFirstInvalid,
  requiredMessage,
  submitImplicitly,
  watchFieldsetDisabled,
} from './forms.ts'
import { bindCheckInput } from './hiddenInputs.ts'
import { watchInputValue, writeInputValue } from './inputValue.ts'
import { itemIconSlot, markIconHost, OPTION_SELECTORS } from './itemIcon.ts'

const show = (html: string) => {
  document.body.innerHTML = html
}
const el = <Type extends HTMLElement = HTMLElement>(selector: string) => document.querySelector<Type>(selector)!
/**
 * A timer fires only after pending microtasks and mutation records are dealt with, so work put off
 * in those ways is done by then.
 */
const task = () => new Promise((done) => setTimeout(done))

afterEach(() => show(''))

describe('a disabled fieldset', () => {
  it('reaches what is in it, at any depth and whenever it changes, but not its legend', async () => {
    show('<fieldset id="a"><legend><i id="l"></i></legend><fieldset id="b"><p><i id="x"></i></p></fieldset></fieldset>')
    const heard: string[] = []
    for (const id of ['x', 'l']) watchFieldsetDisabled(el(`#${id}`), (disabled) => heard.push(`${id} ${disabled}`))
    // The first step disables `x` but not `l`, which stands in the legend of `a`. The second
    // changes children but not the answer, so nothing is heard. The third takes `b` out of `a` and
    // frees `x`; the fourth disables it again through `b`.
    for (const step of [
      () => el<HTMLFieldSetElement>('#a').setAttribute('disabled', ''),
      () => el('p').append(document.createElement('b')),
      () => el('#a').after(el('#b')),
      () => el('#b').setAttribute('disabled', ''),
    ]) {
      step()
      // Mutation records come together once the running code is done; without a pause between the
      // steps, only the final state would be heard.
      await task()
    }
    expect(heard).toEqual(['x false', 'l false', 'x true', 'x false', 'x true'])
  })

  it('is found also by an element that isn’t on the page yet, unless it never comes', async () => {
    show('<fieldset disabled></fieldset>')
    const [coming, leaving] = [document.createElement('i'), document.createElement('i')]
    const heard = vi.fn()
    watchFieldsetDisabled(coming, heard)
    // The trailing call ends this watch before its first check, which waits for a microtask while
    // the element isn't connected.
    watchFieldsetDisabled(leaving, () => heard('left'))()
    el('fieldset').append(coming, leaving)
    await task()
    expect(heard.mock.calls).toEqual([[true]])
  })
})

// A button without a type is a submit button, and a disabled one blocks the submission. With no
// submit button, one text field submits and two don't; checkboxes and plain buttons don't count.
it.each([
  ['<input name="a"><button>Go</button>', true],
  ['<input name="a"><button disabled>Go</button>', false],
  ['<input name="a">', true],
  ['<input name="a"><input type="search">', false],
  ['<input name="a"><input type="checkbox"><button type="button">No</button>', true],
])('Enter submits the form %s: %s', (html, submits) => {
  show(`<form>${html}</form>`)
  // Keeps the browser from really submitting, which would navigate away from the test page.
  const heard = vi.fn((event: Event) => event.preventDefault())
  el('form').addEventListener('submit', heard)
  submitImplicitly(el<HTMLFormElement>('form'))
  expect(heard).toHaveBeenCalledTimes(Number(submits))
})

it('only the first of all that is wrong in a form takes the focus', async () => {
  show('<form><input id="a"><input id="b"></form>')
  // Both calls fall in one task: the first notes the form as taken, so the second does nothing.
  for (const id of ['a', 'b']) focusFirstInvalid(el(`#${id}`), el<HTMLFormElement>('form'))
  expect(document.activeElement?.id).toBe('a')
  await task()
  focusFirstInvalid(el('#b'), el<HTMLFormElement>('form'))
  expect(document.activeElement?.id).toBe('b')
  expect(requiredMessage('select')).not.toBe('')
})

it('listeners of a form hear of a change once it is made', async () => {
  show('<form><input></form>')
  const heard: string[] = []
  for (const type of ['change', 'input']) el('form').addEventListener(type, () => heard.push(type))
  dispatchInputAndChange(el('input'))
  // The events wait in a microtask, and then `input` comes before `change`, whatever the order of
  // the listeners.
  expect(heard).toEqual([])
  await task()
  expect(heard).toEqual(['input', 'change'])
})

it('a label works for a control of the page’s own, which its hidden input stands for', async () => {
  show('<label for="c">Wrap</label><input type="checkbox" id="c"><div role="switch" tabindex="0"></div>')
  const store = createPrimitiveStore({ on: false })
  const [input, control] = [el<HTMLInputElement>('input'), el('[role=switch]')]
  bindCheckInput(input, {
    checked: () => store.get().on,
    subscribe: (listener) => store.subscribe(listener),
    focus: () => control.focus(),
    reset: () => store.set({ on: false }),
    disabled: () => {},
    control: () => control,
    activate: () => store.set({ on: !store.get().on }),
  })
  await userEvent.click(el('label'))
  // The prevented click makes the browser put the checkbox back to unchecked; the store's value is
  // written again only after that.
  await task()
  expect([store.get().on, input.checked, document.activeElement]).toEqual([true, true, control])
  await expect.element(page.getByRole('switch', { name: 'Wrap' })).toBeInTheDocument()
})

it('whoever writes into a text input is heard, until nobody listens', async () => {
  show('<form><input value="a"></form>')
  const input = el<HTMLInputElement>('input')
  const heard: string[] = []
  const stop = watchInputValue(input, (event) => heard.push(`${event} ${input.value}`))
  input.value = 'b'
  writeInputValue(input, 'b')
  // Goes past the patched property to the native setter, so one `input` is heard and no `write`
  // beside it.
  writeInputValue(input, 'c', { asUser: true })
  el<HTMLFormElement>('form').reset()
  await task()
  expect(heard).toEqual(['write b', 'input c', 'reset a'])
  stop()
  input.value = 'd'
  expect([heard.length, Object.hasOwn(input, 'value')]).toEqual([3, false])
})

it('rows and lists know of their icons for as long as there is one', async () => {
  show('<ul role="listbox"><li role="option"></li></ul>')
  const row = el('li')
  const icons = [document.createElement('i'), document.createElement('i')]
  const listeners: (() => void)[] = []
  const release = icons.map((icon) =>
    markIconHost(icon, OPTION_SELECTORS, (listener) => {
      listeners.push(listener)
      return () => {}
    }),
  )
  // The icons get their row before the microtask that looks again, so the store is never
  // subscribed to and `listeners` stays empty.
  row.append(...icons)
  await task()
  const marks = () => [row.hasAttribute('data-has-icon'), el('ul').hasAttribute('data-has-icons')]
  expect(marks()).toEqual([true, true])
  // The counts on row and list fall from 2 to 1, so both attributes stay.
  release[0]!()
  expect(marks()).toEqual([true, true])
  release[1]!()
  expect([marks(), listeners.length]).toEqual([[false, false], 0])
})

it('an icon that points onward turns round with the text', () => {
  show('<i dir="rtl" aria-hidden="true" data-mirror>x</i><i aria-hidden="true" data-mirror>x</i>')
  const part = { store: createPrimitiveStore({}) } as never
  // The style goes into the document, so binding one icon covers both, and only the text direction
  // tells them apart.
  itemIconSlot({ item: 'body' }).bind(el('i'), part)
  expect([...document.querySelectorAll('i')].map((icon) => getComputedStyle(icon).scale)).toEqual(['-1 1', 'none'])
})
