/*
 * Drives the combobox in a real browser with keys and clicks, and judges it by what the page then
 * holds: the field's text, the rows, the form data and the callbacks. Tests render through `show`
 * into a root that is made anew for each of them, then send keys with `type`, which waits for late
 * work before anything is read. Most pages are built around `Fruit`, which writes value and text
 * changes into the shared `heard`. Rendering has to come first, since the helpers look elements up
 * at the moment they are called.
 */
import { type ReactNode, StrictMode, useState } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { flushSync } from 'react-dom'
import { cdp, page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { Combobox } from './Combobox.tsx'
import {
  ComboboxClear,
  ComboboxInput,
  ComboboxItem,
  ComboboxPopup,
  ComboboxRoot,
  type ComboboxRootProps,
  ComboboxTrigger,
} from './comboboxParts.tsx'

let root: Root
/**
 * flushSync puts the elements on the page before `show` returns, so the next line can query them.
 * A second call in the same test updates the same root: state survives unless the component or its
 * key changes.
 */
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))

beforeEach(() => {
  root = createRoot(document.body.appendChild(document.createElement('div')))
})
// Unmounting comes first, so that React takes its own nodes away before the body is cleared of
// whatever remains.
afterEach(() => {
  root.unmount()
  document.body.replaceChildren()
})

/**
 * Gives timers and queued work 30 ms. Checks that something did not happen need this, as there is
 * no change to poll for.
 */
const settled = () => new Promise((done) => setTimeout(done, 30))
const input = () => document.querySelector<HTMLInputElement>('[data-slot=combobox-input]')!
const list = () => page.getByRole('listbox')
const option = (name: string) => page.getByRole('option', { name, exact: true })
const shown = () => [...document.querySelectorAll('[role=option]')].map((each) => each.textContent).join(' ')
/**
 * The highlight is no focus: the field merely points to the row by id. Without that attribute the
 * lookup of '' finds nothing, and the result is undefined.
 */
const highlighted = () => document.getElementById(input().getAttribute('aria-activedescendant') ?? '')?.textContent

async function type(keys: string) {
  input().focus()
  await userEvent.keyboard(keys)
  await settled()
}

const fruit = ['Apple', 'Apricot', 'Banana', 'Cherry']

/** What has been heard of value and text, in order. */
let heard: string[] = []

/**
 * `heard` starts empty at each render of this component, so it holds only what came after the
 * latest one. The props are spread last: a caller's own handler replaces the recording one, and
 * `items={undefined}` takes the fruit away.
 */
function Fruit({ children, ...props }: ComboboxRootProps) {
  heard = []
  // An entry reads like `value "Cherry" item-press`: what changed, the new value as JSON, and the
  // reason.
  const tell = (what: string) => (to: unknown, details: { reason: string }) =>
    void heard.push(`${what} ${JSON.stringify(to)} ${details.reason}`)
  return (
    <>
      <ComboboxRoot items={fruit} onValueChange={tell('value')} onQueryChange={tell('text')} {...props}>
        <ComboboxInput aria-label="Fruit" />
        <ComboboxTrigger aria-label="Show all" />
        <ComboboxClear>Clear</ComboboxClear>
        {children}
      </ComboboxRoot>
      <button type="button">After</button>
    </>
  )
}

const ChangingPage = () => {
  const [value, setValue] = useState('a')
  return (
    <>
      <Fruit
        value={value}
        items={[
          { value: 'a', label: 'Ananas' },
          { value: 'b', label: 'Berry' },
        ]}
      />
      <button type="button" onClick={() => setValue('b')}>
        Change
      </button>
    </>
  )
}

const WithRows = ({ rows }: { rows: ReactNode }) => (
  <Fruit items={undefined} defaultValue="b">
    <ComboboxPopup>{rows}</ComboboxPopup>
  </Fruit>
)

/**
 * Wrapped in a component of its own, so that the element handed to `WithRows` is not itself a
 * ComboboxItem. The label "Beta" appears only when this renders.
 */
const HiddenRow = () => <ComboboxItem value="b">Beta</ComboboxItem>

const ManyForm = (props: ComboboxRootProps) => (
  <form>
    <Fruit multiple name="fruit" {...props} />
  </form>
)

/**
 * The text makes a round trip through the page's state, and each letter renders the field again.
 */
const HoldingPage = () => {
  const [query, setQuery] = useState('Banana')
  return <Fruit query={query} onQueryChange={(next) => setQuery(next)} />
}

const ResetForm = ({ disabled }: { disabled: boolean }) => (
  <form>
    <Fruit defaultValue="Apple" disabled={disabled} />
    <button type="reset">Reset</button>
  </form>
)

describe('one value', () => {
  // The columns are the test's name, the props, the keys, the text left in the field and the value
  // the form sends. "Kiwi" is not among the rows, so those cases also show a value without a row
  // being named by itself.
  it.each<[string, ComboboxRootProps, string, string, string | null]>([
    ['is found by typing and taken by Enter', {}, 'ba{ArrowDown}{Enter}', 'Banana', 'Banana'],
    ['is taken when its whole name was typed', {}, 'BANANA{Enter}', 'Banana', 'Banana'],
    ['is the first that matches, where that is highlighted', { autoHighlight: true }, 'ap{Enter}', 'Apple', 'Apple'],
    ['stays when something else was only typed', { defaultValue: 'Cherry' }, 'x{Escape}', 'Cherry', 'Cherry'],
    [
      'comes back when the field was emptied',
      { defaultValue: 'Kiwi' },
      '{Control>}a{/Control}{Delete}{Escape}',
      'Kiwi',
      'Kiwi',
    ],
    [
      'is gone when one leaves the emptied field',
      { defaultValue: 'Kiwi' },
      '{Control>}a{/Control}{Delete}{Tab}',
      '',
      null,
    ],
    ['may be any text', { allowCustomValue: true }, 'Kiwi{Enter}', 'Kiwi', 'Kiwi'],
    ['may be any text, also after Escape', { allowCustomValue: true }, 'Kiwi{Escape}', 'Kiwi', 'Kiwi'],
    ['may be any text, also after Tab', { allowCustomValue: true }, ' Kiwi {Tab}', 'Kiwi', 'Kiwi'],
    ['can’t be had of a closed list', { readOnly: true, defaultValue: 'Kiwi' }, 'x{ArrowDown}{Enter}', 'Kiwi', 'Kiwi'],
  ])('%s', async (_, props, keys, text, value) => {
    show(
      <form>
        <Fruit name="fruit" {...props} />
      </form>,
    )
    await type(keys)
    await expect.element(list()).not.toBeInTheDocument()
    // No value is sent as an empty string and not left out, hence null is compared as ''.
    expect([input().value, new FormData(document.querySelector('form')!).get('fruit')]).toEqual([text, value ?? ''])
  })

  it('is named in the field, which then shows all rows', async () => {
    show(<Fruit defaultValue="Apple" />)
    await type('{ArrowDown}')
    // The text "Apple" doesn't filter here, because nobody typed it: all four rows show, with the
    // chosen one highlighted. ArrowUp from this first row then wraps round to Cherry.
    expect([input().value, shown(), highlighted()]).toEqual(['Apple', fruit.join(' '), 'Apple'])
    await type('{ArrowUp}{Enter}')
    expect(heard).toEqual(['value "Cherry" item-press', 'text "Cherry" item-press'])
  })

  it('that comes from the page brings its name, and tells once', async () => {
    show(<ChangingPage />)
    expect(input().value).toBe('Ananas')
    // Drops what was told while mounting, so that only the change from the page is counted.
    heard = []
    await page.getByRole('button', { name: 'Change' }).click()
    await settled()
    expect([input().value, heard.filter((each) => each.startsWith('text'))]).toEqual([
      'Berry',
      ['text "Berry" imperative'],
    ])
  })

  it('that the page refuses isn’t named either', async () => {
    show(<Fruit value="Apple" />)
    await type('{Control>}a{/Control}ban{ArrowDown}{Enter}')
    // The field may show the refused name for a moment, so this polls until it is back.
    await vi.waitFor(() => expect(input().value).toBe('Apple'))
  })

  it('is called by its key until its row has said its name', async () => {
    show(<WithRows rows={<HiddenRow />} />)
    await vi.waitFor(() => expect(input().value).toBe('Beta'))
    await expect.element(list()).not.toBeInTheDocument()
  })
})

describe('several values', () => {
  // Each chosen value has an input of its own under the same name, so getAll returns one entry for
  // each.
  const chosen = () => new FormData(document.querySelector('form')!).getAll('fruit').join(' ')
  it('are taken one after the other, and given back by Backspace', async () => {
    show(<ManyForm />)
    await type('ap{ArrowDown}{Enter}')
    expect([chosen(), input().value, shown()]).toEqual(['Apple', '', fruit.join(' ')])
    await type('che{ArrowDown}{Enter}')
    expect(chosen()).toBe('Apple Cherry')
    // With text in the field, Backspace takes only the letter. The next one finds the field empty
    // and gives back the value chosen last, Cherry.
    await type('x{Backspace}')
    expect(chosen()).toBe('Apple Cherry')
    await type('{Backspace}')
    expect(chosen()).toBe('Apple')
    await vi.waitFor(() =>
      expect(document.querySelector('[aria-live=polite]')?.textContent).toContain('Cherry removed'),
    )
  })

  it('end where the page has set an end', async () => {
    show(<ManyForm maxSelected={2} defaultValue={['Apple', 'Banana']} />)
    await type('{ArrowDown}{ArrowDown}')
    // With both places taken, the other rows are disabled but can still be highlighted; Enter on
    // one changes nothing. A click on the chosen Apple frees a place, which Cherry then gets.
    expect(highlighted()).toBe('Apricot')
    await expect.element(option('Apricot')).toHaveAttribute('aria-disabled', 'true')
    await type('{Enter}')
    expect(chosen()).toBe('Apple Banana')
    await option('Apple').click()
    await expect.element(option('Apricot')).not.toHaveAttribute('aria-disabled')
    await option('Cherry').click()
    expect(chosen()).toBe('Banana Cherry')
  })
})

describe('the highlight', () => {
  it('follows typing until the person moves it, and then again', async () => {
    show(<Fruit autoHighlight />)
    await type('a')
    expect(highlighted()).toBe('Apple')
    await type('{ArrowDown}')
    expect(highlighted()).toBe('Apricot')
    // "ap" still matches Apricot, yet the highlight returns to Apple: typing overrides the
    // person's earlier move.
    await type('p')
    expect(highlighted()).toBe('Apple')
  })

  // Undefined means no row is highlighted. Alt with ArrowDown highlights none by itself, but
  // 'always' then picks the chosen row, Banana.
  it.each([
    ['{ArrowDown}', {}, 'Apple'],
    ['{ArrowUp}', {}, 'Cherry'],
    ['{PageDown}', {}, undefined],
    ['{Alt>}{ArrowDown}{/Alt}', {}, undefined],
    ['{Alt>}{ArrowDown}{/Alt}', { autoHighlight: 'always', defaultValue: 'Banana' }, 'Banana'],
  ] as const)('after %s on the closed field, %o', async (keys, props, expected) => {
    show(<Fruit {...props} />)
    await type(keys)
    expect(highlighted()).toBe(expected)
  })
})

describe('the focus', () => {
  it('stays in the field whatever is pressed', async () => {
    show(<Fruit />)
    await type('a')
    await option('Apricot').click()
    expect([document.activeElement, input().value]).toEqual([input(), 'Apricot'])
    const all = page.getByRole('button', { name: 'Show all' })
    await all.click()
    await expect.element(list()).toBeVisible()
    expect(document.activeElement).toBe(input())
    await all.click()
    await expect.element(list()).not.toBeInTheDocument()
    await page.getByRole('button', { name: 'Clear' }).click()
    expect([document.activeElement, input().value]).toEqual([input(), ''])
    await expect.element(page.getByRole('button', { name: 'Clear' })).not.toBeInTheDocument()
  })

  it('passes over the button with Tab, and closes the list when it goes', async () => {
    show(<Fruit />)
    await type('a{Tab}')
    expect(document.activeElement?.textContent).toBe('After')
    await expect.element(list()).not.toBeInTheDocument()
  })

  it('that goes to another window leaves list and text alone', async () => {
    show(<Fruit />)
    await type('ap')
    // The real window keeps its focus, so its loss is played: hasFocus says false and the events
    // are sent by hand. The mock stays until `settled` is over, so that a delayed check sees it
    // too.
    const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(false)
    input().dispatchEvent(new FocusEvent('focusout', { bubbles: true }))
    window.dispatchEvent(new FocusEvent('blur'))
    await settled()
    hasFocus.mockRestore()
    await expect.element(list()).toBeVisible()
    expect(input().value).toBe('ap')
  })
})

it('takes nothing while an input method composes', async () => {
  show(<Fruit autoHighlight />)
  await type('a')
  await cdp().send('Input.imeSetComposition', { text: 'p', selectionStart: 1, selectionEnd: 1 })
  await settled()
  // Key code 229 marks a key that the input method is handling. This Enter must not take the
  // highlighted Apple; the one after insertText has ended the composition does.
  input().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', keyCode: 229, bubbles: true, cancelable: true }))
  await settled()
  expect([input().value, shown()]).toEqual(['ap', 'Apple Apricot'])
  await cdp().send('Input.insertText', { text: 'p' })
  await type('{Enter}')
  expect(input().value).toBe('Apple')
})

it('keeps the caret where a page holds the text', async () => {
  show(<HoldingPage />)
  input().focus()
  input().setSelectionRange(2, 2)
  await userEvent.keyboard('xyz')
  // Typing at 2 gives "Ba" + "xyz" + "nana" with the caret at 5. Were it to jump to the end after
  // the first letter, "yz" would land behind "nana".
  expect([input().value, input().selectionStart]).toEqual(['Baxyznana', 5])
})

it('reset keeps the name of a value that can’t change', async () => {
  show(<ResetForm disabled={false} />)
  // The first ArrowDown opens the list on the chosen Apple, the second moves to Apricot. Both
  // later renders keep this choice, as only `disabled` changes.
  await type('{ArrowDown}{ArrowDown}{Enter}')
  show(<ResetForm disabled />)
  await page.getByRole('button', { name: 'Reset' }).click()
  await settled()
  expect(input().value).toBe('Apricot')
  show(<ResetForm disabled={false} />)
  await page.getByRole('button', { name: 'Reset' }).click()
  await vi.waitFor(() => expect(input().value).toBe('Apple'))
})

it('in its usual look says when nothing matches, and tells when it is emptied', async () => {
  const change = vi.fn()
  const options = [{ value: 'a', label: 'Ada', detail: 'Wrote the first program' }]
  show(<Combobox label="Who" empty="Nobody" openLabel="Show all" options={options} onValueChange={change} />)
  await type('x')
  await expect.element(page.getByText('Nobody')).toBeVisible()
  await type('{Control>}a{/Control}Ad')
  // The name is matched loosely here, because the row also holds its detail; the `option` helper
  // wants an exact one.
  await page.getByRole('option', { name: 'Ada' }).click()
  // One call with one argument: typing and replacing the text told nothing, and the details stay
  // inside `Combobox`.
  expect(change.mock.calls).toEqual([['a']])
  await type('{Control>}a{/Control}{Delete}')
  expect(change.mock.lastCall).toEqual([null])
})

it('names a value that is a record by the row of the same key, also when the rows come later', async () => {
  // Each call makes new objects, so the value can't be matched by identity, only by its key.
  const people = () => [{ value: { id: 7 }, label: 'Ada' }]
  show(<Fruit items={people()} defaultValue={{ id: 7 }} />)
  await expect.poll(() => input().value).toBe('Ada')
  show(<Fruit key="later" items={[]} defaultValue={{ id: 7 }} />)
  expect(input().value).toBe('7')
  // The same key as before keeps the mounted combobox, which now gets its rows late and swaps "7"
  // for "Ada". The new key one step earlier had forced a fresh start.
  show(<Fruit key="later" items={people()} defaultValue={{ id: 7 }} />)
  await expect.poll(() => input().value).toBe('Ada')
})
