/*
 * Checks the pane's pure rules: which tab is in front after opening and closing, how tabs and
 * errors are worded, where a page lies in its stage, and which local address is offered as a
 * preview. The tab tests write a whole state as a short string. tabsOf builds the state from it,
 * the rule under test runs, and textOf turns the result back, so a row reads as before, action,
 * after.
 */
import { expect, it } from 'vitest'
import type { ConsoleEntry } from '#core/records/browser.ts'
import type { PortListener } from '#core/records/terminals.ts'
import { pickLocalPreviewListener } from './LocalPreviewButton.tsx'
import { placeBrowserView } from './place.ts'
import {
  type BrowserTabs,
  browserTabLabel,
  closeBrowserTab,
  createBrowserTabs,
  newBrowserTabId,
  openBrowserTab,
  selectBrowserTab,
} from './tabs.ts'
import { browserErrorWordKey, consoleErrorsMessage } from './words.ts'

/** A tab for each letter, and none for "-". The one in front is written large. */
function tabsOf(text: string): BrowserTabs {
  const tabs = [...text].map((letter) => ({
    id: newBrowserTabId(),
    url: letter === '-' || letter === '_' ? null : `http://${letter.toLowerCase()}.org/`,
    title: '',
  }))
  // One capital or underscore is required: without it findIndex gives -1, there is no such tab,
  // and reading its id throws.
  return { tabs, activeId: tabs[[...text].findIndex((letter) => /[A-Z_]/.test(letter))]!.id }
}

function textOf({ tabs, activeId }: BrowserTabs): string {
  return tabs
    .map(({ id, url }) => {
      const letter = url === null ? '-' : URL.parse(url)!.hostname[0]!
      return id === activeId ? (letter === '-' ? '_' : letter.toUpperCase()) : letter
    })
    .join('')
}

// An address that is already open is brought to the front instead of being opened twice. The last
// three rows start with eight tabs and expect no ninth: an empty tab is refused, and an address
// replaces the page in front or goes into a tab that is still empty.
it.each([
  ['Ab', 'http://c.org', 'abC'],
  ['Ab', 'http://b.org', 'aB'],
  ['Ab', null, 'ab_'],
  ['Abcdefgh', null, 'Abcdefgh'],
  ['aBcdefgh', 'http://x.org', 'aXcdefgh'],
  ['Abcd-fgh', 'http://x.org', 'abcdXfgh'],
])('%s opens %s: %s', (before, url, after) => {
  expect(textOf(openBrowserTab(tabsOf(before), url).state)).toBe(after)
})

// When the tab in front closes, its right neighbour follows, or the left one if it was last.
// Closing another leaves the front alone, and closing the sole tab leaves an empty one.
it.each([
  ['aBc', 1, 'aC'],
  ['abC', 2, 'aB'],
  ['abC', 0, 'bC'],
  ['A', 0, '_'],
])('%s without tab %i: %s', (before, at, after) => {
  const tabs = tabsOf(before)
  const next = closeBrowserTab(tabs, tabs.tabs[at]!.id)
  expect(textOf(next)).toBe(after)
  expect(next.tabs.some(({ id }) => id === tabs.tabs[at]!.id)).toBe(false)
  // Compares identity, not content: an unknown id has to give back the very same state.
  expect(selectBrowserTab(tabs, 'nobody')).toBe(tabs)
})

it('a tab is called by its title, its host, or what there is', () => {
  const named = (url: string | null, title = '') => browserTabLabel(createBrowserTabs(url, title).tabs[0]!, 'New tab')
  expect([named('http://a.org:3/x', ' A '), named('http://a.org:3/x'), named('a b'), named(null)]).toEqual([
    ...['A', 'a.org:3', 'a b', 'New tab'],
  ])
})

it.each([
  [-118, 'browser.error_timed_out'],
  [-201, 'browser.error_certificate'],
  [-3, 'browser.problem_unreachable'],
  [null, 'browser.problem_unreachable'],
])('error %s: %s', (code, key) => expect(browserErrorWordKey(code)).toBe(key))

it('errors of a page stay inside their fence', () => {
  const entry = (level: ConsoleEntry['level'], message: string, line = 0): ConsoleEntry => ({
    ...{ id: message, kind: 'console', level, message, source: line ? 'a.js' : '', line, timestamp: 0 },
  })
  expect(consoleErrorsMessage([entry('warning', 'Old')], null)).toBeNull()
  // The message holds three backticks, so the fence needs four to stay closed around it. The line
  // break in the address and the direction mark in the second message each become a space, and an
  // entry without a source gets no place in brackets.
  expect(consoleErrorsMessage([entry('error', 'a ``` b', 7), entry('error', 'c\u202ed')], 'http://a.org/\n#')).toBe(
    'Browser console errors from http://a.org/ #:\n````text\n[console] a ``` b (a.js:7)\n[console] c d\n````',
  )
})

// The lying phone swaps its sides to 844 × 390 and fits at its own size, so it is just centred:
// (1000 - 844) / 2 is 78 and (700 - 390) / 2 is 155.
it.each([
  [500, 700, 'tablet', false, '484 × 645 at 8, 27.5: 0.63'],
  [1000, 700, 'phone', true, '844 × 390 at 78, 155: 1'],
  [16, 700, 'phone', false, '0 × 0 at 8, 350: 1'],
  [500.5, 700, 'full', false, '500.5 × 700 at 0, 0: 1'],
] as const)('a stage of %d × %d shows %s (lying: %s) %s', (width, height, preset, isLandscape, expected) => {
  const placed = placeBrowserView({ width, height }, { preset, isLandscape })
  expect(`${placed.width} × ${placed.height} at ${placed.x}, ${placed.y}: ${placed.zoomFactor}`).toBe(expected)
})

it('the preview is a page of this computer, without a certificate', () => {
  const listener = (url: string): PortListener => ({
    ...{ port: 1, pid: 1, name: '', reach: 'local', addresses: [], url, place: '/', source: 'engine' },
  })
  const urls = ['https://localhost:1/', 'http://0.0.0.0:2/', 'http://LOCALHOST:3/', 'http://127.0.0.1:4/']
  const found = pickLocalPreviewListener({ kind: 'listening', listeners: urls.map(listener) })
  expect(found?.label).toBe('localhost:3')
  expect(pickLocalPreviewListener({ kind: 'unavailable' })).toBeNull()
})
