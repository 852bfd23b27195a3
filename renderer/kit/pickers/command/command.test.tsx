/*
 * Exercises the command list in a real browser, with real keys and clicks. Each test renders into
 * a fresh root through `show`, types through `type`, which waits for the page to settle, and then
 * reads the rows and the highlight from the DOM. `pages`, `FruitRows` and `Owner` stand for the
 * three sources of rows: data, markup of the page, and an owner that searches. Expected values are
 * often compared as one array, so a failure shows rows, highlight and calls together.
 */
import { type ReactNode, StrictMode, useState } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { flushSync } from 'react-dom'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { CollectionItem } from '#renderer/kit/collection/items.ts'
import {
  Command,
  CommandEmpty,
  CommandGroup,
  CommandGroupLabel,
  CommandInput,
  CommandItem,
  CommandItemPart,
  CommandList,
  type CommandProps,
  QueryCommand,
} from './Command.tsx'

let root: Root
/**
 * `flushSync` makes the result visible on the next line. Calling it again within a test updates
 * the same root, so the state of the list survives. Strict mode mounts effects twice in
 * development, which would bring out a missing cleanup.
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
 * Waits for one timer turn, by which time promise callbacks already queued have run.
 */
const settled = () => new Promise((done) => setTimeout(done))
const input = () => page.getByRole('combobox')
const option = (name: string) => page.getByRole('option', { name, exact: true })
/**
 * Rows that are filtered away may stay in the document as hidden elements, so they are left out
 * here.
 */
const options = () =>
  [...document.querySelectorAll<HTMLElement>('[role="option"]')]
    .filter((each) => !each.hidden)
    .map((each) => each.textContent)
/** As a screen reader learns it. */
const highlighted = () =>
  document.getElementById(document.querySelector('input')!.getAttribute('aria-activedescendant') ?? '')?.textContent

/**
 * Keys go to whatever has focus, hence the focus first. The text in the field isn't cleared: "pl"
 * followed by "a" makes "pla".
 */
async function type(text: string) {
  ;(input().element() as HTMLElement).focus()
  await userEvent.keyboard(text)
  await settled()
}

const Search = (props: CommandProps) => (
  <Command {...props}>
    <CommandInput aria-label="Search" />
    {props.children as ReactNode}
  </Command>
)

/**
 * "Theme" has rows of its own and so opens a page, while the two strings serve as value and label
 * at once. "Dark" is the only row with a shortcut.
 */
const pages: CollectionItem[] = [
  { value: 'theme', label: 'Theme', items: [{ value: 'dark', label: 'Dark', shortcut: 'alt+d' }, 'Light'] },
  'Open',
  'Reopen',
]

/**
 * Hides the list inside a component, where its type can't be read from the children.
 */
const InnerList = () => <CommandList aria-label="Mine" />

/**
 * Pear is disabled, so only Apple and Plate can be reached, one in each group.
 */
const FruitRows = () => (
  <>
    <CommandList>
      <CommandGroup>
        <CommandGroupLabel>Fruit</CommandGroupLabel>
        <CommandItem value="apple">Apple</CommandItem>
        <CommandItem value="pear" disabled>
          Pear
        </CommandItem>
      </CommandGroup>
      <CommandGroup>
        <CommandGroupLabel>Other</CommandGroupLabel>
        <CommandItem value="plate">Plate</CommandItem>
      </CommandGroup>
    </CommandList>
    <CommandEmpty>Nothing here</CommandEmpty>
  </>
)

/**
 * Does its own filtering by how a name starts. Banana is disabled, which puts a row that can't be
 * highlighted first among those for "b".
 */
const Owner = ({ heard }: { heard(key: string | null): void }) => {
  const [query, setQuery] = useState('')
  return (
    <QueryCommand query={query} onQueryChange={setQuery} onHighlightChange={heard}>
      <CommandInput aria-label="Search" />
      <CommandList>
        {['Apple', 'Banana', 'Bread'].map(
          (name) =>
            name.toLowerCase().startsWith(query) && (
              <CommandItem key={name} value={name} disabled={name === 'Banana'}>
                {name}
              </CommandItem>
            ),
        )}
      </CommandList>
    </QueryCommand>
  )
}

describe('rows given as data', () => {
  it('come best first, with the first one highlighted', async () => {
    const heard = vi.fn()
    show(<Search items={pages} onValueChange={(key, { reason }) => heard(key, reason)} />)
    await settled()
    // The first highlight is there from the start and isn't reported.
    expect([highlighted(), heard.mock.calls]).toEqual(['Theme', []])
    await type('open')
    expect([options(), highlighted()]).toEqual([['Open', 'Reopen'], 'Open'])
    // Four letters, one call: "o" already moves the highlight to Open, and the other letters leave
    // it there.
    expect(heard.mock.calls).toEqual([['Open', 'input-change']])
  })

  it('open pages, each with a search of its own; Escape goes back the same way and then belongs to the dialog', async () => {
    const escaped: string[] = []
    show(
      // biome-ignore lint/a11y/noStaticElementInteractions: stands for a dialog around the list
      <div onKeyDown={(event) => event.key === 'Escape' && escaped.push(event.defaultPrevented ? 'kept' : 'dialog')}>
        <Search items={pages} />
      </div>,
    )
    // "th" leaves Theme alone, and Enter opens its page with an empty search, which is why both
    // rows show.
    await type('th{Enter}')
    expect(options()).toEqual(['Dark', 'Light'])
    await type('li')
    const steps: unknown[] = []
    for (let step = 0; step < 4; step++) {
      await type('{Escape}')
      steps.push([(input().element() as HTMLInputElement).value, options().length])
    }
    // First "li" is cleared, then the page closes and "th" returns with its one match, then "th"
    // is cleared. The fourth Escape finds nothing to undo.
    expect(steps).toEqual([
      ['', 2],
      ['th', 1],
      ['', 3],
      ['', 3],
    ])
    expect(escaped).toEqual(['kept', 'kept', 'kept', 'dialog'])
    // Enter opens Theme again, and Backspace in the empty field goes back, so the three top rows
    // are there.
    await type('{Enter}{Backspace}')
    expect(options()).toHaveLength(3)
  })

  it('run by their keys on a page that is closed', async () => {
    const heard = vi.fn()
    show(<Search items={pages} onAction={(key) => heard(key)} />)
    await settled()
    // Nothing has been opened or focused before this: the row is neither drawn nor on the current
    // page.
    await userEvent.keyboard('{Alt>}d{/Alt}')
    expect(heard).toHaveBeenCalledWith('dark')
  })

  it('tell a screen reader their keys', async () => {
    show(<Search items={pages} defaultPages={['theme']} />)
    // Written as "alt+d" in the data, and expected with capitals in the attribute.
    await expect.element(option('Dark')).toHaveAttribute('aria-keyshortcuts', 'Alt+D')
  })

  it('give way to suggestions while nothing is typed, but not on a page', async () => {
    show(<Search items={pages} emptyItems={['Lately']} />)
    expect(options()).toEqual(['Lately'])
    await type('the')
    expect(options()).toEqual(['Theme'])
    // The search is empty again after this, as it was at the start, but now a page is open and its
    // rows are shown.
    await type('{Enter}')
    expect(options()).toEqual(['Dark', 'Light'])
  })

  it('are shown once, wherever the page has put the list', async () => {
    show(
      <Search items={['a']}>
        <InnerList />
      </Search>,
    )
    await settled()
    // One listbox means that the default list gave way to the one inside the component.
    expect(document.querySelectorAll('[role="listbox"]')).toHaveLength(1)
  })
})

describe('a row', () => {
  it('is busy until its work is done, and shows what went wrong', async () => {
    let fail!: (reason: unknown) => void
    // The promise stays open until `fail` is called, so the test decides how long the row is busy.
    // `CommandItemPart` is needed, since `CommandItem` drops what its work returns.
    const work = vi.fn(() => new Promise((_, reject) => (fail = reject)))
    show(
      <Search>
        <CommandList>
          <CommandItemPart value="go" onSelect={work}>
            {({ pending, error }) => `Go ${pending ? '…' : (error ?? '')}`}
          </CommandItemPart>
        </CommandList>
      </Search>,
    )
    await type('{Enter}')
    // The second Enter meets a pending row and must not start the work again.
    await type('{Enter}')
    await expect.element(page.getByRole('option')).toHaveAttribute('aria-busy', 'true')
    expect([work.mock.calls.length, options()]).toEqual([1, ['Go …']])
    fail('broken')
    // The rejection is handled in a later turn and then drawn, so the text is waited for.
    await vi.waitFor(() => expect(options()).toEqual(['Go broken']))
    await expect.element(page.getByRole('option')).not.toHaveAttribute('aria-busy')
  })

  it('that is a link is followed once; one that is disabled is not', async () => {
    const ran = vi.fn()
    const followed = vi.fn()
    show(
      // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: hears what is left to the browser
      <div
        onClick={(event) => {
          // Counts only clicks that the list left to the browser, then prevents them all so that
          // the test page isn't navigated away.
          if (!event.defaultPrevented) followed()
          event.preventDefault()
        }}
      >
        <Search>
          <CommandList>
            <CommandItem value="a" render={<a href="/a" />} onClick={ran}>
              A
            </CommandItem>
            <CommandItem value="b" render={<a href="/b" />} onClick={ran} disabled>
              B
            </CommandItem>
          </CommandList>
        </Search>
      </div>,
    )
    // Enter becomes a click on the link: the row runs once, and that click is still free to be
    // followed.
    await type('{Enter}')
    expect([ran.mock.calls.length, followed.mock.calls.length]).toEqual([1, 1])
    // Forced, as a disabled row would otherwise be waited for. Neither count may rise.
    await option('B').click({ force: true })
    expect([ran.mock.calls.length, followed.mock.calls.length]).toEqual([1, 1])
  })

  it('runs at a press, which leaves the caret where it is', async () => {
    const ran = vi.fn()
    show(
      <Search>
        <CommandList>
          <CommandItem onClick={ran}>Go</CommandItem>
        </CommandList>
      </Search>,
    )
    await type('g')
    await option('Go').click()
    // One call without arguments, since `CommandItem` keeps the event to itself, and focus is
    // still in the field.
    expect([ran.mock.calls, document.activeElement]).toEqual([[[]], input().element()])
  })

  it('stops what would follow by preventing the event', async () => {
    const heard = vi.fn()
    show(
      <Search onAction={heard}>
        <CommandList>
          <CommandItemPart value="a" onSelect={(event) => event.preventDefault()}>
            a
          </CommandItemPart>
          <CommandItemPart value="b">b</CommandItemPart>
        </CommandList>
      </Search>,
    )
    // The first Enter is refused by row a. The arrow then moves to b, whose Enter gets through to
    // `onAction`.
    await type('{Enter}{ArrowDown}{Enter}')
    expect(heard.mock.calls.map(([key]) => key)).toEqual(['b'])
  })
})

describe('rows that the page has written', () => {
  it('are hidden with their groups until something matches', async () => {
    show(
      <Search>
        <FruitRows />
      </Search>,
    )
    // "pl" is in both Apple and Plate, "pla" only in Plate, and "plax" in neither. Four Backspaces
    // therefore empty the field again.
    await type('pl')
    expect([options(), highlighted()]).toEqual([['Apple', 'Plate'], 'Apple'])
    await type('a')
    expect([options(), highlighted()]).toEqual([['Plate'], 'Plate'])
    await expect.element(page.getByText('Fruit')).not.toBeVisible()
    await expect.element(page.getByRole('group', { name: 'Other' })).toBeVisible()
    await type('x')
    expect([options(), highlighted()]).toEqual([[], undefined])
    await expect.element(page.getByText('Nothing here')).toBeVisible()
    await type('{Backspace}{Backspace}{Backspace}{Backspace}')
    await expect.element(page.getByText('Fruit')).toBeVisible()
    await expect.element(page.getByText('Nothing here')).not.toBeInTheDocument()
  })

  // Apple is highlighted at first. Pear is skipped and the ends are joined, so one step down and
  // one step up both lead to Plate, and two steps down return to Apple. Control+N is expected to
  // move nothing.
  it.each([
    ['{ArrowDown}', 'Plate'],
    ['{ArrowDown}{ArrowDown}', 'Apple'],
    ['{ArrowUp}', 'Plate'],
    ['{Control>}n{/Control}', 'Apple'],
  ])('are reached by %s', async (keys, expected) => {
    show(
      <Search>
        <FruitRows />
      </Search>,
    )
    await type(keys)
    expect(highlighted()).toBe(expected)
  })
})

it('whose owner searches highlights the first of the new rows and tells', async () => {
  const heard = vi.fn()
  show(<Owner heard={heard} />)
  await settled()
  expect([highlighted(), heard.mock.calls]).toEqual(['Apple', []])
  await type('b')
  // Bread, not Banana, is highlighted because the disabled row is passed over. The call holds the
  // key alone, without details.
  expect([options(), highlighted(), heard.mock.calls]).toEqual([['Banana', 'Bread'], 'Bread', [['Bread']]])
  await type('{Backspace}')
  expect([highlighted(), heard.mock.lastCall]).toEqual(['Apple', ['Apple']])
})

it('highlights nothing by itself where that isn’t wanted', async () => {
  show(<Search items={['a', 'ab']} autoHighlight={false} />)
  await type('a')
  expect(highlighted()).toBe(undefined)
  await type('{ArrowDown}')
  // With nothing highlighted, the first step lands on the first row and doesn't skip it.
  expect(highlighted()).toBe('a')
})

it('scrolls with the keys, and leaves the highlight alone while the pointer rests', async () => {
  const rows = Array.from({ length: 50 }, (_, at) => `Row ${at}`)
  show(
    <Search items={rows}>
      <CommandList style={{ height: 100, overflow: 'auto' }} />
    </Search>,
  )
  // The pointer rests on Row 2, and PageDown goes ten rows on to Row 12. The scrolling puts
  // another row under the pointer, which must not take the highlight.
  await option('Row 2').hover()
  await type('{PageDown}')
  expect(highlighted()).toBe('Row 12')
  // Leaves time for a late pointer event from the scrolling before looking again.
  await new Promise((done) => setTimeout(done, 200))
  expect(highlighted()).toBe('Row 12')
  await expect.element(option('Row 12')).toBeInViewport()
})

it('loads more near the end, once for each length', async () => {
  const more = vi.fn()
  const props = { onLoadMore: more, loop: false }
  show(<Search items={['a', 'b']} {...props} />)
  // From a to b, then once more at the last row. Both are near the end, yet two rows are asked
  // about once.
  await type('{ArrowDown}{ArrowDown}')
  expect(more).toHaveBeenCalledOnce()
  show(<Search items={['a', 'b', 'c']} {...props} status="loading" />)
  await type('{ArrowDown}')
  // A new length, but still loading: no further call.
  expect(more).toHaveBeenCalledOnce()
  show(<Search items={['a', 'b', 'c']} {...props} status="error" />)
  // After an error each press at the end asks again, so the count goes from one to three.
  await type('{ArrowDown}{ArrowDown}')
  expect(more).toHaveBeenCalledTimes(3)
})
