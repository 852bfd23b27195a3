/*
 * Tries the single-line, multi-line and search fields in a real browser, with real keys, clicks
 * and input method events. Each test renders through `show` into a fresh root, finds the one
 * control with `field`, and compares what the DOM holds with the calls that its mocks heard. Work
 * that the components put off is waited for with `settled`, or with `drawn` where the timers are
 * faked. A second `show` in the same test updates the mounted tree, so the text and the focus can
 * carry over from one step to the next.
 */
import '#core/look/index.css'
import { type ReactNode, StrictMode, useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { cdp, page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { ChangeDetails } from '#renderer/kit/core/types.ts'
import { Input, InputClear, InputGroup, type InputProps } from './Input.tsx'
import type { InputApi } from './inputElement.ts'
import { SearchField, type SearchFieldProps } from './SearchField.tsx'
import { TextArea, type TextAreaProps } from './TextArea.tsx'
import { TextField } from './TextField.tsx'

let root: Root
/**
 * The DOM is up to date on return, because `flushSync` renders at once. In development
 * `StrictMode` also runs effects a second time, so an effect that doesn't clean up after itself
 * can show here as a doubled call.
 */
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))

beforeEach(() => {
  root = createRoot(document.body.appendChild(document.createElement('div')))
})
afterEach(() => {
  // Unmounted before the body is emptied, so that React still finds its nodes where it put them
  // and the effects clean up.
  root.unmount()
  document.body.replaceChildren()
})

const settled = async () => {
  // Three timer tasks in a row, so that work which itself starts another timer gets its turn too.
  for (let task = 0; task < 3; task++) await new Promise((done) => setTimeout(done))
}
/** Also while the test holds the clock. */
async function drawn() {
  for (let task = 0; task < 3; task++) {
    // A message arrives as a task of its own without `setTimeout`, which stands still under fake
    // timers.
    const { port1, port2 } = new MessageChannel()
    await new Promise((done) => {
      port1.onmessage = done
      port2.postMessage(null)
    })
  }
}
const field = () => document.querySelector<HTMLInputElement>('input, textarea')!

/** Gives the api of a component to the test. */
function controller<Api>() {
  // Filled in when the component attaches, so `api` is a function to be called after `show`;
  // before that it gives undefined.
  let api: Api | undefined
  // `Symbol.for` looks in the registry shared by the whole program, so the same key gives the same
  // symbol here as in any other module.
  const attach = Symbol.for('ui-sdk.controller.attach')
  return { api: () => api!, controller: { [attach]: (given: Api) => (api = given) } }
}

/** Refuses digits. */
const lettersOnly = (value: string, details: ChangeDetails) => /\d/.test(value) && details.cancel()

/** Holds the value, as pages do. */
function Held({ onValueChange, ...props }: InputProps) {
  const [value, setValue] = useState('abc')
  return (
    <Input
      {...props}
      value={value}
      onValueChange={(next, details) => {
        // The handler of the test goes first because it may cancel. Only then is `canceled` read;
        // the other way round a refused digit would already be in the state.
        onValueChange?.(next, details)
        if (!details.canceled) setValue(next)
      }}
    />
  )
}

describe('a text field', () => {
  it.each([
    ['that the page holds', <Held key="1" aria-label="Name" onValueChange={lettersOnly} />],
    ['that holds itself', <Input key="2" aria-label="Name" defaultValue="abc" onValueChange={lettersOnly} />],
  ])('%s refuses a key and leaves the caret where it was', async (_, input) => {
    show(input)
    field().focus()
    // The caret stands between `a` and `b`. A refused `1` must leave it at 1, and not throw it to
    // the end as writing the value back can do; an accepted `x` then gives `axbc` with the caret
    // at 2.
    field().setSelectionRange(1, 1)
    await userEvent.keyboard('1')
    expect([field().value, field().selectionStart]).toEqual(['abc', 1])
    await userEvent.keyboard('x')
    expect([field().value, field().selectionStart]).toEqual(['axbc', 2])
  })

  it.each([
    ['that the page holds', <Held key="1" aria-label="Name" onValueChange={lettersOnly} />],
    ['that holds itself', <Input key="2" aria-label="Name" defaultValue="abc" onValueChange={lettersOnly} />],
  ])('%s lets an input method finish before it refuses', async (_, input) => {
    show(input)
    field().focus()
    field().setSelectionRange(3, 3)
    // Sends an unfinished composition through the browser's debugging protocol, with the caret
    // after its text. A further call replaces the composition, so `1` and then `12` give `abc12`,
    // not `abc112`.
    const compose = (text: string) =>
      cdp().send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
    await compose('1')
    expect(field().value).toBe('abc1')
    await compose('12')
    expect(field().value).toBe('abc12')
    // Commits the composition. Only now may the digits be refused, and the field falls back to
    // `abc`, the value from before the composition began.
    await cdp().send('Input.insertText', { text: '12' })
    await settled()
    expect(field().value).toBe('abc')
    // A second round shows that the refusal has left nothing behind that would spoil the next
    // composition.
    await compose('x')
    await cdp().send('Input.insertText', { text: 'xy' })
    await settled()
    expect(field().value).toBe('abcxy')
  })

  it('changes at a word from the page, once, and tells its form', async () => {
    const { api, controller: given } = controller<InputApi>()
    const heard = vi.fn()
    const typed = vi.fn()
    show(
      <form onInput={typed}>
        <Input controller={given} defaultValue="a" onValueChange={(value, { reason }) => heard(value, reason)} />
      </form>,
    )
    // Setting the value that is already there returns false and is reported to nobody; only `b`
    // counts as a change.
    expect([api().setValue('a'), api().setValue('b')]).toEqual([false, true])
    expect([field().value, typed.mock.calls.length]).toEqual(['b', 1])
    // Writing to the property fires no event. `getValue` must still see it, and `written` must be
    // missing from the calls heard below.
    field().value = 'written'
    expect(api().getValue()).toBe('written')
    // A form fires its reset event before it puts the default values back, so the outcome is read
    // only after waiting.
    document.querySelector('form')!.reset()
    await settled()
    expect(api().getValue()).toBe('a')
    expect(heard.mock.calls).toEqual([
      ['b', 'imperative'],
      ['a', 'reset'],
    ])
  })

  it('has a button to empty it while there is something to empty', async () => {
    const group = (props: InputProps) => (
      <InputGroup data-testid="group">
        <i>glyph</i>
        <Input aria-label="Name" {...props} />
        <InputClear>Clear</InputClear>
      </InputGroup>
    )
    const clear = () => page.getByRole('button', { name: 'Clear' })
    show(group({}))
    // A click on the glyph, which can't take the focus itself, has to put it into the input.
    await page.getByText('glyph').click()
    expect(document.activeElement).toBe(field())
    expect(clear().query()).toBe(null)
    await userEvent.keyboard('a')
    const heard = vi.fn()
    // The listener comes only after the `a` has been typed, so that the press on the button is the
    // one change it can hear.
    show(group({ onValueChange: (value, { reason }) => heard(value, reason) }))
    await clear().click()
    expect(heard.mock.calls).toEqual([['', 'clear-press']])
    expect(document.activeElement).toBe(field())
    await expect.poll(() => clear().query()).toBe(null)
    for (const locked of [{ disabled: true }, { readOnly: true }]) {
      show(group(locked))
      // With text in it the field isn't just empty, so the button has to be missing because the
      // field is locked.
      field().value = 'b'
      await settled()
      expect(clear().query()).toBe(null)
    }
  })

  it('shows what the page says is wrong, else what the browser does', async () => {
    const name = (error?: string) => (
      <TextField label="Branch" required error={error} description="Without spaces" onValueChange={() => {}} />
    )
    show(name('No spaces, please'))
    const input = page.getByRole('textbox', { name: 'Branch' })
    await expect.element(input).toHaveAccessibleDescription('Without spaces No spaces, please')
    await expect.element(input).toBeInvalid()
    show(name())
    await expect.element(input).not.toHaveAttribute('aria-invalid')
    // The empty required field does fail in the browser, yet `aria-invalid` is absent: nobody has
    // tried to submit.
    expect(field().checkValidity()).toBe(false)
  })
})

describe('a text area', () => {
  const area = (props: Partial<TextAreaProps>) => show(<TextArea label="Message" {...props} />)

  // The count appears from 80 of 100 and from 900 of 1000, so the distance to the limit isn't one
  // fixed share. The word about the limit comes only when it is reached.
  it.each([
    [100, 79, false, false],
    [100, 80, true, false],
    [100, 100, true, true],
    [1000, 899, false, false],
    [1000, 900, true, false],
  ])('of at most %i characters, with %i: counts %s, full %s', (maxLength, length, counts, full) => {
    area({ maxLength, defaultValue: 'a'.repeat(length) })
    const texts = [`${length}/${maxLength === 1000 ? '1,000' : maxLength}`, `limit of ${maxLength}`]
    expect(texts.map((text) => document.body.textContent.includes(text))).toEqual([counts, full])
  })

  it('grows with its text up to its last row, also in a narrower place', async () => {
    // A row is 20 px high, and 8 px of the height belong to no row: 108 px are (108 - 8) / 20 = 5
    // rows.
    const rows = () => Math.round((field().clientHeight - 8) / 20)
    const sized = (text: string, width = 400) => {
      show(
        <div style={{ width, font: '13px/20px monospace' }}>
          <TextArea label="Message" value={text} maxRows={6} />
        </div>,
      )
      return [rows(), field().scrollHeight > field().clientHeight]
    }
    expect(sized('')).toEqual([3, false])
    // Four line breaks make five lines, since the empty one after the last break counts. Six
    // breaks make seven, one more than `maxRows`, and so the text scrolls.
    expect(sized('a\n'.repeat(4))).toEqual([5, false])
    expect(sized('a\n'.repeat(5))).toEqual([6, false])
    expect(sized('a\n'.repeat(6))).toEqual([6, true])
    expect(sized('some words '.repeat(12), 1200)).toEqual([3, false])
    // The same text as before, so only the narrower place can have made it grow.
    expect(sized('some words '.repeat(12), 220)[0]).toBeGreaterThan(4)
  })

  it('sends with Enter what Shift and Enter write in several lines', async () => {
    const sent = vi.fn()
    area({ onEnter: () => sent(field().value) })
    field().focus()
    // The first Enter comes with Shift held and writes a line break. The second comes alone: it
    // sends, and must not add a break of its own.
    await userEvent.keyboard('a{Shift>}{Enter}{/Shift}b{Enter}')
    expect(sent.mock.calls).toEqual([['a\nb']])
    expect(field().value).toBe('a\nb')
  })

  it('is named, described, and says what is wrong', async () => {
    area({ labelHidden: true, description: 'To everyone', error: 'Not saved' })
    const message = page.getByRole('textbox', { name: 'Message' })
    // The hidden label still names the control, and the description is read before the error.
    await expect.element(message).toHaveAccessibleDescription('To everyone Not saved')
    await expect.element(page.getByRole('alert')).toHaveTextContent('Not saved')
  })

  it('keeps what the page says about it, and tells the page of each change', async () => {
    const heard = vi.fn()
    show(
      <>
        <p id="rule">One line</p>
        <TextArea label="Message" description="To everyone" aria-describedby="rule" aria-invalid onChange={heard} />
      </>,
    )
    const message = page.getByRole('textbox', { name: 'Message' })
    // The page's own description stays and comes first; the field's is added to it.
    await expect.element(message).toHaveAccessibleDescription('One line To everyone')
    await message.fill('a')
    expect([field().value, field().ariaInvalid, heard.mock.calls.length]).toEqual(['a', 'true', 1])
  })
})

describe('a search field', () => {
  const search = (props: Partial<SearchFieldProps>) => show(<SearchField label="Search" {...props} />)

  it('is emptied by Escape, which goes further only when it is empty', async () => {
    const further = vi.fn()
    const heard = vi.fn()
    // The outer element hears each key that the field lets bubble.
    show(
      // biome-ignore lint/a11y/noStaticElementInteractions: stands for a dialog
      <div onKeyDown={({ key }) => further(key)}>
        <SearchField label="Search" defaultValue="a" onValueChange={heard} onSubmit={heard} />
      </div>,
    )
    field().focus()
    await userEvent.keyboard('b{Enter}{Escape}')
    // One mock serves both handlers: `ab` from typing, `ab` again from Enter, and the empty text
    // from Escape.
    expect(heard.mock.calls).toEqual([['ab'], ['ab'], ['']])
    expect(further).not.toHaveBeenCalledWith('Escape')
    await userEvent.keyboard('{Escape}')
    expect(further).toHaveBeenCalledWith('Escape')
  })

  it('shows that it is busy once that lasts', async () => {
    // Only these two are faked, so that messages, which `drawn` relies on, still arrive.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const spins = () => document.querySelectorAll('span[aria-hidden]').length > 0
    const spinsAfter = async (time: number) => {
      await vi.advanceTimersByTimeAsync(time)
      await drawn()
      return spins()
    }
    search({ busy: true })
    expect([await spinsAfter(200), field().ariaBusy]).toEqual([false, 'true'])
    // Ending and starting again must begin the wait anew. Had the first 200 ms counted, the sign
    // would be there before the 299 ms are over; it comes at 300.
    search({ busy: false })
    search({ busy: true })
    expect([await spinsAfter(299), await spinsAfter(1)]).toEqual([false, true])
    search({ busy: false })
    // Read without any wait: the sign has to go in the same render that ends the work.
    expect(spins()).toBe(false)
    vi.useRealTimers()
  })

  it('empties at a press, keeps the focus, and says how many were found', async () => {
    const heard = vi.fn()
    search({ defaultValue: 'a', onValueChange: heard, status: '3 found' })
    await page.getByRole('button', { name: 'Clear search' }).click()
    // The button was clicked, yet the focus is in the field, so one can go on typing.
    expect([heard.mock.calls, document.activeElement]).toEqual([[['']], field()])
    expect(document.querySelector('[aria-live="polite"]')?.textContent).toBe('3 found')
  })
})
