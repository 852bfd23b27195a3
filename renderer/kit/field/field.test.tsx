/*
 * Checks in a browser that a field's label, control, descriptions and errors work together, first
 * for validation and then for the ties between the parts. A test draws a tree through show and,
 * where the field works later than it draws, waits with settled or polls. Then it reads
 * attributes, focus and spoken text from the document. The body is emptied after each test, so no
 * ids or live regions are left for the next.
 */
import { type ReactNode, StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { renderFieldControl, useFieldControl } from '#renderer/kit/collection/fieldControl.ts'
import { Field, FieldDescription, FieldError, FieldLabel } from './Field.tsx'
import { Input } from './Input.tsx'
import type { ErrorMatch } from './state.ts'

let root: Root
/**
 * flushSync has the DOM ready on return. In development StrictMode runs effects, cleans them up
 * and runs them again, so a binding that can't be undone shows up here.
 */
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))

beforeEach(() => {
  root = createRoot(document.body.appendChild(document.createElement('div')))
})
afterEach(() => {
  root.unmount()
  document.body.replaceChildren()
})

/**
 * The field works in microtasks, mutation observers and later tasks, one of which can start the
 * next; three timer turns let such a chain run out.
 */
const settled = async () => {
  for (let task = 0; task < 3; task++) await new Promise((done) => setTimeout(done))
}
const get = <El extends Element = HTMLInputElement>(selector: string) => document.querySelector<El>(selector)!
/**
 * Turns a list of ids into the texts behind them, in the order of the list. An id without an
 * element shows as ? and the id, so a dead reference is visible in the failure; a missing
 * attribute gives a lone ?.
 */
const textsOf = (el: Element, attribute: string) =>
  (el.getAttribute(attribute) ?? '')
    .split(' ')
    .map((id) => document.getElementById(id)?.textContent ?? `?${id}`)
    .join(' + ')
const spoken = () => get('[role="status"][aria-live="polite"]')?.textContent

/**
 * Tied to the field by the hook alone, without Input.
 */
function Choose({ onClick }: { onClick(): void }) {
  const draw = renderFieldControl(useFieldControl(), 'button') as (props: object, state: object) => ReactNode
  return draw({ type: 'button', onClick, children: 'Choose' }, {})
}

describe('what is wrong', () => {
  const form = (
    <form onSubmit={(event) => event.preventDefault()}>
      <Field data-testid="field">
        <FieldLabel>Name</FieldLabel>
        <Input required />
        <FieldError />
      </Field>
      <button type="submit">Save</button>
    </form>
  )

  it('shows after a try to submit, where one looks, and is spoken only when it comes back', async () => {
    show(form)
    await settled()
    const input = page.getByRole('textbox', { name: 'Name' })
    const state = () => [...get('[data-slot="field"]').attributes].map(({ name }) => name).join(' ')
    expect([state(), input.element().ariaInvalid, get('[data-slot="field-error"]')]).toEqual([
      'data-testid data-slot data-required',
      null,
      null,
    ])

    const prevented = vi.fn()
    // The field listens in the capture phase above the input, so its decision has been made when
    // this reads it.
    get('input').addEventListener('invalid', (event) => queueMicrotask(() => prevented(event.defaultPrevented)))
    await page.getByRole('button', { name: 'Save' }).click()
    await settled()
    expect(prevented.mock.calls).toEqual([[true]])
    expect(document.activeElement).toBe(get('input'))
    expect(state()).toContain('data-invalid')
    expect(input.element().ariaInvalid).toBe('true')
    const message = get('input').validationMessage
    expect(textsOf(get('input'), 'aria-describedby')).toBe(message)
    // Leaves time for a late announcement, so that silence here means something.
    await new Promise((done) => setTimeout(done, 150))
    expect(spoken() ?? '').toBe('')

    // The letter makes the input valid and the error goes. Deleting it brings the error back
    // outside the quiet window of a submission, so this time it is spoken.
    await userEvent.keyboard('a')
    await settled()
    expect([state().includes('data-valid'), get('[data-slot="field-error"]')]).toEqual([true, null])
    await userEvent.keyboard('{Backspace}')
    await expect.poll(spoken).toBe(message)
  })

  // The first list says which fields have a FieldError, the second whether each invalid event is
  // prevented. In the second row the second field has none, yet its event is prevented because the
  // first already took the focus. In the third row the first field keeps the browser's message.
  it.each<[string, boolean[], boolean[]]>([
    ['both can show it', [true, true], [true, true]],
    ['only the first can', [true, false], [true, true]],
    ['only the second can', [false, true], [false, true]],
    ['none can', [false, false], [false, false]],
  ])('of two fields, when %s, leads to the first', async (_, shows, expected) => {
    const prevented: boolean[] = []
    show(
      <form>
        {shows.map((error, at) => (
          <Field key={String(at)}>
            <Input required aria-label={String(at)} />
            {error && <FieldError />}
          </Field>
        ))}
      </form>,
    )
    await settled()
    // Hears the event before the fields do, so the reading waits in a microtask until
    // requestSubmit is over. The signal takes the listener off the document, which outlives the
    // test.
    document.addEventListener('invalid', (event) => queueMicrotask(() => prevented.push(event.defaultPrevented)), {
      capture: true,
      signal: AbortSignal.timeout(1000),
    })
    get<HTMLFormElement>('form').requestSubmit()
    await settled()
    expect(prevented).toEqual(expected)
    expect(document.activeElement?.ariaLabel).toBe('0')
  })

  it('goes with a reset of the form, unless somebody prevents that', async () => {
    show(form)
    await page.getByRole('button', { name: 'Save' }).click()
    const shown = () => get('[data-slot="field-error"]') !== null
    await expect.poll(shown).toBe(true)
    // A prevented reset leaves the inputs as they are, so the error has to stay.
    const keep = (event: Event) => event.preventDefault()
    get('form').addEventListener('reset', keep)
    get<HTMLFormElement>('form').reset()
    await settled()
    expect(shown()).toBe(true)
    get('form').removeEventListener('reset', keep)
    get<HTMLFormElement>('form').reset()
    await expect.poll(shown).toBe(false)
  })

  // An undefined invalid leaves the verdict to the input, which is required and empty, so missing
  // matches and short doesn't. With true the page names no reason, and just the general error
  // joins the one that is always there.
  it.each<[boolean | undefined, boolean, string]>([
    // What the page says, disabled, and which errors are there after a failed try.
    [undefined, false, 'always any missing'],
    [true, false, 'always any'],
    [false, false, 'always'],
    [undefined, true, 'always'],
    [true, true, 'always'],
  ])('with invalid %s and disabled %s shows: %s', async (invalid, disabled, expected) => {
    const errors: [string, ErrorMatch | undefined][] = [
      ['always', true],
      ['never', false],
      ['any', undefined],
      ['missing', 'valueMissing'],
      ['short', 'tooShort'],
    ]
    const field = (off: boolean) => (
      <form>
        <Field invalid={invalid} disabled={off}>
          <Input required />
          {errors.map(([text, match]) => (
            <FieldError key={text} match={match}>
              {text}
            </FieldError>
          ))}
        </Field>
      </form>
    )
    // Submitted while enabled, since a disabled input takes no part in validation; the field is
    // disabled only once its error has been brought up.
    show(field(false))
    get<HTMLFormElement>('form').requestSubmit()
    show(field(disabled))
    await settled()
    const shown = [...document.querySelectorAll('[data-slot="field-error"]')]
    expect(shown.map((el) => el.textContent).join(' ')).toBe(expected)
    expect(new Set(shown.map(({ id }) => id)).size).toBe(shown.length)
  })
})

describe('what belongs together', () => {
  it('is said of the control in order: its own words, descriptions, errors; also after they change', async () => {
    const field = (first: boolean, labelId?: string) => (
      <Field invalid>
        <FieldLabel id={labelId}>Name</FieldLabel>
        <Input aria-describedby="own" />
        {first && <FieldDescription id="one">One</FieldDescription>}
        <FieldDescription id="two">Two</FieldDescription>
        <FieldError>Wrong</FieldError>
        <p id="own">Own</p>
      </Field>
    )
    show(field(true))
    await settled()
    expect(textsOf(get('input'), 'aria-describedby')).toBe('Own + One + Two + Wrong')
    show(field(false))
    await settled()
    show(field(true, 'mine'))
    await settled()
    // One was taken out and drawn again, so it registers after Two although it stands before it.
    // Errors have a list of their own and still come last.
    expect(textsOf(get('input'), 'aria-describedby')).toBe('Own + Two + One + Wrong')
    expect(get('input').getAttribute('aria-labelledby')).toBe('mine')
    await page.getByText('Name').click()
    expect(document.activeElement).toBe(get('input'))
  })

  it('is found for a plain input too, which keeps what the page gave it', async () => {
    const field = (name: string, disabled: boolean) => (
      <Field name={name} disabled={disabled}>
        <FieldLabel>Name</FieldLabel>
        <input aria-describedby="own" />
        <FieldDescription>Two</FieldDescription>
        <p id="own">Own</p>
        <Field>
          <FieldLabel>Inner</FieldLabel>
          <input name="mine" required disabled={disabled} />
        </Field>
      </Field>
    )
    show(field('person', true))
    await settled()
    const [outer, inner] = document.querySelectorAll('input')
    // The inner input belongs to the inner field, so the outer name doesn't reach it.
    expect([outer!.name, outer!.disabled, inner!.name]).toEqual(['person', true, 'mine'])
    show(field('', false))
    await settled()
    expect([outer!.name, outer!.disabled]).toEqual(['', false])
    expect(textsOf(outer!, 'aria-describedby')).toBe('Own + Two')
    expect([textsOf(outer!, 'aria-labelledby'), textsOf(inner!, 'aria-labelledby')]).toEqual(['Name', 'Inner'])
    // The control of the inner field is none of the outer one's business.
    expect(document.querySelectorAll('[data-slot="field"][data-required]')).toHaveLength(1)
  })

  it('a label presses the button beside it, which is called by both', async () => {
    const pressed = vi.fn()
    show(
      <Field>
        <FieldLabel>Folder</FieldLabel>
        <Choose onClick={pressed} />
      </Field>,
    )
    await expect.element(page.getByRole('button', { name: 'Folder Choose' })).toBeVisible()
    await page.getByText('Folder').click()
    // Once, not twice: either the browser or activate passes the press on.
    expect(pressed).toHaveBeenCalledTimes(1)
  })

  it('without a field around, the parts are plain', () => {
    show(
      <>
        <FieldLabel>Name</FieldLabel>
        <FieldError match>Wrong</FieldError>
        <FieldError>Hidden</FieldError>
      </>,
    )
    // With no field to give a validity, only an error whose match is true is drawn.
    expect(document.body.textContent).toBe('NameWrong')
  })
})
