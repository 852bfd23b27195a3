/*
 * Drives the listbox in a real browser with keys, clicks and touches, and reads the outcome from
 * the DOM: the focus from the active element, the choice from `aria-selected`. Each test has one
 * React root, so a second `show` updates the list that is there, which the tests about changing
 * rows rely on. Rows mostly come from a short string by way of `items`. Work that is put off is
 * awaited through `settled` or by polling before anything is expected of it.
 */
import { type ReactNode, StrictMode, useState } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { flushSync } from 'react-dom'
import { cdp, page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { CollectionItem } from '#renderer/kit/collection/items.ts'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { Listbox, ListboxGroup, ListboxGroupLabel, ListboxItem, type ListboxProps } from './Listbox.tsx'

let root: Root
/**
 * `flushSync` has the DOM ready when this returns, so the next line can query it. In development
 * StrictMode also runs effects twice, which puts their cleanup to the test.
 */
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))

beforeEach(() => {
  root = createRoot(document.body.appendChild(document.createElement('div')))
})
afterEach(() => {
  // Unmounts first, so that cleanups run while their elements are still in the document.
  root.unmount()
  document.body.replaceChildren()
})

/**
 * A timer's task comes after the microtasks already queued, so work put off that way is done by
 * then.
 */
const settled = () => new Promise((done) => setTimeout(done))
const options = () => [...document.querySelectorAll<HTMLElement>('[role="option"]')]
const option = (name: string) => page.getByRole('option', { name, exact: true })
/**
 * The chosen rows in the order of the document, not in the order of choosing; an empty text when
 * there are none.
 */
const chosen = () =>
  options()
    .filter((each) => each.ariaSelected === 'true')
    .map((each) => each.textContent)
    .join(' ')
const focused = () => document.activeElement?.textContent

/** A real touch. The page of the tests lies in a frame, which may be drawn smaller than it is. */
async function touch(el: Element) {
  const { left, top, width, height } = el.getBoundingClientRect()
  const frame = window.frameElement!.getBoundingClientRect()
  const scale = frame.width / innerWidth
  // Positions inside the frame are scaled, then moved by the frame's own place. With the frame at
  // 100 and drawn at half its size, a row whose middle lies at 60 is touched at 100 + 60 * 0.5 =
  // 130.
  const touchPoints = [{ x: frame.left + (left + width / 2) * scale, y: frame.top + (top + height / 2) * scale }]
  await cdp().send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints })
  // The list of points holds the fingers still down, so it is empty once the finger is lifted.
  await cdp().send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  await settled()
}

/** "a b! c": b is disabled. */
const items = (text: string): CollectionItem[] =>
  text.split(' ').map((word) => ({ value: word[0], label: word[0]!, disabled: word.endsWith('!') }))

/**
 * The two buttons give Tab somewhere to come from and somewhere to go.
 */
const List = (props: ListboxProps) => (
  <>
    <button type="button">Before</button>
    <Listbox aria-label="Letters" {...props} />
    <button type="button">After</button>
  </>
)

/**
 * c is disabled, so ranges and "select all" have to pass over it.
 */
const many = { multiple: true, items: items('a b c! d e f'), activation: 'automatic' as const }

/**
 * Holds the value itself, so that "Last" can change the choice without the list taking part.
 */
const ChoosingPage = () => {
  const [value, setValue] = useState<string[]>([])
  return (
    <>
      <List {...many} value={value} onValueChange={setValue} />
      <button type="button" onClick={() => setValue(['f'])}>
        Last
      </button>
    </>
  )
}

const LetterForm = (props: ListboxProps) => (
  <form>
    <List items={items('a b c')} name="letter" {...props} />
    <button type="reset">Reset</button>
  </form>
)

describe('the focus', () => {
  it('comes in at the chosen row, moves over disabled ones, and comes back to where it was', async () => {
    show(<List items={items('a b! c d e')} defaultValue="c" activation="manual" />)
    page.getByRole('button', { name: 'Before' }).element().focus()
    const steps: unknown[] = []
    // Tab enters at the chosen c, ArrowUp passes over the disabled b to a, and the next one wraps
    // round to e. Home returns to a, which is also where Shift+Tab comes back to, although c is
    // still the chosen row.
    for (const key of ['{Tab}', '{ArrowUp}', '{ArrowUp}', '{Home}', '{Tab}', '{Shift>}{Tab}{/Shift}']) {
      await userEvent.keyboard(key)
      steps.push(focused())
    }
    expect(steps).toEqual(['c', 'a', 'e', 'a', 'After', 'a'])
    expect(chosen()).toBe('c')
    // One row alone is a tab stop, so Tab leaves the list instead of walking through it.
    expect(options().filter((each) => each.tabIndex === 0)).toHaveLength(1)
  })

  it('begins at the first row that can be used, and follows its row to another key', async () => {
    show(<List items={items('a! b c')} />)
    await settled()
    expect(options().map((each) => each.tabIndex)).toEqual([-1, 0, -1])
    show(<List items={items('a! c')} />)
    await settled()
    // b had the tab stop and is gone; it passes to c because a is disabled.
    expect(options().map((each) => each.tabIndex)).toEqual([-1, 0])
  })

  it('stays inside while its row is drawn anew, and goes to the list when the row leaves', async () => {
    show(<List items={items('a b c')} activation="manual" />)
    option('b').element().focus()
    // The same rows in reverse order: b keeps the focus although its neighbours have changed
    // places.
    show(<List items={items('c b a')} activation="manual" />)
    await settled()
    expect(focused()).toBe('b')
    show(<List items={items('a c')} activation="manual" />)
    await vi.waitFor(() => expect(focused()).toBe('a'))
  })

  // The first key of each pair must do nothing, either because it belongs to the other axis or
  // because, from right to left, ArrowRight points back before the first row and `loop` is off.
  // The second key then moves from a to b.
  it.each([
    ['ltr', 'vertical', '{ArrowRight}{ArrowDown}', 'b'],
    ['ltr', 'horizontal', '{ArrowDown}{ArrowRight}', 'b'],
    ['rtl', 'horizontal', '{ArrowRight}{ArrowLeft}', 'b'],
  ] as const)('in a list that is %s and %s moves by %s', async (dir, orientation, keys, expected) => {
    show(
      <div dir={dir}>
        <List items={items('a b c')} orientation={orientation} loop={false} />
      </div>,
    )
    option('a').element().focus()
    await userEvent.keyboard(keys)
    expect(focused()).toBe(expected)
  })

  it('finds a row by its letters, a blank among them', async () => {
    const names = ['New file', 'New folder', 'News', 'Open'].map((label) => ({ value: label, label }))
    show(<List items={names} activation="manual" />)
    option('Open').element().focus()
    holdTimers()
    // "new " also fits "New file"; it takes the letters after the blank to tell "New folder"
    // apart. The blank must count as part of the search and not as a press, hence no chosen row.
    await userEvent.keyboard('new fo')
    expect([focused(), chosen()]).toEqual(['New folder', ''])
  })
})

describe('one value', () => {
  // With automatic activation both arrows choose, so two changes are heard. With manual activation
  // arrows merely move: in the second case the last one reaches c while b stays chosen. The third
  // shows that a blank presses a row just as Enter does.
  it.each([
    ['automatic', '{ArrowDown}{ArrowDown}', 'c', ['b list-navigation', 'c list-navigation']],
    ['manual', '{ArrowDown}{Enter}{ArrowDown}', 'b', ['b item-press']],
    ['manual', '{ArrowDown} {End} ', 'c', ['b item-press', 'c item-press']],
  ] as const)('is chosen %s', async (activation, keys, value, changes) => {
    const heard: string[] = []
    const onValueChange: ListboxProps['onValueChange'] = (to, { reason }) => void heard.push(`${to} ${reason}`)
    show(<List items={items('a b c')} {...{ activation, onValueChange }} />)
    option('a').element().focus()
    await userEvent.keyboard(keys)
    expect([chosen(), heard]).toEqual([value, changes])
  })

  it('is given back by a second press where that is allowed, never by an arrow', async () => {
    show(<List items={items('a b')} defaultValue="a" deselectable />)
    await option('b').click()
    // The arrow arrives at a and chooses it. Enter then presses a row that is already chosen,
    // which gives it back.
    await userEvent.keyboard('{ArrowUp}')
    expect(chosen()).toBe('a')
    await userEvent.keyboard('{Enter}')
    expect(chosen()).toBe('')
    await option('a').click()
    await option('a').click()
    expect(chosen()).toBe('')
  })

  it('stays what the page says', async () => {
    const heard = vi.fn()
    show(<List items={items('a b')} value="a" onValueChange={heard} />)
    // The page hears of b but goes on passing a, so a remains the chosen row.
    await option('b').click()
    expect([chosen(), heard.mock.lastCall?.[0]]).toEqual(['a', 'b'])
  })

  it.each([{ disabled: true }, { readOnly: true }])('is not changed while %o', async (state) => {
    show(<List items={items('a b')} defaultValue="a" {...state} />)
    // `force` skips the check that the row can be clicked, which a disabled one would not pass.
    await option('b').click({ force: true })
    await userEvent.keyboard('{ArrowUp}{Enter}')
    expect(chosen()).toBe('a')
    // A read-only list can still be reached by keyboard; a disabled one has no tabindex on its
    // rows.
    expect(options().some((each) => each.hasAttribute('tabindex'))).toBe(!state.disabled)
  })
})

describe('several values', () => {
  // Three steps down from a pass over c and end at e. Turning back shrinks the range: down to d,
  // then up to b, leaves a and b. A second Control+A clears the choice, Control with an arrow
  // moves without choosing, and Shift+ArrowUp on the first row does not wrap round to f.
  it.each([
    ['{Shift>}{ArrowDown}{ArrowDown}{ArrowDown}{/Shift}', 'a b d e'],
    ['{Shift>}{ArrowDown}{ArrowDown}{ArrowUp}{/Shift}', 'a b'],
    ['{Control>}a{/Control}', 'a b d e f'],
    ['{Control>}aa{/Control}', ''],
    ['{Control>}{ArrowDown}{/Control}', ''],
    ['{Shift>}{ArrowUp}{/Shift}', 'a'],
  ])('by %s', async (keys, expected) => {
    show(<List {...many} />)
    option('a').element().focus()
    await userEvent.keyboard(keys)
    expect(chosen()).toBe(expected)
  })

  it('by mouse: one, one more, all from there to here', async () => {
    show(<List {...many} />)
    await option('e').click()
    await option('a').click()
    expect(chosen()).toBe('a')
    await option('d').click({ modifiers: ['Control'] })
    expect(chosen()).toBe('a d')
    await option('f').click({ modifiers: ['Shift'] })
    expect(chosen()).toBe('d e f')
    // The Control click on d began the range while a and d were chosen. With Control held, that
    // choice is kept and the new range from d to b is added to it: e and f go, a is back, and c is
    // left out as disabled.
    await option('b').click({ modifiers: ['Shift', 'Control'] })
    expect(chosen()).toBe('a b d')
    // A Shift click normally marks text in a browser; here it must not.
    expect(getSelection()?.toString()).toBe('')
  })

  it('by finger, which has no keys to hold', async () => {
    show(<List {...many} />)
    // Each touch adds or removes its own row, so a, d, a leaves d. A plain mouse click would have
    // replaced the choice.
    for (const name of ['a', 'd', 'a']) await touch(option(name).element())
    expect(chosen()).toBe('d')
  })

  it('begins a range anew when the page has chosen', async () => {
    show(<ChoosingPage />)
    await option('a').click()
    await page.getByRole('button', { name: 'Last' }).click()
    // Had the range still begun at the clicked a, this would give a, b and d. The page's own
    // choice ended it, so d stands alone.
    await option('d').click({ modifiers: ['Shift'] })
    expect(chosen()).toBe('d')
  })
})

it('draws anew only the rows whose state has changed, and none whose state nobody reads', async () => {
  const drawn: string[] = []
  const names = ['a', 'b', 'c', 'd']
  const row = (name: string) => (state: { selected: boolean }) => {
    drawn.push(name)
    // d returns its name without looking at `selected`, which makes it the row that need not be
    // drawn when its state changes.
    return `${name}${name === 'd' ? '' : state.selected ? '!' : ''}`
  }
  const rows = names.map((name) => (
    <ListboxItem key={name} value={name}>
      {row(name)}
    </ListboxItem>
  ))
  // Rendered without StrictMode, which would call the row functions twice and spoil the count.
  flushSync(() => root.render(<Listbox aria-label="Letters">{rows}</Listbox>))
  await option('d').click()
  drawn.length = 0
  await option('b').click()
  // The click takes the choice from d to b. d has changed as well, but doesn't read it, so b alone
  // is drawn.
  expect([options().map((each) => each.textContent), drawn]).toEqual([['a', 'b!', 'c', 'd'], ['b']])
  await userEvent.keyboard('{ArrowUp}')
  await settled()
  // `drawn` was not emptied after the click, so b is in it twice: once for being chosen, once for
  // losing the choice to a.
  expect([chosen(), drawn.toSorted()]).toEqual(['a!', ['a', 'b', 'b']])
})

it('lets a page give its rows ids of their own', async () => {
  show(
    <Listbox aria-label="Letters" defaultValue="a">
      <ListboxItem id="first" value="a">
        a
      </ListboxItem>
      <ListboxItem id="second" value="b">
        b
      </ListboxItem>
    </Listbox>,
  )
  // `defaultValue` finds its row by `value`; the page's `id` goes to the element and plays no part
  // in the choice.
  expect([chosen(), options()[0]!.id]).toEqual(['a', 'first'])
  await option('b').click()
  expect(chosen()).toBe('b')
})

// An exclamation mark stands for a key the list has used up. In a vertical list with one value
// that is ArrowDown, while Escape, ArrowRight and Control+A go through untouched.
it('leaves to the page the keys that are none of its own', async () => {
  const heard: string[] = []
  show(
    // biome-ignore lint/a11y/noStaticElementInteractions: stands for a dialog around the list
    <div onKeyDown={({ key, defaultPrevented }) => heard.push(`${key}${defaultPrevented ? '!' : ''}`)}>
      <List items={items('a b')} />
    </div>,
  )
  option('a').element().focus()
  await userEvent.keyboard('{Escape}{ArrowDown}{ArrowRight}{Control>}a{/Control}')
  expect(heard).toEqual(['Escape', 'ArrowDown!', 'ArrowRight', 'Control', 'a'])
})

it('goes with its form, one field for each value', async () => {
  const sent = () => [...new FormData(document.querySelector('form')!)].map((field) => field.join('=')).join()
  show(<LetterForm defaultValue="b" />)
  expect(sent()).toBe('letter=b')
  await option('c').click()
  expect(sent()).toBe('letter=c')
  await page.getByRole('button', { name: 'Reset' }).click()
  await vi.waitFor(() => expect([sent(), chosen()]).toEqual(['letter=b', 'b']))
  // The new `key` mounts a fresh form, since a default value counts only at the start. The fields
  // follow the order of the value, c before a, not that of the rows.
  show(<LetterForm key="many" multiple defaultValue={['c', 'a']} />)
  expect(sent()).toBe('letter=c,letter=a')
})

it('names groups by their labels, also two of the same name', async () => {
  const group = (label: string, ...rows: string[]): CollectionItem => ({ type: 'group', label, items: rows })
  const groups = [group('Other', 'a'), group('Cloud', 'b'), group('Other', 'c')]
  show(<List items={groups} />)
  await expect.element(page.getByRole('group', { name: 'Cloud' })).toHaveTextContent('Cloudb')
  // Takes away the first of the two groups called "Other"; the rows of the second must remain.
  show(<List items={groups.slice(1)} />)
  expect(options().map((each) => each.textContent)).toEqual(['b', 'c'])
  show(
    <Listbox aria-label="Own">
      <ListboxGroup>
        <ListboxGroupLabel>Mine</ListboxGroupLabel>
        <ListboxItem value="x">X</ListboxItem>
      </ListboxGroup>
    </Listbox>,
  )
  await expect.element(page.getByRole('group', { name: 'Mine' })).toBeVisible()
})

it('tells each row how many there are while rows come and go', async () => {
  const list = (names: string) => (
    <Listbox aria-label="Letters">
      {[...names].map((name, index) => (
        <ListboxItem key={name} value={name} index={index}>
          {name}
        </ListboxItem>
      ))}
    </Listbox>
  )
  const sizes = () => options().map((each) => each.ariaSetSize)
  show(list('ab'))
  await expect.poll(sizes).toEqual(['2', '2'])
  show(list('abc'))
  await expect.poll(sizes).toEqual(['3', '3', '3'])
  show(list('ac'))
  await expect.poll(sizes).toEqual(['2', '2'])
})

it('goes on with a range while the page gives the same value again with new rows', async () => {
  // The spread makes a new array with the same content at each drawing. Were arrays compared by
  // identity, this would pass for a choice made by the page and end the range begun at a. `value`
  // is a plain variable, so the list sees a change when `show` is called again.
  const list = (text: string) => <List {...many} items={items(text)} value={[...value]} onValueChange={take} />
  let value: string[] = []
  const take = (to: string[]) => void (value = to)
  show(list('a b c'))
  await option('a').click()
  show(list('a b c'))
  show(list('a b c d'))
  await option('c').click({ modifiers: ['Shift'] })
  expect(value).toEqual(['a', 'b', 'c'])
})
