/*
 * Checks the button in a real browser, first the bare primitive and then the styled ones built on
 * it. Each test renders into a fresh root, acts by script or by real keys, and reads the result
 * from the attributes, the focus and the calls of a mock. Renders are synchronous, but what
 * follows from promises or observers comes later, so such tests wait for a task before they look.
 * The root and the page are emptied after each test.
 */
import { type ReactElement, type ReactNode, StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { SearchIcon } from '#renderer/kit/icons/icons.ts'
import { ButtonPrimitive } from './ButtonPrimitive.tsx'
import { Button, IconButton } from './Buttons.tsx'

let root: Root
/**
 * `flushSync` has the DOM ready on the next line. `StrictMode` runs effects twice in development,
 * so a binding that doesn't survive its own cleanup shows up here.
 */
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))

beforeEach(() => {
  root = createRoot(document.body.appendChild(document.createElement('div')))
})
afterEach(() => {
  // Unmounted first, so that cleanups still find their elements in the page.
  root.unmount()
  document.body.replaceChildren()
})

/**
 * Resolves in a later task, when the promise callbacks already queued have run.
 */
const settled = () => new Promise((done) => setTimeout(done))
const element = () => document.querySelector<HTMLElement>('[data-slot="button"]')!
/**
 * Lists the attributes that are there, in the order asked for. An empty value loses its equals
 * sign: `disabled=""` reads `disabled`, and `type="button"` reads `type=button`.
 */
const attributes = (el: Element, names: string) =>
  names
    .split(' ')
    .filter((name) => el.hasAttribute(name))
    .map((name) => [name, el.getAttribute(name)].join('=').replace(/=$/, ''))
    .join(' ')

describe('any element can be the button', () => {
  const elements: Record<string, ReactElement | undefined> = {
    button: undefined,
    // biome-ignore lint/a11y/useAnchorContent: the button's content goes into it
    link: <a href="#there" />,
    div: <div />,
  }
  const ways: Record<string, object> = {
    enabled: {},
    disabled: { disabled: true },
    reachable: { disabled: true, focusableWhenDisabled: true },
  }
  // A native button that is plainly disabled uses `disabled`; the others have to say it with
  // `aria-disabled` and leave the tab order by `tabindex=-1`. The link needs no `tabindex` when it
  // is reachable, as its `href` gives it a stop, while the div needs 0.
  it.each([
    ['button', 'enabled', 'type=button'],
    ['button', 'disabled', 'type=button disabled'],
    ['button', 'reachable', 'type=button aria-disabled=true'],
    ['link', 'enabled', ''],
    ['link', 'disabled', 'aria-disabled=true tabindex=-1'],
    ['link', 'reachable', 'aria-disabled=true'],
    ['div', 'enabled', 'role=button tabindex=0'],
    ['div', 'disabled', 'role=button aria-disabled=true tabindex=-1'],
    ['div', 'reachable', 'role=button aria-disabled=true tabindex=0'],
  ])('%s, %s: %s', (name, way, expected) => {
    show(
      <ButtonPrimitive render={elements[name]} {...ways[way]}>
        Go
      </ButtonPrimitive>,
    )
    expect(attributes(element(), 'role type disabled aria-disabled tabindex')).toBe(expected)
  })

  it('and is pressed by Enter as it goes down and by Space as it comes up, once', async () => {
    const heard = vi.fn()
    show(
      <ButtonPrimitive render={elements['div']} onClick={(_, { source }) => heard(source)}>
        Go
      </ButtonPrimitive>,
    )
    element().focus()
    // Enter goes down three times before it comes up, as when it is held, and counts as one press.
    await userEvent.keyboard('{Enter>3/}')
    // Space is held here and let go two lines on, so nothing new may be heard in between.
    await userEvent.keyboard('{ >}')
    expect(heard.mock.calls).toEqual([['keyboard']])
    await userEvent.keyboard('{/ }')
    expect(heard.mock.calls).toEqual([['keyboard'], ['keyboard']])
  })
})

it('follows the fieldset around it', async () => {
  const form = (disabled: boolean) => (
    <fieldset disabled={disabled}>
      <ButtonPrimitive>Go</ButtonPrimitive>
    </fieldset>
  )
  show(form(true))
  expect(element().hasAttribute('data-disabled')).toBe(true)
  show(form(false))
  // This one retries, because the change of the fieldset may reach the button after the render.
  await expect.element(page.getByRole('button')).toBeEnabled()
})

it('is busy until its action has ended, then takes the next press, also after a failure', async () => {
  let end: (how: 'well' | 'badly') => void = () => {}
  // Each call puts its own promise behind `end`, so `end` settles the latest press.
  const act = vi.fn(
    () => new Promise<void>((well, badly) => (end = (how) => (how === 'well' ? well() : badly(new Error('no'))))),
  )
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  show(
    <ButtonPrimitive onClick={act}>
      {(({ error }: { error?: Error }) => error?.message ?? 'Go') as never}
    </ButtonPrimitive>,
  )
  element().click()
  // Nothing is awaited between the two clicks, so the lock must be set within the first.
  element().click()
  expect(act).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(0)
  expect(attributes(element(), 'aria-busy aria-disabled data-pending disabled')).toBe(
    'aria-busy=true aria-disabled=true data-pending',
  )
  // Goes past the second after which a pending action is announced; no text was given, so the
  // default is heard.
  await vi.advanceTimersByTimeAsync(1200)
  expect(document.querySelector('[role="status"]')?.textContent).toBe('Loading')
  end('badly')
  await vi.advanceTimersByTimeAsync(0)
  vi.useRealTimers()
  await settled()
  // The child is a function of the button's state, so the message of the kept error stands in
  // place of "Go" until the next press clears it.
  expect([element().textContent, element().ariaBusy]).toEqual(['no', null])
  element().click()
  expect(act).toHaveBeenCalledTimes(2)
  end('well')
  await settled()
  expect([element().textContent, element().ariaBusy]).toEqual(['Go', null])
})

describe('the styled button', () => {
  it('keeps the focus while it loads, and can not be pressed', async () => {
    const heard = vi.fn()
    const save = (loading: boolean) => (
      <Button loading={loading} icon={<SearchIcon />} onClick={heard}>
        Save
      </Button>
    )
    show(save(false))
    element().focus()
    show(save(true))
    expect(document.activeElement).toBe(element())
    // The icon is gone while the button loads.
    expect([element().ariaBusy, element().querySelector('svg')]).toEqual(['true', null])
    await userEvent.keyboard('{Enter}')
    element().click()
    expect(heard).not.toHaveBeenCalled()
    show(save(false))
    await userEvent.keyboard('{Enter}')
    expect(heard).toHaveBeenCalledTimes(1)
  })

  it('submits the form that it stands in, when it is asked to', async () => {
    // Prevented, so that the browser doesn't leave the test page.
    const submitted = vi.fn((event: React.FormEvent) => event.preventDefault())
    show(
      <form onSubmit={submitted}>
        <Button>Plain</Button>
        <Button type="submit">Save</Button>
      </form>,
    )
    const counts: number[] = []
    for (const name of ['Plain', 'Save']) {
      await page.getByRole('button', { name }).click()
      counts.push(submitted.mock.calls.length)
    }
    // The count after each click: "Plain" adds nothing, since without a type the button doesn't
    // submit.
    expect(counts).toEqual([0, 1])
  })

  it('as any element is never busy by itself, and lets a fault of the page be heard', async () => {
    const heard = vi.spyOn(globalThis, 'reportError').mockImplementation(() => {})
    const search = (onClick: () => unknown) =>
      show(<IconButton label="Search" icon={<SearchIcon />} render={<div />} onClick={onClick as () => void} />)
    // A promise that never ends would keep the button busy for good, were it waited for.
    search(() => new Promise(() => {}))
    element().click()
    await settled()
    expect(element().ariaBusy).toBe(null)
    const fault = new Error('no')
    search(() => {
      throw fault
    })
    element().click()
    // Looked at straight after the click: the fault is reported once and in the same task. The
    // mock keeps it from the test runner.
    expect(heard.mock.calls).toEqual([[fault]])
    heard.mockRestore()
  })

  it('takes the focus when it comes, once, and gives its element to the page', () => {
    const mine = { current: null as HTMLButtonElement | null }
    const both = (focus: boolean) => (
      <>
        <Button autoFocus={focus} ref={mine}>
          One
        </Button>
        <Button autoFocus={!focus}>Two</Button>
      </>
    )
    show(both(true))
    expect(document.activeElement).toBe(mine.current)
    // `autoFocus` moves to the second button on a later render and is ignored, as it counts when a
    // button mounts.
    show(both(false))
    expect(document.activeElement).toBe(mine.current)
  })
})
