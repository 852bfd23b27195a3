/*
 * Exercises check boxes, switches and radios in a real browser page, from the bare parts to the
 * finished components. A test draws a small tree with show, acts on it by mouse, keyboard or form
 * calls, and then compares what the callbacks heard, what the form would submit and which ARIA
 * attributes are set. Some work lands in later tasks, so tests wait with settled or poll before
 * they look. Tables of cases cover the group rules and the arrow keys. The root is shared through
 * one variable, made anew before each test and unmounted after it.
 */
import '#core/look/index.css'
import { type ReactNode, StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { Checkbox, CheckboxGroup, type CheckboxGroupProps } from './Checkbox.tsx'
import { CheckboxGroupRoot, CheckboxRoot, Radio, RadioGroupRoot, type RadioGroupRootProps } from './choiceParts.tsx'
import { OptionCard, RadioGroup, RadioOption } from './RadioGroup.tsx'
import { Switch } from './Switch.tsx'

let root: Root
/**
 * flushSync puts the tree into the document before show returns. A second call renders into the
 * same root, so components at the same place keep their state. StrictMode runs effects, cleanups
 * and effects again on mount in development, which also tries out registering twice.
 */
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))

beforeEach(() => {
  root = createRoot(document.body.appendChild(document.createElement('div')))
})
afterEach(() => {
  // Unmounting comes first, so that React removes its own nodes and runs cleanups while they are
  // still in the document.
  root.unmount()
  document.body.replaceChildren()
})

/**
 * Three timer tasks in a row. Microtasks queued by one task, such as the refresh of a group's
 * boxes, are done before the next begins, and work that they start in turn gets time too.
 */
const settled = async () => {
  for (let task = 0; task < 3; task++) await new Promise((done) => setTimeout(done))
}
/**
 * Gives null at run time when nothing matches, in spite of the type. The test of the mark waits
 * for just that.
 */
const get = <El extends HTMLElement>(selector: string) => document.querySelector<El>(selector)!
const form = () => get<HTMLFormElement>('form')
/**
 * Reads the form as name=value pairs joined by spaces. Boxes that are off add nothing, so an empty
 * string means that nothing would be sent.
 */
const submitted = () => [...new FormData(form())].map((entry) => entry.join('=')).join(' ')
const radios = () => [...document.querySelectorAll<HTMLElement>('[role="radio"]')]
const chosen = () =>
  radios()
    .filter((each) => each.ariaChecked === 'true')
    .map((each) => each.textContent)
    .join(' ')

describe('a switch or check box', () => {
  it.each([
    ['a button', undefined],
    ['any element', <div key="1" />],
  ])('as %s is turned by Space, a click and its label, and submits with Enter, once each', async (_, render) => {
    const heard = vi.fn()
    // Stops the real submission, which would load another page in the middle of the test.
    const sent = vi.fn((event: Event) => event.preventDefault())
    show(
      <form>
        {/* biome-ignore lint/a11y/noLabelWithoutControl: the box is its control */}
        <label>
          Sounds
          <CheckboxRoot
            name="sounds"
            render={render}
            style={{ display: 'inline-block', width: 20, height: 20 }}
            onCheckedChange={(on, { source }) => heard(on, source)}
          />
        </label>
        <button type="submit">Save</button>
      </form>,
    )
    form().addEventListener('submit', sent)
    await settled()
    const box = page.getByRole('checkbox', { name: 'Sounds' })
    box.element().focus()
    await userEvent.keyboard(' ')
    expect(submitted()).toBe('sounds=on')
    await box.click()
    // Near the corner the press lands on the words of the label; its middle could be the box
    // itself.
    await page.getByText('Sounds').click({ position: { x: 2, y: 2 } })
    expect(document.activeElement).toBe(box.element())
    // Starting from off, Space, the box and the label give on, off, on. A label press that reached
    // both the box and its hidden input would show up here as an extra call.
    expect(heard.mock.calls).toEqual([
      [true, 'keyboard'],
      [false, 'mouse'],
      [true, 'mouse'],
    ])
    // Holds Enter down for three keydown events before letting go. The repeats must not submit
    // again.
    await userEvent.keyboard('{Enter>3/}')
    expect(sent).toHaveBeenCalledTimes(1)
  })

  it('tells its form of a change, and what it was when the form is reset', async () => {
    const heard = vi.fn()
    const events: string[] = []
    show(
      <form>
        <Switch aria-label="Held" name="held" checked={false} onCheckedChange={heard} />
        <Switch aria-label="Own" name="own" defaultChecked />
      </form>,
    )
    // Listens on the form, so the events must bubble up from the control.
    for (const type of ['input', 'change']) form().addEventListener(type, () => events.push(type))
    await page.getByRole('switch', { name: 'Own' }).click()
    await settled()
    // The switch that was on is now off, so nothing is left to submit.
    expect([events, submitted()]).toEqual([['input', 'change'], ''])
    form().reset()
    await expect.poll(submitted).toBe('own=on')
    await page.getByRole('switch', { name: 'Held' }).click()
    // The callback gets the new value as its one argument, and the reset before did not call it.
    // The page keeps checked at false, so the form still sends only the other switch.
    expect(heard.mock.calls).toEqual([[true]])
    expect(submitted()).toBe('own=on')
  })

  it('in part becomes whole', async () => {
    const box = (indeterminate: boolean) => (
      <Checkbox label="All" indeterminate={indeterminate} checked={false} onCheckedChange={heard} />
    )
    // The arrow function above reads this when it is called, so box must not be called before this
    // line.
    const heard = vi.fn()
    show(box(true))
    const all = page.getByRole('checkbox', { name: 'All' })
    await expect.element(all).toHaveAttribute('aria-checked', 'mixed')
    await all.click()
    // From the mixed state a press asks for true, though checked is false all along. The box
    // changes its look only when the page draws it anew.
    expect(heard.mock.calls).toEqual([[true]])
    show(box(false))
    await expect.element(all).toHaveAttribute('aria-checked', 'false')
  })

  it('in a disabled fieldset rests, as it does when the page locks it', async () => {
    const heard = vi.fn()
    show(
      <>
        <fieldset disabled>
          <Switch aria-label="One" onCheckedChange={heard} />
        </fieldset>
        <Switch aria-label="Two" readOnly onCheckedChange={heard} />
      </>,
    )
    await settled()
    const [one, two] = document.querySelectorAll('button')
    const { ariaDisabled } = one!
    // The fieldset disables the button without a disabled attribute of its own; the state shows as
    // aria-disabled.
    expect([ariaDisabled, one!.hasAttribute('tabindex'), one!.hasAttribute('disabled')]).toEqual(['true', false, false])
    two!.click()
    expect(heard).not.toHaveBeenCalled()
  })

  it('keeps its mark until that has left', async () => {
    show(<Checkbox label="Reviewed" defaultChecked />)
    const box = page.getByRole('checkbox')
    // Looks the mark up anew on each call, because the element is removed and later another one is
    // drawn.
    const mark = () => get('[data-slot="checkbox-indicator"]')
    await box.click()
    // Unchecking leaves the mark in place with its ending style, and it goes from the document
    // some time later.
    expect(mark().hasAttribute('data-ending-style')).toBe(true)
    await expect.poll(mark).toBe(null)
    // A direct click inside flushSync lets the next line see the starting style. An awaited press
    // could return after that style has already been taken off.
    flushSync(() => (box.element() as HTMLElement).click())
    expect(mark().hasAttribute('data-starting-style')).toBe(true)
    await expect.poll(() => mark().hasAttribute('data-starting-style')).toBe(false)
  })

  it('says why it is disabled in place of what it is for', async () => {
    const heard = vi.fn()
    show(
      <Checkbox
        label="Stage all"
        description="For the commit"
        disabledReason="Nothing changed"
        onCheckedChange={heard}
      />,
    )
    const box = page.getByRole('checkbox', { name: 'Stage all' })
    await expect.element(box).toHaveAccessibleDescription('Nothing changed')
    await expect.element(box).toBeDisabled()
    expect(document.body.textContent).not.toContain('For the commit')
    // With false as the reason the box is enabled again, and its own description returns.
    show(<Checkbox label="Stage all" description="For the commit" disabledReason={false} />)
    await expect.element(box).toHaveAccessibleDescription('For the commit')
  })
})

describe('a group of check boxes', () => {
  /** "a b! c": b is disabled. */
  const group = (items: string, props: Partial<CheckboxGroupProps>) =>
    show(
      <CheckboxGroup legend="Letters" allValues={['a', 'b', 'c']} {...props}>
        <Checkbox parent label="All" />
        {items.split(' ').map((item) => (
          <Checkbox key={item} value={item[0]} label={item[0]} disabled={item.endsWith('!')} />
        ))}
      </CheckboxGroup>,
    )
  // Without exact, the name a would also match All, as names match by part and without regard to
  // case.
  const box = (name: string) => page.getByRole('checkbox', { name, exact: true }).element() as HTMLElement

  // A trailing or lone space in the last column comes from an empty list: All pressed twice gives
  // abc and then nothing. In the second row both enabled boxes are already checked, so All clears
  // them. In the third c is disabled and stays. In the fifth c has no box but is in allValues, so
  // All adds it and b then leaves a, c.
  it.each([
    // Boxes, what is checked, which one is pressed how often, the box for all before, the values after each press.
    ['a b c', 'b', 'All All', 'mixed', 'abc '],
    ['a b c!', 'ab', 'All', 'mixed', ''],
    ['a b c!', 'abc', 'All', 'true', 'c'],
    ['a b c', '', 'c a', 'false', 'c ac'],
    ['a b', '', 'All b', 'false', 'abc ac'],
    ['a b! c', '', 'b', 'false', ''],
  ])('%s with "%s": pressing %s', async (items, value, presses, before, expected) => {
    const heard: string[] = []
    group(items, { defaultValue: [...value], onValueChange: (now) => heard.push(now.join('')) })
    await settled()
    expect(box('All').ariaChecked).toBe(before)
    for (const name of presses.split(' ')) {
      box(name).click()
      // The next press must meet the state that the last one left, so the group gets time to
      // settle in between.
      await settled()
    }
    expect(heard.join(' ')).toBe(expected)
    const ids = (box('All').getAttribute('aria-controls') ?? '').split(' ')
    // Each id named by the box for all must lead to a check box in the document, one for each
    // item.
    expect(ids.map((id) => document.getElementById(id)?.getAttribute('role'))).toEqual(
      items.split(' ').map(() => 'checkbox'),
    )
  })

  it('follows the page, and is disabled as one', async () => {
    group('a b', { value: ['a'], onValueChange: () => {} })
    // The page ignores the change, so b must stay unchecked.
    box('b').click()
    await settled()
    expect(box('b').ariaChecked).toBe('false')
    // The new value comes in although the group is disabled: the page may still set it, while
    // presses may not.
    group('a b', { value: ['b'], disabled: true })
    await settled()
    expect([box('a').ariaChecked, box('b').ariaChecked, box('b').ariaDisabled]).toEqual(['false', 'true', 'true'])
    await expect.element(page.getByRole('group', { name: 'Letters' })).toHaveAttribute('aria-disabled', 'true')
  })

  it.each([
    [false, 'false'],
    [true, 'true'],
  ])('disabled %s: after a form reset its box is checked %s', async (disabled, expected) => {
    const letters = (disabled: boolean) => (
      <form>
        <CheckboxGroup legend="Letters" disabled={disabled}>
          <Checkbox value="a" label="a" />
        </CheckboxGroup>
      </form>
    )
    show(letters(false))
    // Checks a while the group is enabled. There is no default value, so a reset returns to
    // nothing, unless the group has been disabled by then and keeps a.
    box('a').click()
    show(letters(disabled))
    await settled()
    form().reset()
    await settled()
    expect(box('a').ariaChecked).toBe(expected)
  })

  it('blocks a form until something is checked, and leads to its first box', async () => {
    const sent = vi.fn((event: Event) => event.preventDefault())
    show(
      <form>
        <CheckboxGroupRoot required name="letter">
          <CheckboxRoot value="a" disabled />
          <CheckboxRoot value="b" />
        </CheckboxGroupRoot>
      </form>,
    )
    form().addEventListener('submit', sent)
    await settled()
    // Unlike submit(), requestSubmit runs the validation first and fires no submit event when that
    // fails.
    form().requestSubmit()
    expect(sent).not.toHaveBeenCalled()
    // The first box is disabled and is skipped here, just as the group skips it when it takes the
    // focus.
    const [, second] = document.querySelectorAll<HTMLElement>('[role="checkbox"]')
    await expect.poll(() => document.activeElement).toBe(second)
    second!.click()
    await settled()
    form().requestSubmit()
    expect([sent.mock.calls.length, submitted()]).toEqual([1, 'letter=b'])
  })
})

/** "a b! c": b is disabled. */
const Letters = ({ items, ...props }: RadioGroupRootProps & { items: string }) => (
  <RadioGroupRoot aria-label="Letters" {...props}>
    {items.split(' ').map((item) => (
      <Radio key={item} value={item[0]} disabled={item.endsWith('!')}>
        {item[0]}
      </Radio>
    ))}
  </RadioGroupRoot>
)

describe('a group of radios', () => {
  // In the first row Tab lands on a without choosing it, ArrowDown passes over b to c, and the
  // next two keys wrap around the ends. With loop false the focus stays on c, and Home does not
  // move it either. When read-only, the focus moves but the choice stays. In rtl ArrowLeft leads
  // forward. Tab alone chooses nothing.
  it.each<[string, RadioGroupRootProps & { dir?: string }, string, string, string]>([
    // The keys after Tab, where the focus is after each, and what is chosen in the end.
    ['a b! c', {}, 'Tab ArrowDown ArrowRight ArrowUp', 'a c a c', 'c'],
    ['a b c', { defaultValue: 'b' }, 'Tab ArrowLeft ArrowLeft', 'b a c', 'c'],
    ['a b c', { defaultValue: 'c', loop: false }, 'Tab ArrowDown Home', 'c c c', 'c'],
    ['a b c', { defaultValue: 'a', readOnly: true }, 'Tab ArrowDown', 'a b', 'a'],
    ['a b c', { dir: 'rtl' }, 'Tab ArrowLeft', 'a b', 'b'],
    ['a! b c', {}, 'Tab', 'b', ''],
  ])('%s with %o: %s', async (items, props, keys, places, expected) => {
    show(<Letters items={items} {...props} />)
    const focused: unknown[] = []
    for (const key of keys.split(' ')) {
      await userEvent.keyboard(`{${key}}`)
      focused.push(document.activeElement?.textContent)
    }
    expect(focused.join(' ')).toBe(places)
    await settled()
    expect(chosen()).toBe(expected)
    // With Shift held the arrow must leave the choice alone.
    await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}')
    expect(chosen()).toBe(expected)
    // However the focus got there, just one radio remains a stop for Tab.
    expect(radios().filter((each) => each.matches('[tabindex="0"]'))).toHaveLength(1)
  })

  it('blocks a form until one is chosen, also without a name, and forgets with a reset', async () => {
    const heard = vi.fn()
    show(
      <form>
        <Letters items="a b" required onValueChange={(value, { reason }) => heard(value, reason)} />
      </form>,
    )
    expect(form().checkValidity()).toBe(false)
    await page.getByRole('radio', { name: 'b' }).click()
    expect(form().checkValidity()).toBe(true)
    form().reset()
    await expect.poll(chosen).toBe('')
    // This bare group tells of the reset, with null as the value and its own reason.
    expect(heard.mock.calls).toEqual([
      ['b', 'item-press'],
      [null, 'reset'],
    ])
  })

  it('with words: each radio has its own, and a reset to nothing is not told', async () => {
    const heard = vi.fn()
    show(
      <form>
        <RadioGroup legend="Where" name="where" error="Choose one" onValueChange={heard}>
          <RadioOption value="here" label="Here" description="On this computer" />
          <RadioOption value="there" label="There" disabledReason="Sign in first" />
        </RadioGroup>
      </form>,
    )
    const here = page.getByRole('radio', { name: 'Here', exact: true })
    await expect.element(here).toHaveAccessibleDescription('On this computer')
    const group = page.getByRole('radiogroup', { name: 'Where' })
    await expect.element(group).toHaveAccessibleDescription('Choose one')
    await expect.element(group).toHaveAttribute('aria-invalid', 'true')
    // The radio is disabled, and an ordinary click would wait for it to become enabled. force
    // presses at once.
    await page.getByText('There').click({ force: true })
    expect(heard).not.toHaveBeenCalled()
    await page.getByText('Here', { exact: true }).click()
    expect([heard.mock.calls, submitted()]).toEqual([[['here']], 'where=here'])
    form().reset()
    await expect.poll(submitted).toBe('')
    // The count is still one after the reset: unlike the bare group, this one does not pass on a
    // change to nothing.
    expect(heard).toHaveBeenCalledTimes(1)
  })

  it('as cards: a press anywhere on one chooses it', async () => {
    const heard = vi.fn()
    show(
      <RadioGroup legend="Where" layout="cards" onValueChange={heard}>
        <OptionCard value="here" title="Here" description="On this computer" thumbnail={<b>picture</b>} />
      </RadioGroup>,
    )
    const here = page.getByRole('radio', { name: 'Here', exact: true })
    await expect.element(here).toHaveAccessibleDescription('On this computer')
    // The picture lies outside the title and description, so this shows that the whole card takes
    // the press.
    await page.getByText('picture').click()
    expect(heard.mock.calls).toEqual([['here']])
  })
})
