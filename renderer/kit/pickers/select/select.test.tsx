/*
 * Runs the select in a real browser, by pointer, by keyboard and inside forms, and judges it by
 * what is on the page: roles, text, focus and form data. Small components put together the usual
 * arrangements, and `show` draws them into a root that is made anew for every test. Calling `show`
 * again within a test updates that same root, so state survives unless a key changes. The tests of
 * opening and closing run twice, without and with a transition, and the last ones cover the
 * ready-made `Select`.
 */
import { Fragment, type ReactNode, StrictMode, useState } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { flushSync } from 'react-dom'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { CollectionItem } from '#renderer/kit/collection/items.ts'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { Select } from './Select.tsx'
import {
  SelectInput,
  SelectItem,
  SelectItemText,
  SelectList,
  SelectPopup,
  SelectRoot,
  type SelectRootProps,
  SelectTrigger,
  SelectValue,
} from './selectParts.tsx'

let root: Root
/**
 * `flushSync` has the page drawn when this returns, so a test may look at once. StrictMode mounts
 * effects twice in development, which brings out cleanups that leave something behind.
 */
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))

beforeEach(() => {
  root = createRoot(document.body.appendChild(document.createElement('div')))
})
// React takes out its own nodes before the body is emptied. Emptying also removes the style
// element that some tests append.
afterEach(() => {
  root.unmount()
  document.body.replaceChildren()
})

/**
 * For checks that nothing happens: an expectation that the list is absent would pass at once,
 * before a faulty select had the time to open.
 */
const settled = () => new Promise((done) => setTimeout(done, 30))
/**
 * Found by its place after the "Before" button, so it works whatever role or name the trigger has,
 * but only in what `Fruit` draws.
 */
const trigger = () => page.getByRole('button', { name: 'Before' }).element().nextElementSibling as HTMLElement
const list = () => page.getByRole('listbox')
const option = (name: string) => page.getByRole('option', { name, exact: true })
const focused = () => document.activeElement?.textContent

/**
 * Holds both forms of an item, the bare string and the object with value and label.
 */
const fruit: CollectionItem[] = ['Apple', { value: 'Banana', label: 'Banana' }, 'Cherry']

/**
 * Without children there is no popup here, and the root draws its default one from `items`. As the
 * props come after `items={fruit}`, `items={undefined}` takes the data away, and the rows must
 * come from the children.
 */
const Fruit = ({ children, ...props }: SelectRootProps) => (
  <>
    <button type="button">Before</button>
    <SelectRoot items={fruit} {...props}>
      <SelectTrigger aria-label="Fruit">
        <SelectValue placeholder="None" />
      </SelectTrigger>
      {children}
    </SelectRoot>
    <button type="button">After</button>
  </>
)

/**
 * The row's text appears only once this component renders; from the outside its element shows
 * neither value nor name.
 */
const HiddenRow = () => <SelectItem value="b">Beta</SelectItem>

const Search = (props: SelectRootProps) => (
  <Fruit {...props}>
    <SelectPopup>
      <SelectInput aria-label="Search" />
      <SelectList>
        {['Apple', 'Banana', 'Apricot'].map((name) => (
          <SelectItem key={name} value={name}>
            <SelectItemText>{name}</SelectItemText>
          </SelectItem>
        ))}
      </SelectList>
    </SelectPopup>
  </Fruit>
)

/**
 * Banana is the second row, so laying it over the trigger needs room for Apple above.
 */
const Placed = ({ top }: { top: number }) => (
  <div style={{ position: 'fixed', top, left: 20 }}>
    <Fruit defaultValue="Banana">
      <SelectPopup alignItemWithTrigger />
    </Fruit>
  </div>
)

/**
 * One option has the empty string as its value, which must count as a choice and not as nothing
 * chosen.
 */
const Ask = () => {
  const [value, setValue] = useState('ask')
  const options = [
    { value: 'ask', label: 'Ask', detail: 'Before large changes' },
    { value: '', label: 'Never' },
    { value: 'off', label: 'Off', disabled: true },
  ]
  return <Select label="Rights" value={value} options={options} onValueChange={setValue} />
}

/** Everything again with something that moves, because what is leaving still stands in the way. */
describe.each([0, 80])('with a way out of %i ms', (duration) => {
  // With 80 ms the popup stays on the page for a while after it closes; with 0 it can go at once.
  beforeEach(() => {
    const style = document.createElement('style')
    style.textContent = `[data-slot='select-content'] { transition: opacity ${duration}ms }
      [data-slot='select-content']:is([data-starting-style], [data-ending-style]) { opacity: 0 }`
    document.body.append(style)
  })

  it('opens at a press, chooses at another, and gives the focus back', async () => {
    const heard = vi.fn()
    show(<Fruit onValueChange={(value, { reason, source }) => heard(value, reason, source)} />)
    await userEvent.click(trigger())
    await expect.element(list()).toBeVisible()
    await option('Banana').click()
    await expect.element(list()).not.toBeInTheDocument()
    expect([heard.mock.calls, trigger().textContent]).toEqual([[['Banana', 'item-press', 'mouse']], 'Banana'])
    expect(document.activeElement).toBe(trigger())
  })

  // The key that opens the list lands on the chosen Banana, or with Home and End on the first or
  // last row. Later keys move from there: three times down is Banana, Cherry, and round to Apple.
  // Escape then leaves the value at Banana, because a highlight is not yet a choice.
  it.each([
    ['{ArrowDown}', 'Banana'],
    ['{ArrowUp}', 'Banana'],
    ['{Enter}', 'Banana'],
    [' ', 'Banana'],
    ['{Home}', 'Apple'],
    ['{End}', 'Cherry'],
    ['{ArrowDown}{ArrowDown}{ArrowDown}', 'Apple'],
    ['{ArrowDown}{PageDown}', 'Cherry'],
    ['{ArrowDown}a', 'Apple'],
  ])('by %s goes to %s', async (keys, expected) => {
    show(<Fruit defaultValue="Banana" />)
    trigger().focus()
    await userEvent.keyboard(keys)
    await vi.waitFor(() => expect(focused()).toBe(expected))
    await userEvent.keyboard('{Escape}')
    await expect.element(list()).not.toBeInTheDocument()
    expect([document.activeElement, trigger().textContent]).toEqual([trigger(), 'Banana'])
  })

  // The focus has to go on from the trigger to the button after it, wherever in the document the
  // popup itself stands.
  it('goes on with Tab, and closes', async () => {
    show(<Fruit />)
    trigger().focus()
    await userEvent.keyboard('{ArrowDown}')
    await vi.waitFor(() => expect(focused()).toBe('Apple'))
    await userEvent.keyboard('{Tab}')
    await expect.element(list()).not.toBeInTheDocument()
    expect(focused()).toBe('After')
  })

  // The presses open, close and open again. The wait gives an unfinished closing the time to take
  // the list away wrongly, before it is looked for.
  it('opens again while it is leaving', async () => {
    show(<Fruit />)
    await userEvent.click(trigger())
    await userEvent.click(trigger())
    await userEvent.click(trigger())
    await settled()
    await expect.element(list()).toBeVisible()
    await option('Cherry').click()
    expect(trigger().textContent).toBe('Cherry')
  })
})

describe('closed', () => {
  // Typing on the closed trigger chooses directly. "b" finds Banana, "z" finds nothing, and "bc"
  // stays at Banana because no name begins so; taken alone, the "c" would have led to Cherry. With
  // several values, or read-only, typing changes nothing.
  it.each([
    ['b', 'Banana', {}],
    ['z', 'None', {}],
    ['bc', 'Banana', {}],
    ['b', 'None', { multiple: true }],
    ['b', 'None', { readOnly: true }],
  ])('after "%s" it shows "%s", %o', async (keys, expected, props) => {
    show(<Fruit {...props} />)
    trigger().focus()
    // Keeps the two letters of "bc" one search, however slowly they are typed.
    holdTimers()
    await userEvent.keyboard(keys)
    expect(trigger().textContent).toBe(expected)
    await expect.element(list()).not.toBeInTheDocument()
  })

  // There are no items, so the name must come from the children, through the fragment and the
  // nested element. It is checked without waiting: it has to be there at the first render.
  it('names what is chosen before the list was ever there', () => {
    show(
      <Fruit items={undefined} defaultValue="b">
        <SelectPopup>
          <SelectItem value="a">A thing</SelectItem>
          <SelectItem value="b">
            <Fragment key="words">
              Another <b>thing</b>
            </Fragment>
          </SelectItem>
        </SelectPopup>
      </Fruit>,
    )
    expect(trigger().textContent).toBe('Another thing')
  })

  // Here the name is known only after the row has rendered, hence the wait. The list may be on the
  // page for that, but hidden, and a query by role passes over what is hidden.
  it('learns a name from rows that only a component of the page knows', async () => {
    show(
      <Fruit items={undefined} defaultValue="b">
        <SelectPopup>
          <HiddenRow />
        </SelectPopup>
      </Fruit>,
    )
    await vi.waitFor(() => expect(trigger().textContent).toBe('Beta'))
    await expect.element(list()).not.toBeInTheDocument()
  })
})

describe('a press that goes on', () => {
  // The middle of the element, with one pointer id throughout, so that press and release belong to
  // the same pointer.
  const at = (el: Element) => {
    const { left, top, width, height } = el.getBoundingClientRect()
    return { clientX: left + width / 2, clientY: top + height / 2, bubbles: true, pointerId: 7, cancelable: true }
  }
  // Sends just the one event; no click follows it, as it would after a real press.
  const send = (el: Element, type: string) =>
    flushSync(() => void el.dispatchEvent(new PointerEvent(type, { ...at(el), pointerType: 'mouse' })))

  // With `multiple` a row handled twice would be heard twice, so one call proves that the release
  // alone made the choice.
  it('to a row chooses it once', async () => {
    const heard = vi.fn()
    show(<Fruit onValueChange={(value) => heard(value)} multiple />)
    send(trigger(), 'pointerdown')
    await expect.element(list()).toBeVisible()
    send(option('Cherry').element(), 'pointerup')
    expect(heard.mock.calls).toEqual([[['Cherry']]])
  })

  // After the cancelled press an ordinary click must choose once, and Enter must still open the
  // list: nothing of the press may linger.
  it('as a drag of the page leaves nothing behind', async () => {
    const heard = vi.fn()
    show(<Fruit onValueChange={(value) => heard(value)} multiple />)
    send(trigger(), 'pointerdown')
    send(trigger(), 'pointercancel')
    await option('Cherry').click()
    expect(heard.mock.calls).toEqual([[['Cherry']]])
    await userEvent.keyboard('{Escape}')
    await expect.element(list()).not.toBeInTheDocument()
    await userEvent.keyboard('{Enter}')
    await expect.element(list()).toBeVisible()
  })
})

describe('several values', () => {
  it('are chosen one after the other, and named together', async () => {
    // The words "and 2 more" depend on the language of the page.
    document.documentElement.lang = 'en'
    show(
      <SelectRoot items={fruit} multiple defaultValue={['Cherry']}>
        <SelectTrigger aria-label="Fruit">
          <SelectValue maxLabels={1} />
        </SelectTrigger>
      </SelectRoot>,
    )
    const button = page.getByRole('combobox')
    await button.click()
    await option('Apple').click()
    await option('Banana').click()
    // Values keep the order in which they were chosen: Cherry, Apple, Banana. One label is shown
    // and two are counted; without Cherry, Apple moves up and one is left to count.
    await expect.element(button).toHaveTextContent('Cherry and 2 more')
    await option('Cherry').click()
    await expect.element(button).toHaveTextContent('Apple and 1 more')
    await expect.element(list()).toBeVisible()
    await userEvent.keyboard('{Alt>}{ArrowUp}{/Alt}')
    await expect.element(list()).not.toBeInTheDocument()
  })
})

describe('with a field that searches', () => {
  // Rows that the search leaves out can stay in the document with `hidden` set, so they are sorted
  // out here.
  const shown = () => [...document.querySelectorAll<HTMLElement>('[role=option]')].filter((each) => !each.hidden)
  // The field keeps the focus, so the highlighted row is found through the id that the field
  // names; without one the result is undefined.
  const highlighted = () =>
    document.getElementById(document.activeElement?.getAttribute('aria-activedescendant') ?? '')?.textContent

  it('keeps the focus there, marks what it finds, and is empty the next time', async () => {
    show(<Search items={undefined} />)
    trigger().focus()
    await userEvent.keyboard('{Enter}')
    await vi.waitFor(() => expect(document.activeElement).toBe(document.querySelector('input[aria-label=Search]')))
    await userEvent.keyboard('ap')
    const marked = () => shown().map((each) => each.innerHTML.match(/<mark>.*?<\/mark>/)?.[0])
    await vi.waitFor(() => expect(marked()).toEqual(['<mark>Ap</mark>', '<mark>Ap</mark>']))
    await userEvent.keyboard('{ArrowDown}')
    // "ap" finds Apple and Apricot, and one step down goes from the first to the second. The "r"
    // leaves Apricot alone, still highlighted. Opened again, the field is empty: all three rows
    // are back, with the chosen one highlighted.
    expect(highlighted()).toBe('Apricot')
    await userEvent.keyboard('r')
    expect([highlighted(), shown().length]).toEqual(['Apricot', 1])
    await userEvent.keyboard('{Enter}')
    await vi.waitFor(() => expect(trigger().textContent).toBe('Apricot'))
    await userEvent.keyboard('{Enter}')
    await vi.waitFor(() => expect([shown().length, highlighted()]).toEqual([3, 'Apricot']))
  })

  it('leaves the caret there when a row is pressed', async () => {
    show(<Search items={undefined} multiple />)
    await userEvent.click(trigger())
    await vi.waitFor(() => expect(document.activeElement?.localName).toBe('input'))
    await option('Banana').click()
    expect(document.activeElement?.localName).toBe('input')
  })
})

it('opens while it may only be read, but keeps its value; disabled, it doesn’t open', async () => {
  show(<Fruit defaultValue="Apple" readOnly />)
  await userEvent.click(trigger())
  await option('Banana').click()
  expect(trigger().textContent).toBe('Apple')
  await expect.element(list()).toBeVisible()
  // The new key mounts another select; otherwise the open list and the value of the first would
  // live on.
  show(<Fruit key="other" defaultValue="Apple" disabled />)
  // Forced, because the click would otherwise wait for the button to become enabled.
  await userEvent.click(trigger(), { force: true })
  await settled()
  await expect.element(list()).not.toBeInTheDocument()
})

it('opens with the chosen row over the trigger, where there is room for that', async () => {
  const middle = (el: Element) => {
    const { top, height } = el.getBoundingClientRect()
    return top + height / 2
  }
  show(<Placed top={200} />)
  await userEvent.click(trigger())
  await vi.waitFor(() => expect(middle(option('Banana').element())).toBeCloseTo(middle(trigger()), 0))
  await userEvent.keyboard('{Escape}')
  // Too near the upper edge. If the trigger's middle is at 14 and Banana's middle 36 below the
  // popup's top, the popup would begin at -22, less than the margin of 8, so it stands beside the
  // trigger instead and Apple lies further down.
  show(<Placed key="high" top={2} />)
  await userEvent.click(trigger())
  await vi.waitFor(() => expect(option('Apple').element().getBoundingClientRect().top).toBeGreaterThan(20))
})

it('goes with its form, and back to where it began', async () => {
  show(
    <form>
      <Fruit name="fruit" defaultValue="Apple" required />
      <button type="reset">Reset</button>
    </form>,
  )
  const form = document.querySelector('form')!
  const heard: string[] = []
  // Listens on the form, so the events have to bubble up from the field within it.
  for (const type of ['input', 'change']) form.addEventListener(type, () => heard.push(type))
  trigger().focus()
  await userEvent.keyboard('c')
  await vi.waitFor(() => expect([new FormData(form).get('fruit'), heard]).toEqual(['Cherry', ['input', 'change']]))
  await page.getByRole('button', { name: 'Reset' }).click()
  await vi.waitFor(() => expect(new FormData(form).get('fruit')).toBe('Apple'))
  // Still two events: the reset brought Apple back without sending any of its own.
  expect([trigger().textContent, heard.length]).toEqual(['Apple', 2])
})

it('leads the person to itself when its form needs a value', async () => {
  show(
    <form>
      <Fruit name="fruit" required />
      <button type="submit">Send</button>
    </form>,
  )
  await page.getByRole('button', { name: 'Send' }).click()
  // The browser reports the missing value on a form field, but the focus has to end on the visible
  // trigger.
  await vi.waitFor(() => expect(document.activeElement).toBe(trigger()))
  expect(document.querySelector('form')!.checkValidity()).toBe(false)
})

it('in its usual look says its name, what is chosen, and what each choice means', async () => {
  show(<Ask />)
  const button = page.getByRole('combobox', { name: 'Rights' })
  await expect.element(button).toHaveTextContent('Ask')
  await button.click()
  await expect.element(page.getByRole('listbox', { name: 'Rights' })).toBeVisible()
  await expect.element(page.getByRole('option', { name: 'Off' })).toHaveAttribute('aria-disabled', 'true')
  await page.getByRole('option', { name: 'Never' }).click()
  await expect.element(button).toHaveTextContent('Never')
})

// The value stays "dark" throughout and only its label changes, once while closed and once while
// open. A trigger that kept the name it first learned would go on saying "Dark".
it('in its usual look follows a choice that gets another name, as with another language', async () => {
  const named = (label: string) => <Select label="Theme" value="dark" options={[{ value: 'dark', label }]} />
  const button = page.getByRole('combobox')
  show(named('Dark'))
  show(named('Dunkel'))
  await expect.element(button).toHaveTextContent('Dunkel')
  await button.click()
  show(named('Sombre'))
  await expect.element(button).toHaveTextContent('Sombre')
})
