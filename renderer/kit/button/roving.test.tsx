/*
 * Checks how toggles, segmented controls and toolbars share one Tab stop, move the focus by arrows
 * and report presses. The helpers turn the page into short strings of names, so that a walk
 * through the controls reads as one line: `press` gives the focus after each key, `stops` what Tab
 * can reach, `pressed` what is on. Many tests look twice, right after the render and again after
 * `settled`, because the stop is first guessed by the parts as they render and then chosen in a
 * microtask when all are registered.
 */
import { type ReactNode, StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { SearchIcon } from '#renderer/kit/icons/icons.ts'
import { SegmentedControl } from './SegmentedControl.tsx'
import {
  PreferredStopButton,
  PreferredStopInput,
  PreferredStopToolbar,
  StyledToolbar,
  ToolbarItem,
  type ToolbarItemProps,
} from './StyledToolbar.tsx'
import { Toggle, ToggleGroup, ToggleGroupItem, type ToggleGroupProps } from './toggleParts.tsx'
import { ToolbarButton, ToolbarGroup, ToolbarInput, ToolbarRoot, ToolbarSeparator } from './toolbarParts.tsx'

let root: Root
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))

beforeEach(() => {
  root = createRoot(document.body.appendChild(document.createElement('div')))
})
afterEach(() => {
  root.unmount()
  document.body.replaceChildren()
})

const settled = () => new Promise((done) => setTimeout(done))
/**
 * In document order, text fields and elements with the role of a button included.
 */
const buttons = () => [...document.querySelectorAll<HTMLElement>('button, input, [role="button"]')]
/**
 * The whole text or the whole `aria-label` must match, so "a" doesn't find "Wrap".
 */
const button = (name: string) => buttons().find((each) => each.textContent === name || each.ariaLabel === name)!
const names = (test: (el: HTMLElement) => boolean) =>
  buttons()
    .filter(test)
    .map((el) => el.textContent)
    .join(' ')
/**
 * `tabIndex` is the property, so a native button without the attribute counts as a stop too.
 */
const stops = () => names((el) => el.tabIndex === 0)
const pressed = () => names((el) => el.ariaPressed === 'true')
/**
 * Fields and icon buttons have no text, so they go by their label.
 */
const focused = () => document.activeElement?.textContent || document.activeElement?.getAttribute('aria-label')

/** Where the focus is after each key. */
async function press(keys: string) {
  const places: unknown[] = []
  for (const key of keys.split(' ')) {
    // Keys are split at blanks, so the blank itself has to be written as a word.
    await userEvent.keyboard(key === 'Space' ? ' ' : `{${key}}`)
    places.push(focused())
  }
  return places.join(' ')
}

/** "a b! c": b is disabled. */
const Letters = ({ items, ...props }: ToggleGroupProps & { items: string }) => (
  <ToggleGroup aria-label="Letters" {...props}>
    {items.split(' ').map((word) => (
      <ToggleGroupItem key={word[0]} value={word[0]} disabled={word.endsWith('!')}>
        {word[0]}
      </ToggleGroupItem>
    ))}
  </ToggleGroup>
)

describe('a group of toggles', () => {
  // Each row has the props, the toggles clicked, and the value told after each click that changed
  // something. With `multiple`, c, a, c gives c, then a and c in the order of the items rather
  // than of the clicks, then a.
  it.each<[string, ToggleGroupProps, string, string[][]]>([
    ['keeps one', { defaultValue: ['a'], deselectable: false }, 'a c', [['c']]],
    ['lets the last one go', { defaultValue: ['a'] }, 'a c', [[], ['c']]],
    ['lists several as they stand', { multiple: true }, 'c a c', [['c'], ['a', 'c'], ['a']]],
    ['refuses while it is disabled', { disabled: true }, 'a', []],
    ['refuses a disabled one', {}, 'b', []],
  ])('%s', async (_, props, presses, expected) => {
    const heard = vi.fn()
    show(<Letters items="a b! c" {...props} onValueChange={(value) => heard(value)} />)
    for (const name of presses.split(' ')) button(name).click()
    await settled()
    expect(heard.mock.calls.map(([value]) => value)).toEqual(expected)
    // What was told last is what is on; when nothing was told, the default is.
    expect(pressed()).toBe((expected.at(-1) ?? props.defaultValue ?? []).join(' '))
  })

  it('is one stop for Tab from the first render: the one that is on, else the first', async () => {
    show(<Letters items="a! b c" />)
    // Before the parts are registered the stop is claimed during the render: a is disabled, so b
    // takes it.
    expect(stops()).toBe('b')
    await settled()
    expect(stops()).toBe('b')
    // A default value counts at mounting, so the second case needs a root of its own.
    root.unmount()
    root = createRoot(document.body.appendChild(document.createElement('div')))
    show(<Letters items="a b c" defaultValue={['c']} />)
    expect(stops()).toBe('c')
    await settled()
    expect(stops()).toBe('c')
  })

  it('is walked with the arrows, over disabled ones too, which do nothing', async () => {
    show(<Letters items="a b! c" />)
    await press('Tab')
    // From a: right to b, where Space does nothing as b is disabled, right to c, right round to a,
    // left round to c, Home to a, End to c. ArrowDown isn't a key of a horizontal group and leaves
    // the focus there.
    expect(await press('ArrowRight Space ArrowRight ArrowRight ArrowLeft Home End ArrowDown')).toBe('b b c a c a c c')
    expect(pressed()).toBe('')
    await press('Space')
    expect(pressed()).toBe('c')
  })

  it('turns round with the text', async () => {
    show(
      <div dir="rtl">
        <Letters items="a b c" />
      </div>,
    )
    await press('Tab')
    // Left goes forward here, from a to b, and End still leads to the last in the document.
    expect(await press('ArrowLeft ArrowRight End')).toBe('b a c')
  })

  it('goes by what the page says, and tells each toggle first', async () => {
    const refuse = vi.fn((_, details) => details.cancel())
    const heard = vi.fn()
    const group = (value: string[]) => (
      <ToggleGroup value={value} onValueChange={heard}>
        <ToggleGroupItem value="a">a</ToggleGroupItem>
        <ToggleGroupItem value="b" onPressedChange={refuse}>
          b
        </ToggleGroupItem>
      </ToggleGroup>
    )
    show(group(['a']))
    button('b').click()
    // The toggle hears of it first, and its `cancel` keeps the group from being told.
    expect([refuse.mock.calls[0]![0], heard.mock.calls.length]).toEqual([true, 0])
    button('a').click()
    expect([heard.mock.calls[0]![0], heard.mock.calls[0]![1].reason]).toEqual([[], 'item-press'])
    await settled()
    // The page was told of an empty value but still passes a, so a stays on.
    expect(pressed()).toBe('a')
    show(group(['b']))
    expect(pressed()).toBe('b')
  })

  it('has another stop when the one with the focus has gone', async () => {
    show(<Letters items="a b c" />)
    await press('Tab')
    await press('ArrowRight')
    show(<Letters items="a c" />)
    // Polled, because a part that left with the focus has until the next task to come back before
    // another becomes the stop.
    await expect.poll(stops).toBe('a')
  })
})

it('a toggle of its own is on or off, and tells', async () => {
  const heard = vi.fn()
  show(<Toggle onPressedChange={(on, { source }) => heard(on, source)}>Wrap</Toggle>)
  await page.getByRole('button', { name: 'Wrap' }).click()
  // The click has left the focus on the toggle, so Enter reaches it.
  await press('Enter')
  expect(heard.mock.calls).toEqual([
    [true, 'mouse'],
    [false, 'keyboard'],
  ])
  expect(pressed()).toBe('')
})

it('a segmented control always has a value, and says nothing when the same is pressed', async () => {
  const heard = vi.fn()
  const options = [
    { value: 'list', label: 'List' },
    { value: 'board', label: 'Board' },
    { value: 'map', label: 'Map', disabled: true },
  ]
  const views = (value: string) => (
    <SegmentedControl aria-label="View" value={value} onValueChange={heard} options={options} />
  )
  show(views('list'))
  // "List" is already on and "Map" is disabled, so "Board" alone is told.
  for (const name of ['List', 'Map', 'Board']) button(name).click()
  expect(heard.mock.calls).toEqual([['board']])
  await settled()
  // Told isn't taken: the value is still the page's until it renders another.
  expect(pressed()).toBe('List')
  show(views('board'))
  expect(pressed()).toBe('Board')
})

describe('a toolbar', () => {
  it('is one stop, with all that is in it', async () => {
    show(
      <ToolbarRoot aria-label="Text">
        <ToolbarButton>Undo</ToolbarButton>
        <ToolbarSeparator />
        <Letters items="a b" />
        <Toggle>Wrap</Toggle>
      </ToolbarRoot>,
    )
    // The group of letters and the toggle add no stops of their own inside a toolbar.
    expect(stops()).toBe('Undo')
    await press('Tab')
    // From "Undo" through both letters to "Wrap", then round to "Undo" and back round to "Wrap".
    // The separator is passed over.
    expect(await press('ArrowRight ArrowRight ArrowRight ArrowRight ArrowLeft')).toBe('a b Wrap Undo Wrap')
    expect(stops()).toBe('Wrap')
    await expect.element(page.getByRole('separator')).toHaveAttribute('aria-orientation', 'vertical')
    await press('ArrowLeft')
    await press('Enter')
    expect(pressed()).toBe('b')
  })

  it('leads to a disabled button, which does nothing', async () => {
    const heard = vi.fn()
    show(
      <ToolbarRoot>
        <ToolbarButton onClick={heard}>One</ToolbarButton>
        <ToolbarButton disabled onClick={heard} onPointerDown={heard} onKeyDown={heard}>
          Two
        </ToolbarButton>
        <ToolbarGroup disabled>
          <ToolbarButton onClick={heard} focusableWhenDisabled={false}>
            Three
          </ToolbarButton>
        </ToolbarGroup>
        <ToolbarButton render={<div />} onClick={heard}>
          Four
        </ToolbarButton>
      </ToolbarRoot>,
    )
    await press('Tab')
    // "Two" is disabled but can have the focus. "Three" is disabled by its group and gave that up,
    // so the arrow goes past it to "Four".
    expect(await press('ArrowRight Enter Space ArrowRight')).toBe('Two Two Two Four')
    // "Two" isn't natively disabled, or it couldn't have the focus, so the browser does deliver
    // these events and the component has to hold them back.
    button('Two').dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
    button('Two').click()
    expect(heard).not.toHaveBeenCalled()
    // The focus is still on "Four", a div that answers Enter like a button.
    await press('Enter')
    expect(heard).toHaveBeenCalledTimes(1)
  })

  it('keeps focus and stop when its button gets another id, or a new element', async () => {
    const bar = (id: string, key: string) => (
      <ToolbarRoot>
        <ToolbarButton>One</ToolbarButton>
        <ToolbarButton id={id} key={key}>
          Two
        </ToolbarButton>
      </ToolbarRoot>
    )
    show(bar('a', '1'))
    button('Two').focus()
    // Each string is taken apart into id and key. "b1" changes the id of the same element; "b2"
    // changes the key, so that React makes a new element under the same id.
    for (const [id, key] of ['b1', 'b2'] as const) {
      show(bar(id!, key!))
      await settled()
      await settled()
      expect([focused(), stops()]).toEqual(['Two', 'Two'])
    }
  })

  it('leaves a text field its arrows until the caret is at the end', async () => {
    show(
      <ToolbarRoot>
        <ToolbarButton>One</ToolbarButton>
        <ToolbarInput aria-label="Name" defaultValue="abc" />
        <ToolbarInput aria-label="Place" defaultValue="de" />
      </ToolbarRoot>,
    )
    const [name, place] = ['Name', 'Place'].map((label) => button(label) as HTMLInputElement)
    name!.focus()
    name!.setSelectionRange(2, 2)
    // In "abc" the caret goes from 2 to the end, Home and End move it within the field, and only
    // from the end does the arrow lead on to "Place".
    expect(await press('ArrowRight Home End ArrowRight')).toBe('Name Name Name Place')
    // The caret lands on the far side as seen from where one came: at 2, the end of "de", going
    // right, and below at 0 of "abc" going left. The same arrow pressed again then leads on at
    // once.
    expect(place!.selectionStart).toBe(2)
    place!.setSelectionRange(0, 1)
    // The first arrow merely undoes the selection; the second finds the caret at the start and
    // leaves.
    expect(await press('ArrowLeft ArrowLeft')).toBe('Place Name')
    expect(name!.selectionStart).toBe(0)
    expect(await press('ArrowLeft')).toBe('One')
  })

  // An icon alone is named by its tooltip, with the shortcut or, when disabled, the reason in its
  // place. An item with words has a tooltip just for the reason, and otherwise none.
  it.each<[Partial<ToolbarItemProps>, string | undefined, string]>([
    // The item, its tooltip, and what a screen reader says of it.
    [{ shortcut: 'Ctrl+F' }, 'FindCtrl+F', 'Find'],
    [{ shortcut: 'Ctrl+F', disabledReason: 'No folder' }, 'Find · No folder', 'Find, No folder'],
    [{ shortcut: 'Ctrl+F', disabledReason: 'No folder', children: 'Find it' }, 'No folder', 'Find it, No folder'],
    [{ shortcut: 'Ctrl+F', children: 'Find it' }, undefined, 'Find it'],
  ])('with an item of %o says "%s"', async (props, tooltip, spoken) => {
    const heard = vi.fn()
    show(
      <StyledToolbar aria-label="Text">
        <ToolbarItem label="Find" icon={<SearchIcon />} onClick={heard} {...props} />
      </StyledToolbar>,
    )
    await press('Tab')
    await expect.poll(() => document.querySelector('[role="tooltip"]:popover-open')?.textContent).toBe(tooltip)
    const [item] = buttons()
    // Name first, then description; a missing description is dropped with its comma.
    expect([item!.ariaLabel ?? item!.textContent, item!.ariaDescription].filter(Boolean).join(', ')).toBe(spoken)
    item!.click()
    expect(heard).toHaveBeenCalledTimes(props.disabledReason ? 0 : 1)
  })

  it('keeps the focus on an item that is disabled by its own press', async () => {
    const bar = (reason?: string) => (
      <StyledToolbar aria-label="Changes">
        <ToolbarItem label="Find" icon={<SearchIcon />} />
        <ToolbarItem label="Push" disabledReason={reason}>
          Push
        </ToolbarItem>
      </StyledToolbar>
    )
    show(bar())
    button('Push').focus()
    // "Push" has words and so no tooltip at first. The reason brings one, and with it a new
    // element that has to take over the focus.
    show(bar('Pushing'))
    await settled()
    expect(focused()).toBe('Push')
  })

  it('begins where the page prefers, and after that where one has been', async () => {
    show(
      <>
        <PreferredStopToolbar hasPreferredStop>
          <PreferredStopButton>One</PreferredStopButton>
          <PreferredStopButton initialFocus>Two</PreferredStopButton>
          <PreferredStopButton render={<a href="#3">Three</a>} />
        </PreferredStopToolbar>
        <button type="button">After</button>
      </>,
    )
    await settled()
    // The first slot is the toolbar itself and is left out.
    expect([...document.querySelectorAll('[data-slot]')].slice(1).map((el) => (el as HTMLElement).tabIndex)).toEqual([
      -1, 0, -1,
    ])
    // The last entry is put between braces by `press` and so becomes Shift held, Tab, Shift
    // released. Coming back leads to "One", where the focus was last, and no longer to the
    // preferred "Two".
    expect(await press('Tab ArrowLeft Tab Shift>}{Tab}{/Shift')).toBe('Two One After One')
  })

  it('also for who was led to the toolbar itself, be it to a text field', async () => {
    show(
      <PreferredStopToolbar hasPreferredStop tabIndex={-1}>
        <PreferredStopButton>One</PreferredStopButton>
        <PreferredStopInput initialFocus aria-label="Two" />
      </PreferredStopToolbar>,
    )
    await settled()
    // The toolbar is itself the target of this focus, so it doesn't count as having been inside,
    // and Tab still goes to the preferred field rather than to "One".
    document.querySelector<HTMLElement>('[role="toolbar"]')!.focus()
    await userEvent.keyboard('{Tab}')
    expect(document.activeElement?.ariaLabel).toBe('Two')
  })
})
