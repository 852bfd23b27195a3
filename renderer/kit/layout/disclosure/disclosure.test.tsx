/*
 * Drives accordions and collapsible sections in a browser page, with the real stylesheet, so that
 * sizes, transitions, focus and `hidden` are the ones a user gets. `show` renders into a fresh
 * root for each test, and a further `show` in the same test updates what is there. The helpers
 * read the outcome from ARIA attributes, while the `Api` component hands out the accordion's own
 * calls for the tests that need them.
 */
import '#core/look/index.css'
import { type ReactNode, StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { useRootHandle } from '#renderer/kit/core/react/handle.ts'
import { accordion } from './accordion.ts'
import type { createAccordionApi } from './accordionApi.ts'
import { AccordionHeader, AccordionItem, AccordionPanel, AccordionRoot, AccordionTrigger } from './disclosureParts.tsx'
import { CollapsibleSection, SectionGroup } from './Sections.tsx'

let root: Root
let host: HTMLElement
/**
 * `flushSync` has the DOM ready on return, so a test can look at once. StrictMode runs effects,
 * cleans up and runs them again in development, which also tries the registrations.
 */
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))
const { dataset } = document.documentElement

beforeEach(() => {
  root = createRoot((host = document.body.appendChild(document.createElement('div'))))
})
afterEach(() => {
  root.unmount()
  document.body.replaceChildren()
  // It sits on the document element, which clearing the body doesn't touch.
  delete dataset['motion']
})

/**
 * Three timer tasks in a row, so that queued microtasks and the renders they cause can go through.
 */
const settled = async () => {
  for (let task = 0; task < 3; task++) await new Promise((done) => setTimeout(done))
}
const trigger = (name: string) => page.getByRole('button', { name, exact: true })
const openOnes = () => [...host.querySelectorAll('[aria-expanded="true"]')].map((each) => each.textContent).join(' ')
/**
 * `aria-controls` is there only while the panel is on the page, so null means that no panel is
 * mounted.
 */
const panelOf = (name: string) => {
  const id = trigger(name).element().getAttribute('aria-controls')
  return id ? document.getElementById(id) : null
}

interface TestAccordionProps extends Omit<Parameters<typeof AccordionRoot>[0], 'children'> {
  items?: string[]
  off?: string
  itemProps?: Partial<Parameters<typeof AccordionItem>[0]>
}

/**
 * `itemProps` goes to every item and comes after `disabled`, so it can override `off`.
 */
const TestAccordion = ({ items = ['a', 'b', 'c'], off, itemProps, ...props }: TestAccordionProps) => (
  <AccordionRoot {...props}>
    {items.map((value) => (
      <AccordionItem key={value} value={value} disabled={value === off} {...itemProps}>
        <AccordionHeader>
          <AccordionTrigger>{value}</AccordionTrigger>
        </AccordionHeader>
        <AccordionPanel>
          <button type="button">in {value}</button>
        </AccordionPanel>
      </AccordionItem>
    ))}
    <Api />
  </AccordionRoot>
)

let api: ReturnType<typeof createAccordionApi>

/**
 * Sets `api` while rendering, so after a `show` it belongs to the accordion just drawn, also when
 * a new key has replaced the old one.
 */
function Api() {
  api = useRootHandle(accordion).api
  return null
}

describe('an accordion', () => {
  it.each(['on', 'reduced'])('opens one at a time, with motion %s', async (motion) => {
    dataset['motion'] = motion
    const completed = vi.fn()
    show(<TestAccordion defaultValue={['a']} itemProps={{ onOpenChangeComplete: completed }} />)
    await settled()
    expect([openOnes(), panelOf('a')?.textContent, panelOf('b')]).toEqual(['a', 'in a', null])
    await trigger('b').click()
    expect(openOnes()).toBe('b')
    await vi.waitFor(() => expect(panelOf('a')).toBeNull())
    // The two transitions may end in either order, hence the sort. 'a', open from the start,
    // reports nothing for that: just its closing (false) and the opening of 'b' (true) count.
    await vi.waitFor(() => expect(completed.mock.calls.flat().sort()).toEqual([false, true]))
    await trigger('b').click()
    await vi.waitFor(() => expect(host.querySelector('[role="region"]')).toBeNull())
  })

  it('keeps the last one open when it may not be closed, and leaves disabled ones alone', async () => {
    show(<TestAccordion defaultValue={['a']} collapsible={false} off="b" />)
    await expect.element(trigger('a')).toHaveAttribute('aria-disabled', 'true')
    // Dispatched on the element itself, so that the event reaches the handlers although the
    // trigger is marked as disabled.
    trigger('a')
      .element()
      .dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))
    trigger('b')
      .element()
      .dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))
    expect(openOnes()).toBe('a')
  })

  it('asks each item before anything changes', async () => {
    const changed = vi.fn()
    show(
      <TestAccordion
        defaultValue={['a']}
        onValueChange={changed}
        itemProps={{ onOpenChange: (open, details) => open || details.cancel() }}
      />,
    )
    // Opening 'b' would close 'a'. The handler lets openings pass and cancels closings, so 'a'
    // stays and `onValueChange` isn't called.
    await trigger('b').click()
    expect([openOnes(), changed.mock.calls.length]).toEqual(['a', 0])
  })

  it('hands the focus to the heading when the panel closes over it', async () => {
    const showOpen = (value: string[]) => show(<TestAccordion value={value} />)
    showOpen(['a'])
    await settled()
    page.getByRole('button', { name: 'in a' }).element().focus()
    // The value goes to [] while the focus is inside the panel. It must be on the heading as soon
    // as the render returns, not after the transition.
    showOpen([])
    expect(document.activeElement?.textContent).toBe('a')
    showOpen(['a'])
    await settled()
    // Turned round on its way out.
    expect([panelOf('a')?.hasAttribute('data-ending-style'), panelOf('a')?.inert]).toEqual([false, false])
  })

  it('opens and closes all that can be', async () => {
    show(<TestAccordion multiple defaultValue={['c']} off="b" />)
    await settled()
    // 'c' is open and keeps its place, 'a' is added behind it, and the disabled 'b' is left out:
    // ['c', 'a'].
    api.openAll()
    expect(api.getValue()).toEqual(['c', 'a'])
    // The same accordion is updated, so its value stays ['c', 'a'] and `defaultValue` has no
    // effect. 'a' is now disabled and survives `closeAll`; setting ['a'] once more changes nothing
    // and gives false.
    show(<TestAccordion multiple defaultValue={['c']} off="a" />)
    api.closeAll()
    expect([api.getValue(), api.setValue(['a'])]).toEqual([['a'], false])
    // The new key mounts another accordion, open at 'c'. `openAll` needs `multiple`, 'c' is locked
    // as the last one open, and ['a', 'b'] is cut to ['a'].
    show(<TestAccordion key="single" defaultValue={['c']} collapsible={false} />)
    expect([api.openAll(), api.close('c'), api.setValue(['a', 'b']), api.getValue()]).toEqual([
      false,
      false,
      true,
      ['a'],
    ])
  })

  it('knows its items in the order of the page', async () => {
    // Read in page order, so the numbers rise from 0 only if the accordion's own order agrees with
    // the page.
    const places = () => [...host.querySelectorAll('[data-index]')].map((item) => item.getAttribute('data-index'))
    show(<TestAccordion />)
    await vi.waitFor(() => expect(places()).toEqual(['0', '1', '2']))
    // 'b' goes and 'c' moves in front of 'a', so both have to be counted anew.
    show(<TestAccordion items={['c', 'a']} />)
    await vi.waitFor(() => expect(places()).toEqual(['0', '1']))
  })
})

describe('a section', () => {
  it('folds by keyboard, counts, and keeps what stands beside its heading apart', async () => {
    const heard = vi.fn()
    show(
      <CollapsibleSection title="Files" count={150} aside={<button type="button">Add</button>} onOpenChange={heard}>
        Content
      </CollapsibleSection>,
    )
    // A count of 150 is shown as 99+, and the button beside the heading isn't part of its name.
    await expect.element(page.getByRole('heading', { level: 3, name: 'Files 99+' })).toBeVisible()
    await userEvent.tab()
    await userEvent.keyboard('{Enter}')
    // The section passes on the new state alone, without the change details.
    expect(heard.mock.calls).toEqual([[true]])
    await expect.element(page.getByText('Content')).toBeVisible()
    await userEvent.tab()
    await expect.element(page.getByRole('button', { name: 'Add' })).toHaveFocus()
  })

  it('is found by the search of the browser although it is closed, also after it was drawn again', async () => {
    const section = (words: string) => (
      <CollapsibleSection title="Notes">
        <p>{words}</p>
      </CollapsibleSection>
    )
    show(section('first'))
    show(section('second'))
    await settled()
    const panel = () => host.querySelector<HTMLElement>('[data-slot="collapsible-panel"]')!
    // `until-found` hides the content but not the box, so `display` must still be 'block'; 'none'
    // would keep the search out.
    expect([panel().getAttribute('hidden'), getComputedStyle(panel()).display]).toEqual(['until-found', 'block'])
    await trigger('Notes').click()
    await trigger('Notes').click()
    await vi.waitFor(() => expect(panel().getAttribute('hidden')).toBe('until-found'))

    // At once: what has closed may not have been drawn yet.
    panel().dispatchEvent(new Event('beforematch', { bubbles: true }))
    await expect.element(trigger('Notes')).toHaveAttribute('aria-expanded', 'true')
    // Measured without waiting for a transition: whoever is led here by the search needs the words
    // at full size.
    expect([panel().hidden, panel().getBoundingClientRect().height > 20]).toEqual([false, true])
  })

  it('belongs to its group, but a section inside it is its own', async () => {
    const heard = vi.fn()
    show(
      <SectionGroup defaultValue={['a']} onValueChange={heard}>
        <CollapsibleSection title="A" value="a">
          <CollapsibleSection title="Inner">Deep</CollapsibleSection>
        </CollapsibleSection>
        <CollapsibleSection title="B" value="b">
          Words
        </CollapsibleSection>
      </SectionGroup>,
    )
    await trigger('Inner').click()
    expect([openOnes(), heard.mock.calls.length]).toEqual(['A Inner', 0])
    // A size on the outer panel is inherited by what is inside it. The inner panel has to grow to
    // its own content, between 20 and 100 pixels, and not to these 500.
    panelOf('A')!.style.setProperty('--accordion-panel-height', '500px')
    await vi.waitFor(() => expect(panelOf('Inner')!.offsetHeight).toBeGreaterThan(20))
    expect(panelOf('Inner')!.offsetHeight).toBeLessThan(100)
    await trigger('B').click()
    // The first call the group hears: the click on 'Inner' went to that section alone. 'A' closes
    // as 'B' opens.
    expect(heard.mock.calls).toEqual([[['b']]])
    await expect.element(trigger('A')).toHaveAttribute('aria-expanded', 'false')
  })
})
