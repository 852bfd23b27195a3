/*
 * Checks which addresses may be opened, how clicks are shared between page and browser, and how
 * chips and cards look and are named. The address rules are called directly; everything else is
 * drawn into a fresh React root by `show` and read from the page. Clicks are either built by hand,
 * where modifiers and cancelling matter, or made by the browser driver, where it matters what lies
 * under the pointer. The style sheet is loaded because copying and cutting depend on it.
 */
import '#core/look/index.css'
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page } from 'vitest/browser'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ArtifactCard } from './ArtifactCard.tsx'
import { safeExternalHref, safeInternalHref } from './addresses.ts'
import { ExternalLink, InternalLink } from './Links.tsx'
import { CheckStatusLine, IssueChip, PullRequestChip, RepositoryChip } from './ReferenceChips.tsx'

let root: Root
let host: HTMLElement
/**
 * Commits before it returns, so the queries after it find the new tree. Later calls in a test
 * update the same root.
 */
const show = (node: ReactNode) => flushSync(() => root.render(node))

beforeEach(() => {
  root = createRoot((host = document.body.appendChild(document.createElement('div'))))
})
afterEach(() => {
  root.unmount()
  document.body.replaceChildren()
})

// The rows with a backslash and with a tab begin with a single "/" and so pass the first test of
// an inside address. The URL parser reads the backslash as a slash and drops the tab, which makes
// both "//example.org" on another origin, and the comparison of origins turns them down. "review"
// already fails for want of a leading "/" or "#".
it.each([
  // address, outside, inside
  ['https://example.org/a', true, true],
  ['HTTPS://example.org', true, true],
  ['http://example.org', false, false],
  ['mailto:a@example.org', false, false],
  ['javascript:alert(1)', false, false],
  ['/review', false, true],
  ['#/settings', false, true],
  ['//example.org', false, false],
  ['/\\example.org', false, false],
  ['/\t/example.org', false, false],
  ['review', false, false],
  ['', false, false],
  [undefined, false, false],
])('opens %s outside: %s, inside: %s', (href, outside, inside) => {
  expect([safeExternalHref(href), safeInternalHref(href)].map((safe) => safe === href && !!href)).toEqual([
    outside,
    inside,
  ])
})

/**
 * Sends a made-up click and tells whether the page took it over, which means that a handler had
 * already cancelled it.
 */
const click = (el: Element, init: MouseEventInit = {}) => {
  const event = new MouseEvent('click', { bubbles: true, cancelable: true, ...init })
  // Nothing may really be opened here.
  window.addEventListener('click', (last) => last.preventDefault(), { once: true })
  let taken = false
  // The order of bubbling matters: React listens at the host, the body comes after it and the
  // window last. So the body sees what React's handlers did, before the window cancels the event
  // to keep the browser from following the link.
  document.body.addEventListener('click', (last) => (taken = last.defaultPrevented), { once: true })
  el.dispatchEvent(event)
  return taken
}

it('hands a plain click to the page, and leaves the others to the browser', () => {
  const open = vi.fn()
  show(
    <ExternalLink href="https://example.org/" onOpen={open}>
      out <b onClickCapture={(event) => event.preventDefault()}>taken</b>
    </ExternalLink>,
  )
  const link = host.querySelector('a')!
  // The plain click is taken; the one with Ctrl and the one with the middle button pass through
  // untouched.
  expect([click(link), click(link, { ctrlKey: true }), click(link, { button: 1 })]).toEqual([true, false, false])
  // The inner element cancels the click on its way down, so the link's handler finds it already
  // dealt with and leaves it. That is why `open` has one call below and not two.
  click(host.querySelector('b')!)
  expect(open.mock.calls).toEqual([['https://example.org/']])
})

it('shows what leads nowhere as text, under its name alone', async () => {
  const open = vi.fn()
  show(
    <>
      <ExternalLink href="http://example.org" label="The example">
        example.org
      </ExternalLink>
      <InternalLink onOpen={open}>Here</InternalLink>
      <InternalLink href="//example.org">There</InternalLink>
    </>,
  )
  // An http address is not accepted outside, and "//example.org" not inside, so no link remains.
  expect(page.getByRole('link').elements()).toEqual([])
  // The visible text is hidden from screen readers because the label is read in its place.
  expect(page.getByText('example.org').element().ariaHidden).toBe('true')
  await page.getByRole('button', { name: 'Here' }).click()
  // Without an address InternalLink becomes a button if it has something to open, and text if not.
  // So "Here" is the one button, and "There" is none.
  expect([open.mock.calls.length, page.getByRole('button').elements().length]).toEqual([1, 1])
})

it('copies what one sees, and not what a screen reader says', () => {
  show(
    <p>
      See <ExternalLink label="The example">example.org</ExternalLink> first.
    </p>,
  )
  // Without an address the label is a real element beside the visible text, not an attribute. It
  // is part of the selected content, and still has to be missing from the copied text.
  getSelection()!.selectAllChildren(host)
  expect(getSelection()!.toString().trim()).toBe('See example.org first.')
})

it('names pull requests, issues and repositories', async () => {
  const href = 'https://example.org/'
  show(
    <>
      <PullRequestChip number={7} state="merged" stateWord="Merged" href={href} />
      <PullRequestChip repo="team/app" number={8} state="unknown" title="Port the page" href={href} />
      <IssueChip repo="team/app" number={9} state="not-planned" href={href} label="Issue nine" />
      <RepositoryChip repo="team/app" branch="main" />
      <CheckStatusLine state="passed" word="Passed" markOnly />
    </>,
  )
  // RepositoryChip has no address here and is therefore no link, which leaves three rows. Their
  // texts run together because the gaps between the parts aren't characters.
  const chips = [...host.querySelectorAll('a')].map((chip) => [
    chip.textContent,
    chip.querySelector('[data-tone]')!.getAttribute('data-tone'),
  ])
  expect(chips).toEqual([
    ['#7Merged', 'accent'],
    ['team/app #8Port the page', 'muted'],
    ['team/app #9', 'muted'],
  ])
  expect([...host.querySelectorAll('svg path')].every((path) => path.getAttribute('d'))).toBe(true)
  // The label takes the place of the chip's text as the link's name.
  await expect.element(page.getByRole('link', { name: 'Issue nine' })).toBeVisible()
  await expect.element(page.getByRole('img', { name: 'Passed' })).toBeVisible()
})

it('opens a card anywhere but on its menu, and says its title once', async () => {
  const open = vi.fn()
  const menu = vi.fn()
  const picture = 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"/>'
  // Without `alt` the card gets no preview at all, which is how the placeholder is reached below.
  const card = (layout: 'grid' | 'list', alt?: string) => (
    <div style={{ width: 300 }}>
      <ArtifactCard
        kind="report"
        kindWord="Report"
        title="Costs"
        layout={layout}
        preview={alt === undefined ? undefined : { src: picture, alt }}
        previewUnavailable="No preview"
        onOpen={open}
        menu={
          <button type="button" onClick={menu}>
            More
          </button>
        }
      />
    </div>
  )
  show(card('grid', ' Costs '))
  // The point lies near the upper left corner, on the picture and away from the title. It counts
  // as opening because the title's link answers for the whole card.
  await page.getByRole('article').click({ position: { x: 20, y: 20 } })
  await page.getByRole('button', { name: 'More' }).click()
  // One call each: the click on the menu did not open the card as well. The alt text equals the
  // title once trimmed, so it is left empty.
  expect([open.mock.calls.length, menu.mock.calls.length, host.querySelector('img')!.alt]).toEqual([1, 1, ''])
  await expect.element(page.getByRole('heading', { level: 3, name: 'Costs' })).toBeVisible()
  show(card('grid'))
  expect(host.textContent).toContain('No preview')
  show(card('list'))
  // The reason for the missing picture has no place in a row, so the kind, the title and the menu
  // are all the text there is.
  expect(host.textContent).toBe('ReportCostsMore')
})

it('cuts the title of a chip first, then its reference, and never leaves its place', () => {
  // Draws the chip in a column of the given width and returns two answers: whether the reference
  // is cut, and whether the title is. Content wider than its own box means cut.
  const cut = (width: number) => {
    show(
      <div style={{ width }}>
        <PullRequestChip repo="some-owner/some-repository" number={7} title="Mend the sign-in page" state="open" />
      </div>,
    )
    const texts = [/#7$/, /^Mend/].map((text) => page.getByText(text).element())
    // The reference has to end inside the column at every width, even where it is itself cut.
    expect(texts[0]!.getBoundingClientRect().right).toBeLessThan(width)
    return texts.map(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth)
  }
  // At 400 px both fit, at 280 the title gives way, and at 120 the reference does too.
  expect(cut(400)).toEqual([false, false])
  expect(cut(280)).toEqual([false, true])
  expect(cut(120)).toEqual([true, true])
})
