/*
 * Checks the gallery in a real browser: how its states look, what axe finds in both themes, and
 * whether a sample suggestion can be started. Tests that need the page call show first, which sets
 * theme and glass on the root element, mounts Gallery in a ToastProvider and books its own
 * cleanup. They then reach for parts by data attributes such as data-gallery-row and data-open, so
 * renaming one of those in the gallery breaks tests here. The root element and localStorage
 * outlive a test: show sets the first anew, and its cleanup empties the second.
 */
import '#core/look/index.css'
import axe from 'axe-core'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ToastProvider } from '#renderer/kit/toast/ToastProvider.tsx'
import { Gallery } from './Gallery.tsx'
import { connectorCards, suggestion } from './sessionSamples.ts'

// Hundreds of controls at once: a busy machine takes its time over them.
vi.setConfig({ testTimeout: 120_000 })

const html = document.documentElement
/**
 * The exclamation mark hides a miss from the compiler: without a match this is null, and the first
 * property read from it throws and fails the test.
 */
const find = (selector: string) => document.querySelector<HTMLElement>(selector)!

async function show(theme = 'dark', height = 800) {
  await page.viewport(1280, height)
  // Has to come before the render, as the gallery takes its first theme from this dataset once,
  // when it mounts.
  Object.assign(html.dataset, { theme, glass: 'solid' })
  const element = document.body.appendChild(document.createElement('div'))
  const root = createRoot(element)
  // With flushSync the page stands in the document before show returns, so find works straight
  // away.
  flushSync(() =>
    root.render(
      <ToastProvider>
        <Gallery />
      </ToastProvider>,
    ),
  )
  onTestFinished(() => {
    root.unmount()
    element.remove()
    localStorage.clear()
  })
}

test('the theme is the page’s at first, and its switch turns the whole page without storing anything', async () => {
  // Light is the telling choice: a gallery that ignored the page would come up dark.
  await show('light')
  expect([document.title, find('[data-gallery]').dataset['galleryTheme']]).toEqual(['Component gallery', 'light'])
  await page.elementLocator(find('header')).getByText('Dark').click()
  expect([html.dataset['theme'], localStorage.length]).toEqual(['dark', 0])
  await page.elementLocator(find('header')).getByText('Clear').click()
  expect(find('[data-gallery]').dataset['galleryGlass']).toBe('clear')
})

test('each state has its own look, and only the control at rest can be used', async () => {
  await show()
  const buttons = [...find('[data-gallery-row="Button · glass"]').querySelectorAll('button')]
  const look = (button: Element) => `${getComputedStyle(button).background} ${getComputedStyle(button).outlineStyle}`
  // Five different strings from five buttons mean that no two look alike. The sixth, loading, is
  // left out.
  await expect.poll(() => new Set(buttons.slice(0, 5).map(look)).size).toBe(5)
  expect(buttons.map((button) => button.closest('[inert]') === null)).toEqual([true, false, false, false, false, false])
  for (const row of ['Field', 'Combobox']) {
    // The mark has to sit on the input itself, not on a part around it. The cell's own attribute
    // is data-force, without the d.
    expect(find(`[data-gallery-row="${row}"] [data-forced="focus"]`).localName).toBe('input')
  }
})

test('both sample results make a card', () => expect(connectorCards).toHaveLength(2))

/** What axe calls serious or worse, and how many texts it found readable. */
async function seriousFaults(within: Element, options: axe.RunOptions = {}) {
  const { violations, passes } = await axe.run(within, options)
  const faults = violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html.slice(0, 200)} ${node.failureSummary}`))
  // What axe can't decide is in neither list, so an empty list of faults proves little by itself.
  // The count shows how much was really judged, and is 0 if the rule passed nowhere.
  return { faults, textsJudged: passes.find(({ id }) => id === 'color-contrast')?.nodes.length ?? 0 }
}

describe.each(['dark', 'light'])('in the %s theme', (theme) => {
  /** What is scrolled away isn't judged. */
  const wholeHeight = 6000

  test('axe finds nothing serious', async () => {
    await show(theme, wholeHeight)
    expect((await seriousFaults(document.body)).faults).toEqual([])
  })

  // On a gradient axe can't judge contrast.
  test.each([
    ['first', 0],
    ['last', -1],
  ])('every text can be read on the %s colour of the water', async (_, at) => {
    await show(theme, wholeHeight)
    html.dataset['glass'] = 'clear'
    const water = getComputedStyle(html).getPropertyValue('--water')
    // One flat colour takes the gradient's place: index 0 picks the first hex colour in the
    // property, -1 the last. Without any hex colour there, match gives null and the test throws.
    find('[data-gallery]').style.background = water.match(/#\w+/g)!.at(at)!
    // Or it would pass over the forced states.
    for (const cell of document.querySelectorAll('[inert]')) cell.removeAttribute('inert')
    const { faults, textsJudged } = await seriousFaults(document.body, { runOnly: ['color-contrast'] })
    expect(faults).toEqual([])
    expect(textsJudged).toBeGreaterThan(200)
  })

  test.each([
    ['menu', 'menu'],
    ['popover', 'dialog'],
    ['dialog', 'dialog'],
    ['sheet', 'dialog'],
  ])('nor in the open %s', async (name, role) => {
    await show(theme)
    await userEvent.click(find(`[data-open="${name}"]`))
    const overlay = page.getByRole(role)
    // Waits until the overlay has faded in, since half-transparent text would be judged by a
    // contrast that it doesn't keep.
    await expect.element(overlay).toHaveStyle({ opacity: '1' })
    expect((await seriousFaults(overlay.element())).faults).toEqual([])
  })
})

test('a suggestion that is started becomes a running session', async () => {
  await show()
  const session = () => document.querySelector(`[data-session="${suggestion.id}"]`)
  // Shows that the session found later is there because of the click.
  expect(session()).toBeNull()
  await page.getByRole('button', { name: 'Start', exact: true }).first().click()
  await expect.poll(() => session()?.textContent).toContain(suggestion.title)
})
