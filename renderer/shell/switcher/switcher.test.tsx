/*
 * Tries the switcher in two ways. Two tests press real keys in a browser against a bench of
 * conversations and read the result from the data attributes of the rows. The last one calls the
 * row functions directly with made-up facts. In the browser tests the steps build on each other,
 * as focus and filter carry over from one key to the next.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { markFinishedUnseen } from '#renderer/foundation/notices/desktop.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { showBench } from '#renderer/shell/actions/testing/bench.tsx'
import { filterSwitcherRows, switcherRows } from './rows.ts'

const one = (selector: string) => document.querySelector<HTMLElement>(selector)
const keys = (text: string) => userEvent.keyboard(text)
/**
 * Reads only the rows that keys can reach; those in the idle section carry another attribute.
 */
const listed = () =>
  [...document.querySelectorAll<HTMLElement>('[data-switcher-row]')].map(({ dataset }) => dataset.switcherRow)
const focused = () => (document.activeElement as HTMLElement).dataset.switcherRow
/**
 * Opens the switcher at first, and moves one row down once it is open.
 */
const again = '{Control>};{/Control}'

test('the same keys again go down, with Shift up; a number goes there, and one writes on', async () => {
  const bench = await showBench()
  await bench.open('a')
  await bench.beginTurn('c')
  markFinishedUnseen('b')
  bench.field.focus()
  await keys(again)
  await expect.poll(focused).toBe('b')
  expect(listed()).toEqual(['b', 'c'])
  expect(one('[data-switcher-idle="a"]')).not.toBeNull()
  await keys(again)
  expect(focused()).toBe('c')
  await keys(again)
  expect(focused()).toBe('b')
  // From the first of two rows, one up goes round to the last.
  await keys('{Control>}{Shift>}:{/Shift}{/Control}')
  expect([focused(), one('[aria-selected="true"]')?.dataset.switcherRow]).toEqual(['c', 'c'])
  // There are only two rows, so 9 does nothing and 1 picks "b".
  await keys('91')
  await expect
    .poll(() => [one('[data-thread-switcher]'), bench.context().app.activeId, document.activeElement])
    .toEqual([...[null, 'b', bench.field]])
})

test('Escape takes back the filter, then the switcher; Enter goes to the only one that fits', async () => {
  const bench = await showBench()
  await bench.beginTurn('c')
  await keys(again)
  await expect.poll(focused).toBe('c')
  // The slash goes to the field and the rest filters; "a" is idle but listed, since nothing else
  // fits.
  await keys('/login')
  await expect.poll(listed).toEqual(['a'])
  await keys('{Escape}')
  await expect.poll(listed).toEqual(['c'])
  await keys('nobody')
  await expect.poll(() => one('[data-thread-switcher]')?.textContent).toContain('No matching sessions')
  await keys('{Escape}{Escape}')
  await expect.poll(() => one('[data-thread-switcher]')).toBeNull()
  await keys(again)
  await expect.poll(focused).toBe('c')
  await keys('/login{Enter}')
  await expect.poll(() => bench.context().app.activeId).toBe('a')
})

test('what waits comes first, and the open one last among its like', () => {
  const row = (id: string, state: string, needs: string | null = null) =>
    ({ id, title: id, row: { state, word: 'Resting' }, needs }) as unknown as RosterRow
  // Out of order on purpose, so that the sorting has to do the work.
  const conversations = [
    ...[row('home', 'running'), row('open', 'needs_you', 'approve a command'), row('asks', 'needs_you')],
    ...[row('done', 'resting'), row('broken', 'blocked'), row('still', 'resting')],
  ]
  const facts = { conversations, unseen: new Set(['done']), activeId: 'open', vuzezName: 'Vuzez', homeId: 'home' }
  const rows = switcherRows(facts)
  // Ranks are twice the bucket's place, plus one for the open row: 0, 1, 2, 4, 6, 8.
  expect(rows.map(({ title, bucket }) => `${title} ${bucket}`)).toEqual([
    ...['asks needs_you', 'open needs_you', 'broken blocked', 'done ready', 'Vuzez running', 'still idle'],
  ])
  expect(rows[1]!.detail).toBe('Needs you · approve a command')
  const only = filterSwitcherRows(rows, ' STILL ')
  expect([only.main.length, only.idle.length]).toEqual([1, 0])
})
