/*
 * Checks the shortening of names on its own, then renders whole breadcrumbs in a real browser and
 * uses them by mouse and keyboard. Each test gets a fresh root in the body, which `show` fills
 * synchronously. The rendered tests find crumbs by their accessible names, since the visible text
 * may be cut.
 */
import '#core/look/index.css'
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { Breadcrumbs } from './Breadcrumbs.tsx'
import { shortenMiddle } from './shortenMiddle.ts'

let root: Root
/**
 * `flushSync` makes React commit before `show` returns, so a test can query the document on the
 * next line.
 */
const show = (node: ReactNode) => flushSync(() => root.render(node))

beforeEach(() => {
  root = createRoot(document.body.appendChild(document.createElement('div')))
})
afterEach(() => {
  root.unmount()
  document.body.replaceChildren()
})

// For "abcdefgh" and 4, three characters are kept beside the ellipsis, and the odd one goes to the
// front: "ab…h". The whales count as one character each though they take two code units, and a
// `max` of 1 leaves the ellipsis alone.
it.each([
  ['short', 9, 'short'],
  ['abcdefghijklmnopqrstuvwxyz', 9, 'abcd…wxyz'],
  ['abcdefgh', 4, 'ab…h'],
  ['🐋🐋🐋🐋', 3, '🐋…🐋'],
  ['abc', 1, '…'],
])('shortens %s to %i characters', (text, max, short) => {
  expect(shortenMiddle(text, max)).toBe(short)
})

/**
 * Only a tooltip that is open as a popover counts; otherwise this is undefined.
 */
const tooltip = () => document.querySelector('[role="tooltip"]:popover-open')?.textContent

it('leads back along the way, and says whole what it cut', async () => {
  const press = vi.fn()
  const name = 'The project with a long name'
  show(
    <Breadcrumbs
      label="Place"
      maxChars={9}
      items={[
        { key: 'a', label: name, href: '#away', onPress: press },
        { key: 'b', label: 'Short', onPress: press },
      ]}
      current={{ label: 'Here', heading: true }}
    />,
  )
  const way = page.getByRole('navigation', { name: 'Place' }).element()
  expect([...way.querySelectorAll('[dir="auto"]')].map((crumb) => crumb.textContent)).toEqual([
    'The …name',
    'Short',
    'Here',
  ])
  await page.getByRole('link', { name }).click()
  await page.getByRole('button', { name: 'Short' }).click()
  // Both handlers ran, and the empty hash shows that the click on the link didn't navigate to
  // "#away".
  expect([press.mock.calls.length, location.hash]).toEqual([2, ''])
  await expect.element(page.getByRole('heading', { level: 1, name: 'Here' })).toBeVisible()

  document.body.focus()
  // Focus goes back to the shortened crumb, whose tooltip gives the whole name. The next Tab
  // reaches "Short", which is readable as it is and so opens none.
  await userEvent.tab({ shift: true })
  await vi.waitFor(() => expect(tooltip()).toBe(name))
  await userEvent.tab()
  await vi.waitFor(() => expect(tooltip()).toBeUndefined())
  expect(document.activeElement?.textContent).toBe('Short')
})

it('offers the neighbours of the place in a menu', async () => {
  const go = vi.fn()
  const switcher = <MenuItem label="There" onClick={go} />
  show(<Breadcrumbs label="Place" items={[]} current={{ label: 'Here' }} switcher={switcher} switcherLabel="Go to" />)
  const crumb = page.getByRole('button', { name: 'Go to' })
  await expect.element(crumb).toHaveAttribute('aria-current', 'page')
  await crumb.click()
  await page.getByRole('menuitem', { name: 'There' }).click()
  expect(go).toHaveBeenCalledOnce()
})
