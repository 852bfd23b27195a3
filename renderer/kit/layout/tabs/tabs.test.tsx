/*
 * Checks the tabs in a real browser: names, keyboard, direction of text, removed tabs, links, and
 * the place of the mark. Each test renders through `show` into a fresh root and then reads the
 * document by role, so what counts is what a person or assistive technology meets. Selection can
 * be read right after rendering, but keyboard, removal and link tests first await `settled`, and
 * tests of geometry poll until layout, scrolling and transitions have caught up.
 */
import '#core/look/index.css'
import { type ReactNode, StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { type TabItem, Tabs, tabAriaLabel, TabsIndicator, TabsList, TabsPanel, TabsRoot, TabsTab } from './Tabs.tsx'

/**
 * Both are replaced before each test; the helpers below read them at the time of the call.
 */
let root: Root
let host: HTMLElement
/**
 * flushSync has the document updated on return, so the next line may read it. StrictMode mounts
 * effects twice in development, which brings out cleanups that leave something behind.
 */
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))

beforeEach(() => {
  // The host hangs in the document because focus and layout do not work on a detached element.
  root = createRoot((host = document.body.appendChild(document.createElement('div'))))
})
afterEach(() => {
  // Unmounting comes before the document is emptied, so React still finds the nodes it removes.
  root.unmount()
  document.body.replaceChildren()
})

/**
 * Lets three timer tasks pass one after the other, along with the microtasks queued between them,
 * so that work which schedules more work gets done.
 */
const settled = async () => {
  for (let task = 0; task < 3; task++) await new Promise((done) => setTimeout(done))
}
const tabElements = () => [...host.querySelectorAll<HTMLElement>('[role="tab"]')]
const selected = () => tabElements().flatMap((tab) => (tab.ariaSelected === 'true' ? tab.textContent : []))
/**
 * Lists the tabs that the Tab key can reach. A roving tab stop leaves exactly one, so the tests
 * compare with a single name.
 */
const stops = () => tabElements().flatMap((tab) => (tab.tabIndex === 0 ? tab.textContent : []))
const focused = () => document.activeElement?.textContent
const keys = (text: string) => userEvent.keyboard(text)
/**
 * Names are split at spaces and lower-cased into values. "Off" comes out disabled unless `extra`,
 * spread last, says otherwise.
 */
const items = (names: string, extra: Partial<TabItem> = {}): TabItem[] =>
  names.split(' ').map((name) => ({
    value: name.toLowerCase(),
    label: name,
    panel: `in ${name}`,
    disabled: name === 'Off',
    ...extra,
  }))

// The texts show the order: label, count, then what waits. Undefined is expected where the label
// says it all, and where it is a node.
it.each([
  [{ label: 'Files' }, undefined],
  [{ label: 'Files', count: 0 }, undefined],
  [{ label: 'Files', count: 1234 }, 'Files, 1,234'],
  [{ label: 'Files', waiting: true }, 'Files · Needs you'],
  [{ label: 'Files', count: 3, waiting: true }, 'Files, 3 · Needs you'],
  [{ label: <b>Files</b>, count: 3 }, undefined],
])('calls a tab by all that it shows: %#', (item, name) => {
  expect(tabAriaLabel({ value: 'a', ...item })).toBe(name)
})

describe('tabs', () => {
  it('select what the arrows lead to, and pass over nothing but modifiers', async () => {
    const heard = vi.fn()
    show(<Tabs aria-label="Panes" items={items('Off One Two Three')} onValueChange={heard} />)
    // "Off" is disabled, so the first selection skips it and falls on "One".
    expect([selected(), stops()]).toEqual([['One'], ['One']])
    await settled()
    await userEvent.tab()
    expect(focused()).toBe('One')
    await keys('{ArrowRight}')
    expect([selected(), focused(), stops()]).toEqual([['Two'], 'Two', ['Two']])
    // An arrow with Shift held has to leave the focus where it is.
    await keys('{Shift>}{ArrowRight}{/Shift}')
    expect(focused()).toBe('Two')
    await keys('{End}{ArrowRight}')
    // Round the end, to a tab that can be reached and not chosen.
    expect([focused(), selected(), heard.mock.calls.flat()]).toEqual(['Off', ['Three'], ['two', 'three']])
    await expect.element(page.getByRole('tabpanel', { name: 'Three' })).toHaveTextContent('in Three')
    expect(page.getByRole('tablist', { name: 'Panes' }).elements().length).toBe(1)
  })

  it('wait for Enter where a panel takes a while', async () => {
    show(<Tabs manual items={items('One Two')} />)
    await settled()
    await userEvent.tab()
    await keys('{ArrowRight}')
    // In manual mode focus and selection part: the arrow reaches "Two" while "One" stays selected
    // until Enter.
    expect([focused(), selected()]).toEqual(['Two', ['One']])
    await keys('{Enter}')
    expect(selected()).toEqual(['Two'])
  })

  it('turn round with the text', async () => {
    // Set on the document before rendering, where the component picks up its direction; the left
    // arrow then leads to the next tab.
    document.documentElement.dir = 'rtl'
    show(<Tabs items={items('One Two Three')} />)
    await settled()
    await userEvent.tab()
    await keys('{ArrowLeft}')
    // Put back before the expectation, so a failing one does not leave later tests in
    // right-to-left text.
    document.documentElement.dir = ''
    expect(selected()).toEqual(['Two'])
  })

  it('go on to the first when the selected one is taken away, unless the page decides', async () => {
    const heard = vi.fn()
    // Built from the bare parts, since the reason given with a change is not passed on by the Tabs
    // component.
    const plain = (names: string[], value?: string) => (
      <TabsRoot value={value} onValueChange={(next, { reason }) => heard(next, reason)}>
        <TabsList>
          {names.map((name) => (
            <TabsTab key={name} value={name}>
              {name}
            </TabsTab>
          ))}
        </TabsList>
        {names.map((name) => (
          <TabsPanel key={name} value={name} />
        ))}
      </TabsRoot>
    )
    show(plain(['a', 'b']))
    expect([selected(), stops()]).toEqual([['a'], ['a']])
    await settled()
    expect([selected(), host.querySelector('[data-starting-style]')]).toEqual([['a'], null])
    // Without a controlled value the loss of "a" moves the selection to "b", and the change is
    // reported with its reason.
    show(plain(['b', 'c']))
    await settled()
    expect([selected(), heard.mock.calls]).toEqual([['b'], [['b', 'item-removed']]])

    // The keyed wrapper makes React mount a new tree, so this half does not inherit the selection
    // of the first.
    show(<div key="2">{plain(['a', 'b'], 'b')}</div>)
    await settled()
    show(<div key="2">{plain(['a'], 'b')}</div>)
    await settled()
    // A controlled value is kept although its tab is gone: nothing is selected, and the count of
    // calls is still the one from before.
    expect([selected(), heard.mock.calls.length]).toEqual([[], 1])
  })

  it('leave a link alone that opens elsewhere', async () => {
    show(
      <TabsRoot defaultValue="a">
        <TabsList>
          <TabsTab value="a">a</TabsTab>
          <TabsTab value="b" render={<a href="#b">b</a>} />
        </TabsList>
      </TabsRoot>,
    )
    await settled()
    const link = host.querySelector('a')!
    // Stops the browser from really opening the link when Ctrl is held; the selection must stay on
    // "a" all the same.
    link.addEventListener('click', (event) => event.ctrlKey && event.preventDefault())
    link.dispatchEvent(new MouseEvent('click', { ctrlKey: true, bubbles: true, cancelable: true }))
    expect([selected(), link.hasAttribute('type')]).toEqual([['a'], false])
    tabElements()[0]!.focus()
    await keys('{ArrowRight}')
    // The arrow both selects the tab and follows its link, which shows in the hash.
    expect([selected(), location.hash]).toEqual([['b'], '#b'])
    location.hash = ''
  })

  it('bring the new tab into view, and the mark under it', async () => {
    const names = 'One Two Three Four Five Six Seven'
    const at = (value: string) =>
      show(
        <div style={{ width: 200 }}>
          <Tabs items={items(names)} value={value} />
        </div>,
      )
    at('one')
    await settled()
    const list = host.querySelector<HTMLElement>('[role="tablist"]')!
    // The mark has data-animate only once it moves, so the second selector finds it by its place
    // as the last span of the list.
    const mark = () => list.querySelector<HTMLElement>('[data-animate], [role="tablist"] > span:last-child')!
    // The first placement must not slide in from somewhere; only the move to "seven" is animated.
    expect(mark().dataset['animate']).toBeUndefined()
    at('seven')
    await vi.waitFor(() => expect(list.scrollLeft).toBeGreaterThan(100))
    const seven = tabElements().at(-1)!
    const [tabBox, listBox] = [seven, list].map((el) => el.getBoundingClientRect())
    expect(tabBox!.right).toBeLessThanOrEqual(listBox!.right + 1)
    expect(mark().dataset['animate']).toBe('true')
    // The mark is still on its way at first, so its position is polled until it is within one
    // pixel of the tab.
    await vi.waitFor(() => expect(Math.abs(mark().getBoundingClientRect().left - tabBox!.left)).toBeLessThan(1))
    expect(mark().getBoundingClientRect().width).toBeCloseTo(tabBox!.width, 0)
  })

  // In both cases the value stays "two" while the tab moves or changes its width, so a new
  // selection cannot be what updates the mark.
  it.each([
    ['counts appear', items('One Two', { count: 12 })],
    ['a tab comes before it', items('Zero One Two')],
  ])('keep the mark on the selected tab when %s', async (_, next) => {
    const box = (selector: string) => host.querySelector(selector)!.getBoundingClientRect()
    show(<Tabs items={items('One Two')} value="two" />)
    // Fonts and two frames are awaited so that the mark has its first place before the items
    // change.
    await document.fonts.ready
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
    show(<Tabs items={next} value="two" />)
    await vi.waitFor(() => {
      const [mark, tab] = [box('[role="tablist"] > span'), box('[aria-selected="true"]')]
      expect(mark.left).toBeCloseTo(tab.left, 0)
      expect(mark.width).toBeCloseTo(tab.width, 0)
    })
  })

  it('tell a mark of the page where the selected tab stands', async () => {
    show(
      <TabsRoot defaultValue="b">
        <TabsList style={{ position: 'relative', display: 'flex', border: '3px solid', padding: 5 }}>
          <TabsTab value="a" style={{ width: 50.5 }} />
          <TabsTab value="b" style={{ width: 60 }} />
          <TabsIndicator />
        </TabsList>
      </TabsRoot>,
    )
    const property = (name: string) =>
      host.querySelector<HTMLElement>('[data-slot="tabs-indicator"]')!.style.getPropertyValue(`--active-tab-${name}`)
    // The left edge is 5 px of padding plus the 50.5 px of the first tab, 55.5 in all. The 3 px
    // border is left out, and the half pixel must survive.
    await vi.waitFor(() =>
      expect([property('left'), property('top'), property('width')]).toEqual(['55.5px', '5px', '60px']),
    )
  })
})
